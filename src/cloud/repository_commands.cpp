/*
 * Sends commands between devices, lists those addressed to one device as a stream, and deletes
 * them. A command is a document that its sender writes once and that its addressee may delete. The
 * stream wraps a watch of the stored list and adds what the store doesn't announce: it also gives
 * a new list when a command in the last one expires. Expiry is judged by the repository's clock,
 * and a command is expired at its very instant of expiry.
 */
#include "cloud/repository_commands.h"

#include "cloud/repository_watch.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

namespace pelisto::cloud {
namespace {

using model::FleetCommand;
using Commands = std::vector<FleetCommand>;

constexpr std::string_view kCommands = "commands";

Timestamp expiry(const FleetCommand& command) {
    return command.fields.expire_at;
}

// How many of them had expired.
std::size_t drop_expired(Commands& commands, Timestamp now) {
    return std::erase_if(commands, [now](const auto& command) { return expiry(command) <= now; });
}

// Queries by addressee, decodes what was found, then drops what has expired and sorts the rest.
// Nothing is decoded if the account has changed during the query.
async::Task<CloudResult<Commands>> read_commands(FirestoreFleetRepository repository, std::uint64_t epoch,
                                                 model::DeviceId target) {
    const Firestore& store = repository.firestore();
    json::Value from;
    from["collectionId"] = kCommands;
    json::Value query;
    query["from"] = json::Value::Array{from};
    query["where"] = where_field("to", "EQUAL", documents::string(target.text()));
    auto found = co_await store.query(epoch, store.account(), std::move(query));
    if (!found) co_return failure(found);
    if (auto current = repository.check_epoch(epoch); !current) co_return failure(current);

    auto commands =
        decode_list<FleetCommand>(repository, *found, store.collection(kCommands), &Document::command);
    std::erase_if(commands, [&](const FleetCommand& command) { return command.fields.to != target; });
    drop_expired(commands, repository.now());
    sort_commands(commands);
    co_return commands;
}

// What one stream keeps between its pulls. `last` is the list to watch for expiry, and is unset
// until the store has given one.
struct CommandWatch {
    FirestoreFleetRepository repository;
    ListStream<FleetCommand> stored;
    std::optional<Commands> last;
};

async::Task<std::optional<CloudResult<Commands>>> next_commands(std::shared_ptr<CommandWatch> watch) {
    auto stored = watch->stored.next();
    while (true) {
        const bool expires = watch->last && !watch->last->empty();
        // Time until the earliest expiry: at 12:03, with commands that expire at 12:05 and 12:10,
        // this is two minutes. Once the first is dropped, the next wait is up to 12:10. An empty
        // list has nothing to wait for.
        const Duration rest =
            expires ? expiry(*std::ranges::min_element(*watch->last, {}, expiry)) - watch->repository.now()
                    : Duration();
        auto event = co_await async::select(stored, async::when(expires, async::sleep(rest)));
        if (event.index() == 1) {
            // The clock may have been put right meanwhile.
            if (drop_expired(*watch->last, watch->repository.now()) > 0) co_return *watch->last;
            // Nothing had expired by the corrected clock, so the wait is worked out anew.
            continue;
        }
        auto& commands = std::get<0>(event);
        // The end of the stored stream and a failure are passed on as they are, and `last` stays.
        if (!commands || !*commands) co_return std::move(commands);
        // A command may have expired between the read and now.
        drop_expired(**commands, watch->repository.now());
        if (watch->last == **commands) continue;
        // Copied before the list is moved out, since the next pull takes its expiry times from
        // here.
        watch->last = **commands;
        co_return std::move(commands);
    }
}

}  // namespace

async::Task<CloudResult<void>> send_command(FirestoreFleetRepository repository, FleetCommand command) {
    if (command.fields.from != repository.device()) co_return std::unexpected(CloudFailure::RuleDenied);
    if (auto valid = validate_id(command.id); !valid) co_return valid;
    auto fields = documents::encode(command.fields);
    if (!fields) co_return failure(fields);
    fields->erase("createdAt");  // the store's own time: this device's clock may be wrong

    co_return co_await repository.mutate_at(
        repository.path(kCommands, command.id), MutationGuard::None,
        [&](const Document* stored) -> CloudResult<DocumentChange> {
            if (stored) {
                auto known = stored->command(command.id);
                if (!known) return failure(known);
                // Sending the same command again succeeds without a write, so a sender that is
                // unsure whether it arrived can repeat it. Different content under the same ID is
                // refused.
                if (is_resent(known->fields, command.fields)) return DocumentChange();
                return std::unexpected(CloudFailure::invalid_input("command ID already used"));
            }
            // Checked only for a new command, so repeating one that is already stored succeeds
            // even after it has expired.
            if (expiry(command).cut_to_microseconds() <= repository.now()) {
                return std::unexpected(CloudFailure::invalid_input("command is expired"));
            }
            return DocumentChange{
                .kind = DocumentChange::Write, .fields = *fields, .server_time = {"createdAt"}};
        });
}

ListStream<FleetCommand> commands_for(FirestoreFleetRepository repository, model::DeviceId target) {
    const auto read = [target](FirestoreFleetRepository reader, std::uint64_t epoch) {
        return read_commands(std::move(reader), epoch, target);
    };
    // Braced initialisers are evaluated in order, so the repository is copied into the first
    // member before it is moved into the watch.
    auto state = std::make_shared<CommandWatch>(
        CommandWatch{.repository = repository, .stored = watch<FleetCommand>(std::move(repository), read)});
    return ListStream<FleetCommand>([state] { return next_commands(state); });
}

async::Task<CloudResult<void>> delete_command(FirestoreFleetRepository repository, std::string id) {
    if (auto valid = validate_id(id); !valid) co_return valid;
    co_return co_await repository.mutate_at(repository.path(kCommands, id), MutationGuard::None,
                                            [&](const Document* stored) -> CloudResult<DocumentChange> {
                                                // A command already gone is a success, so a deletion
                                                // can be repeated.
                                                if (!stored) return DocumentChange();
                                                auto command = stored->command(id);
                                                if (!command) return failure(command);
                                                // The addressee alone may delete; even the sender is
                                                // denied, unless it wrote to itself.
                                                if (command->fields.to != repository.device())
                                                    return std::unexpected(CloudFailure::RuleDenied);
                                                return DocumentChange{.kind = DocumentChange::Delete};
                                            });
}

}  // namespace pelisto::cloud
