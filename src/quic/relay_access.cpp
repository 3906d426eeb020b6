#include "quic/relay_access.h"

#include "base/log.h"
#include "quic/endpoint.h"

#include <algorithm>
#include <string>
#include <utility>

namespace pelisto::quic {
namespace {

using namespace std::chrono_literals;

constexpr const char* kTarget = "pelisto::quic";

constexpr Duration kHeadStart = 300ms;   // of addresses that are near
constexpr Duration kAnswerLimit = 5s;    // of the relay
constexpr Duration kBetweenSigns = 25s;  // routers forget the way back after 30 s
constexpr Duration kAskAgain = 1s;       // for a device that isn't there yet
constexpr Duration kFirstPause = 250ms;
constexpr Duration kLongestPause = 15s;  // nobody tells that the relay is back

// Ends a question that nobody waits for any more: the relay takes one at a time.
class RelayQuestion {
public:
    explicit RelayQuestion(Stream stream) : stream_(std::move(stream)) {}
    RelayQuestion(const RelayQuestion&) = delete;
    RelayQuestion& operator=(const RelayQuestion&) = delete;
    ~RelayQuestion() {
        stream_.reset(0);
        stream_.stop(0);
    }

    async::Task<std::optional<RelayName>> ask(Key device) {
        const auto sent = co_await write_all(stream_, Bytes(device.begin(), device.end()));
        if (!sent || !stream_.finish()) co_return std::nullopt;
        RelayName name{};
        const auto size = co_await read_all(stream_, name);
        if (!size || *size != name.size()) co_return std::nullopt;
        co_return name;
    }

private:
    Stream stream_;
};

async::Task<std::optional<RelayName>> ask(std::shared_ptr<Connection> relay, Key device) {
    auto stream = co_await relay->open(Direction::Both);
    if (!stream) co_return std::nullopt;
    RelayQuestion question(*std::move(stream));
    co_return co_await question.ask(device);
}

// A relay that says nothing for so long is given up. One that speaks has others to answer first.
async::Task<std::optional<RelayName>> ask_in_time(std::shared_ptr<Connection> relay, Key device) {
    auto answer = ask(relay, device);
    async::Instant heard = async::MonoClock::now();
    while (async::MonoClock::now() < heard + kAnswerLimit) {
        auto event = co_await async::select(answer, async::sleep_until(heard + kAnswerLimit));
        if (event.index() == 0) co_return std::get<0>(event);
        heard = std::max(heard, relay->last_heard());
    }
    relay->close(0, "");
    co_return std::nullopt;
}

}  // namespace

RelayAccess::RelayAccess(Endpoint& endpoint, RelayedPort& port, RelayPlace relay)
    : endpoint_(endpoint),
      port_(port),
      place_(std::move(relay)),
      staying_(async::start(run())) {}

async::Task<Address> RelayAccess::find(Key device) {
    co_await async::sleep(kHeadStart);
    for (;;) {
        const auto relay = co_await async::Until(
            changed_, [this] { return connection_ && connection_->is_open(); },
            [this] { return connection_; });
        const auto name = co_await ask_in_time(relay, device);
        if (name) co_return relayed_address(*name);
        co_await async::sleep(kAskAgain);
    }
}

async::Task<> RelayAccess::run() {
    async::Pauses pauses(comeback_, kFirstPause, kLongestPause, async::Pauses::Lengths::Scattered);
    for (;;) {
        const async::Instant start = async::MonoClock::now();
        co_await stay();
        if (async::MonoClock::now() - start > kLongestPause) pauses.reset();
        co_await pauses.next();
    }
}

// For as long as the relay knows us.
async::Task<> RelayAccess::stay() {
    const std::vector<Address> addresses = co_await place_.addresses();
    if (addresses.empty()) co_return miss("nobody knows its name");
    const auto relay = co_await endpoint_.dial(place_.key, addresses);
    if (!relay) co_return miss(relay.error().text());
    for (;;) {
        const auto own_name = co_await ask_in_time(*relay, endpoint_.key());
        if (!own_name) break;
        port_.use_relay((*relay)->address(), *own_name);
        if (!std::exchange(connection_, *relay)) {
            const auto tell = std::exchange(is_missing_, false) ? log::info : log::debug;
            tell(kTarget, "The relay can be reached", {{"relay", place_.text()}});
        }
        changed_.wake_all();
        co_await async::select((*relay)->ended(), async::sleep(kBetweenSigns));
    }
    (*relay)->close(0, "");
    const std::string reason = (*relay)->end()->text();
    if (!std::exchange(connection_, nullptr)) co_return miss(reason);
    log::debug(kTarget, "The relay is gone", {{"reason", reason}});
}

// However long it is away, people hear of it once.
void RelayAccess::miss(std::string_view reason) {
    const auto tell = std::exchange(is_missing_, true) ? log::debug : log::warn;
    tell(kTarget, "The relay can't be reached", {{"relay", place_.text()}, {"reason", reason}});
}

}  // namespace pelisto::quic
