#pragma once

#include "accessory-helper/clock.h"
#include "base/bytes.h"

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// A stand-in for the HID library: what is linked with it, or loads it, meets the devices on this stage.
namespace pelisto::accessory_helper::testing {

// What a device answers: a report, nothing within its time, or a failure in the library's words.
struct Answer {
    Answer(Bytes bytes = {}, std::string why_not = "")
        : report(std::move(bytes)),
          failure(std::move(why_not)) {}

    Bytes report;
    std::string failure;
};

struct PlayedInterface {
    std::string path;
    std::uint16_t vendor = 0;
    std::uint16_t product = 0;
    int interface_number = -1;
    std::uint16_t usage_page = 0;
    std::uint16_t usage = 0;
    std::string serial;
    std::string name;
    std::function<Answer(const Bytes& request)> answer;
    std::string locked;  // why it can't be opened
};

struct HidStage {
    std::vector<PlayedInterface> interfaces;
    std::string failure;  // of the library itself
    std::function<void(Duration)> wait = [](Duration) {};

    int times_listed = 0;
    int open_devices = 0;
    std::map<std::string, int> times_opened;
};

HidStage& hid_stage();

// Accessories that work, each through the interface that is asked for its battery.
PlayedInterface headset(std::string path, std::uint8_t level);
PlayedInterface keyboard(std::string path, std::uint8_t level);
// Its level is one of 255; at 0 it sleeps. Its serial is told only to those who ask.
PlayedInterface mouse(std::string path, std::uint8_t level, std::string_view serial);

}  // namespace pelisto::accessory_helper::testing
