#define PCRE2_CODE_UNIT_WIDTH 8
#include "communication/pattern.h"

#include <stdexcept>

#include <pcre2.h>

namespace pelisto::communication {
namespace {

constexpr std::uint32_t kMostSteps = 1'000'000;

const pcre2_code* code_of(const std::shared_ptr<const void>& code) {
    return static_cast<const pcre2_code*>(code.get());
}

struct Free {
    void operator()(pcre2_code* code) const { pcre2_code_free(code); }
    void operator()(pcre2_match_data* data) const { pcre2_match_data_free(data); }
    void operator()(pcre2_match_context* context) const { pcre2_match_context_free(context); }
};

pcre2_match_context* limits() {
    static const std::unique_ptr<pcre2_match_context, Free> kLimits = [] {
        std::unique_ptr<pcre2_match_context, Free> context(pcre2_match_context_create(nullptr));
        pcre2_set_match_limit(context.get(), kMostSteps);
        return context;
    }();
    return kLimits.get();
}

}  // namespace

Pattern::Pattern(std::string_view expression) {
    int error = 0;
    std::size_t place = 0;
    std::unique_ptr<pcre2_code, Free> code(
        pcre2_compile(reinterpret_cast<PCRE2_SPTR>(expression.data()), expression.size(),
                      PCRE2_UTF | PCRE2_UCP | PCRE2_NEVER_BACKSLASH_C, &error, &place, nullptr));
    if (!code) throw std::logic_error("not a pattern: " + std::string(expression));
    code_ = std::move(code);
}

std::optional<Piece> Pattern::find(std::string_view text, std::size_t from) const {
    const std::unique_ptr<pcre2_match_data, Free> found(pcre2_match_data_create(1, nullptr));
    const int result = pcre2_match(code_of(code_), reinterpret_cast<PCRE2_SPTR>(text.data()), text.size(),
                                   from, PCRE2_NO_UTF_CHECK, found.get(), limits());
    if (result == PCRE2_ERROR_NOMATCH) return std::nullopt;
    if (result < 0) return Piece{from, text.size()};
    const std::size_t* ends = pcre2_get_ovector_pointer(found.get());
    return Piece{ends[0], ends[1]};
}

std::vector<Piece> Pattern::find_all(std::string_view text) const {
    std::vector<Piece> all;
    for (auto next = find(text); next; next = find(text, next->end)) all.push_back(*next);
    return all;
}

}  // namespace pelisto::communication
