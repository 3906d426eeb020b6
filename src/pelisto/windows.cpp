/*
 * Serves requests one at a time: each picks one of two slots, starts a process there or signals
 * the one that runs, and gets the outcome back through its own reply. Between requests the loop
 * also waits for both processes, so that an ended one is cleared. The slots live in the
 * coroutine's frame, so their processes end with it.
 */
#include "pelisto/windows.h"

#include "base/log.h"
#include "platform/child.h"

#include <string>
#include <utility>

namespace pelisto::program {
namespace {

using Shown = Result<void, std::string>;

class Window {
public:
    explicit Window(const char* mode) : mode_(mode) {}

    // Asks the process itself, since it may have ended before closed() had its turn to clear it.
    bool is_open() { return process_ && !process_->status(); }

    Shown open(const std::filesystem::path& program) {
        auto process = platform::Child::start(program, {"--mode", mode_});
        if (!process) return std::unexpected(process.error().message());
        process_ = std::move(*process);
        return {};
    }

    // It knows whether the person sees it.
    void call() { process_->ask_forward(); }

    // Once the process has ended, so that nothing of it stays behind.
    async::Task<> closed() {
        async::Task<> never;
        // Without a process this must not finish, or the select in windows() would return at once,
        // again and again.
        if (!process_) co_await never;
        co_await process_->ended();
        process_.reset();
    }

private:
    const char* mode_;
    std::optional<platform::Child> process_;
};

}  // namespace

async::Task<> windows(async::Receiver<daemon::UiRequest> requests,
                      std::optional<std::filesystem::path> desktop_application) {
    Window desktop("desktop");
    Window popup("popup");
    for (;;) {
        auto event = co_await async::select(requests.recv(), desktop.closed(), popup.closed());
        if (event.index() != 0) continue;
        std::optional<daemon::UiRequest> request = std::move(std::get<0>(event));
        // No request means that no more can come; returning drops both windows.
        if (!request) co_return;

        Window& window = request->popup ? popup : desktop;
        Shown shown;
        if (!desktop_application) {
            shown = std::unexpected("Masaüstü uygulamasının yolu yapılandırılmamış.");
        } else if (!window.is_open()) {
            shown = window.open(*desktop_application);
        } else {
            window.call();
        }
        if (!shown) {
            log::warn("pelisto", "Cannot open the desktop application", {{"error", shown.error()}});
        }
        request->reply.send(std::move(shown));
    }
}

}  // namespace pelisto::program
