/*
 * Carries out the commands that other devices send to this one, to ring or to make a link, and
 * deletes each from the cloud when it is done. Commands come from the cloud's list, which is gone
 * through again at every period, or by id through the request queue, and both ways meet in submit.
 * A ring is applied on the spot, while a wake runs as a task of its own and is completed in
 * finish_wake. A receipt is written before the deletion, so that a command whose deletion failed
 * is not carried out twice.
 */
#include "fleet/commands.h"

#include "async/async.h"
#include "async/first_of.h"
#include "base/log.h"
#include "cloud/repository_commands.h"
#include "cloud/repository_reads.h"
#include "fleet/watched_list.h"
#include "model/command.h"

#include <algorithm>
#include <chrono>
#include <exception>
#include <memory>
#include <string_view>
#include <vector>

namespace pelisto::fleet {

using async::on;
using async::Task;
using async::when;
using engine::EngineError;
using engine::EngineResult;
using link::LinkLease;
using link::PeerLink;
using model::CommandType;
using model::FleetCommand;

namespace {

using namespace std::chrono_literals;

constexpr std::string_view kTarget = "pelisto_engine::fleet::commands";
// Also how long a command that failed waits for its next try, as long as the cloud still lists it.
constexpr Duration kPeriod = 5s;
constexpr Duration kRingLimit = 10s;
constexpr Duration kWakeLimit = 30s;
constexpr std::size_t kMostWakes = 64;
constexpr std::size_t kMostWaiters = 16;  // for one link

// Who waits for a command; nobody for those that come from the cloud by themselves.
using CommandReply = async::Reply<EngineResult<LinkLease>>;
using Waiter = std::optional<CommandReply>;

// A failure is logged even if nobody waits, since for commands from the cloud's list that is the
// only trace of it.
void respond(Waiter waiter, EngineResult<LinkLease> result) {
    if (!result) {
        log::warn(kTarget, "Fleet command was not completed", {{"permanent", result.error().is_permanent()}});
    }
    if (waiter) waiter->send(std::move(result));
}

// A link that another device has asked for.
struct Wake {
    // Travels with the link, because finish_wake needs the id to find the waiters and the sender
    // to write the receipt.
    FleetCommand command;
    EngineResult<std::shared_ptr<PeerLink>> link;
};

// Takes the session and the command by value, since the task goes on after start_wake has
// returned.
Task<Wake> wake(std::shared_ptr<link::LinkSession> session, FleetCommand command, Duration limit) {
    log::info(kTarget, "Processing WAKE command");
    auto link = co_await async::with_timeout(limit, session->on_wake(command.fields.from));
    // Empty means that the time ran out. An error of on_wake itself is inside the value and passes
    // through below.
    if (!link)
        co_return Wake(std::move(command), std::unexpected(EngineError::Temporary("WAKE link timed out")));
    co_return Wake(std::move(command), *std::move(link));
}

class Worker {
public:
    Worker(engine::AccountContext account, RingAction ring, CommandReceipts& receipts)
        : account_(std::move(account)),
          ring_(std::move(ring)),
          memory_(receipts) {}

    Task<EngineResult<void>> run(async::Receiver<CommandRequest>& requests);

private:
    Task<> submit_pending();
    Task<> push(std::optional<CommandRequest> request);
    Task<> submit(FleetCommand command, Waiter waiter);
    EngineResult<void> validate(const FleetCommand& command) const;
    Task<EngineResult<LinkLease>> apply_ring(FleetCommand command);

    void start_wake(FleetCommand command, Waiter waiter);
    Task<> finish_wake(async::Outcome<Wake> ended);

    void record(const FleetCommand& command, std::optional<model::DeviceId> peer);
    Task<EngineResult<LinkLease>> ack(std::string id);
    LinkLease lease(const CommandReceipts::Receipt& receipt) const;

    engine::AccountContext account_;
    RingAction ring_;
    // Belongs to the caller, so the receipts outlast this worker, while the members below start
    // empty with each new one.
    CommandReceipts& memory_;
    std::vector<FleetCommand> pending_;                         // what the cloud holds for this device
    // An entry is there exactly as long as the wake runs, even with no waiters in it, and so keeps
    // a second one from being started for the same command.
    std::map<std::string, std::vector<CommandReply>> waiters_;  // of each link that is being made
    async::TaskSet<Wake> wakes_;
};

Task<EngineResult<void>> Worker::run(async::Receiver<CommandRequest>& requests) {
    auto commands = cloud::commands_for(account_.repository, account_.local.id);
    async::Interval period(kPeriod);
    bool is_asked = true;
    bool is_away = false;
    EngineResult<void> followed;
    while (followed) {
        // The loop ends only when following the cloud's list fails. Failures of single commands go
        // to their waiters or to the log.
        co_await async::first_of_fair(
            on(commands.next(),
               [&](auto list) {
                   auto news = snapshot(std::move(list), is_away);
                   if (!news) followed = failure(news);
                   // Without a new list the old one stays and is tried further.
                   if (!news || !*news) return;
                   pending_ = **std::move(news);
                   period = async::Interval(kPeriod);  // due now
               }),
            on(when(is_asked, requests.recv()),
               [&](auto request) {
                   // A closed queue would be ready again and again, so it is left out from then
                   // on, and the cloud's list is still served.
                   is_asked = request.has_value();
                   return push(std::move(request));
               }),
            on(wakes_.next(), [this](auto ended) { return finish_wake(std::move(ended)); }),
            on(period.tick(), [this] { return submit_pending(); }));
    }
    co_return followed;
}

// One that was carried out but could not be deleted comes here again, for the deletion alone.
Task<> Worker::submit_pending() {
    const Timestamp now = account_.repository.now();
    // A receipt may go as soon as its command expires, because validate refuses the command from
    // that same moment and it can't be carried out again.
    std::erase_if(memory_.receipts, [&](const auto& entry) { return entry.second.expire_at <= now; });
    for (const FleetCommand& command : pending_) {
        const auto receipt = memory_.receipts.find(command.id);
        const bool is_done = receipt != memory_.receipts.end() && receipt->second.acked;
        if (command.fields.expire_at > now && !is_done) co_await submit(command, std::nullopt);
    }
}

Task<> Worker::push(std::optional<CommandRequest> request) {
    // Whoever asked may have given up while the request was in the queue.
    if (!request || !request->reply.wanted()) co_return;
    // Looked up before the cloud is read, since a command that is done may already be deleted
    // there.
    if (memory_.receipts.contains(request->command_id)) {
        co_return respond(std::move(request->reply), co_await ack(request->command_id));
    }
    auto command = co_await cloud::read_command(account_.repository, request->command_id);
    if (!command) co_return respond(std::move(request->reply), failure(command));
    // A command that no longer exists counts as done, only without a link.
    if (!*command) co_return respond(std::move(request->reply), LinkLease());
    co_await submit(**std::move(command), std::move(request->reply));
}

Task<> Worker::submit(FleetCommand command, Waiter waiter) {
    if (auto valid = validate(command); !valid) co_return respond(std::move(waiter), failure(valid));
    // Already carried out, so only the deletion is left to do, if that.
    if (memory_.receipts.contains(command.id)) {
        co_return respond(std::move(waiter), co_await ack(command.id));
    }
    if (command.fields.type == CommandType::Wake) co_return start_wake(std::move(command), std::move(waiter));
    respond(std::move(waiter), co_await apply_ring(std::move(command)));
}

EngineResult<void> Worker::validate(const FleetCommand& command) const {
    if (command.fields.to != account_.local.id || account_.repository.now() >= command.fields.expire_at) {
        return std::unexpected(EngineError::LocalSetup("command target or lifetime"));
    }
    const auto& devices = account_.devices.get();
    const auto sender = std::ranges::find(devices, command.fields.from, &model::DeviceRecord::id);
    if (sender == devices.end() || sender->fields.revoked) {
        // Only temporary, since the sender may still turn up in the device list, which is read
        // anew at each try.
        return std::unexpected(EngineError::Temporary("command sender unavailable"));
    }
    return {};
}

Task<EngineResult<LinkLease>> Worker::apply_ring(FleetCommand command) {
    if (!account_.local.has("find.ring")) {
        co_return std::unexpected(EngineError::LocalSetup("local device does not ring"));
    }
    if (!ring_) co_return std::unexpected(EngineError::LocalSetup("ring port missing"));
    // Rings are ordered by creation time, and by id where that is equal. If a stop from 10:00:05
    // was applied, a ring from 10:00:00 that arrives later is skipped, but still recorded and
    // deleted.
    const std::pair given(command.fields.created_at, command.id);
    if (memory_.last_ring < given) {
        const bool ringing = command.fields.type == CommandType::Ring;
        auto applied = co_await async::with_timeout(kRingLimit, ring_(ringing));
        if (!applied) co_return std::unexpected(EngineError::Temporary("ring timed out"));
        if (!*applied) co_return failure(*applied);
        // Set only after success, so a ring that timed out or failed can be tried again.
        memory_.last_ring = given;
        log::info(kTarget, "Ring command applied", {{"ringing", ringing}});
    }
    record(command, std::nullopt);
    co_return co_await ack(command.id);
}

// ---- Links that others ask for ----

void Worker::start_wake(FleetCommand command, Waiter waiter) {
    if (const auto running = waiters_.find(command.id); running != waiters_.end()) {
        std::vector<CommandReply>& others = running->second;
        // Those who gave up are removed first, so that they don't take places from the one who
        // comes now.
        std::erase_if(others, [](const CommandReply& other) { return !other.wanted(); });
        // The cloud's list brings the command again at every period while its wake is running, and
        // then there is nothing to add.
        if (!waiter) return;
        if (others.size() < kMostWaiters) {
            others.push_back(*std::move(waiter));
        } else {
            respond(std::move(waiter), std::unexpected(EngineError::Temporary("WAKE waiters are full")));
        }
        return;
    }

    std::optional<EngineError> refused;
    if (!account_.link) refused = EngineError::LocalSetup("wake requires a local link");
    if (wakes_.size() >= kMostWakes) refused = EngineError::Temporary("WAKE queue is full");
    // Neither an entry nor a receipt is left behind, so the command can be tried anew at the next
    // period.
    if (refused) {
        respond(std::move(waiter), std::unexpected(*refused));
        log::warn(kTarget, "WAKE dispatch deferred", {{"error", refused->text()}});
        return;
    }
    // Creates the entry even if nobody waits, and finish_wake relies on it.
    std::vector<CommandReply>& waiting = waiters_[command.id];
    if (waiter) waiting.push_back(*std::move(waiter));
    // The wake gets no more time than the command has left: 12 seconds give 12, ten minutes give
    // 30 seconds, and a command that has expired meanwhile gives 0.
    const Duration left = command.fields.expire_at - account_.repository.now();
    wakes_.spawn(wake(account_.link, std::move(command), std::clamp(left, Duration(), kWakeLimit)));
}

Task<> Worker::finish_wake(async::Outcome<Wake> ended) {
    if (ended.error) std::rethrow_exception(ended.error);
    Wake& wake = *ended.value;
    // Takes the entry out, so from here on the same command could start a new wake.
    std::vector<CommandReply> waiting = std::move(waiters_.extract(wake.command.id).mapped());
    auto& link = wake.link;
    if (link) {
        // Held while the deletion is awaited, before the waiters get leases of their own.
        const LinkLease kept_open = (*link)->lease();
        record(wake.command, wake.command.fields.from);
        auto acked = co_await ack(wake.command.id);
        // The waiters get the failed deletion as their error, but the receipt stays, so the next
        // try only deletes.
        if (!acked) link = failure(acked);
    }
    log::info(kTarget, "WAKE command processing ended", {{"connected", link.has_value()}});
    for (CommandReply& waiter : waiting) {
        if (!link) {
            waiter.send(std::unexpected(link.error()));
        } else {
            // Each waiter gets its own lease, or an empty one if the link has closed in the
            // meantime, which is still a success.
            waiter.send((*link)->is_open() ? (*link)->lease() : nullptr);
        }
    }
}

// ---- Receipts ----

void Worker::record(const FleetCommand& command, std::optional<model::DeviceId> peer) {
    memory_.receipts[command.id] = {.peer = peer, .expire_at = command.fields.expire_at};
}

// Deletes a command that has a receipt, which tells its sender that it is done.
Task<EngineResult<LinkLease>> Worker::ack(std::string id) {
    // The receipt has to exist, as at throws otherwise, so record comes before this. It is a copy,
    // and the entry is looked up again after the deletion.
    const CommandReceipts::Receipt receipt = memory_.receipts.at(id);
    const LinkLease link = lease(receipt);
    if (receipt.acked) co_return link;
    auto deleted = co_await cloud::delete_command(account_.repository, id);
    if (!deleted) co_return failure(deleted);
    memory_.receipts.at(id).acked = true;
    co_return link;
}

// Empty for rings, which have no peer, and for a peer that is no longer connected.
LinkLease Worker::lease(const CommandReceipts::Receipt& receipt) const {
    if (!receipt.peer || !account_.link) return nullptr;
    const std::shared_ptr<PeerLink> open = account_.link->connected(*receipt.peer);
    return open ? open->lease() : nullptr;
}

}  // namespace

// The receipts and the requests are used by reference until the task ends, so the caller has to
// keep both alive that long.
Task<EngineResult<void>> run_commands(engine::AccountContext account, RingAction ring,
                                      CommandReceipts& receipts, async::Receiver<CommandRequest>& requests) {
    Worker worker(std::move(account), std::move(ring), receipts);
    co_return co_await worker.run(requests);
}

}  // namespace pelisto::fleet
