/*
 * Puts the HID library behind values: negative counts and null pointers become errors with the
 * library's own text, and wide strings become UTF-8. DeviceList starts the library and ends it, so
 * devices are to be opened and closed within its life. Its refresh copies the library's list into
 * records, whose paths Device::open takes.
 */
#include "accessory-helper/hid.h"

#include "base/text.h"

#include <algorithm>
#include <clocale>
#include <string_view>
#include <utility>

#include <hidapi/hidapi.h>

namespace pelisto::accessory_helper::hid {
namespace {

// Has to match the library's words exactly, since refresh tells an empty machine from a failure by
// them.
constexpr std::string_view kNoDevices = "No HID devices found in the system.";

std::optional<std::string> utf8(const wchar_t* wide) {
    if (wide == nullptr) return std::nullopt;
    std::string text;
    for (; *wide != L'\0'; ++wide) {
        const auto code = static_cast<char32_t>(*wide);
        // Surrogates and values above 0x10FFFF are no characters and are replaced one by one, so
        // the text stays valid UTF-8.
        const bool is_character = code < 0xD800 || (code > 0xDFFF && code <= 0x10FFFF);
        append_utf8(text, is_character ? code : kReplacementCharacter);
    }
    return text;
}

// What the library says of its last failure; with a device, of that device's.
std::string error_text(hid_device* device) {
    return utf8(::hid_error(device)).value_or("unknown error of the HID library");
}

// Reads the last error, so it must be called before anything else is asked of the library.
std::unexpected<HelperError> io(hid_device* device) {
    return std::unexpected(HelperError{HelperError::Kind::AccessoryIo, error_text(device)});
}

Result<std::size_t, HelperError> received(int count, hid_device* device) {
    // Tested before the cast, which would turn -1 into a huge size. Zero is a good result: nothing
    // came in time.
    if (count < 0) return io(device);
    return static_cast<std::size_t>(count);
}

Result<void, HelperError> sent(int count, hid_device* device) {
    if (count < 0) return io(device);
    return {};
}

DeviceRecord record_of(const hid_device_info& info) {
    return {.path = info.path,
            .vendor = info.vendor_id,
            .product = info.product_id,
            .interface_number = info.interface_number,
            .usage_page = info.usage_page,
            .usage = info.usage,
            .serial = utf8(info.serial_number),
            .name = utf8(info.product_string)};
}

}  // namespace

DeviceList::DeviceList(const Sysfs& sysfs) : sysfs_(sysfs) {
    // The library turns names into wide text by the locale; without one, "Fare Ç" becomes empty.
    std::setlocale(LC_CTYPE, "C.UTF-8");
    // A constructor has no result to give, so a failed start is reported by each refresh.
    ready_ = ::hid_init() == 0;
}

DeviceList::~DeviceList() {
    ::hid_exit();
}

Result<void, std::string> DeviceList::refresh() {
    if (!ready_) return std::unexpected(error_text(nullptr));
    auto nodes = sysfs_.nodes();
    // Where the kernel's list can't be had, the library is asked every time.
    if (nodes && nodes == nodes_) return {};

    const std::unique_ptr<hid_device_info, decltype(&::hid_free_enumeration)> list(::hid_enumerate(0, 0),
                                                                                   ::hid_free_enumeration);
    if (!list) {
        // A machine without any device is told like a failure.
        if (std::string text = error_text(nullptr); text != kNoDevices)
            return std::unexpected(std::move(text));
    }
    // Reached after a successful listing only; a failed one leaves the old records in place.
    records_.clear();
    for (const hid_device_info* info = list.get(); info != nullptr; info = info->next) {
        records_.push_back(record_of(*info));
    }
    // This list was taken before the library's, so a device attached in between shows up as a
    // change at the next look. Storing it last makes a failed listing be tried again.
    nodes_ = std::move(nodes);
    return {};
}

void Device::Close::operator()(hid_device_* device) const {
    ::hid_close(device);
}

Result<Device, HelperError> Device::open(const std::string& path, const Sysfs& sysfs) {
    Handle handle(::hid_open_path(path.c_str()));
    // There is no device to ask, so the library's general error is used.
    if (!handle) return io(nullptr);
    return Device(std::move(handle), sysfs.output_report_size(path));
}

Result<void, HelperError> Device::write(ByteView report) {
    Bytes whole(report.begin(), report.end());
    // Never shortens: a report of 17 bytes grows to 65 if the device takes 65, and keeps its
    // length if the size is unknown or smaller.
    whole.resize(std::max(whole.size(), output_size_.value_or(0)));
    return sent(::hid_write(handle_.get(), whole.data(), whole.size()), handle_.get());
}

Result<std::size_t, HelperError> Device::read(std::span<std::uint8_t> report,
                                              std::chrono::milliseconds timeout) {
    return received(
        ::hid_read_timeout(handle_.get(), report.data(), report.size(), static_cast<int>(timeout.count())),
        handle_.get());
}

Result<std::size_t, HelperError> Device::get_feature_report(std::span<std::uint8_t> report) {
    return received(::hid_get_feature_report(handle_.get(), report.data(), report.size()), handle_.get());
}

// Sent at the length given, without the zeros that write adds.
Result<void, HelperError> Device::send_feature_report(ByteView report) {
    return sent(::hid_send_feature_report(handle_.get(), report.data(), report.size()), handle_.get());
}

}  // namespace pelisto::accessory_helper::hid
