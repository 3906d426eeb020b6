#include "daemon/controller.h"

#include "async/blocking.h"
#include "base/file.h"
#include "base/log.h"
#include "daemon/consent.h"
#include "daemon/sign_in.h"
#include "ipc/desktop_command.h"

#include <string_view>
#include <utility>

namespace pelisto::daemon {

using async::Task;
using ipc::CommandResult;

namespace {

constexpr std::string_view kTarget = "pelisto_desktop_platform::daemon";

constexpr const char* kNoSession = "Etkin masaüstü oturumu yok.";
constexpr const char* kNoFleet = "Filo kullanılamıyor.";
constexpr const char* kFleetNotLoaded = "Filo henüz yüklenmedi.";
constexpr const char* kNotInThisRelease = "Bu sürümde yalnız pil ve cihaz ayarları değiştirilebilir.";
constexpr const char* kNotInstalled = "Bu masaüstü işlemi bu kurulumda kullanılamıyor.";

FileResult save(const std::filesystem::path& path, const ui_core::Preferences& preferences) {
    FileResult saved = make_folder(path.parent_path());
    if (saved) saved = replace_file(path, json::write_text(preferences).value());
    if (!saved) {
        log::warn(kTarget, "Could not save desktop preferences", {{"error", saved.error().message()}});
    }
    return saved;
}

}  // namespace

struct Controller::State {
    Parts parts;
    async::Mutex changing;  // held from the first look at the preferences until they are changed
};

// Changed preferences on their way to the disk. They count once the file has them, also if whoever asked has
// gone meanwhile: so this lives as long as the work on the disk.
struct Controller::Change {
    std::shared_ptr<State> state;
    async::Mutex::Guard lock;
    ui_core::Preferences next;
    bool saved = false;

    Change(std::shared_ptr<State> its_state, async::Mutex::Guard its_lock, ui_core::Preferences its_next)
        : state(std::move(its_state)),
          lock(std::move(its_lock)),
          next(std::move(its_next)) {}
    Change(const Change&) = delete;
    Change& operator=(const Change&) = delete;
    ~Change() {
        if (!saved) return;
        state->parts.preferences.set(std::move(next));
        state->parts.refresh->set({});
    }
};

Controller::Controller(Parts parts) : state_(std::make_shared<State>(std::move(parts))) {}

const Controller::Parts& Controller::parts() const {
    return state_->parts;
}

Task<CommandResult<void>> Controller::execute(ipc::Request request) {
    namespace request_is = ipc::request;
    if (std::holds_alternative<request_is::Show>(request)) co_return co_await present(false);
    if (std::holds_alternative<request_is::ToggleSyncManager>(request)) co_return co_await present(true);
    if (std::holds_alternative<request_is::GoogleSignIn>(request)) co_return start_google_sign_in();
    if (std::holds_alternative<request_is::LockAll>(request)) co_return co_await lock_all();
    if (std::holds_alternative<request_is::DeviceAction>(request) ||
        std::holds_alternative<request_is::SetCapability>(request)) {
        co_return refuse_without_fleet();
    }
    if (const auto* answer = std::get_if<request_is::AnswerConsent>(&request)) {
        co_return answer_consent(*answer);
    }
    if (const auto* wanted = std::get_if<request_is::SetModule>(&request)) {
        co_return co_await set_module(*wanted);
    }
    if (std::holds_alternative<request_is::ViewerInput>(request) ||
        std::holds_alternative<request_is::ViewerRelease>(request)) {
        co_return std::unexpected("İzleyici kullanılamıyor.");
    }
    co_return std::unexpected("Request is handled by the IPC server");
}

Task<CommandResult<json::Value>> Controller::desktop_command(json::Value command) {
    if (!json::read_tree<ipc::DesktopCommand>(command)) {
        co_return std::unexpected("Geçersiz masaüstü komutu.");
    }
    const json::Value* desktop = parts().document.get().find("desktop");
    co_return std::unexpected(desktop && !desktop->is_null() ? kNotInstalled : kNoSession);
}

Task<CommandResult<std::unique_ptr<ipc::SshStream>>> Controller::open_ssh(model::DeviceId) {
    co_return std::unexpected("Terminal engine is unavailable");
}

Task<CommandResult<void>> Controller::present(bool popup) {
    auto [reply, answer] = async::one_shot<Done>();
    const bool sent = co_await state_->parts.windows.send({std::move(reply), popup});
    if (!sent) co_return std::unexpected("Desktop window is unavailable");
    const std::optional<Done> done = co_await answer;
    co_return done.value_or(std::unexpected("Desktop window closed before applying command"));
}

CommandResult<void> Controller::start_google_sign_in() {
    if (!parts().sign_in) return std::unexpected("Google istemcisi bu kurulumda yapılandırılmadı.");
    return parts().sign_in->request();
}

Task<CommandResult<void>> Controller::lock_all() {
    if (!parts().lock_fleet) co_return std::unexpected("Fleet lock is unavailable");
    co_return co_await parts().lock_fleet(parts().account.get(), parts().preferences.get());
}

// Nothing can be done with devices that nobody knows.
CommandResult<void> Controller::refuse_without_fleet() const {
    if (!parts().fleet) return std::unexpected(kNoFleet);
    return std::unexpected(parts().account.get() ? kFleetNotLoaded : kNoSession);
}

CommandResult<void> Controller::answer_consent(const ipc::request::AnswerConsent& answer) {
    if (answer.remember) return std::unexpected("Bu isteğe yalnız bir defalık izin verilebilir.");
    const auto decision = answer.allow ? engine::ConsentAnswer::Allow : engine::ConsentAnswer::Deny;
    if (parts().account.get() && parts().consent->answer(answer.id, decision)) return {};
    return std::unexpected("Consent request has expired");
}

Task<CommandResult<void>> Controller::set_module(ipc::request::SetModule wanted) {
    async::Mutex::Guard lock = co_await state_->changing.lock();
    if (!parts().account.get()) co_return std::unexpected(kNoSession);
    if (parts().profile == ui_core::ReleaseProfile::BatteryV1) co_return std::unexpected(kNotInThisRelease);

    ui_core::Preferences next = parts().preferences.get();
    if (wanted.enabled) {
        next.modules.insert(wanted.module);
    } else {
        next.modules.erase(wanted.module);
    }
    if (next == parts().preferences.get()) co_return {};

    auto change = std::make_shared<Change>(state_, std::move(lock), std::move(next));
    const FileResult saved = co_await async::run_blocking([change = std::move(change)] {
        const FileResult result = save(change->state->parts.preferences_path, change->next);
        change->saved = result.has_value();
        return result;
    });
    if (!saved) co_return std::unexpected("Could not persist UI preferences");
    co_return {};
}

}  // namespace pelisto::daemon
