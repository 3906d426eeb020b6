/*
 * Sends short multicast calls in which a keyed mark stands for the device meant, and turns heard
 * answers into addresses to try. One loop, run(), reads the neighbourhood: a question for the own
 * key sets a flag that the loop answers when it may, while an answer goes to the running searches
 * and is remembered for later ones. A search gathers addresses at any time, but asks only while
 * somebody waits in next(). Searches are held by plain pointer, so the discovery has to outlive
 * them.
 */
#include "quic/discovery.h"

#include "quic/switchboard.h"

#include <algorithm>

namespace pelisto::quic {
namespace {

using namespace std::chrono_literals;

constexpr std::array<std::uint8_t, 4> kMagic{'P', 'L', 'D', '1'};
constexpr Duration kAskSoonAgain = 250ms;
constexpr Duration kAskAgain = 1s;
constexpr Duration kBetweenAnswers = 1s;
constexpr Duration kRemembered = 10s;
constexpr std::size_t kMostRemembered = 32;
constexpr int kHeardInOneTurn = 100;  // then the others have theirs, however much is called

// Anybody can send answers. Whoever sends many keeps nobody else's from being believed, until there is an end
// to all together.
constexpr std::ptrdiff_t kMostOfOneSender = 4;
constexpr std::size_t kMostAddresses = 64;

const Address kThisMachine = *Address::parse("127.0.0.1:0");

constexpr std::size_t kMarked = kMagic.size() + 1 + 2 + 8;  // the bytes before the mark

std::array<std::uint8_t, 16> mark_of(ByteView marked, const Key& device) {
    const Sha256 digest = hmac_sha256(device, marked);
    std::array<std::uint8_t, 16> mark{};
    std::copy_n(digest.begin(), mark.size(), mark.begin());
    return mark;
}

}  // namespace

Announcement Announcement::make(Kind kind, std::uint16_t port, const Key& device) {
    Announcement announcement{.kind = kind, .port = port};
    // The salt comes first, since the mark covers it. At this point bytes() still ends in an empty
    // mark, which first(kMarked) cuts off.
    fill_random(announcement.salt);
    announcement.mark = mark_of(ByteView(announcement.bytes()).first(kMarked), device);
    return announcement;
}

bool Announcement::means(const Key& device) const {
    return mark == mark_of(ByteView(bytes()).first(kMarked), device);
}

Bytes Announcement::bytes() const {
    Bytes bytes(kMagic.begin(), kMagic.end());
    bytes.push_back(static_cast<std::uint8_t>(kind));
    bytes.push_back(static_cast<std::uint8_t>(port >> 8));
    bytes.push_back(static_cast<std::uint8_t>(port));
    bytes.insert(bytes.end(), salt.begin(), salt.end());
    bytes.insert(bytes.end(), mark.begin(), mark.end());
    return bytes;
}

std::optional<Announcement> Announcement::read(ByteView bytes) {
    Announcement result;
    // 15 bytes before the mark and 16 in it make 31. Other lengths are refused here, so the fixed
    // offsets below stay within the bytes.
    if (bytes.size() != kMarked + result.mark.size()) return std::nullopt;
    if (!std::ranges::equal(bytes.first(kMagic.size()), kMagic) || bytes[4] > 1) return std::nullopt;
    result.kind = static_cast<Kind>(bytes[4]);
    result.port = static_cast<std::uint16_t>(bytes[5] << 8 | bytes[6]);
    std::ranges::copy(bytes.subspan(7, result.salt.size()), result.salt.begin());
    std::ranges::copy(bytes.subspan(kMarked), result.mark.begin());
    return result;
}

Discovery::Discovery(const Key& own_key, std::uint16_t own_port, std::shared_ptr<Neighbourhood> neighbourhood)
    : own_key_(own_key),
      own_port_(own_port),
      neighbourhood_(std::move(neighbourhood)),
      run_(async::start(run())) {}

async::Task<> Discovery::run() {
    for (;;) {
        int count = 0;
        for (; count < kHeardInOneTurn; ++count) {
            const auto heard = neighbourhood_->receive();
            if (!heard) break;
            hear(*heard);
        }
        // However many have asked meanwhile, one answer serves them all. Answered at 0 s and asked
        // again at 0.2 s and 0.5 s, it answers once more, at 1 s.
        if (was_asked_ && async::MonoClock::now() >= may_answer_) {
            was_asked_ = false;
            may_answer_ = async::MonoClock::now() + kBetweenAnswers;
            call(Announcement::Kind::Answer, own_key_);
        }
        if (count == kHeardInOneTurn) {
            co_await async::yield();
        } else {
            co_await async::select(neighbourhood_->readable(),
                                   async::when(was_asked_, async::sleep_until(may_answer_)));
        }
    }
}

void Discovery::hear(const Neighbourhood::Heard& heard) {
    const auto announcement = Announcement::read(heard.bytes);
    if (!announcement) return;
    // Where there is no network, this machine's own calls come from nowhere.
    const bool is_own = heard.from.with_port(0) == Address();
    // The datagram tells the host, but only the announcement tells the port of the endpoint.
    const Address address = (is_own ? kThisMachine : heard.from).with_port(announcement->port);
    if (!address.is_local_network()) return;
    if (announcement->kind == Announcement::Kind::Question) {
        was_asked_ = was_asked_ || announcement->means(own_key_);
        return;
    }
    // An answer is kept even if no search wants it, since without the key nobody can tell whom it
    // means. The 33rd pushes out the oldest.
    for (Search* search : searches_) search->hear(*announcement, address);
    answers_.push_back({*announcement, address, async::MonoClock::now()});
    if (answers_.size() > kMostRemembered) answers_.pop_front();
}

void Discovery::call(Announcement::Kind kind, const Key& device) {
    neighbourhood_->send(Announcement::make(kind, own_port_, device).bytes());
}

Discovery::Search::Search(Discovery& discovery, const Key& device) : discovery_(discovery), device_(device) {
    discovery_.searches_.push_back(this);
    // Nothing is awaited between registering and this, so no answer slips through. Old ones stay
    // in the list until they are pushed out, hence the look at their age.
    for (const Heard& heard : discovery_.answers_) {
        if (async::MonoClock::now() - heard.at < kRemembered) hear(heard.answer, heard.from);
    }
}

Discovery::Search::~Search() {
    std::erase(discovery_.searches_, this);
}

void Discovery::Search::hear(const Announcement& answer, const Address& from) {
    const auto is_of_sender = [sender = from.with_port(0)](const Address& address) {
        return address.with_port(0) == sender;
    };
    // Ports don't make another sender: a fifth port of one host is dropped. Addresses stay in
    // known_ after next() has given them out, so both limits hold for the whole search.
    if (known_.size() >= kMostAddresses || std::ranges::count_if(known_, is_of_sender) >= kMostOfOneSender)
        return;
    // The mark is checked first, or an answer about another device would use up a place in known_.
    if (!answer.means(device_) || !known_.insert(from).second) return;
    found_.push_back(from);
    waiting_.wake_all();
}

// ask_at_ starts at the moment of construction, so while nothing is found the questions go out at
// 0, 250, 1250 and 2250 ms. An address already waiting is given without asking.
async::Task<Address> Discovery::Search::next() {
    while (found_.empty()) {
        const auto event = co_await async::select(
            async::Until(
                waiting_, [this] { return !found_.empty(); }, [] { return async::Unit(); }),
            async::sleep_until(ask_at_));
        if (event.index() == 0) continue;
        discovery_.call(Announcement::Kind::Question, device_);
        ask_at_ += std::exchange(has_asked_, true) ? kAskAgain : kAskSoonAgain;
    }
    const Address address = found_.front();
    found_.pop_front();
    co_return address;
}

}  // namespace pelisto::quic
