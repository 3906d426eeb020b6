#include "daemon/controller.h"

#include "base/file.h"
#include "base/testing.h"
#include "daemon/consent.h"
#include "engine/testing.h"
#include "model/ids_testing.h"

#include <gtest/gtest.h>

namespace pelisto::daemon {
namespace {

using async::Task;
using model::SyncFeatureModule;
using ui_core::ReleaseProfile;

void play(Task<> test) {
    async::Loop(async::Loop::Time::Virtual).run(std::move(test));
}

struct Desk {
    explicit Desk(ReleaseProfile profile = ReleaseProfile::Full) {
        auto [sender, receiver] = async::queue<UiRequest>(1);
        windows.emplace(std::move(receiver));
        controller.emplace(Controller::Parts{
            .profile = profile,
            .consent = consent,
            .fleet = engine::FleetHandle{health.subscribe(), features.health()},
            .account = account.subscribe(),
            .windows = std::move(sender),
            .document = document.subscribe(),
            .refresh = refresh,
            .preferences_path = folder / "data/preferences.json",
            .preferences = async::Watch(ui_core::Preferences()),
        });
    }

    // Nothing for a success, else what the person reads.
    Task<std::string> ask(std::string request) {
        const auto done = co_await controller->execute(ipc::read_request(request).value());
        co_return done ? "" : done.error();
    }
    void sign_in() { account.set(test_account.context()); }
    std::string file() const {
        return read_file(controller->parts().preferences_path, 1000).value_or("none");
    }
    const model::ModuleSet& modules() const { return controller->parts().preferences.get().modules; }

    pelisto::testing::TestFolder folder;
    pelisto::testing::LogCapture log;
    std::shared_ptr<DesktopConsent> consent = std::make_shared<DesktopConsent>();
    async::Watch<engine::FleetHealth> health;
    engine::FeatureSupervisor features;
    engine::testing::TestAccount test_account;
    async::Watch<std::optional<engine::AccountContext>> account;
    async::Watch<json::Value> document;
    std::shared_ptr<async::Watch<async::Unit>> refresh = std::make_shared<async::Watch<async::Unit>>();
    std::optional<async::Receiver<UiRequest>> windows;
    std::optional<Controller> controller;
};

const std::string kDevice = "00000000000000000000000000000001";
const std::string kRing = R"({"op":"device_action","device":")" + kDevice + R"(","action":"ring"})";
const std::string kTerminalOff = R"({"op":"set_module","module":"terminal","enabled":false})";

Task<> refuse() {
    struct Case {
        std::string request;
        std::string answer;
    };
    Desk desk;
    for (const auto& [request, answer] : {
             Case{R"({"op":"snapshot"})", "Request is handled by the IPC server"},
             Case{R"({"op":"viewer_release","id":""})", "İzleyici kullanılamıyor."},
             Case{R"({"op":"google_sign_in"})", "Google istemcisi bu kurulumda yapılandırılmadı."},
             Case{R"({"op":"lock_all"})", "Fleet lock is unavailable"},
             Case{kRing, "Etkin masaüstü oturumu yok."},
             Case{kTerminalOff, "Etkin masaüstü oturumu yok."},
             Case{R"({"op":"answer_consent","id":1,"allow":true,"remember":false})",
                  "Consent request has expired"},
         }) {
        EXPECT_EQ(co_await desk.ask(request), answer) << request;
    }
    desk.sign_in();
    EXPECT_EQ(co_await desk.ask(kRing), "Filo henüz yüklenmedi.");
    EXPECT_EQ((co_await desk.controller->open_ssh({})).error(), "Terminal engine is unavailable");

    const json::Value setup = json::read_text<json::Value>(R"({"kind":"setup","step":"pam"})").value();
    EXPECT_EQ((co_await desk.controller->desktop_command("setup")).error(), "Geçersiz masaüstü komutu.");
    EXPECT_EQ((co_await desk.controller->desktop_command(setup)).error(), "Etkin masaüstü oturumu yok.");
}
TEST(Controller, SaysWhyNothingWasDone) {
    play(refuse());
}

Task<> open_windows() {
    Desk desk;
    for (const bool popup : {false, true}) {
        auto asked = async::start(desk.ask(popup ? R"({"op":"toggle_sync_manager"})" : R"({"op":"show"})"));
        auto request = co_await desk.windows->recv();
        EXPECT_EQ(request->popup, popup);
        request->reply.send(std::unexpected("Pencere açılamadı."));
        EXPECT_EQ(co_await asked, "Pencere açılamadı.");
    }
    auto unanswered = async::start(desk.ask(R"({"op":"show"})"));
    co_await desk.windows->recv();
    EXPECT_EQ(co_await unanswered, "Desktop window closed before applying command");
    desk.windows.reset();
    EXPECT_EQ(co_await desk.ask(R"({"op":"show"})"), "Desktop window is unavailable");
}
TEST(Controller, HasWindowsBroughtForward) {
    play(open_windows());
}

Task<> answer_consent() {
    Desk desk;
    desk.sign_in();
    auto peer = async::start(desk.consent->ask(model::device_id(1), "Masa", "terminal", "kabuk"));
    co_await async::yield();
    EXPECT_EQ(co_await desk.ask(R"({"op":"answer_consent","id":1,"allow":true,"remember":true})"),
              "Bu isteğe yalnız bir defalık izin verilebilir.");
    EXPECT_EQ(co_await desk.ask(R"({"op":"answer_consent","id":1,"allow":true,"remember":false})"), "");
    EXPECT_EQ(co_await peer, engine::ConsentAnswer::Allow);
}
TEST(Controller, PassesConsentOnOnce) {
    play(answer_consent());
}

Task<> switch_modules() {
    Desk desk;
    desk.sign_in();
    EXPECT_EQ(co_await desk.ask(R"({"op":"set_module","module":"terminal","enabled":true})"), "");
    EXPECT_EQ(desk.file(), "none");  // it was on

    auto refresh = desk.refresh->subscribe();
    EXPECT_EQ(co_await desk.ask(kTerminalOff), "");
    EXPECT_FALSE(desk.modules().contains(SyncFeatureModule::Terminal));
    EXPECT_EQ(desk.file(), json::write_text(desk.controller->parts().preferences.get()).value());
    EXPECT_TRUE(refresh.has_changed());

    const std::string camera_off = R"({"op":"set_module","module":"camera","enabled":false})";
    {
        const pelisto::testing::UnwritableFolder full(desk.folder / "data");
        EXPECT_EQ(co_await desk.ask(camera_off), "Could not persist UI preferences");
        EXPECT_TRUE(desk.modules().contains(SyncFeatureModule::Camera));
        EXPECT_TRUE(desk.log.contains("Could not save desktop preferences"));
    }

    // Whoever asked leaves while the file is written: what it then says holds here too.
    auto asked = async::start(desk.ask(camera_off));
    co_await async::yield();
    co_await async::yield();
    asked.stop();
    EXPECT_EQ(co_await desk.ask(R"({"op":"set_module","module":"audio","enabled":false})"), "");
    EXPECT_FALSE(desk.modules().contains(SyncFeatureModule::Camera));
    EXPECT_EQ(desk.file(), json::write_text(desk.controller->parts().preferences.get()).value());

    Desk small(ReleaseProfile::BatteryV1);
    small.sign_in();
    EXPECT_EQ(co_await small.ask(kTerminalOff), "Bu sürümde yalnız pil ve cihaz ayarları değiştirilebilir.");
}
TEST(Controller, KeepsPreferencesAsTheFileHasThem) {
    play(switch_modules());
}

}  // namespace
}  // namespace pelisto::daemon
