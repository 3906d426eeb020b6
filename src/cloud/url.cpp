/*
 * Takes web addresses apart and joins them again in one spelling, and reads and writes form text.
 * Url::parse goes from left to right: the scheme, then host and port up to the first "/" or "?",
 * then path and query. These two are kept escaped, as they came, and the append methods escape
 * what they add, so that text() has only to join the parts. Queries and form bodies are written by
 * the same append_form_field.
 */
#include "cloud/url.h"

#include "base/number.h"
#include "base/text.h"

#include <algorithm>
#include <array>

#include <arpa/inet.h>

namespace pelisto::cloud {
namespace {

constexpr std::string_view kLetters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
constexpr std::string_view kDigits = "0123456789";

// Knows ASCII only, whatever the locale, so the bytes of other characters in UTF-8 don't match.
bool is_one_of(char character, std::string_view others) {
    return kLetters.contains(character) || kDigits.contains(character) || others.contains(character);
}

void append_escaped(std::string& to, char character) {
    constexpr std::string_view kHex = "0123456789ABCDEF";
    // Unsigned first, because a negative char would give a negative index. 0xC3 becomes 12 and 3,
    // so "%C3".
    const auto byte = static_cast<unsigned char>(character);
    to.append({'%', kHex[byte >> 4], kHex[byte & 15]});
}

std::uint16_t usual_port(bool secure) {
    return secure ? 443 : 80;
}

// Reading to bytes and writing back leaves one spelling: "0:0:0:0:0:0:0:1" becomes "::1". The
// buffer has room for the longest address, and the text is copied before it goes.
std::optional<std::string> read_ipv6(const std::string& text) {
    in6_addr address{};
    if (::inet_pton(AF_INET6, text.c_str(), &address) != 1) return std::nullopt;
    std::array<char, INET6_ADDRSTRLEN> shortest{};
    return ::inet_ntop(AF_INET6, &address, shortest.data(), shortest.size());
}

// The lengths are the limits of DNS. A dot at either end or two in a row make an empty label,
// which is refused. After the loop, label holds the last one.
bool is_host_name(std::string_view text) {
    if (text.empty() || text.size() > 253) return false;
    std::string_view label;
    while (true) {
        const std::size_t dot = std::min(text.find('.'), text.size());
        label = text.substr(0, dot);
        if (label.empty() || label.size() > 63) return false;
        if (!std::ranges::all_of(label, [](char character) { return is_one_of(character, "-_"); }))
            return false;
        if (dot == text.size()) break;
        text.remove_prefix(dot + 1);
    }
    return label.find_first_not_of(kDigits) != std::string_view::npos;  // or it means an IPv4 address
}

std::optional<std::string> read_host(std::string_view text) {
    std::string host(text);
    std::ranges::transform(host, host.begin(), [](char character) {
        return character >= 'A' && character <= 'Z' ? static_cast<char>(character + 32) : character;
    });
    in_addr address{};
    if (is_host_name(host) || ::inet_pton(AF_INET, host.c_str(), &address) == 1) return host;
    return std::nullopt;
}

std::optional<std::uint16_t> read_port(std::string_view text) {
    const auto port = read_number<std::uint16_t>(text);
    // An optional without a value doesn't equal 0, so a failed reading passes through as it is,
    // and 0 joins it.
    return port == 0 ? std::nullopt : port;
}

// Only printable ASCII without the listed characters. Spaces, line breaks, "#" and bytes beyond
// ASCII are refused; the digits after a "%" aren't looked at.
bool is_escaped(std::string_view text) {
    return std::ranges::all_of(text, [](char character) {
        return character > ' ' && character <= '~' && !std::string_view("\"#<>\\`{}").contains(character);
    });
}

int hex_digit(char character) {
    if (character >= '0' && character <= '9') return character - '0';
    // Makes "A" to "F" small letters. Digits have been dealt with before.
    character = static_cast<char>(character | 32);
    return character >= 'a' && character <= 'f' ? character - 'a' + 10 : -1;
}

// A "%" without two hex digits after it stays as it is, as in "%zz". UTF-8 is put right only at
// the end, since one character may take several escapes, such as "%C3%A4".
std::string read_form_text(std::string_view text) {
    std::string plain;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '%' && i + 2 < text.size() && hex_digit(text[i + 1]) >= 0 &&
            hex_digit(text[i + 2]) >= 0) {
            plain += static_cast<char>(hex_digit(text[i + 1]) * 16 + hex_digit(text[i + 2]));
            i += 2;
        } else {
            plain += text[i] == '+' ? ' ' : text[i];
        }
    }
    return to_valid_utf8(plain);
}

void append_form_text(std::string& to, std::string_view text) {
    for (const char character : text) {
        // A plus isn't in the list, because it stands for a space here and has to become "%2B".
        if (is_one_of(character, "*-._")) {
            to += character;
        } else if (character == ' ') {
            to += '+';
        } else {
            append_escaped(to, character);
        }
    }
}

void append_form_field(std::string& to, std::string_view name, std::string_view value) {
    if (!to.empty()) to += '&';
    append_form_text(to, name);
    to += '=';
    append_form_text(to, value);
}

}  // namespace

std::optional<Url> Url::parse(std::string_view text) {
    Url url;
    url.secure = text.starts_with("https://");
    if (!url.secure && !text.starts_with("http://")) return std::nullopt;
    text.remove_prefix(url.secure ? 8 : 7);

    const std::size_t authority_end = std::min(text.find_first_of("/?"), text.size());
    std::string_view host = text.substr(0, authority_end);
    std::string_view rest = text.substr(authority_end);
    if (!is_escaped(rest)) return std::nullopt;

    // Without a "]", find gives npos, and adding 1 makes it 0. All of "[::1" is then taken for the
    // port and refused, for want of a colon.
    const std::size_t host_end =
        host.starts_with('[') ? host.find(']') + 1 : std::min(host.find(':'), host.size());
    const std::string_view port = host.substr(host_end);
    host = host.substr(0, host_end);
    url.port = usual_port(url.secure);
    if (!port.empty()) {
        const auto number = port.starts_with(':') ? read_port(port.substr(1)) : std::nullopt;
        if (!number) return std::nullopt;
        url.port = *number;
    }

    // A host that still begins with "[" ends with "]" here, so taking 2 from its size can't go
    // below zero.
    const auto read =
        host.starts_with('[') ? read_ipv6(std::string(host.substr(1, host.size() - 2))) : read_host(host);
    if (!read) return std::nullopt;
    url.host = *read;

    const std::size_t path_end = std::min(rest.find('?'), rest.size());
    if (path_end > 0) url.path = rest.substr(0, path_end);
    if (path_end < rest.size()) url.query = rest.substr(path_end + 1);
    return url;
}

std::string Url::text() const {
    return (secure ? "https://" : "http://") + authority() + target();
}

std::string Url::authority() const {
    // Only IPv6 addresses have colons, and they need brackets to be told from the port.
    std::string text = host.contains(':') ? "[" + host + "]" : host;
    if (port != usual_port(secure)) text += ":" + std::to_string(port);
    return text;
}

std::string Url::target() const {
    return query.empty() ? path : path + "?" + query;
}

void Url::append_segment(std::string_view segment) {
    if (segment == "." || segment == "..") return;
    if (!path.ends_with('/')) path += '/';
    for (const char character : segment) {
        // "%" isn't in the list, so a segment has to come unescaped: "%20" would become "%2520".
        if (is_one_of(character, "!$&'()*+,-.:;=@_~")) {
            path += character;
        } else {
            append_escaped(path, character);
        }
    }
}

void Url::append_query(std::string_view name, std::string_view value) {
    append_form_field(query, name, value);
}

std::string write_form(const FormFields& fields) {
    std::string text;
    for (const auto& [name, value] : fields) append_form_field(text, name, value);
    return text;
}

// Splits first and decodes after, so that "%26" in a value doesn't end it. Empty fields are passed
// over, but "=" is one, with no name and no value. Only the first "=" divides: "b=c=d" is "b" with
// "c=d".
FormFields read_form(std::string_view text) {
    FormFields fields;
    while (!text.empty()) {
        const std::size_t end = std::min(text.find('&'), text.size());
        const std::string_view field = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
        if (field.empty()) continue;
        const std::size_t equals = std::min(field.find('='), field.size());
        fields.emplace_back(read_form_text(field.substr(0, equals)),
                            read_form_text(field.substr(std::min(equals + 1, field.size()))));
    }
    return fields;
}

}  // namespace pelisto::cloud
