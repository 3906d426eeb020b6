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

namespace {

constexpr std::string_view kTarget = "pelisto_engine::fleet";
constexpr Duration kCommandLifetime = std::chrono::seconds(60);

Task<LinkResult<void>> send_wake(async::Sender<WakeRequest> requests, model::DeviceId device) {
    auto [reply, answer] = async::one_shot<LinkResult<void>>();
    // A request that nobody takes is dropped, and its answer comes to nothing.
    co_await requests.send({device, std::move(reply)});
    auto result = co_await answer;
    co_return result ? *std::move(result) : std::unexpected(LinkError(LinkError::Closed));
}

}  // namespace

Task<EngineResult<void>> send_command(cloud::FirestoreFleetRepository repository, model::DeviceRecord local,
                                      model::DeviceId target, model::CommandType type) {
    const Timestamp now = repository.now();
    auto id = request_id();
    if (!id) co_return failure(id);
    auto command = model::FleetCommand::make(*std::move(id), {.type = type,
                                                              .from = local.id,
                                                              .to = target,
                                                              .created_at = now,
                                                              .expire_at = now + kCommandLifetime});
    if (!command) co_return std::unexpected(EngineError::LocalSetup("invalid command destination"));
    auto sent = co_await cloud::send_command(std::move(repository), *std::move(command));
    if (!sent) co_return failure(sent);
    co_return EngineResult<void>();
}

link::WakeSender cloud_wake(async::Sender<WakeRequest> requests) {
    return [requests = std::move(requests)](model::DeviceId peer) { return send_wake(requests, peer); };
}

Task<> send_wakes(engine::AccountContext account, async::Receiver<WakeRequest> requests) {
    while (auto request = co_await requests.recv()) {
        if (!request->reply.wanted()) continue;
        log::info(kTarget, "Submitting WAKE command");
        const auto sent = co_await send_command(account.repository, account.local, request->device,
                                                model::CommandType::Wake);
        log::info(kTarget, "WAKE command submission ended", {{"persisted", sent.has_value()}});
        request->reply.send(sent ? LinkResult<void>()
                                 : std::unexpected(LinkError(LinkError::Transport, sent.error().text())));
    }
}

}  // namespace pelisto::fleet
