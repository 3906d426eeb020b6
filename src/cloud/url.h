#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace pelisto::cloud {

// The address of a web service. Reading is stricter than a browser: http or https, a host, no user, no
// fragment, and nothing that would have to be escaped.
struct Url {
    bool secure = true;
    std::string host;  // lower case; that of IPv6 without brackets, in its shortest form
    std::uint16_t port = 443;
    std::string path = "/";
    std::string query;  // without its question mark

    static std::optional<Url> parse(std::string_view text);

    std::string text() const;
    std::string authority() const;  // host and port, which is left out where it goes without saying
    std::string target() const;     // path and query

    // Adds to the path, in place of an empty last segment. All that could end the segment or leave it is
    // escaped, and "." and ".." are passed over.
    void append_segment(std::string_view segment);
    void append_query(std::string_view name, std::string_view value);

    bool operator==(const Url&) const = default;
};

// Names and values as HTML forms send them, in queries and in bodies.
using FormFields = std::vector<std::pair<std::string, std::string>>;
std::string write_form(const FormFields& fields);
FormFields read_form(std::string_view text);

}  // namespace pelisto::cloud
