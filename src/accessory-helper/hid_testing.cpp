/*
 * Implements the functions of hidapi over one shared HidStage, so that a test decides which
 * devices exist and what they answer. A listing copies the stage's interfaces into the library's
 * linked list, and opening one copies it into a handle. A write or a feature report only stores
 * the request in that handle; the next read works out the answer from it. Failures of the library
 * as a whole go to last_failure, those of an open device into its handle, and hid_error chooses
 * between the two.
 */
#include "accessory-helper/hid_testing.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <functional>
#include <memory>
#include <numeric>

#include <hidapi/hidapi.h>

using pelisto::Bytes;
using pelisto::accessory_helper::testing::Answer;
using pelisto::accessory_helper::testing::hid_stage;
using pelisto::accessory_helper::testing::HidStage;
using pelisto::accessory_helper::testing::PlayedInterface;

// hidapi only declares this type, so it has to stand in the global namespace under this name. It
// holds a copy of the interface: changes to the stage's list don't reach a device that is already
// open.
struct hid_device_ {
    PlayedInterface played;
    Bytes request;
    std::string failure;
};

namespace {

// Set anew by hid_init, hid_enumerate and hid_open_path; empty after one that succeeded.
std::string last_failure;

// By the locale, as the library does: a text that it can't turn is empty.
wchar_t* wide(const std::string& text) {
    // A character takes at least one byte, so the count of bytes plus the terminator is always
    // room enough: "Kulaklık" in UTF-8 has 9 bytes and 8 characters.
    std::wstring characters(text.size() + 1, L'\0');
    if (std::mbstowcs(characters.data(), text.c_str(), characters.size()) == static_cast<std::size_t>(-1)) {
        characters.assign(1, L'\0');
    }
    // Allocated with malloc, which is why hid_free_enumeration gives it back with free and not
    // with delete.
    return ::wcsdup(characters.c_str());
}

int fail(hid_device_* device, std::string failure) {
    device->failure = std::move(failure);
    return -1;
}

int take_request(hid_device_* device, const unsigned char* data, std::size_t size) {
    device->request.assign(data, data + size);
    return static_cast<int>(size);
}

// Each read asks the played device anew with the last request, so reading twice without a write
// between them repeats the question.
int give_answer(hid_device_* device, unsigned char* data, std::size_t size) {
    const Answer answer = device->played.answer(device->request);
    if (!answer.failure.empty()) return fail(device, answer.failure);
    std::copy_n(answer.report.begin(), std::min(size, answer.report.size()), data);
    // A report longer than the buffer is cut. An empty one gives 0, which hid_read_timeout takes
    // for silence.
    return static_cast<int>(std::min(size, answer.report.size()));
}

}  // namespace

namespace pelisto::accessory_helper::testing {

// Lives from the first call to the end of the process, so what one test puts on it or counts there
// stays until it is reset.
HidStage& hid_stage() {
    static HidStage stage;
    return stage;
}

PlayedInterface headset(std::string path, std::uint8_t level) {
    return {.path = std::move(path),
            .vendor = 0x1038,
            .product = 0x2232,
            .interface_number = 3,
            .serial = "H1",
            .name = "Kulaklık",
            .answer = [level](const Bytes&) {
                Bytes status{0xB0, 1, 0, level};
                status.resize(64);
                return Answer{status};
            }};
}

// The interface number stays -1, so the product table can accept this one by its usage page and
// usage alone.
PlayedInterface keyboard(std::string path, std::uint8_t level) {
    return {.path = std::move(path),
            .vendor = 0x3151,
            .product = 0x4011,
            .usage_page = 0xFFFF,
            .usage = 2,
            .name = "Klavye",
            .answer = [level](const Bytes&) {
                Bytes status{0, 1, level, 0, 0, 0, 0, 1};
                status.resize(65);
                return Answer{status};
            }};
}

PlayedInterface mouse(std::string path, std::uint8_t level, std::string_view serial) {
    return {.path = std::move(path),
            .vendor = 0x1532,
            .product = 0x0083,
            .interface_number = 0,
            .name = "Fare Ç",
            .answer = [level, serial = std::string(serial)](const Bytes& request) {
                // Starting from the request hands its fields back unchanged. The request must have
                // at least 90 bytes, as byte 89 is written below.
                Bytes report = request;
                report[1] = 2;
                if (request[8] == 0x80) report[10] = level;
                if (request[8] == 0x82) std::ranges::copy(serial, report.begin() + 9);
                // The checksum covers bytes 3 to 88 and so comes after the level or the serial is
                // in place. Were only byte 8 (0x80) and byte 10 (0x40) not zero, it would be 0xC0.
                report[89] = std::accumulate(report.begin() + 3, report.begin() + 89, std::uint8_t{0},
                                             std::bit_xor<std::uint8_t>());
                return Answer{report};
            }};
}

}  // namespace pelisto::accessory_helper::testing

int hid_init() {
    last_failure = hid_stage().failure;
    return last_failure.empty() ? 0 : -1;
}

int hid_exit() {
    return 0;
}

// Both filters are ignored: the caller gets all interfaces and has to pick its own.
hid_device_info* hid_enumerate(unsigned short, unsigned short) {
    HidStage& stage = hid_stage();
    ++stage.times_listed;
    last_failure = stage.interfaces.empty() ? "No HID devices found in the system." : "";
    // Comes second so that a failure of the library wins over the text for an empty stage.
    if (!stage.failure.empty()) last_failure = stage.failure;
    if (!last_failure.empty()) return nullptr;

    hid_device_info* first = nullptr;
    // Points to the link that the next entry goes into, first the head, then the last entry's own.
    // This keeps the stage's order without a special case for the first.
    hid_device_info** next = &first;
    for (const PlayedInterface& played : stage.interfaces) {
        *next = new hid_device_info{.path = ::strdup(played.path.c_str()),
                                    .vendor_id = played.vendor,
                                    .product_id = played.product,
                                    .serial_number = wide(played.serial),
                                    .product_string = wide(played.name),
                                    .usage_page = played.usage_page,
                                    .usage = played.usage,
                                    .interface_number = played.interface_number};
        next = &(*next)->next;
    }
    return first;
}

void hid_free_enumeration(hid_device_info* info) {
    while (info != nullptr) {
        const std::unique_ptr<hid_device_info> freed(info);
        // Read before the round ends, because the entry is deleted there.
        info = freed->next;
        std::free(freed->path);
        std::free(freed->serial_number);
        std::free(freed->product_string);
    }
}

hid_device* hid_open_path(const char* path) {
    HidStage& stage = hid_stage();
    const auto played = std::ranges::find(stage.interfaces, path, &PlayedInterface::path);
    // An empty text means that the device opens; only then do the counts below rise.
    last_failure = played == stage.interfaces.end() ? "No such device" : played->locked;
    if (!last_failure.empty()) return nullptr;
    ++stage.open_devices;
    ++stage.times_opened[path];
    return new hid_device_{*played, {}, {}};
}

void hid_close(hid_device* device) {
    --hid_stage().open_devices;
    delete device;
}

int hid_write(hid_device* device, const unsigned char* data, std::size_t length) {
    return take_request(device, data, length);
}

int hid_send_feature_report(hid_device* device, const unsigned char* data, std::size_t length) {
    return take_request(device, data, length);
}

int hid_read_timeout(hid_device* device, unsigned char* data, std::size_t length, int milliseconds) {
    const int size = give_answer(device, data, length);
    // Nobody really waits here: the stage is told the whole timeout, and a test can move its clock
    // by it. Failures don't wait.
    if (size == 0) hid_stage().wait(std::chrono::milliseconds(milliseconds));
    return size;
}

int hid_get_feature_report(hid_device* device, unsigned char* data, std::size_t length) {
    return give_answer(device, data, length);
}

const wchar_t* hid_error(hid_device* device) {
    // Keeps the returned pointer valid, but only until the next call, which overwrites the text
    // for whichever device it asks.
    static std::wstring text;
    const std::string& failure = device != nullptr ? device->failure : last_failure;
    text.assign(failure.begin(), failure.end());
    return text.c_str();
}
