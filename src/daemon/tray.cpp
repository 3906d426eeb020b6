/*
 * Keeps an icon in the notification area in step with the state document and turns clicks on it
 * into commands. Three tasks run side by side: one shows the icon, one carries out queued clicks,
 * and one turns each document change into a new status. The first to end ends them all. Clicks
 * reach the commands through a bounded queue, and the document reaches the icon through a watched
 * status.
 */
#include "daemon/tray.h"

#include "async/async.h"
#include "base/log.h"
#include "ui-core/phrase.h"

#include <chrono>
#include <string_view>
#include <utility>

namespace pelisto::daemon {

using async::Task;
using engine::EngineError;
using engine::EngineResult;
using platform::IconClick;
using platform::IconStatus;

namespace {

constexpr std::string_view kTarget = "pelisto_desktop_platform::windows";
constexpr std::size_t kMostClicks = 16;  // that wait for their turn
constexpr Duration kLongestCommand = std::chrono::seconds(15);

ipc::Request request_of(IconClick click) {
    if (click == IconClick::Left) return ipc::request::ToggleSyncManager();
    return ipc::request::Show();
}

// One after the other: a second click means what the first one has led to.
Task<> carry_out(async::Receiver<ipc::Request> requests, std::shared_ptr<ipc::Commands> commands) {
    for (;;) {
        auto request = co_await requests.recv();
        if (!request) co_return;
        const auto done =
            co_await async::with_timeout(kLongestCommand, commands->execute(*std::move(request)));
        // `done` is empty if the time ran out; otherwise it holds the command's own result, which
        // can be an error as well. Either failure is only logged, so the next click still gets its
        // turn.
        if (done && *done) continue;
        log::warn(kTarget, "Tray command failed",
                  {{"error", done ? done->error() : "tray command timed out"}});
    }
}

Task<> follow(async::WatchReader<ipc::StateDocument> document, async::Watch<IconStatus>& status) {
    for (;;) {
        const bool changed = co_await document.changed();
        if (!changed) co_return;
        // Many document changes leave the text as it was, and those don't bother the icon.
        status.set_if_changed(tray_status(document.get()));
    }
}

}  // namespace

IconStatus tray_status(const ipc::StateDocument& document) {
    // Those that a window would show, since there they are answered.
    if (document.desktop && !document.desktop->host.pending_consents.empty()) {
        // Only the first who waits is named; the next one follows once this one has been answered
        // and is gone from the list. The `true` asks for attention.
        const std::string& peer = document.desktop->host.pending_consents.front().peer_name;
        return {ui_core::phrase("Pelisto · {} · İzin isteği", {peer}), true};
    }
    const auto level = document.summary.lowest_level;
    return {level ? "Pelisto · En düşük pil %" + std::to_string(*level) : "Pelisto"};
}

Task<EngineResult<void>> show_in_tray(async::WatchReader<ipc::StateDocument> document,
                                      std::shared_ptr<ipc::Commands> commands, std::filesystem::path sign) {
    auto [waiting, requests] = async::queue<ipc::Request>(kMostClicks);
    // Marks the document as seen, so that follow() waits for the first change after this status
    // instead of repeating it.
    async::Watch<IconStatus> status(tray_status(document.get_and_mark()));
    const auto clicked = [clicks = std::move(waiting)](IconClick click) mutable {
        ipc::Request request = request_of(click);
        // Doesn't wait: with 16 requests in the queue, a further click is dropped.
        clicks.try_send(request);
    };
    const auto ended = co_await async::select(
        platform::show_status_icon(status.subscribe(), std::move(sign), {"Sync Manager", "Pelisto'yu aç"},
                                   clicked),
        carry_out(std::move(requests), std::move(commands)), follow(std::move(document), status));
    // Only the icon's task ends with a reason, and that is a failure. If one of the others ends
    // first, as follow() does when the document is gone, all is well.
    const auto* reason = std::get_if<0>(&ended);
    if (!reason) co_return EngineResult<void>();
    log::warn(kTarget, "Windows notification area unavailable", {{"error", reason->message()}});
    co_return std::unexpected(EngineError::Temporary("Windows notification area unavailable"));
}

}  // namespace pelisto::daemon
