#include "ipc/client.h"

#include "async/line_stream.h"
#include "async/select.h"
#include "ipc/reply.h"
#include "platform/local_socket.h"

#include <chrono>

namespace pelisto::ipc {

using async::kLineLimit;
using async::LineStream;
using async::Task;
using std::chrono::milliseconds;
using std::chrono::seconds;

namespace {

constexpr Duration kBusyLimit = seconds(3);
constexpr Duration kBusyPause = milliseconds(40);

constexpr Duration kSnapshotLimit = seconds(4);
constexpr Duration kCommandMargin = seconds(7);  // on top of what the daemon takes
constexpr Duration kActionLimit = seconds(18);
constexpr Duration kSshLimit = seconds(110);
constexpr std::size_t kSshReplyLimit = 16'384;

// ---- Shapes of replies ----

// The first that fits holds. A snapshot that this version cannot read leaves the shape of a status, which has
// better words for it than a parser.
struct Refusal {
    std::string error;
    static const json::Record json_table;
};
struct ReadyState {
    DesktopSnapshot desktop;
    static const json::Record json_table;
};
struct Status {
    std::string status;
    std::optional<std::string> message;
    bool can_sign_in = false;
    static const json::Record json_table;
};

constinit const json::Record Refusal::json_table{
    "Refusal", {json::field<&Refusal::error>("error")}, json::only_object};
constinit const json::Record ReadyState::json_table{
    "ReadyState", {json::field<&ReadyState::desktop>("desktop")}, json::only_object};
constinit const json::Record Status::json_table{
    "Status",
    {
        json::field<&Status::status>("status"),
        json::field<&Status::message>("message"),
        json::field<&Status::can_sign_in>("canSignIn", json::defaulted),
    },
    json::only_object};

using SnapshotReply = std::variant<Refusal, ReadyState, DesktopSnapshot, Status>;
using CommandReply = std::variant<Refusal, CommandDone>;
constexpr auto json_union(const SnapshotReply*) {
    return json::untagged("Reply");
}
constexpr auto json_union(const CommandReply*) {
    return json::untagged("Reply");
}

HostError why_none(Status status) {
    if (status.status == "signed_out") {
        return {.kind = HostError::SignedOut,
                .detail = status.message.value_or("Pelisto hesabınızda oturum açın."),
                .can_sign_in = status.can_sign_in};
    }
    if (status.message) return {HostError::Service, *status.message};
    if (status.status == "ready") {
        return {HostError::Service,
                "Yerel servis masaüstü arayüzü için gerekli canlı durum alanlarını sunmuyor."};
    }
    if (status.status == "loading") return {HostError::Service, "Yerel servis cihazları yüklüyor."};
    return {HostError::Service, "Yerel servisin durumu: " + status.status};
}

// ---- One request, one reply ----

// A command with its kind in front, as all of the channel's records have it.
struct CommandRequest {
    std::string op = "desktop_command";
    DesktopCommand command;
    static const json::Record json_table;
};
constinit const json::Record CommandRequest::json_table{"CommandRequest",
                                                        {
                                                            json::field<&CommandRequest::op>("op"),
                                                            json::field<&CommandRequest::command>("command"),
                                                        }};

std::string text_of(const std::error_code& error) {
    // One that was killed has left its socket behind.
    const bool is_away =
        error == std::errc::no_such_file_or_directory || error == std::errc::connection_refused;
    if (is_away) return "Servis çalışmıyor.";
    return error.message();
}

// Connects and sends one line.
template <class R>
Task<Result<LineStream, std::string>> send(std::filesystem::path socket, R request) {
    auto line = json::write_text(request);
    if (!line) co_return std::unexpected(line.error().text());
    *line += '\n';
    if (line->size() > kLineLimit) co_return std::unexpected(std::string(kTooLong));
    auto stream = co_await connect(std::move(socket));
    if (!stream) co_return std::unexpected(text_of(stream.error()));
    LineStream daemon(std::move(*stream));
    co_await daemon.write(*line);  // a daemon that stops listening may have said why
    co_return daemon;
}

template <class Reply, class R>
Task<HostResult<Reply>> ask(std::filesystem::path socket, R request) {
    auto daemon = co_await send(std::move(socket), std::move(request));
    if (!daemon) co_return std::unexpected(HostError(HostError::Connection, daemon.error()));
    const auto line = co_await daemon->read_line();
    if (!line) {
        co_return std::unexpected(HostError(HostError::Connection, "Incomplete or oversized JSON line"));
    }
    auto reply = json::read_text<Reply>(*line);
    if (!reply) co_return std::unexpected(HostError(HostError::Protocol, reply.error().text()));
    if (auto* refusal = std::get_if<Refusal>(&*reply)) {
        co_return std::unexpected(HostError(HostError::Service, std::move(refusal->error)));
    }
    co_return std::move(*reply);
}

// What the answer to an action says: nothing, or why it was refused.
Result<void, std::string> result_of(std::string_view line, std::string_view otherwise) {
    const auto reply = json::read_text<json::Value>(line);
    if (!reply) return std::unexpected(reply.error().text());
    const json::Value* ok = reply->find("ok");
    if (ok && *ok == true) return {};
    const json::Value* error = reply->find("error");
    const auto* text = error ? error->as<std::string>() : nullptr;
    return std::unexpected(text ? *text : std::string(otherwise));
}

Task<Result<void, std::string>> act(std::filesystem::path socket, Request action) {
    auto daemon = co_await send(std::move(socket), std::move(action));
    if (!daemon) co_return failure(daemon);
    const auto line = co_await daemon->read_line();
    if (!line) co_return std::unexpected("invalid local reply");
    co_return result_of(*line, "action failed");
}

Task<Result<SshConnection, std::string>> ask_for_ssh(std::filesystem::path socket, model::DeviceId peer) {
    auto daemon = co_await send(std::move(socket), Request(request::SshProxy(peer)));
    if (!daemon) co_return failure(daemon);
    const auto line = co_await daemon->read_line(kSshReplyLimit);
    if (!line) co_return std::unexpected("incomplete SSH proxy reply");
    auto opened = result_of(*line, "SSH proxy request refused");
    if (!opened) co_return failure(opened);
    co_return SshConnection(daemon->take_stream(), daemon->take_received());
}

}  // namespace

std::string HostError::text() const {
    switch (kind) {
        case Connection: return "Yerel servis bağlantısı: " + detail;
        case Protocol: return "Yerel servis protokolü: " + detail;
        case Timeout: return std::string(kTimedOut);
        case Service:
        case SignedOut: break;
    }
    return detail;
}

Task<platform::SystemResult<async::Stream>> connect(std::filesystem::path socket) {
    const async::Instant deadline = async::later(async::MonoClock::now(), kBusyLimit);
    for (;;) {
        auto stream = platform::connect_to_local_socket(socket);
        const bool busy = !stream && stream.error() == std::errc::resource_unavailable_try_again;
        if (!busy || async::MonoClock::now() >= deadline) co_return stream;
        co_await async::sleep(kBusyPause);
    }
}

Task<HostResult<DesktopSnapshot>> snapshot(std::filesystem::path socket) {
    auto answer = co_await async::with_timeout(
        kSnapshotLimit, ask<SnapshotReply>(std::move(socket), Request(request::Snapshot())));
    if (!answer) co_return std::unexpected(HostError(HostError::Timeout));
    if (!*answer) co_return failure(*answer);
    SnapshotReply& reply = **answer;
    if (auto* status = std::get_if<Status>(&reply)) co_return std::unexpected(why_none(std::move(*status)));
    if (auto* document = std::get_if<ReadyState>(&reply)) co_return std::move(document->desktop);
    co_return std::move(std::get<DesktopSnapshot>(reply));
}

Task<HostResult<DesktopSnapshot>> execute(std::filesystem::path socket, DesktopCommand command) {
    const Duration limit = time_limit(command) + kCommandMargin;
    auto answer = co_await async::with_timeout(
        limit, ask<CommandReply>(std::move(socket), CommandRequest{.command = std::move(command)}));
    if (!answer) co_return std::unexpected(HostError(HostError::Timeout));
    if (!*answer) co_return failure(*answer);
    co_return std::move(std::get<CommandDone>(**answer).snapshot);
}

Task<Result<void, std::string>> request_action(std::filesystem::path socket, Request action) {
    auto answer = co_await async::with_timeout(kActionLimit, act(std::move(socket), std::move(action)));
    if (!answer) co_return std::unexpected(std::string(kTimedOut));
    co_return std::move(*answer);
}

Task<Result<SshConnection, std::string>> open_ssh(std::filesystem::path socket, model::DeviceId peer) {
    auto answer = co_await async::with_timeout(kSshLimit, ask_for_ssh(std::move(socket), peer));
    if (!answer) co_return std::unexpected(std::string(kTimedOut));
    co_return std::move(*answer);
}

}  // namespace pelisto::ipc
