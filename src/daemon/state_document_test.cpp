#include "daemon/state_document.h"

#include "daemon/consent.h"

#include <chrono>

#include <gtest/gtest.h>

namespace pelisto::daemon {
namespace {

using namespace std::chrono_literals;
using async::Task;
using engine::EngineError;
using engine::FeatureState;
using engine::FleetHealth;

struct Sources {
    explicit Sources(bool has_fleet = true) {
        Controller::Parts parts{
            .profile = ui_core::ReleaseProfile::BatteryV1,
            .consent = std::make_shared<DesktopConsent>(),
            .account = account.subscribe(),
            .windows = async::queue<UiRequest>(1).first,
            .document = document.subscribe(),
            .refresh = refresh,
            .preferences = async::Watch<ui_core::Preferences>(),
        };
        if (has_fleet) parts.fleet = engine::FleetHandle{fleet.subscribe(), fleet_features.health()};
        controller = std::make_shared<Controller>(std::move(parts));
    }
    Observers observers() const { return {.features = features.health(), .sign_in = sign_in.subscribe()}; }

    engine::FeatureSupervisor features;
    async::Watch<SignIn::Status> sign_in;
    async::Watch<FleetHealth> fleet;
    engine::FeatureSupervisor fleet_features;
    async::Watch<std::optional<engine::AccountContext>> account;
    std::shared_ptr<async::Watch<async::Unit>> refresh = std::make_shared<async::Watch<async::Unit>>();
    async::Watch<json::Value> document;
    std::shared_ptr<Controller> controller;
};

std::string text(const json::Value& document) {
    return json::write_text(document).value();
}

// What the document says in the place of the fleet.
std::string told(const json::Value& document) {
    std::string text;
    for (const char* key : {"status", "message", "canSignIn"}) {
        if (const json::Value* value = document.find(key)) text += json::write_text(*value).value() + " ";
    }
    return text;
}

TEST(StateDocument, TellsWhereTheFleetIs) {
    struct Case {
        FleetHealth fleet;
        SignIn::Status sign_in;
        std::string told;
    };
    Sources sources;
    for (const auto& [fleet, sign_in, expected] : {
             Case{{.state = FleetHealth::Stopped}, {}, R"("stopped" )"},
             Case{{.state = FleetHealth::SignedOut}, {}, R"("signed_out" true )"},
             Case{{.state = FleetHealth::SignedOut},
                  SignIn::Running(),
                  R"("signed_out" "Google oturumunu tarayıcıda tamamlayın." )"},
             Case{{.state = FleetHealth::SignedOut},
                  SignIn::Failed("Açılmadı."),
                  R"("signed_out" "Açılmadı." true )"},
             Case{{.state = FleetHealth::Connecting}, SignIn::Failed("Açılmadı."), R"("loading" )"},
             Case{{.state = FleetHealth::Running}, {}, R"("loading" )"},
             Case{{.state = FleetHealth::Failed, .error = EngineError::LocalIdentityRevoked()},
                  {},
                  R"("error" "Local identity was revoked" )"},
         }) {
        sources.fleet.set(fleet);
        sources.sign_in.set(sign_in);
        EXPECT_EQ(told(state_document(sources.observers(), *sources.controller)), expected);
    }
    sources.fleet.set({.state = FleetHealth::SignedOut});
    EXPECT_EQ(told(state_document({.features = sources.features.health()}, *sources.controller)),
              R"("signed_out" "Google istemcisi bu kurulumda yapılandırılmadı." )");

    const Sources none(false);
    EXPECT_EQ(
        text(state_document({.features = none.features.health(), .message = "Ayar yok."}, *none.controller)),
        R"({"batteries":[],"devices":[],"edition":"battery","features":{},"message":"Ayar yok.",)"
        R"("schemaVersion":1,"status":"error",)"
        R"("summary":{"charging":false,"lowestLevel":null,"offlineCount":0}})");
}

TEST(StateDocument, TellsTheHealthOfFeatures) {
    Sources sources;
    sources.features.set("ipc", {.state = FeatureState::Stopped});
    sources.features.set("credentials", {.state = FeatureState::Restarting,
                                         .error = EngineError::Temporary("later"),
                                         .restarts = 2,
                                         .retry_in = 1500ms});
    sources.fleet_features.set("ipc", {.restarts = 1});
    const json::Value document = state_document(sources.observers(), *sources.controller);
    EXPECT_EQ(text(*document.find("features")),
              R"({"credentials":{"error":"Temporary failure: later","restarts":2,"retryInMs":1500,)"
              R"("state":"restarting"},)"
              R"("ipc":{"error":null,"restarts":1,"retryInMs":null,"state":"running"}})");
}

Task<> follow_sources() {
    auto sources = std::make_unique<Sources>();
    async::Watch<json::Value> published;
    auto reader = published.subscribe();
    const auto status = [&] { return *reader.get_and_mark().find("status")->as<std::string>(); };
    const auto within = [&](Duration time) { return async::with_timeout(time, reader.changed()); };
    Observers observers = sources->observers();
    const auto running = async::start(observers.run(sources->controller, published));

    EXPECT_TRUE(co_await within(1ms));
    EXPECT_EQ(status(), "stopped");
    sources->refresh->set({});
    EXPECT_FALSE(co_await within(1h));  // nothing new

    sources->fleet.set({.state = FleetHealth::SignedOut});
    EXPECT_TRUE(co_await within(1ms));
    EXPECT_EQ(status(), "signed_out");

    // One source after the other goes, and the rest is still heard.
    const auto controller = sources->controller;
    const auto refresh = sources->refresh;
    sources.reset();
    EXPECT_FALSE(co_await within(1h));
}
TEST(Observers, PublishWhatIsNewAtOnce) {
    async::Loop(async::Loop::Time::Virtual).run(follow_sources());
}

}  // namespace
}  // namespace pelisto::daemon
