#pragma once

#include "async/loop.h"
#include "base/result.h"
#include "model/ids.h"
#include "proto/kept.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <string_view>
#include <vector>

#include <pelisto/v1/phone.pb.h>

// Short codes for signing in somewhere, which come to one device and are typed on another.
namespace pelisto::communication {

inline constexpr std::uint64_t kCodeLifeMs = 600'000;

// Finds the code in a text message or a notification, Turkish or English. Stays silent where a text has
// several, and where a number is rather a phone number, a date, a sum of money or what an order is called.
struct OneTimeCodeExtractor {
    // A piece of the text, as it stands there; empty if there is none.
    static std::string_view extract(std::string_view text);
};

// 4 to 8 letters and digits of ASCII, at least one of them a digit.
bool valid_code(std::string_view code);

enum class CodeRejection : std::uint8_t {
    BadWindow,  // it is not offered for ten minutes
    TooEarly,   // its sender's clock is ahead by more than two minutes
    TooLate
};

// What peers offer. Each code is there for ten minutes from its arrival, whatever the sender's clock says.
class OfferedCodes {
public:
    using ByDevice = std::map<model::DeviceId, std::vector<proto::Kept<v1::OneTimeCode>>>;

    // False for one that was offered before. Of each device the latest 32 are kept, and of those with the
    // same code and origin the latest one.
    Result<bool, CodeRejection> admit(const model::DeviceId& device, const v1::OneTimeCode& code,
                                      std::uint64_t now_ms);

    // Drops what has had its time and the devices that are not to be kept. Whether there was any.
    bool retain(const std::function<bool(const model::DeviceId& device)>& keeps);

    ByDevice snapshot() const;

private:
    struct Entry {
        proto::Kept<v1::OneTimeCode> offer;  // with this device's times
        async::Instant admitted_at;
        std::uint64_t sender_received_at_ms = 0;
    };
    std::map<model::DeviceId, std::deque<Entry>> devices_;
};

}  // namespace pelisto::communication
