#include "folders/dav_path.h"

#include "base/digest.h"
#include "base/text.h"

#include <algorithm>
#include <cstdint>

namespace pelisto::folders {
namespace {

constexpr std::size_t kLongestName = 255;

bool stays_as_it_is(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
           std::string_view("-._~").contains(c);
}

std::optional<std::string> decode_name(std::string_view encoded) {
    std::string name;
    while (!encoded.empty()) {
        if (encoded.front() == '#' || encoded.front() == '?') return std::nullopt;
        if (encoded.front() != '%') {
            name += encoded.front();
            encoded.remove_prefix(1);
            continue;
        }
        const auto byte = from_hex(encoded.substr(1, 2));
        if (!byte || byte->empty()) return std::nullopt;
        name += static_cast<char>(byte->front());
        encoded.remove_prefix(3);
    }
    if (!is_possible_name(name)) return std::nullopt;
    return name;
}

}  // namespace

bool is_possible_name(std::string_view name) {
    constexpr std::string_view kSeparators("/\0", 2);
    return !name.empty() && name != "." && name != ".." && is_utf8(name) &&
           name.find_first_of(kSeparators) == std::string_view::npos;
}

bool is_portable_name(std::string_view name) {
    if (!is_possible_name(name) || name.size() > kLongestName) return false;
    while (!name.empty()) {
        const Character character = first_character(name);
        if (is_control(character.code) || character.code == '\\' || character.code == ':') return false;
        name.remove_prefix(character.size);
    }
    return true;
}

std::optional<DavPath> parse_dav_path(std::string_view target, std::string_view token) {
    if (!target.starts_with('/')) return std::nullopt;
    target.remove_prefix(1);
    const std::size_t token_end = std::min(target.find('/'), target.size());
    if (!equal_secrets(bytes_of(target.substr(0, token_end)), bytes_of(token))) return std::nullopt;
    target.remove_prefix(std::min(token_end + 1, target.size()));
    if (target.ends_with('/')) target.remove_suffix(1);

    DavPath path;
    while (!target.empty() || !path.empty()) {
        const std::size_t end = target.find('/');
        auto name = decode_name(target.substr(0, end));
        if (!name) return std::nullopt;
        path.push_back(*std::move(name));
        if (end == std::string_view::npos) break;
        target.remove_prefix(end + 1);
    }
    return path;
}

std::string dav_address(std::string_view token, const DavPath& path) {
    std::string address = '/' + std::string(token);
    for (const std::string& name : path) address += '/' + encode_name(name);
    return address;
}

std::string encode_name(std::string_view name) {
    std::string encoded;
    for (const char c : name) {
        if (stays_as_it_is(c)) {
            encoded += c;
        } else {
            constexpr std::string_view kDigits = "0123456789ABCDEF";
            const auto byte = static_cast<std::uint8_t>(c);
            encoded += {'%', kDigits[byte >> 4], kDigits[byte & 15]};
        }
    }
    return encoded;
}

}  // namespace pelisto::folders
