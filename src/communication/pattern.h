#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

namespace pelisto::communication {

// A piece of a text, in bytes.
struct Piece {
    std::size_t start = 0;
    std::size_t end = 0;

    std::string_view of(std::string_view text) const { return text.substr(start, end - start); }
};

// A regular expression over UTF-8 texts, where letters, digits, white space and case are those of Unicode.
// Threads may share one.
class Pattern {
public:
    explicit Pattern(std::string_view expression);  // which has to be a good one

    // The first place where it matches. One that would take very long to find counts as all of the rest, so
    // that nobody can keep this device busy.
    std::optional<Piece> find(std::string_view text, std::size_t from = 0) const;

    // One after the other.
    std::vector<Piece> find_all(std::string_view text) const;

private:
    std::shared_ptr<const void> code_;
};

}  // namespace pelisto::communication
