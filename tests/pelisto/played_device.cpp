/*
 * Acts as a further device of the account inside the test process, with real links but no daemon.
 * `join` signs in, binds the links, registers the device and then starts `follow`, which passes
 * each new list of the account's devices to the links and to `devices`. `account` and `links` are
 * empty until `join` has got that far, so a test has to await it before using them.
 */
#include "tests/pelisto/played_device.h"

#include "base/random.h"
#include "cloud/repository_reads.h"
#include "cloud/repository_writes.h"
#include "cloud/testing.h"
#include "link/quic_link_session.h"

#include <gtest/gtest.h>

namespace pelisto::testing {

using async::Task;

namespace {

// Makes a new random seed at each call and stores none, so a device that is played again has
// another endpoint key.
Task<link::LinkResult<Ed25519Seed>> new_key() {
    co_return random_bytes<32>().value();
}

}  // namespace

// The digit is repeated 32 times to form the identifier, so a test chooses with it which of two
// devices is the lower one. Two devices in one account need different digits.
PlayedDevice::PlayedDevice(char digit, std::string name, model::CapabilitySet capabilities)
    : record(model::DeviceId::parse(std::string(32, digit)).value(),
             {.name = std::move(name), .app_version = "1.0", .capabilities = std::move(capabilities)}) {
    // Added whatever the caller asks for, since a played device is there to be linked.
    record.fields.capabilities.insert(model::kPeerLink);
}

Task<> PlayedDevice::join(small_cloud::SmallCloud& cloud) {
    const auto session = std::make_shared<cloud::FirebaseAuthSession>(
        cloud::testing::small_cloud_config(), std::make_shared<cloud::testing::DirectTransport>(cloud),
        nullptr);
    co_await session->sign_in_with_google_id_token(cloud.provider.id_token(small_cloud::kAda));
    account =
        cloud::FirestoreFleetRepository::create(session, record.id, std::string(small_cloud::kAda.user_id))
            .value();
    // Binding comes before registering, because the record publishes the endpoint key of these
    // links as its `node_id`.
    links = (co_await link::QuicLinkSession::bind({.local = {.device_id = record.id,
                                                             .app_version = "1.0",
                                                             .capabilities = record.fields.capabilities,
                                                             .protocol_version = 1}},
                                                  {.key = new_key}))
                .value();
    record.fields.node_id = links->endpoint_key();
    record.fields.created_at = record.fields.last_seen_at = async::utc_now();
    const auto registered = co_await cloud::upsert_device(*account, record);
    EXPECT_TRUE(registered);
    // Last, as `follow` uses both the account and the links.
    following_.emplace(async::start(follow()));
}

Task<> PlayedDevice::follow() {
    auto fleets = cloud::devices(*account);
    while (auto fleet = co_await fleets.next()) {
        // The links get the list first, so whoever sees a device in `devices` can rely on the
        // links having been told of it.
        co_await links->replace_fleet(fleet->value());
        devices.set(fleet->value());
    }
}

}  // namespace pelisto::testing
