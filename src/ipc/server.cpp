/*
 * Answers requests that come as lines of JSON over a local socket, with one task for each client.
 * serve() accepts a client, finds it a place and spawns serve_client(), which reads the request
 * and then sends the state line, follows the state, relays a secure shell or asks Commands. The
 * tasks share one StateLine and one Places, both owned by serve(). Waiting for a client to send
 * its request or take an answer has a short limit, so that a silent one soon frees its place; most
 * work given to Commands has a longer limit of its own.
 */
#include "ipc/server.h"

#include "async/async.h"
#include "async/first_of.h"
#include "async/line_stream.h"
#include "base/log.h"
#include "ipc/desktop_command.h"
#include "ipc/reply.h"
#include "platform/local_socket.h"

#include <chrono>
#include <optional>
#include <utility>

namespace pelisto::ipc {
namespace {

using async::kLineLimit;
using async::LineError;
using async::LineStream;
using async::Task;
using std::chrono::seconds;

constexpr std::string_view kTarget = "pelisto_desktop_platform::ipc";
constexpr std::size_t kMostRequests = 32;
constexpr std::size_t kMostLasting = 32;    // subscribers and secure shells
constexpr Duration kPatience = seconds(3);  // with a client that has to send its request or take its answer
constexpr Duration kLockAllTimeLimit = seconds(110);  // every device of the fleet is asked
constexpr Duration kSshTimeLimit = seconds(105);
// What a client gets even when others wait for its place.
constexpr Duration kLeastPatience = std::chrono::milliseconds(100);
constexpr std::size_t kEmptyPictureBytes = 16;

// The state document as a line, made once for all clients that want it.
class StateLine {
public:
    explicit StateLine(const async::WatchReader<StateDocument>& state) : state_(state) {}

    // Two clients that ask between two changes get the same string. It is shared, so a slow client
    // can go on sending the old line while a newer one takes its place here.
    std::shared_ptr<const std::string> get() {
        if (!line_ || state_.has_changed()) line_ = std::make_shared<const std::string>(make());
        return line_;
    }
    // A copy with a mark of its own: when a subscriber marks a version as read, get() still sees
    // the change.
    async::WatchReader<StateDocument> changes() const { return state_; }

private:
    std::string make();

    async::WatchReader<StateDocument> state_;
    std::shared_ptr<const std::string> line_;
};

// For the clients that are served at the moment.
struct Places {
    using Place = async::Semaphore::Permit;

    // What a client does that we wait for. Nothing where it takes too long, which is sooner while somebody
    // else needs a place.
    template <class Work>
    Task<std::optional<async::ResultOf<Work>>> wait_for_client(Work work) {
        // The work is not moved, so the same task is waited for twice. After 100 ms it goes on
        // where it was, and nothing is read or written again.
        auto early = co_await async::with_timeout(kLeastPatience, work);
        if (early) co_return early;
        // 2.9 of the 3 seconds are left. From here on, the notice that somebody needs a place ends
        // the wait too.
        auto event =
            co_await async::select(async::with_timeout(kPatience - kLeastPatience, work), way.notified());
        if (event.index() == 1) co_return std::nullopt;
        co_return std::get<0>(std::move(event));
    }

    async::Semaphore requests{kMostRequests};
    async::Semaphore lasting{kMostLasting};
    // Notified by serve() when a client has come and no request place is free.
    async::Notify way;
};

std::string reply_line(const ActionReply& reply) {
    return *json::write_text(reply) + "\n";  // a reply has no rules to break
}
std::string refusal(std::string_view why) {
    return reply_line({.ok = false, .error = std::string(why)});
}

// With the keys of all objects in order.
template <class T>
std::string line_of(const T& record) {
    // The whole tree is made before any text, so a broken rule gives a refusal and not half a
    // line.
    const auto document = json::write_tree(record);
    if (!document) {
        log::error(kTarget, "Desktop IPC answer breaks a rule",
                   {{"error", document.error().text()}, {"path", document.error().path}});
        return refusal(document.error().text());
    }
    std::string line = *json::write_text(*document) + "\n";
    // The line feed counts towards the limit. What is longer gives way to a short refusal, so the
    // client still gets one whole line.
    if (line.size() <= kLineLimit) return line;
    log::warn(kTarget, "Desktop IPC answer is too long", {{"bytes", line.size()}});
    return refusal(kTooLong);
}

std::string StateLine::make() {
    // Marking the version as read is what keeps has_changed() false until the next change.
    return line_of(state_.get_and_mark());
}

Task<bool> send(LineStream& client, std::string_view text) {
    const auto sent = co_await async::with_timeout(kPatience, client.write(text));
    // No value means that the time is up, which counts like a failed write.
    co_return sent.value_or(false);
}

// What the client wants, or why nobody can tell.
Task<CommandResult<Request>> receive_request(LineStream& client) {
    const auto line = co_await client.read_line();
    if (!line) {
        if (line.error() == LineError::Incomplete) co_return std::unexpected("incomplete request");
        // This runs under the limit of wait_for_client(): a line that has no end gets no refusal,
        // and its client is dropped after 3 seconds at the latest.
        co_await client.skip_line();  // who still writes does not read
        co_return std::unexpected("request exceeds frame limit");
    }
    auto request = read_request(*line);
    if (!request) co_return std::unexpected(request.error().text());
    co_return std::move(*request);
}

// Sends the state at once and then after changes, until the client goes or is too slow, or no more
// changes can come. What changes during a send is not queued: the next line has the latest state,
// and those between are skipped.
Task<> publish(LineStream& client, StateLine& state) {
    async::WatchReader<StateDocument> changes = state.changes();
    Task<> client_ended = client.ended();
    std::shared_ptr<const std::string> sent;
    for (;;) {
        // Marked before the send, so that a change during it makes changed() below return at once.
        changes.get_and_mark();
        const std::shared_ptr<const std::string> line = state.get();
        // A change can leave the text as it was, and then nothing is sent.
        if (!sent || *line != *sent) {
            const bool taken = co_await send(client, *line);
            if (!taken) co_return;
            sent = line;
        }
        const auto event = co_await async::select(client_ended, changes.changed());
        if (event.index() == 0 || !std::get<1>(event)) co_return;
    }
}

Task<std::string> run_desktop_command(Commands& commands, json::Value command) {
    // Read here only to find the time limit. Commands gets the command as it came, even one that
    // cannot be read here, for which the usual limit holds.
    const auto known = json::read_tree<DesktopCommand>(command);
    const Duration limit = known ? time_limit(*known) : kUsualTimeLimit;
    auto answer = co_await async::with_timeout(limit, commands.desktop_command(std::move(command)));
    // No value means that the time is up, an error inside that the command was refused.
    if (!answer) co_return refusal(kTimedOut);
    if (!*answer) co_return refusal(answer->error());
    co_return line_of(CommandDone(std::move(**answer)));
}

Task<std::string> execute(Commands& commands, Request request) {
    // Found out first, because the request is moved away in the call below.
    const bool locks_all = std::holds_alternative<request::LockAll>(request);
    const auto answer = co_await async::with_timeout(locks_all ? kLockAllTimeLimit : kUsualTimeLimit,
                                                     commands.execute(std::move(request)));
    if (!answer) co_return refusal(kTimedOut);
    if (!*answer) co_return refusal(answer->error());
    co_return reply_line(ActionReply());
}

Task<> relay_ssh(LineStream& client, Commands& commands, model::DeviceId peer) {
    // Somebody may have to be asked. Who gives up before that is over can try again at once.
    auto event =
        co_await async::select(client.left(), async::with_timeout(kSshTimeLimit, commands.open_ssh(peer)));
    // The client went first. Nobody is left to answer, and the wait for open_ssh() ends with this.
    if (event.index() == 0) co_return;
    auto& answer = std::get<1>(event);
    if (!answer || !*answer) {
        co_await send(client, refusal(answer ? std::string_view(answer->error()) : kTimedOut));
        co_return;
    }
    const std::unique_ptr<SshStream> ssh = std::move(**answer);
    // Goes out before relay() starts, so that the reply is the first line and all after it belongs
    // to the shell.
    const bool taken = co_await send(client, reply_line(ActionReply()));
    // Bytes that came right behind the request line have been read already. They go along, or the
    // shell would miss its beginning. No time limit holds from here on.
    if (taken) co_await ssh->relay(client.take_stream(), client.take_received());
}

// The answer is no JSON and has no line feed: the picture's bytes as they are, or 16 zero bytes
// where there is none.
Task<std::string> picture(Commands& commands, std::string viewer) {
    const std::optional<Bytes> picture = co_await commands.viewer_picture(std::move(viewer));
    co_return picture ? std::string(text_of(*picture)) : std::string(kEmptyPictureBytes, '\0');
}

// Whoever stays longer takes no place from those with a short request.
bool lasts(const Request& request) {
    return std::holds_alternative<request::Subscribe>(request) ||
           std::holds_alternative<request::SshProxy>(request);
}

Task<> serve_client(async::Stream stream, Places::Place place, Places& places,
                    std::shared_ptr<Commands> commands, StateLine& state) {
    // Taken now, because the stream is moved into client on the next line.
    const int connection = stream.descriptor();
    LineStream client(std::move(stream));
    auto request = co_await places.wait_for_client(receive_request(client));
    // A client that has given up was told that its request failed: then it must not be carried out.
    if (!request || platform::has_left(connection)) co_return;
    // Too late a request has ended in silence above; one that cannot be understood gets its
    // reason.
    if (!*request) {
        co_await send(client, refusal(request->error()));
        co_return;
    }
    Request& wanted = **request;
    if (lasts(wanted)) {
        // The assignment gives the request place back whether or not a lasting one is free, so the
        // 33rd subscriber is refused without holding up short requests.
        place = places.lasting.try_acquire();
        if (!place) {
            co_await send(client, refusal("too many connections"));
            co_return;
        }
    }
    if (std::holds_alternative<request::Subscribe>(wanted)) {
        co_await publish(client, state);
    } else if (auto* ssh = std::get_if<request::SshProxy>(&wanted)) {
        co_await relay_ssh(client, *commands, ssh->peer);
    } else if (std::holds_alternative<request::Snapshot>(wanted)) {
        // A share of its own keeps the text alive during the write, while another client may make
        // StateLine replace it.
        const std::shared_ptr<const std::string> line = state.get();
        co_await places.wait_for_client(client.write(*line));
    } else {
        std::string answer;
        if (auto* frame = std::get_if<request::ViewerFrame>(&wanted)) {
            answer = co_await picture(*commands, std::move(frame->id));
        } else if (auto* command = std::get_if<request::DesktopCommand>(&wanted)) {
            answer = co_await run_desktop_command(*commands, std::move(command->command));
        } else {
            answer = co_await execute(*commands, std::move(wanted));
        }
        // Only the sending is cut short for those who need a place. The command itself ran outside
        // wait_for_client() and was not.
        co_await places.wait_for_client(client.write(answer));
    }
}

}  // namespace

async::Task<platform::SystemResult<void>> serve(std::filesystem::path socket,
                                                std::shared_ptr<Commands> commands,
                                                async::WatchReader<StateDocument> state,
                                                async::CancelToken cancelled) {
    auto listener = platform::LocalListener::open(socket);
    if (!listener) co_return failure(listener);
    StateLine line(state);
    Places places;
    // Declared after line and places and so destroyed before them, because the tasks refer to
    // both.
    async::TaskSet<> clients;
    std::optional<async::Stream> next;  // who has no place yet
    using End = std::optional<platform::SystemResult<void>>;
    for (;;) {
        // One event for each round. Only cancelling and a failed accept give an end; after the
        // others the loop goes on.
        End end = co_await async::first_of<End>(
            on(cancelled.cancelled(), [] { return platform::SystemResult<void>(); }),
            on(clients.next(),
               [](const auto& ended) {
                   // A task that threw costs its own connection and nothing else.
                   if (!ended.error) return;
                   log::warn(kTarget, "Desktop IPC connection ended", {{"error", ended.error_text()}});
               }),
            on(when(next.has_value(), places.requests.acquire()),
               [&](auto place) {
                   // Empties next in the same step, which lets the next round accept again.
                   clients.spawn(serve_client(*std::exchange(next, std::nullopt), std::move(place), places,
                                              commands, line));
               }),
            on(when(!next, listener->accept()), [&](auto client) -> End {
                if (!client) return failure(client);
                next = *std::move(client);
                // This client cannot be served yet, so those who keep a place waiting are told to
                // make way.
                if (places.requests.available() == 0) places.way.notify();
                return std::nullopt;
            }));
        if (end) co_return *std::move(end);
    }
}

}  // namespace pelisto::ipc
