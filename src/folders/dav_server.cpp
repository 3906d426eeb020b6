#include "folders/dav_server.h"

#include "async/async.h"
#include "base/log.h"
#include "folders/file_managers.h"
#include "platform/descriptor.h"
#include "platform/same_user.h"
#include "proto/stream_header.h"

#include <algorithm>
#include <chrono>

#include <linux/sockios.h>
#include <netinet/in.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

namespace pelisto::folders {

// Holds one of the places, and is left where others want it. Who may stay for ever gives it back.
struct DavClient {
    async::LineStream connection;
    int descriptor;
    std::list<DavOffer>& offers;
    async::Semaphore::Permit place;
};

namespace {

using namespace std::chrono_literals;
using async::Task;
using Place = async::Semaphore::Permit;

constexpr std::string_view kTarget = "pelisto_desktop_platform::windows::folders";
constexpr Duration kHeadLimit = 5s;
constexpr Duration kSilence = 1s;        // after which nothing is expected...
constexpr Duration kGap = 10s;           // ...or nothing more, where something has come
constexpr Duration kLongestPause = 1h;   // of a film that somebody watches...
constexpr Duration kSurePause = 2min;    // ...and where others want its place
constexpr Duration kNoDescriptors = 1s;  // after which there may be some again
constexpr std::size_t kMostClients = 16;
constexpr std::size_t kToSend = 65'536;  // at once
constexpr std::uint64_t kBeginning = 65'536;
constexpr int kSendBuffer = 131'072;          // with more, a player that reads slowly would seem to be silent
constexpr int kLastBuffer = 2 * kSendBuffer;  // so that there is room to say that the rest is missing

DavStatus status_of(v1::FolderError error) {
    switch (error) {
        case v1::Unsupported:
        case v1::UnsupportedOp: return "501 Not Implemented";
        case v1::PermissionDenied:
        case v1::AccessDenied:
        case v1::ReadOnly: return "403 Forbidden";
        case v1::NotFound: return "404 Not Found";
        case v1::Exists:
        case v1::NotEmpty:
        case v1::NotADirectory:
        case v1::IsADirectory:
        case v1::Conflict: return "409 Conflict";
        case v1::InvalidName:
        case v1::NameTooLong: return "400 Bad Request";
        case v1::TooLarge: return "413 Content Too Large";
        case v1::NoSpace: return "507 Insufficient Storage";
        case v1::Busy:
        case v1::LockConflict: return "423 Locked";
        case v1::Offline:
        case v1::Timeout: return "503 Service Unavailable";
        case v1::Cancelled: return "";
        default: return "502 Bad Gateway";
    }
}

std::string head_of(const DavReply& reply) {
    return "HTTP/1.1 " + std::string(reply.status) + "\r\nContent-Length: " +
           std::to_string(reply.body.size() + (reply.gzip ? reply.gzip->size() : reply.file_size)) +
           "\r\nConnection: close\r\nCache-Control: no-store\r\n" + reply.headers + "\r\n";
}

// Stands among the others for as long as it lives.
class Offer {
public:
    explicit Offer(std::list<DavOffer>& offers) : offers_(offers), offer_(offers.emplace(offers.end())) {}
    Offer(const Offer&) = delete;
    Offer& operator=(const Offer&) = delete;
    ~Offer() { offers_.erase(offer_); }

    auto withdrawn() const { return offer_->withdrawn.cancelled(); }

private:
    std::list<DavOffer>& offers_;
    const std::list<DavOffer>::iterator offer_;
};

// What a client does with what it was offered. Nothing if it is left meanwhile.
template <class Work>
Task<std::optional<async::ResultOf<Work>>> wait_for(DavClient& client, Duration patience, Work work) {
    if (!client.place) co_return std::get<0>(co_await async::select(std::move(work)));
    const Offer offer(client.offers);
    auto first = co_await async::select(std::move(work), offer.withdrawn(), async::sleep(patience));
    if (first.index() != 0) co_return std::nullopt;
    co_return std::get<0>(std::move(first));
}

// Whether the client took all.
Task<bool> send(DavClient& client, std::string text) {
    for (std::string_view rest = text; !rest.empty(); rest.remove_prefix(std::min(kToSend, rest.size()))) {
        const auto sent =
            co_await wait_for(client, kLongestPause, client.connection.write(rest.substr(0, kToSend)));
        if (!sent || !*sent) co_return false;
    }
    co_return true;
}

// Nothing at the end.
Task<FolderResult<Bytes>> read_piece(RemoteFile& file, std::uint64_t offset, std::uint64_t end) {
    if (offset == end) co_return Bytes();
    co_return co_await file.read(offset, std::min<std::uint64_t>(end - offset, proto::kLargestPayload));
}

// Before anything is sent: until then a client can still be told what is wrong. GVfs takes a packed file for
// a plain one if it can't unpack the first that it reads of it.
Task<FolderResult<DavReply>> with_beginning(DavReply reply) {
    Bytes& beginning = reply.file_beginning;
    while (beginning.size() < std::min(reply.file_size, kBeginning)) {
        const auto piece = co_await read_piece(*reply.file, reply.file_start + beginning.size(),
                                               reply.file_start + reply.file_size);
        if (!piece) co_return std::unexpected(piece.error());
        if (piece->empty()) co_return std::unexpected(v1::Conflict);  // it has become shorter meanwhile
        beginning.insert(beginning.end(), piece->begin(), piece->end());
    }
    co_return reply;
}

// This and the next one tell whether the client knows what it has got: all, or that the rest is missing.
Task<bool> send_file(DavClient& client, DavReply reply) {
    std::uint64_t offset = reply.file_start;
    const std::uint64_t end = offset + reply.file_size;
    FolderResult<Bytes> piece = std::move(reply.file_beginning);
    while (piece && !piece->empty()) {
        offset += piece->size();
        // The next piece comes while this one is passed on.
        auto [sent, next] = co_await async::join(
            send(client, reply.gzip ? reply.gzip->wrap(*piece) : std::string(text_of(*piece))),
            read_piece(*reply.file, offset, end));
        if (!sent) co_return false;
        piece = std::move(next);
    }
    if (offset == end) co_return true;
    if (reply.gzip) co_return co_await send(client, StoredGzip::no_rest());
    reply.file.reset();
    if (!client.place) co_await client.connection.ended();
    co_return false;
}

Task<bool> send_reply(DavClient& client, DavReply reply) {
    const bool sent = co_await send(client, head_of(reply) + reply.body);
    if (!sent || !reply.file) co_return sent;
    co_return co_await send_file(client, std::move(reply));
}

// Whether there is something that the client hasn't taken yet.
bool is_behind(int connection) {
    int left = 0;
    return ::ioctl(connection, SIOCOUTQ, &left) == 0 && left > 0;
}

// Until the client leaves, or has its answer and says nothing more. GVfs reads none before it has sent all:
// not even that a film is too large to be stored. However much that is, others have their turns meanwhile.
Task<> take_rest(DavClient& client) {
    ::shutdown(client.descriptor, SHUT_WR);
    Bytes piece(65'536);
    Duration gap = kSilence;
    for (bool stays = true; stays; co_await async::yield()) {
        const auto size = co_await async::with_timeout(gap, client.connection.read_some(piece));
        if (size) gap = kGap;
        stays = size ? *size > 0 : is_behind(client.descriptor);
    }
}

// Whether the client sees a broken connection when this end is closed, and not just the end of it.
void break_on_closing(int connection, bool breaks) {
    const linger how{.l_onoff = breaks, .l_linger = 0};
    ::setsockopt(connection, SOL_SOCKET, SO_LINGER, &how, sizeof how);
}

// That an answer is under way. Who hasn't got all of it is to see a broken connection, also when this process
// is killed. But one that gets the file packed takes that for the end, and is told in its own way if
// possible.
class UnderWay {
public:
    UnderWay(int connection, bool is_packed) : connection_(connection), is_packed_(is_packed) {
        break_on_closing(connection_, true);
    }
    UnderWay(const UnderWay&) = delete;
    UnderWay& operator=(const UnderWay&) = delete;
    ~UnderWay() {
        if (is_told || (is_packed_ && tell_at_once())) break_on_closing(connection_, false);
    }

    bool is_told = false;  // the client knows what it has got

private:
    // For an answer that is dropped, and can't wait for its client any more.
    bool tell_at_once() const {
        const std::string& text = StoredGzip::no_rest();
        ::setsockopt(connection_, SOL_SOCKET, SO_SNDBUF, &kLastBuffer, sizeof kLastBuffer);
        return ::send(connection_, text.data(), text.size(), MSG_DONTWAIT | MSG_NOSIGNAL) == std::ssize(text);
    }

    const int connection_;
    const bool is_packed_;
};

}  // namespace

platform::SystemResult<DavServer> DavServer::bind(std::string token, std::shared_ptr<DavWriter> writer,
                                                  std::function<void()> missed) {
    platform::Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    auto* const any = reinterpret_cast<sockaddr*>(&address);
    if (!socket ||
        ::setsockopt(socket.number(), SOL_SOCKET, SO_SNDBUF, &kSendBuffer, sizeof kSendBuffer) != 0 ||
        ::bind(socket.number(), any, size) != 0 || ::listen(socket.number(), SOMAXCONN) != 0 ||
        ::getsockname(socket.number(), any, &size) != 0) {
        return platform::system_failure();
    }
    const std::uint16_t port = ntohs(address.sin_port);
    return DavServer(
        async::Stream(socket.release()), port,
        {.host = "127.0.0.1:" + std::to_string(port), .token = std::move(token), .writer = std::move(writer)},
        std::move(missed));
}

void DavServer::show(std::weak_ptr<RemoteFolder> folder, bool read_only) {
    folder_.current = std::move(folder);
    site_.read_only = read_only;
}

Task<FolderResult<DavReply>> DavServer::answer(RemoteFolder* folder, async::LineStream& client) {
    const auto request = co_await async::with_timeout(kHeadLimit, read_dav_request(client, site_));
    if (!request) co_return DavReply{};
    if (!*request) {
        const DavRefusal& refusal = request->error();
        co_return DavReply{.status = refusal.status, .is_for_stranger = refusal.is_stranger};
    }
    // Office programs ask for nothing else for a while where this fails.
    if ((*request)->method == "OPTIONS") co_return dav_abilities();
    auto reply = co_await questions_.operate(folder, site_, turns_, **request, client);
    if (reply && reply->file) reply = co_await with_beginning(*std::move(reply));
    if (!reply && reply.error() == v1::Offline) folder_.missed();
    if (!reply && takes_refusal_for_file(**request)) co_return std::unexpected(v1::Cancelled);
    co_return reply;
}

// Gives for how long the client may go on after that.
Task<Duration> DavServer::tell(DavClient& client) {
    auto folder = folder_.current.lock();
    auto reply = co_await answer(folder.get(), client.connection);
    if (!reply) reply = DavReply{.status = status_of(reply.error())};
    if (reply->status.empty()) co_return Duration();
    // A page of the web may send to as many places as there are, without end.
    const Duration patience = reply->is_for_stranger ? kSilence : kLongestPause;
    if (reply->lasting) {
        client.place.release();
        reply->file = std::make_unique<AwaitedFile>(std::move(folder), std::move(reply->file),
                                                    *std::move(reply->lasting), folder_, client.connection);
    }
    UnderWay sending(client.descriptor, reply->gzip.has_value());
    sending.is_told = co_await send_reply(client, *std::move(reply));
    co_return sending.is_told ? patience : Duration();
}

Task<> DavServer::serve(async::Stream connection, Place place) {
    const int descriptor = connection.descriptor();
    DavClient client{async::LineStream(std::move(connection)), descriptor, offers_, std::move(place)};
    const Duration patience = co_await tell(client);
    // From a client that hasn't read its answer yet, closing would take it: at once if something still comes,
    // else after some minutes.
    if (patience > Duration()) co_await wait_for(client, patience, take_rest(client));
}

// If nobody leaves, whoever has taken nothing for the longest time has to.
Task<Place> DavServer::free_place(async::Semaphore& places) {
    for (;;) {
        const async::Instant start = offers_.empty() ? async::MonoClock::now() : offers_.front().start;
        auto first = co_await async::select(places.acquire(), async::sleep_until(start + kSurePause));
        if (first.index() == 0) co_return std::get<0>(std::move(first));
        if (offers_.empty() || offers_.front().start != start) continue;
        offers_.front().withdrawn.cancel();
        co_return co_await places.acquire();
    }
}

// Clients are served side by side: a film that is being watched keeps nobody from looking into the folder.
Task<> DavServer::run() {
    async::Semaphore places(kMostClients);
    async::TaskSet<> clients;
    for (;;) {
        auto next = co_await async::select_fair(clients.next(), platform::accept_same_user(listener_));
        if (next.index() == 0) continue;
        auto& connection = std::get<1>(next);
        if (connection) {
            auto place = co_await free_place(places);
            clients.spawn(serve(*std::move(connection), std::move(place)));
        } else {
            log::warn(kTarget, "Desktop WebDAV unavailable", {{"error", connection.error().message()}});
            co_await async::sleep(kNoDescriptors);
        }
    }
}

}  // namespace pelisto::folders
