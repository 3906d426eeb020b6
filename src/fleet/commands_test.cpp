/*
 * Puts commands into a test cloud as documents and lets run_commands work through them for a
 * phone. What came of a command is read in four places: the calls that the ring action noted, the
 * documents still stored, the receipts, and the answers to requests. The receipts and the request
 * queue belong to the phone and not to the worker, so a test can end the worker and start another
 * on the same state. A change to the account's context needs such a new start, as a worker takes
 * the context by value.
 */
#include "fleet/commands.h"

#include "async/async.h"
#include "engine/testing.h"
#include "link/testing.h"
#include "model/command.h"

#include <string_view>
#include <vector>

#include <gmock/gmock.h>

namespace pelisto::fleet {
namespace {

using namespace std::chrono_literals;
using async::Task;
using cloud::testing::play;
using cloud::testing::TestFleet;
using engine::EngineError;
using engine::EngineResult;
using link::LinkLease;
using model::CommandType;
using model::device_id;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

const std::string kCommit = "POST documents:commit";

// Notes the call before it waits, so that an attempt cut off during `takes` is counted too.
Task<EngineResult<void>> ring(std::vector<bool>& rung, Duration takes, bool ringing) {
    rung.push_back(ringing);
    co_await async::sleep(takes);
    co_return EngineResult<void>();
}

// The second device, which can ring and has links, with its worker. The first one leaves commands for it.
struct Phone {
    explicit Phone(TestFleet& its_fleet) : fleet(its_fleet), account(fleet, 2) {
        account.context.local.fields.capabilities.insert(model::KnownCapability("find.ring"));
        account.context.link = links;
        start();
    }

    // The action reads `takes` through `this` at each call, so a test can change it while the
    // worker runs.
    void start() {
        const RingAction action = [this](bool ringing) { return ring(rung, takes, ringing); };
        worker = async::start(run_commands(account.context, action, receipts, requests.second));
    }

    // `age` moves only the creation back; the expiry counts from now. With 60s and 10s, the
    // command was given 10 seconds ago and still has 60 to live.
    void leave(const std::string& id, CommandType type, Duration lifetime = 60s, Duration age = 0s,
               int from = 1) {
        const Timestamp now = async::utc_now();
        fleet.put("commands/" + id, model::CommandFields{.type = type,
                                                         .from = device_id(from),
                                                         .to = device_id(2),
                                                         .created_at = now - age,
                                                         .expire_at = now + lifetime});
    }
    bool is_stored(const std::string& id) const { return !fleet.stored("commands/" + id).empty(); }

    async::Answer<EngineResult<LinkLease>> ask(std::string id) {
        auto [reply, answer] = async::one_shot<EngineResult<LinkLease>>();
        CommandRequest request(std::move(id), std::move(reply));
        requests.first.try_send(request);
        // A structured binding isn't moved from on return by itself, hence the explicit move.
        return std::move(answer);
    }

    // Three layers become one word: no answer at all is "closed", an error gives its text, and a
    // lease is "a link" or, where it is null, "done".
    Task<std::string> outcome(std::string id) {
        const auto result = co_await ask(std::move(id));
        if (!result) co_return "closed";
        if (!*result) co_return result->error().text();
        co_return **result ? "a link" : "done";
    }

    TestFleet& fleet;
    engine::testing::TestAccount account;
    std::shared_ptr<link::testing::PlayedLinks> links = std::make_shared<link::testing::PlayedLinks>();
    std::vector<bool> rung;
    Duration takes{};  // to ring
    CommandReceipts receipts;
    std::pair<async::Sender<CommandRequest>, async::Receiver<CommandRequest>> requests =
        async::queue<CommandRequest>(64);
    // Last, so that it is destroyed first: the worker refers to the receipts, the requests and,
    // through its action, this object.
    std::optional<async::Running<EngineResult<void>>> worker;
};

Task<> ring_a_phone(TestFleet& fleet) {
    Phone phone(fleet);
    phone.leave("a", CommandType::Ring);
    co_await async::sleep(6s);
    EXPECT_THAT(phone.rung, ElementsAre(true));
    EXPECT_FALSE(phone.is_stored("a"));

    // Given 10 seconds ago, which is 4 seconds before "a" was, so it is void. It must be deleted
    // all the same.
    phone.leave("b", CommandType::StopRing, 60s, 10s);
    co_await async::sleep(6s);
    EXPECT_THAT(phone.rung, ElementsAre(true)) << "given before the other";
    EXPECT_FALSE(phone.is_stored("b"));

    // Its deletion fails, and then the worker itself.
    fleet.cloud().refuse(kCommit, 503, "UNAVAILABLE", 2);
    phone.leave("c", CommandType::StopRing);
    co_await async::sleep(6s);
    phone.worker.reset();
    EXPECT_TRUE(phone.is_stored("c"));
    phone.start();
    co_await async::sleep(11s);
    // One `false` from two workers: the first had carried "c" out, and its receipt left the second
    // with nothing but the deletion.
    EXPECT_THAT(phone.rung, ElementsAre(true, false));
    EXPECT_FALSE(phone.is_stored("c"));

    // Longer than the command lives, so that no attempt can end well.
    phone.takes = 1h;
    phone.leave("d", CommandType::Ring, 30s);
    co_await async::sleep(2min);
    EXPECT_THAT(phone.rung, ElementsAre(true, false, true, true, true)) << "until it expired";
    // 149 seconds have passed since the start, and the last command to expire was "c", at 72.
    EXPECT_THAT(phone.receipts.receipts, IsEmpty());
}

TEST(Commands, RingOnce) {
    play(ring_a_phone);
}

Task<> refuse_commands(TestFleet& fleet) {
    Phone phone(fleet);
    // A command that isn't there counts as carried out, without a link.
    EXPECT_EQ(co_await phone.outcome("missing"), "done");
    EXPECT_EQ(co_await phone.outcome("../devices/x"),
              EngineError(cloud::CloudFailure::invalid_input("Firestore document ID")).text());
    // Device 3 isn't in the fleet. That is a temporary failure, unlike the wrong target below.
    phone.leave("stranger", CommandType::Ring, 60s, 0s, 3);
    EXPECT_EQ(co_await phone.outcome("stranger"), "Temporary failure: command sender unavailable");
    const Timestamp now = async::utc_now();
    fleet.put("commands/other", model::CommandFields{.type = CommandType::Ring,
                                                     .from = device_id(2),
                                                     .to = device_id(1),
                                                     .created_at = now,
                                                     .expire_at = now + 60s});
    EXPECT_EQ(co_await phone.outcome("other"), "Local setup: command target or lifetime");
    EXPECT_THAT(phone.rung, IsEmpty());
    phone.leave("ring", CommandType::Ring);
    EXPECT_EQ(co_await phone.outcome("ring"), "done");

    // The running worker has its own context, so what is taken away here counts from the next
    // start.
    phone.account.context.link = nullptr;
    phone.account.context.local.fields.capabilities = {};
    phone.start();
    phone.leave("deaf", CommandType::Ring);
    EXPECT_EQ(co_await phone.outcome("deaf"), "Local setup: local device does not ring");
    phone.leave("wake", CommandType::Wake);
    EXPECT_EQ(co_await phone.outcome("wake"), "Local setup: wake requires a local link");
    EXPECT_TRUE(phone.is_stored("wake"));
}

TEST(Commands, ThatCanNotBeCarriedOutSayWhy) {
    play(refuse_commands);
}

Task<> wake_a_phone(TestFleet& fleet) {
    Phone phone(fleet);
    phone.links->takes = 10s;
    phone.leave("a", CommandType::Wake);
    std::vector<async::Answer<EngineResult<LinkLease>>> answers;
    // While the link is being made, 16 may wait for it; the 17th is turned away.
    for (int i = 0; i < 17; ++i) answers.push_back(phone.ask("a"));
    EXPECT_EQ((co_await answers.back())->error(),
              EngineError(EngineError::Temporary("WAKE waiters are full")));
    answers.pop_back();
    {
        std::vector<LinkLease> leases;
        for (auto& answer : answers) leases.push_back((co_await answer)->value());
        EXPECT_THAT(leases, ::testing::Each(::testing::NotNull()));
        EXPECT_EQ(phone.links->links.at(device_id(1))->leases(), 16);
    }
    EXPECT_EQ(phone.links->links.at(device_id(1))->leases(), 0);
    EXPECT_EQ(phone.links->wakes, 1);
    EXPECT_FALSE(phone.is_stored("a"));
    // The document is gone, but the receipt still names the peer, whose link is there.
    EXPECT_NE((co_await phone.ask("a"))->value(), nullptr) << "it has a receipt";
    co_await phone.links->shutdown();
    EXPECT_EQ((co_await phone.ask("a"))->value(), nullptr);

    // Nobody answers: each attempt lasts 30 seconds, the last one until the command expires.
    phone.links->takes = 1h;
    phone.leave("b", CommandType::Wake, 50s);
    const async::Instant start = async::MonoClock::now();
    // The second attempt would last until 60 seconds, but the command ends at 50.
    for (const Duration end : {30s, 50s}) {
        EXPECT_EQ((co_await phone.ask("b"))->error(),
                  EngineError(EngineError::Temporary("WAKE link timed out")));
        EXPECT_EQ(async::MonoClock::now() - start, end);
    }
    phone.links->takes = 0s;
    phone.links->refusal = link::LinkError::Revoked;
    phone.leave("c", CommandType::Wake);
    EXPECT_EQ((co_await phone.ask("c"))->error(), EngineError(link::LinkError(link::LinkError::Revoked)));
    EXPECT_TRUE(phone.is_stored("c"));
}

TEST(Commands, MakeOneLinkForAllThatWaitForIt) {
    play(wake_a_phone);
}

}  // namespace
}  // namespace pelisto::fleet
