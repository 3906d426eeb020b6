/*
 * Sends commands to other devices through the cloud, wakes by way of a queue. The function from
 * cloud_wake() puts a request into the queue and waits for its answer; send_wakes() takes the
 * requests one at a time, submits each and replies. A failed wake is asked for again after a
 * pause, and its command lives in a slot that all attempts of one wake share, so that a repetition
 * can be the same command and not a second one.
 */
#include "fleet/wake.h"

#include "async/loop.h"
#include "base/log.h"
#include "cloud/repository_commands.h"

#include <chrono>
#include <string_view>

namespace pelisto::fleet {

using async::Task;
using engine::EngineError;
using engine::EngineResult;
using link::LinkError;
using link::LinkResult;
using model::FleetCommand;

namespace {

constexpr std::string_view kTarget = "pelisto_engine::fleet";
constexpr Duration kCommandLifetime = std::chrono::seconds(60);
constexpr Duration kPause = std::chrono::seconds(5);  // after a wake that the cloud didn't take

Task<LinkResult<void>> send_wake(async::Sender<WakeRequest> requests, model::DeviceId device) {
    // Empty until the first attempt is handled. It outlives the single request, so submit_wake()
    // finds the command of the attempt before in it.
    const auto command = std::make_shared<std::optional<FleetCommand>>();
    for (;;) {
        auto [reply, answer] = async::one_shot<LinkResult<void>>();
        // A request that nobody takes is dropped, and its answer comes to nothing.
        co_await requests.send({device, command, std::move(reply)});
        // There are two layers: no result at all means that the request was dropped unanswered,
        // which ends the wake as closed. A result with an error means that the cloud didn't take
        // it, and only that is tried again.
        const auto result = co_await answer;
        if (!result) co_return std::unexpected(LinkError(LinkError::Closed));
        if (*result) co_return *result;
        co_await async::sleep(kPause);
    }
}

EngineResult<FleetCommand> new_command(const cloud::FirestoreFleetRepository& repository,
                                       const model::DeviceRecord& local, const model::DeviceId& target,
                                       model::CommandType type) {
    const Timestamp now = repository.now();
    auto id = request_id();
    if (!id) return failure(id);
    auto command = FleetCommand::make(*std::move(id), {.type = type,
                                                       .from = local.id,
                                                       .to = target,
                                                       .created_at = now,
                                                       .expire_at = now + kCommandLifetime});
    if (!command) return std::unexpected(EngineError::LocalSetup("invalid command destination"));
    return *std::move(command);
}

Task<EngineResult<void>> submit(cloud::FirestoreFleetRepository repository, FleetCommand command) {
    auto sent = co_await cloud::send_command(std::move(repository), std::move(command));
    if (!sent) co_return failure(sent);
    co_return EngineResult<void>();
}

// Perhaps the cloud had taken the last attempt, and only its answer was lost.
Task<EngineResult<void>> submit_wake(engine::AccountContext account, WakeRequest& request) {
    std::optional<FleetCommand>& command = *request.command;
    // A command made at second 0 expires at 60: attempts at 5 or 10 send it again under the same
    // identifier, while one at 60 or later makes a new one.
    if (!command || command->fields.expire_at <= account.repository.now()) {
        auto next = new_command(account.repository, account.local, request.device, model::CommandType::Wake);
        if (!next) co_return failure(next);
        command = *std::move(next);
    }
    // Submits a copy, as the slot has to keep the command for a further attempt.
    co_return co_await submit(account.repository, *command);
}

}  // namespace

Task<EngineResult<void>> send_command(cloud::FirestoreFleetRepository repository, model::DeviceRecord local,
                                      model::DeviceId target, model::CommandType type) {
    auto command = new_command(repository, local, target, type);
    if (!command) co_return failure(command);
    co_return co_await submit(std::move(repository), *std::move(command));
}

link::WakeSender cloud_wake(async::Sender<WakeRequest> requests) {
    // Each call gives the task its own copy of the sender, so it can go on after this function
    // object is gone.
    return [requests = std::move(requests)](model::DeviceId peer) { return send_wake(requests, peer); };
}

// A cloud can be away for weeks, and features ask all the time: the first failure in a row is worth a line.
Task<> send_wakes(engine::AccountContext account, async::Receiver<WakeRequest> requests) {
    bool is_away = false;
    while (auto request = co_await requests.recv()) {
        // The asker has given up, so no command is sent, and the last known state of the cloud
        // stays as it is.
        if (!request->reply.wanted()) continue;
        // Chosen by how the previous submission ended. The first failure is still told as info,
        // those right after it as debug; a success is info again, even if it ends a row of
        // failures.
        const auto tell = is_away ? log::debug : log::info;
        tell(kTarget, "Submitting WAKE command", {});
        const auto sent = co_await submit_wake(account, *request);
        is_away = !sent;
        (sent ? log::info : tell)(kTarget, "WAKE command submission ended",
                                  {{"persisted", sent.has_value()}});
        request->reply.send(sent ? LinkResult<void>()
                                 : std::unexpected(LinkError(LinkError::Transport, sent.error().text())));
    }
}

}  // namespace pelisto::fleet
