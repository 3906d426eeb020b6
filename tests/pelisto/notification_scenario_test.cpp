/*
 * Plays a phone that sends one notification to a real computer and follows it in the state
 * document of the daemon. The phone joins the account, both sides wait until they know each other,
 * and a communication engine in the test then sends over the phone's links. Switching the module
 * off must hide the notification, and switching it on must bring it back.
 */
#include "async/async.h"
#include "communication/testing.h"
#include "ipc/client.h"
#include "tests/pelisto/played_device.h"
#include "tests/pelisto/two_computers.h"

#include <gtest/gtest.h>

namespace pelisto {
namespace {

using async::Task;
using communication::testing::PlayedPhone;

constexpr model::KnownCapability kSource = "notifications.source";
constexpr model::KnownCapability kSink = "notifications.sink";

Task<> read_the_phones_notifications() {
    platform::testing::TestKeyring keyring;
    small_cloud::SmallCloud cloud;
    const small_cloud::HttpServer server(cloud);
    testing::Computer computer(PELISTO_FULL_PROGRAM, "Masa", server.host());
    co_await computer.begin(cloud, std::nullopt, {kSink});
    // Its identifier is 32 zeros, and no other is lower, so the phone is the one that connects.
    testing::PlayedDevice device('0', "Telefon", {kSource});
    co_await device.join(cloud);
    // Waits until the phone sees itself and the computer. `get_and_mark` marks the list as seen,
    // so `changed` waits for a newer one.
    auto devices = device.devices.subscribe();
    while (devices.get_and_mark().size() < 2) co_await devices.changed();
    co_await computer.desk.state(
        [](const json::Value& document) {  // or it turns the phone away as a stranger
            return json::write_text(document).value().contains("Telefon");
        });

    const auto phone = std::make_shared<PlayedPhone>();
    const communication::CommunicationEngine engine(PlayedPhone::ports(phone));
    // Declared after the engine and the list of devices that it uses, so it is destroyed before
    // them.
    const auto running = async::start(engine.feature().run({.account = std::string(small_cloud::kAda.user_id),
                                                            .local = device.record,
                                                            .repository = *device.account,
                                                            .devices = devices,
                                                            .link = device.links}));
    communication::SourceNotification notification{.source_key = "1"};
    notification.notification.set_package_name("chat");
    notification.notification.set_title("Grace");
    phone->notify(notification);
    // Waits for "Grace" to appear among the notifications, or to be gone from them. A document
    // without a `notifications` member satisfies neither wait, so a missing list doesn't pass for
    // a hidden notification.
    const auto see = [&](bool is_shown) {
        return computer.desk.state([is_shown](const json::Value& document) {
            const json::Value* all = document.find("notifications");
            return all && json::write_text(*all).value().contains("Grace") == is_shown;
        });
    };
    co_await see(true);
    // Off comes first, as the notification is on show now. The phone notifies just once, above, so
    // what returns after switching on is that same notification.
    for (const bool enabled : {false, true}) {
        const auto switched = co_await ipc::request_action(
            computer.desk.socket,
            ipc::request::SetModule{.module = model::SyncFeatureModule::Communication, .enabled = enabled});
        EXPECT_TRUE(switched);
        co_await see(enabled);
    }
}
TEST(Notifications, OfThePhoneAreShown) {
    async::Loop().run(read_the_phones_notifications());
}

}  // namespace
}  // namespace pelisto
