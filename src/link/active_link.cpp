/*
 * Serves one link to a peer over a QUIC connection until it ends. run() has five jobs side by
 * side: waiting to be cancelled, reading control messages, keeping the link alive, taking streams
 * and reporting the peer's address. When one of them finishes the others are given up, a goodbye
 * is sent where there is a reason for one, and EndGuard closes the connection and wakes those who
 * wait in closed(). Callers send messages, open streams and hold leases meanwhile; they share the
 * writing lock and the record of activity with these jobs.
 */
#include "link/active_link.h"

#include "async/first_of.h"
#include "base/log.h"
#include "link/link_policy.h"
#include "quic/relayed_port.h"

#include <algorithm>

#include <pelisto/v1/session.pb.h>

namespace pelisto::link {
namespace {

using namespace std::chrono_literals;

constexpr Duration kWriteLimit = 20s;
// Counted from before the wait for the writing lock, unlike kWriteLimit, so a probe also fails
// when another write holds the lock too long.
constexpr Duration kProbeWriteLimit = 15s;
constexpr Duration kTick = 1s;
constexpr Duration kPatience = 2s;  // with a peer that has perhaps gone
constexpr Duration kAddressCheck = 5s;
constexpr Duration kGoodbyeLimit = 1s;
constexpr std::size_t kMostHeaders = 16;  // of streams that have not told their name yet
// Bodies numbered 1 to 19 are the session's own: send() refuses them, and their arrival is not
// activity.
constexpr std::uint32_t kFirstFeatureMessage = 20;

std::unexpected<LinkError> closed_error() {
    return std::unexpected(LinkError(LinkError::Closed));
}

// The link counts those that live. Weak, so that one that is kept too long doesn't hold a link that has
// ended.
class Lease {
public:
    Lease(std::weak_ptr<ActiveLink> link, std::function<void()> released)
        : link_(std::move(link)),
          released_(std::move(released)) {}
    Lease(const Lease&) = delete;
    Lease& operator=(const Lease&) = delete;
    ~Lease() {
        // The strong pointer lives through the call, because released_ uses the link by its bare
        // address.
        if (const auto link = link_.lock()) released_();
    }

private:
    std::weak_ptr<ActiveLink> link_;
    std::function<void()> released_;
};

}  // namespace

// However a link's task ends, its connection is closed and nobody waits for the end in vain.
class ActiveLink::EndGuard {
public:
    EndGuard(ActiveLink& link, std::function<void()> ended) : link_(link), ended_(std::move(ended)) {}
    EndGuard(const EndGuard&) = delete;
    EndGuard& operator=(const EndGuard&) = delete;
    // The waiters are woken last: by then the connection is closed, ended_ has run and end_ holds
    // the error that wait_for_end() reads.
    ~EndGuard() {
        link_.token_.cancel();
        link_.router_.close();
        link_.connection_->close(0, "");
        ended_();
        link_.end_ = std::move(error);
        link_.waiting_for_end_.wake_all();
    }

    // Stands unless run() finds another reason, so a link that is cancelled without being revoked
    // ends as Closed.
    LinkError error{LinkError::Closed};

private:
    ActiveLink& link_;
    std::function<void()> ended_;
};

ActiveLink::ActiveLink(const model::DeviceId& peer, std::shared_ptr<quic::Connection> connection,
                       ControlWriter writer, LinkRouter router, async::CancelToken token)
    : peer_(peer),
      connection_(std::move(connection)),
      writer_(std::move(writer)),
      router_(std::move(router)),
      token_(std::move(token)) {}

// ---- For those who use it ----

LinkLease ActiveLink::lease() {
    // The release sets last_activity, so that idle time starts when the use ends and not at the
    // last message before that.
    ++activity_.leases;
    return std::make_shared<Lease>(weak_from_this(), [this] {
        --activity_.leases;
        activity_.last_activity = async::MonoClock::now();
    });
}

// Follows the address in use at the moment. There is no path once the connection is closed.
std::optional<model::LinkPath> ActiveLink::path() const {
    if (!connection_->is_open()) return std::nullopt;
    return quic::is_relayed(connection_->address()) ? model::LinkPath::Relay : model::LinkPath::Direct;
}

// Traffic shows that the peer is there, activity that the link is of use. Pings and Pongs count
// only as traffic, or they would keep an idle link open.
void ActiveLink::record_traffic(bool is_activity) {
    activity_.last_traffic = async::MonoClock::now();
    if (is_activity) activity_.last_activity = activity_.last_traffic;
}

// What passes on streams counts too: whoever sends or acknowledges data is there, however late a full line
// lets the answer to a Ping through.
async::Instant ActiveLink::last_traffic() const {
    return std::max(activity_.last_traffic, connection_->last_heard());
}

// The task gets a shared pointer to the link and keeps it alive, even if the caller lets go of it
// meanwhile. open_stream() and closed() do the same.
async::Task<LinkResult<void>> ActiveLink::send(proto::Body message) {
    return send_message(shared_from_this(), std::move(message));
}

async::Task<LinkResult<void>> ActiveLink::send_message(std::shared_ptr<ActiveLink> self,
                                                       proto::Body message) {
    if (message.number() != 0 && message.number() < kFirstFeatureMessage)
        co_return std::unexpected(LinkError(LinkError::InvalidInput, "Session owns control bodies"));
    co_return co_await write(std::move(self), std::move(message), true);
}

async::Task<LinkResult<void>> ActiveLink::write(std::shared_ptr<ActiveLink> self, proto::Body body,
                                                bool is_activity) {
    // One message at a time goes to the writer. The link may close during the wait for the lock,
    // so is_open() is asked only afterwards.
    const async::Mutex::Guard guard = co_await self->writing_.lock();
    if (!self->is_open()) co_return closed_error();
    const auto written = co_await async::with_timeout(kWriteLimit, self->writer_.write(std::move(body)));
    if (!written) co_return std::unexpected(LinkError(LinkError::TimedOut));
    if (*written) self->record_traffic(is_activity);
    co_return *written;
}

async::Task<LinkResult<DataStream>> ActiveLink::open_stream(std::string name) {
    return open(shared_from_this(), std::move(name));
}

async::Task<LinkResult<DataStream>> ActiveLink::open(std::shared_ptr<ActiveLink> self, std::string name) {
    if (!feature_of_stream(name))
        co_return std::unexpected(LinkError(LinkError::InvalidInput, "Unknown stream feature"));
    if (!self->is_open()) co_return closed_error();
    // Cancelling the link ends the wait at once, not only after 20 s.
    auto event = co_await async::select(
        self->token_.cancelled(),
        async::with_timeout(kWriteLimit, DataStream::open(self->connection_, std::move(name))));
    if (event.index() == 0) co_return closed_error();
    auto& opened = std::get<1>(event);
    if (!opened) co_return std::unexpected(LinkError(LinkError::TimedOut));
    // The lease goes with the stream, so the link counts as used although no message passes.
    if (*opened) (*opened)->keep_open(self->lease());
    co_return *std::move(opened);
}

LinkResult<LinkRoute> ActiveLink::claim(LinkFeature feature, bool streams) {
    return router_.claim(feature, streams);
}

async::Task<LinkError> ActiveLink::closed() {
    return wait_for_end(shared_from_this());
}

// The error is copied and not moved out, because several may wait for the same end.
async::Task<LinkError> ActiveLink::wait_for_end(std::shared_ptr<ActiveLink> self) {
    co_return co_await async::Until(
        self->waiting_for_end_, [&self] { return self->end_.has_value(); }, [&self] { return *self->end_; });
}

// The first reason stays, except that Revoked replaces any other. It is set before the token is
// cancelled, because run() reads it after that.
void ActiveLink::request_close(GoodbyeReason reason) {
    if (!close_reason_ || reason == GoodbyeReason::Revoked) close_reason_ = reason;
    token_.cancel();
}

// ---- The task that serves it ----

async::Task<> ActiveLink::run(std::shared_ptr<ActiveLink> self, ControlReader reader, AddressObserver observe,
                              std::function<void()> ended) {
    // The first local and so the last to be destroyed: the connection is closed after the goodbye.
    // It also does its work when an exception skips the rest.
    EndGuard end(*self, std::move(ended));
    const auto fail = [&end](LinkError error) { end.error = std::move(error); };
    // Only the three jobs that can fail set the error. Those that lose are given up, and a writing
    // lock that one of them held is free for say_goodbye().
    co_await async::first_of(on(self->token_.cancelled(), [] {}), on(self->read_messages(reader), fail),
                             on(self->keep_alive(), fail), on(self->take_streams(), fail),
                             on(self->observe_addresses(observe), [] {}));
    const auto wanted = self->close_reason_;
    if (wanted == GoodbyeReason::Revoked) end.error = LinkError(LinkError::Revoked);
    // Done here and not left to EndGuard, so that callers who wait for a stream don't have to wait
    // for the goodbye too.
    self->token_.cancel();
    self->router_.close();
    // What request_close() was told goes before what fits the error. Without either, no goodbye is
    // sent.
    const auto reason = wanted ? wanted : goodbye_for(end.error);
    if (reason) co_await async::with_timeout(kGoodbyeLimit, self->say_goodbye(*reason));
}

// Does not go through write(), which would first ask is_open(). The wait for the lock falls under
// the limit of 1 s in run().
async::Task<> ActiveLink::say_goodbye(GoodbyeReason reason) {
    const async::Mutex::Guard guard = co_await writing_.lock();
    co_await writer_.goodbye(reason);
}

async::Task<LinkError> ActiveLink::read_messages(ControlReader& reader) {
    for (;;) {
        auto envelope = co_await reader.next();
        if (!envelope) co_return std::move(envelope.error());
        // Recorded before take(), which gets the envelope moved into it.
        record_traffic(envelope->body.number() >= kFirstFeatureMessage);
        auto taken = co_await take(*std::move(envelope));
        if (!taken) co_return std::move(taken.error());
    }
}

// Deals with the session's own messages and leaves the rest to the router. An error from here ends
// the link, which is how a Goodbye takes effect.
async::Task<LinkResult<void>> ActiveLink::take(proto::Envelope envelope) {
    const proto::Body& body = envelope.body;
    if (body.as<v1::Hello>()) co_return std::unexpected(LinkError(LinkError::Protocol, "Repeated Hello"));
    if (const auto* goodbye = body.as<v1::Goodbye>())
        co_return std::unexpected(goodbye_error(goodbye_reason(goodbye->reason())));
    if (const auto* ping = body.as<v1::Ping>()) {
        v1::Pong pong;
        pong.set_nonce(ping->nonce());
        co_return co_await write(shared_from_this(), std::move(pong), false);
    }
    if (const auto* pong = body.as<v1::Pong>()) {
        // Only the answer to the latest probe settles it. With Ping 3 on its way a late Pong 2
        // changes nothing here, though its arrival has counted as traffic.
        if (probe_ && probe_->nonce == pong->nonce()) probe_.reset();
        co_return LinkResult<void>();
    }
    router_.message(std::move(envelope));
    co_return LinkResult<void>();
}

// Returns only to end the link. Each tick first settles whether a doubtful connection still
// answers, then LinkPolicy decides by the times and by whether there are leases.
async::Task<LinkError> ActiveLink::keep_alive() {
    async::Interval ticks(kTick);
    for (;;) {
        co_await ticks.tick();
        if (connection_->is_doubtful()) {
            const bool is_there = co_await connection_->answers(kPatience);
            if (!is_there) co_return LinkError(LinkError::TimedOut);
        }
        const std::optional<async::Instant> asked = probe_ ? std::optional(probe_->sent) : std::nullopt;
        switch (LinkPolicy::timer(async::MonoClock::now(), last_traffic(), activity_.last_activity, asked,
                                  activity_.leases > 0)) {
            case TimerAction::Wait: break;
            // An idle link ends as Closed, in good order; a probe without an answer means a lost
            // peer and ends as TimedOut.
            case TimerAction::Idle: co_return LinkError(LinkError::Closed);
            case TimerAction::ProbeTimeout: co_return LinkError(LinkError::TimedOut);
            case TimerAction::Probe: {
                auto sent = co_await async::with_timeout(kProbeWriteLimit, probe());
                if (!sent) co_return LinkError(LinkError::TimedOut);
                if (!*sent) co_return std::move(sent->error());
            }
        }
    }
}

async::Task<LinkResult<void>> ActiveLink::probe() {
    // Noted before the write, so that a Pong that comes while the write is still awaited finds its
    // probe. The time for the answer therefore includes the writing.
    probe_ = {++last_nonce_, async::MonoClock::now()};
    v1::Ping ping;
    ping.set_nonce(last_nonce_);
    co_return co_await write(shared_from_this(), std::move(ping), false);
}

// A stream that doesn't tell its name holds up nobody but itself.
async::Task<LinkError> ActiveLink::take_streams() {
    // Holds streams until their name has come. With 16 of them neither direction accepts more,
    // until one is named or fails.
    async::TaskSet<std::optional<DataStream>> headers;
    bool is_over = false;
    const auto arrival = [&](quic::Direction direction) {
        return on(async::when(headers.size() < kMostHeaders, connection_->accept(direction)),
                  [&headers, &is_over, direction](auto stream) {
                      // No stream is taken to mean that the connection has ended, which stops the
                      // loop after this round.
                      is_over = !stream;
                      if (stream) headers.spawn(DataStream::accept(*std::move(stream), direction));
                  });
    };
    while (!is_over) {
        co_await async::first_of_fair(arrival(quic::Direction::One), arrival(quic::Direction::Both),
                                      on(headers.next(), [this](auto ended) {
                                          auto& named = ended.value;
                                          // A stream that failed before it had a name is dropped
                                          // alone, and the link goes on.
                                          if (!named || !*named) return;
                                          (*named)->keep_open(lease());
                                          router_.stream(**std::move(named));
                                      }));
    }
    co_return LinkError(LinkError::Transport, connection_->end()->text());
}

// Tells it again and again, although most peers stay where they are: it may have been impossible to save.
async::Task<> ActiveLink::observe_addresses(const AddressObserver& observe) {
    // The result of the last try, so that failures in a row are logged once: two failures, a
    // success and a failure give two warnings.
    bool was_kept = true;
    for (;;) {
        const platform::SocketAddress address = connection_->address();
        if (address.is_local_network()) {
            const auto kept = co_await observe(address);
            if (!kept && was_kept) {
                log::warn("pelisto::link", "Could not save authenticated LAN address",
                          {{"error", kept.error().text()}});
            }
            was_kept = kept.has_value();
        }
        co_await async::sleep(kAddressCheck);
    }
}

}  // namespace pelisto::link
