/*
 * Measures the desktop window in two ways. For snapshots and dragging, a LargeFleet holds state
 * and widgets in this process, and show takes a snapshot through the state, the view and the
 * widget tree. For starting and resting, the program itself runs as a child, and Window points it
 * to a socket on which this process answers.
 */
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
    // Goes the whole way of an answer: into the state, from there to a view, and from the view to
    // the widgets. The time is the same on each call, so only the snapshot can make a difference.
    void show() {
        state.update(desktop::Answer{desktop::job::LoadSnapshot(), snapshot}, kNow);
        tree.present(desktop::view(state, kNow), theme);
    }

    // Built before the tree and taken down after it, as members go in reverse order.
    const desktop::Toolkit toolkit{desktop::Toolkit::Screen::None};
    ipc::DesktopSnapshot snapshot = made_up::fleet(kNow, 50, 100);
    desktop::Desktop state =
        desktop::Desktop::open(ui::Mode::Desktop, ui_core::ReleaseProfile::BatteryV1, desktop::Appearance());
    desktop::style::Theme theme = desktop::style::Palette().theme({}, {});
    // Messages from the widgets are dropped, so the pointer changes no state through them.
    desktop::WidgetTree tree{[](const ui::Message&) {}};
};

void DesktopEqualSnapshot(benchmark::State& state) {
    LargeFleet fleet;
    for (auto _ : state) fleet.show();
}
BENCHMARK(DesktopEqualSnapshot)->Unit(benchmark::kMillisecond);

void DesktopOneChangedValue(benchmark::State& state) {
    LargeFleet fleet;
    // Refers into the snapshot that show hands over, so a change here is in the next one.
    auto& level = fleet.snapshot.fleet.batteries.front().fields.components.front().level_percent;
    for (auto _ : state) {
        // Differs from the round before each time: 50 becomes 51, and anything else becomes 50.
        level = level == 50 ? 51 : 50;
        fleet.show();
    }
}
BENCHMARK(DesktopOneChangedValue)->Unit(benchmark::kMillisecond);

// Where the pointer turns into an open hand.
std::optional<QPoint> find_something_to_drag(desktop::WidgetTree& tree) {
    // Looks at points 20 pixels apart, row by row, so something smaller than that may be missed.
    constexpr int kStep = 20;
    for (int y = 0; y < tree.height(); y += kStep) {
        for (int x = 0; x < tree.width(); x += kStep) {
            // Comes before the look at the cursor, since a widget may set its cursor only when the
            // pointer reaches it.
            QTest::mouseMove(tree.windowHandle(), {x, y});
            const QWidget* below = tree.childAt(x, y);
            if (below && below->cursor().shape() == Qt::OpenHandCursor) return QPoint(x, y);
        }
    }
    return std::nullopt;
}

// One step of a device across the map, until the window is painted. 16 ms would be 60 pictures a second.
void DesktopDrag(benchmark::State& state) {
    LargeFleet fleet;
    fleet.state.mode = ui::Mode::Popup;
    fleet.tree.resize(1360, 900);
    fleet.show();
    fleet.tree.show();
    // The search below sends its events to the window handle, which exists only once the window
    // has been shown.
    const bool is_seen = QTest::qWaitForWindowExposed(&fleet.tree);
    const auto start = is_seen ? find_something_to_drag(fleet.tree) : std::nullopt;
    if (!start) return state.SkipWithError("there is nothing to drag");
    const QPoint way = fleet.tree.rect().center() - *start;
    QWindow* window = fleet.tree.windowHandle();
    QTest::mousePress(window, Qt::LeftButton, {}, *start);
    constexpr int kSteps = 100;
    int step = 0;
    for (auto _ : state) {
        step = (step + 1) % kSteps;
        // Multiplies before it divides, as step / kSteps alone would be 0 in whole numbers. With a
        // way of (300, 200), step 25 is (75, 50) from the start. After step 99 the pointer jumps
        // back to the start.
        QTest::mouseMove(window, *start + way * step / kSteps);
        // Handles what the move has queued, such as painting, within the round.
        QCoreApplication::processEvents();
    }
    QTest::mouseRelease(window, Qt::LeftButton);  // or the next window gets no pointer
}
BENCHMARK(DesktopDrag)->Unit(benchmark::kMillisecond);

// The program, and how it asks a daemon.
struct Window {
    // Must run before the program is started, which finds its socket through the environment. The
    // members below are ready by then, since they are initialized before this body. The variables
    // outlast the struct, and the next Window overwrites them.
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
    // Listens before the program starts, so that its first attempt to connect finds the socket.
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
    const Window window;
    const auto daemon = std::make_shared<made_up::Daemon>(made_up::fleet(async::utc_now()));
    const auto serving = async::start(ipc::serve(window.socket, daemon, daemon->state(), {}));
    // Lets the server take its first turn before the program is started.
    co_await async::yield();
    const auto process = platform::Child::start(PELISTO_DESKTOP, {}).value();
    co_await measure_rest(state, process.id());
}

void DesktopIdle(benchmark::State& state) {
    async::Loop loop;
    for (auto _ : state) loop.run(leave_window_alone(state));
}
BENCHMARK(DesktopIdle)->Iterations(1)->Unit(benchmark::kSecond)->UseRealTime();

}  // namespace
}  // namespace pelisto
