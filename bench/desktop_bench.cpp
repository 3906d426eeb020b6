#include "async/async.h"
#include "base/testing.h"
#include "bench/process.h"
#include "desktop/toolkit.h"
#include "desktop/view.h"
#include "desktop/widget_tree.h"
#include "ipc/server.h"
#include "platform/child.h"
#include "platform/local_socket.h"
#include "tests/desktop/daemon.h"
#include "tests/desktop/fleet.h"

#include <QTest>
#include <QWindow>
#include <algorithm>
#include <cstdlib>

#include <benchmark/benchmark.h>
#include <sys/socket.h>

namespace pelisto {
namespace {

using namespace std::chrono_literals;

const Timestamp kNow = *Timestamp::parse("2026-01-02T03:04:05Z");

// A window on 50 devices and 100 accessories, which gets a snapshot each time.
struct LargeFleet {
    void show() {
        state.update(desktop::Answer{desktop::job::LoadSnapshot(), snapshot}, kNow);
        tree.present(desktop::view(state, kNow), theme);
    }

    const desktop::Toolkit toolkit{desktop::Toolkit::Screen::None};
    ipc::DesktopSnapshot snapshot = made_up::fleet(kNow, 50, 100);
    desktop::Desktop state =
        desktop::Desktop::open(ui::Mode::Desktop, ui_core::ReleaseProfile::BatteryV1, desktop::Appearance());
    desktop::style::Theme theme = desktop::style::Palette().theme({}, {});
    desktop::WidgetTree tree{[](const ui::Message&) {}};
};

void DesktopEqualSnapshot(benchmark::State& state) {
    LargeFleet fleet;
    for (auto _ : state) fleet.show();
}
BENCHMARK(DesktopEqualSnapshot)->Unit(benchmark::kMillisecond);

void DesktopOneChangedValue(benchmark::State& state) {
    LargeFleet fleet;
    auto& level = fleet.snapshot.fleet.batteries.front().fields.components.front().level_percent;
    for (auto _ : state) {
        level = level == 50 ? 51 : 50;
        fleet.show();
    }
}
BENCHMARK(DesktopOneChangedValue)->Unit(benchmark::kMillisecond);

// One step of a device across the map, until the window is painted. 16 ms would be 60 pictures a second.
void DesktopDrag(benchmark::State& state) {
    LargeFleet fleet;
    fleet.state.mode = ui::Mode::Popup;
    fleet.tree.resize(1360, 900);
    fleet.show();
    fleet.tree.show();
    const bool is_seen = QTest::qWaitForWindowExposed(&fleet.tree);
    const auto widgets = fleet.tree.findChildren<QWidget*>();
    const auto node = std::ranges::find(widgets, "Bilgisayar 20", &QWidget::accessibleName);
    if (!is_seen || node == widgets.end()) return state.SkipWithError("there is nothing to drag");
    (*node)->setFocus();  // which scrolls it into view
    const QPoint start = (*node)->mapTo(&fleet.tree, QPoint(40, 30));
    QWindow* window = fleet.tree.windowHandle();
    QTest::mousePress(window, Qt::LeftButton, {}, start);
    int step = 0;
    for (auto _ : state) {
        ++step;
        QTest::mouseMove(window, start - QPoint(step % 200, step % 90));
        QCoreApplication::processEvents();
    }
}
BENCHMARK(DesktopDrag)->Unit(benchmark::kMillisecond);

// The program, and how it asks a daemon.
struct Window {
    Window() {
        ::setenv("PELISTO_SOCKET", socket.c_str(), 1);
        ::setenv("QT_QPA_PLATFORM", "offscreen", 1);
    }

    const testing::TestFolder folder;
    const std::filesystem::path socket = folder / "pelisto.sock";
};

// Until the window stands and wants its first snapshot.
async::Task<> open_window() {
    const Window window;
    auto daemon = platform::LocalListener::open(window.socket).value();
    const auto process = platform::Child::start(PELISTO_DESKTOP, {});
    co_await daemon.accept();
}

void DesktopStart(benchmark::State& state) {
    async::Loop loop;
    for (auto _ : state) loop.run(open_window());
}
BENCHMARK(DesktopStart)->Unit(benchmark::kMillisecond)->UseRealTime();

async::Task<> leave_window_alone(benchmark::State& state) {
    constexpr std::chrono::seconds kWhile(20);
    const Window window;
    const auto daemon = std::make_shared<made_up::Daemon>(made_up::fleet(async::utc_now()));
    const auto serving = async::start(ipc::serve(window.socket, daemon, daemon->state(), {}));
    co_await async::yield();
    const auto process = platform::Child::start(PELISTO_DESKTOP, {}).value();
    co_await async::sleep(2s);  // what it does at its start
    const auto before = processor_time(process.id());
    co_await async::sleep(kWhile);
    state.counters["percent_of_a_core"] = 100.0 * (processor_time(process.id()) - before) / Duration(kWhile);
    state.counters["megabytes"] = proportional_megabytes(process.id());
}

void DesktopIdle(benchmark::State& state) {
    async::Loop loop;
    for (auto _ : state) loop.run(leave_window_alone(state));
}
BENCHMARK(DesktopIdle)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();

}  // namespace
}  // namespace pelisto
