/*
 * Asks three kinds of accessories for their battery over HID and turns the raw bytes into a
 * reading, a state without a reading, or an error. The Nova conversation writes a request and
 * reads the reply, while the ROYUAN and Razer ones send a feature report, wait, and fetch the
 * answer. Both Razer questions go through razer_exchange, which builds the request and has
 * validate_razer compare the answer with it. Answers are checked before their fields are used, and
 * silence is kept apart from malformed data.
 */
#include "accessory-helper/battery.h"

#include "base/text.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <span>
#include <string_view>

namespace pelisto::accessory_helper::hid {
namespace {

using std::chrono::milliseconds;

constexpr std::uint8_t kNovaStatus = 0xB0;

constexpr RazerCommand kRazerBattery{0x07, 0x80, 2};
constexpr RazerCommand kRazerSerial{0x00, 0x82, 22};

// Where the fields of a Razer report stand.
constexpr std::size_t kStatus = 0;
// These places count within the 90 bytes of the report. In the buffer that goes to the device each
// stands one further, after the report number.
constexpr std::size_t kTransaction = 1;
constexpr std::size_t kHeader = 2;
constexpr std::size_t kSize = 5;
constexpr std::size_t kClass = 6;
constexpr std::size_t kId = 7;
constexpr std::size_t kArguments = 8;
constexpr std::size_t kChecksum = 88;

constexpr std::uint8_t kSuccess = 0x02;
// Statuses up to this one, other than success, mean that the device cannot answer now. Anything
// higher is a malformed answer.
constexpr std::uint8_t kHighestStatus = 0x05;
constexpr std::uint8_t kAnyTransaction = 0xFF;

std::unexpected<HelperError> protocol_error(std::string_view details) {
    return std::unexpected(HelperError::protocol(details));
}

// True for no bytes at all, which nova_battery relies on when nothing was read.
bool all_zero(ByteView bytes) {
    return std::ranges::all_of(bytes, [](std::uint8_t byte) { return byte == 0; });
}

// XOR of bytes 2 to 87, so status and transaction are not covered. The battery request gives 0x02
// ^ 0x07 ^ 0x80 = 0x85.
std::uint8_t razer_checksum(const RazerReport& report) {
    return std::accumulate(report.begin() + kHeader, report.begin() + kChecksum, std::uint8_t{0},
                           std::bit_xor<std::uint8_t>());
}

}  // namespace

Result<Battery, HelperError> nova_battery(Device& device, Clock&) {
    constexpr std::array<std::uint8_t, 2> kRequest{0, kNovaStatus};
    if (auto sent = device.write(kRequest); !sent) return failure(sent);
    std::array<std::uint8_t, 64> status{};
    auto size = device.read(status, milliseconds(1000));
    if (!size) return failure(size);

    // Must come before the length check, or an empty answer would become a protocol error.
    if (all_zero(std::span(status).first(*size))) return NoReading{};
    if (*size < 16 || status[0] != kNovaStatus) return protocol_error("Invalid Nova 5 status response");
    const std::uint8_t state = status[1];
    const std::uint8_t level = status[3];
    // A level of 0 counts as a reading in state 1 but not in state 0. Since this comes before the
    // range check, a level beyond 100 in state 2 is no error.
    if (state == 2 || (state == 0 && level == 0)) return NoReading{};
    if (level > 100) return protocol_error("Nova battery outside 0..100");
    const ChargeState charge = status[4] == 0   ? ChargeState::Discharging
                               : status[4] == 1 ? ChargeState::Charging
                                                : ChargeState::Unknown;
    return ComponentReading{.level_percent = level, .charge_state = charge};
}

Result<Battery, HelperError> royuan_battery(Device& device, Clock& clock) {
    std::array<std::uint8_t, 65> request{};
    request[1] = 0xF7;
    request[8] = 0x08;
    if (auto sent = device.send_feature_report(request); !sent) return failure(sent);
    // The answer is fetched in a separate step, so the receiver gets time to prepare it.
    clock.wait(milliseconds(100));
    std::array<std::uint8_t, 65> status{};
    auto size = device.get_feature_report(status);
    if (!size) return failure(size);

    if (*size == 0) return NoReading{};
    if (*size != status.size()) return protocol_error("ROYUAN feature report length");
    // Byte 0 is left out, so only the 64 bytes after it decide whether the report is blank.
    if (all_zero(std::span(status).subspan(1))) return NoReading{};
    if (status[1] > 1 || status[4] > 1 || status[6] > 1 || status[7] > 3) {
        return protocol_error("Invalid ROYUAN receiver status");
    }
    const std::uint8_t level = status[2];
    // The level counts only if byte 4 is 0, byte 7 is 1 or 3, and bytes 8 and 9 are not both 1. A
    // level of 101 is thus an error when byte 7 is 1, but no reading when it is 0.
    const bool has_reading = status[4] == 0 && (status[7] == 1 || status[7] == 3) &&
                             !(status[8] == 1 && status[9] == 1) && level != 0;
    if (!has_reading) return NoReading{};
    if (level > 100) return protocol_error("ROYUAN battery outside 0..100");
    return ComponentReading{.level_percent = level};
}

Result<Battery, HelperError> razer_battery(Device& device, Clock& clock) {
    auto response = razer_exchange(device, clock, kRazerBattery);
    if (!response) {
        // Only silence becomes Sleeping. I/O and protocol errors still reach the caller.
        if (response.error().kind == HelperError::Kind::Unreachable) return Sleeping{};
        return failure(response);
    }
    const unsigned raw = (*response)[kArguments + 1];  // of 255
    if (raw == 0) return Sleeping{};
    // Scales to percent with rounding: 128 gives (12800 + 127) / 255 = 50. A raw 1 gives 0 and is
    // lifted to 1, since the device did report some charge.
    const unsigned rounded = (raw * 100 + 127) / 255;
    return ComponentReading{.level_percent = static_cast<std::uint8_t>(std::max(rounded, 1U))};
}

std::optional<std::string> razer_serial(Device& device, Clock& clock) {
    const auto response = razer_exchange(device, clock, kRazerSerial);
    if (!response) return std::nullopt;
    std::string_view serial = text_of(ByteView(*response).subspan(kArguments, kRazerSerial.size));
    // The serial ends at the first zero byte, or fills all 22 bytes if there is none.
    serial = serial.substr(0, serial.find('\0'));
    // Trimming only tests for a blank serial. The text is returned with its spaces, so "PM 12 "
    // keeps the last one.
    if (!is_utf8(serial) || trim(serial).empty()) return std::nullopt;
    return std::string(serial);
}

Result<RazerReport, HelperError> razer_exchange(Device& device, Clock& clock, RazerCommand command) {
    RazerReport request{};
    request[kTransaction] = kAnyTransaction;
    request[kSize] = command.size;
    request[kClass] = command.command_class;
    request[kId] = command.id;
    request[kChecksum] = razer_checksum(request);

    // One byte longer than the report: byte 0 stays zero as the report number.
    std::array<std::uint8_t, 1 + std::tuple_size_v<RazerReport>> buffer{};
    std::ranges::copy(request, buffer.begin() + 1);
    if (auto sent = device.send_feature_report(buffer); !sent) return failure(sent);
    clock.wait(milliseconds(31));
    // Clears the request, so that none of its bytes can pass for part of the answer.
    buffer.fill(0);
    auto size = device.get_feature_report(buffer);
    if (!size) return failure(size);
    if (*size == 0) return std::unexpected(HelperError{HelperError::Kind::Unreachable, {}});
    if (*size != buffer.size()) return protocol_error("Razer feature report length");

    RazerReport response;
    std::copy(buffer.begin() + 1, buffer.end(), response.begin());
    if (auto valid = validate_razer(response, command); !valid) return failure(valid);
    return response;
}

Result<void, HelperError> validate_razer(const RazerReport& response, RazerCommand command) {
    const std::uint8_t status = response[kStatus];
    // Status is judged first, because a device that is busy or asleep need not fill in the rest
    // correctly.
    if (status != kSuccess && status <= kHighestStatus) {
        return std::unexpected(HelperError{HelperError::Kind::Unreachable, {}});
    }
    // The answer must echo the size, class and id of the command, so a late answer to another
    // command is refused.
    const bool matches = status == kSuccess && response[kTransaction] == kAnyTransaction &&
                         all_zero(ByteView(response).subspan(kHeader, 3)) &&
                         response[kSize] == command.size && response[kClass] == command.command_class &&
                         response[kId] == command.id && response[kChecksum] == razer_checksum(response);
    if (!matches) return protocol_error("Invalid or mismatched Razer response");
    return {};
}

}  // namespace pelisto::accessory_helper::hid
