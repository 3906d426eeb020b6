#pragma once

#include "async/async.h"
#include "quic/identity.h"
#include "quic/neighbourhood.h"

#include <array>
#include <deque>
#include <memory>
#include <optional>
#include <set>
#include <vector>

namespace pelisto::quic {

// What a device sends to all others on its network by multicast: "where is the one with this key?", or "I am
// here". The key itself is not in it. Whoever knows it recognises the mark, and nobody else learns who looks
// for whom.
struct Announcement {
    enum class Kind : std::uint8_t { Question, Answer };
    Kind kind{};
    std::uint16_t port = 0;               // where its endpoint listens
    std::array<std::uint8_t, 8> salt{};   // so that no two look alike
    std::array<std::uint8_t, 16> mark{};  // HMAC of all that with the key of the device that is meant

    static Announcement make(Kind kind, std::uint16_t port, const Key& device);
    bool means(const Key& device) const;

    Bytes bytes() const;
    static std::optional<Announcement> read(ByteView bytes);
    bool operator==(const Announcement&) const = default;
};

// Finds devices on the local network by their key, and lets this one be found. An answer proves nothing, for
// anybody can repeat one: the handshake tells who is really there.
class Discovery {
public:
    Discovery(const Key& own_key, std::uint16_t own_port, std::shared_ptr<Neighbourhood> neighbourhood);
    Discovery(const Discovery&) = delete;
    Discovery& operator=(const Discovery&) = delete;

    void look_again() { neighbourhood_->look_again(); }

    // Asks for one device, at once, soon again, since one call may get lost, and then each second.
    class Search {
    public:
        Search(Discovery& discovery, const Key& device);
        Search(const Search&) = delete;
        Search& operator=(const Search&) = delete;
        ~Search();

        // The next address at which it may be; each one once.
        async::Task<Address> next();

    private:
        friend class Discovery;
        void hear(const Announcement& answer, const Address& from);

        Discovery& discovery_;
        const Key device_;
        async::Instant ask_at_ = async::MonoClock::now();
        bool has_asked_ = false;
        std::set<Address> known_;
        std::deque<Address> found_;
        async::WaitList waiting_;
    };

private:
    async::Task<> run();
    void hear(const Neighbourhood::Heard& heard);
    void call(Announcement::Kind kind, const Key& device);

    struct Heard {
        Announcement answer;
        Address from;
        async::Instant at;
    };

    const Key own_key_;
    const std::uint16_t own_port_;
    const std::shared_ptr<Neighbourhood> neighbourhood_;
    std::vector<Search*> searches_;
    std::deque<Heard> answers_;  // the latest ones: somebody may be looked for again
    async::Instant may_answer_;  // not before
    bool was_asked_ = false;     // and has not answered yet
    async::Running<void> run_;
};

}  // namespace pelisto::quic
