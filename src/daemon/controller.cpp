#include "daemon/controller.h"

#include "daemon/consent.h"
#include "daemon/device_actions.h"
#include "daemon/failure_words.h"
#include "daemon/fleet_snapshot.h"
#include "daemon/sign_in.h"

#include <chrono>
#include <utility>
#include <variant>

namespace pelisto::daemon {

using async::Task;
using ipc::CommandResult;
using ui_core::Preferences;
using ui_core::UiState;

namespace {

constexpr const char* kNoSession = "Etkin masaüstü oturumu yok.";
constexpr const char* kNoFleet = "Filo kullanılamıyor.";
constexpr const char* kNoViewer = "İzleyici kullanılamıyor.";
constexpr Duration kRingLimit = std::chrono::seconds(12);

}  // namespace

Task<CommandResult<void>> Controller::execute(ipc::Request request) {
    return std::visit([this](auto each) { return answer(std::move(each)); }, std::move(request));
}

template <class Other>
Task<CommandResult<void>> Controller::answer(Other) {
    co_return std::unexpected("Request is handled by the IPC server");
}

Task<CommandResult<void>> Controller::answer(ipc::request::ViewerInput) {
    co_return std::unexpected(kNoViewer);
}

Task<CommandResult<void>> Controller::answer(ipc::request::ViewerRelease) {
    co_return std::unexpected(kNoViewer);
}

Task<CommandResult<void>> Controller::answer(ipc::request::Show) {
    return present(false);
}

Task<CommandResult<void>> Controller::answer(ipc::request::ToggleSyncManager) {
    return present(true);
}

Task<CommandResult<void>> Controller::present(bool popup) {
    auto [reply, answer] = async::one_shot<Done>();
    async::Sender<UiRequest> windows = parts_.windows;
    const bool sent = co_await windows.send({std::move(reply), popup});
    if (!sent) co_return std::unexpected("Desktop window is unavailable");
    const std::optional<Done> done = co_await answer;
    co_return done.value_or(std::unexpected("Desktop window closed before applying command"));
}

Task<CommandResult<void>> Controller::answer(ipc::request::GoogleSignIn) {
    if (!parts_.sign_in) co_return std::unexpected("Google istemcisi bu kurulumda yapılandırılmadı.");
    co_return parts_.sign_in->request();
}

Task<CommandResult<void>> Controller::answer(ipc::request::LockAll) {
    co_return std::unexpected("Fleet lock is unavailable");
}

Task<CommandResult<void>> Controller::answer(ipc::request::AnswerConsent request) {
    if (request.remember) co_return std::unexpected("Bu isteğe yalnız bir defalık izin verilebilir.");
    const auto decision = request.allow ? engine::ConsentAnswer::Allow : engine::ConsentAnswer::Deny;
    if (parts_.account.get() && parts_.consent->answer(request.id, decision)) co_return Done();
    co_return std::unexpected("Consent request has expired");
}

Result<Controller::Situation, std::string> Controller::situation() const {
    if (!parts_.fleet) return std::unexpected(kNoFleet);
    const auto& account = parts_.account.get();
    if (!account) return std::unexpected(kNoSession);
    const fleet::FleetView& view = parts_.fleet->view.get();
    if (!view.updated_at) return std::unexpected("Filo henüz yüklenmedi.");
    return Situation(*account, fleet_snapshot(view, *account, {}), *view.updated_at);
}

Task<CommandResult<void>> Controller::answer(ipc::request::DeviceAction request) {
    auto now = situation();
    if (!now) co_return failure(now);
    const auto allowed =
        validate_device_action(UiState::with_profile(parts_.profile, parts_.settings->preferences().get()),
                               now->fleet, {.routes = action_routes(parts_.profile)}, now->account.local.id,
                               request.device, request.action, now->now);
    if (!allowed) co_return allowed;
    if (request.action != ui_core::DeviceAction::Ring) {
        co_return std::unexpected("Cihaz eylemi bu kurulumda kullanılamıyor.");
    }
    const auto rung = co_await parts_.fleet->ring(request.device, true, kRingLimit);
    if (!rung) co_return std::unexpected(words_for(rung.error()));
    co_return Done();
}

Task<CommandResult<void>> Controller::answer(ipc::request::SetModule request) {
    const auto lock = co_await account_lock_.lock();
    if (!parts_.account.get()) co_return std::unexpected(kNoSession);
    if (!ui_core::allows_module_change(parts_.profile, request.module, request.enabled)) {
        co_return std::unexpected("Bu sürümde yalnız pil ve cihaz ayarları değiştirilebilir.");
    }
    co_return co_await parts_.settings->change_preferences(
        [request](const Preferences& now) -> Result<Preferences, std::string> {
            Preferences next = now;
            if (request.enabled) {
                next.modules.insert(request.module);
            } else {
                next.modules.erase(request.module);
            }
            return next;
        });
}

Task<CommandResult<void>> Controller::answer(ipc::request::SetCapability request) {
    const auto lock = co_await account_lock_.lock();
    co_return co_await set_capability({request.node, request.capability, request.enabled});
}

Task<CommandResult<void>> Controller::set_capability(ui_core::intent::SetCapability change) {
    auto now = situation();
    if (!now) co_return failure(now);
    co_return co_await parts_.settings->change_preferences(
        [&](const Preferences& preferences) { return with_capability(*now, preferences, change); });
}

Result<Preferences, std::string> Controller::with_capability(const Situation& now,
                                                             const Preferences& preferences,
                                                             ui_core::intent::SetCapability change) const {
    auto outcome = UiState::with_profile(parts_.profile, preferences)
                       .dispatch(std::move(change), now.fleet, {}, now.account.local.id, now.now);
    if (!outcome) return std::unexpected(outcome.error().text());
    return std::move(outcome->state.preferences);
}

}  // namespace pelisto::daemon
