#include "terminal/terminal_config.h"

#include "base/text.h"

#include <algorithm>
#include <string_view>

#include <locale.h>
#include <pelisto/v1/terminal.pb.h>
#include <wctype.h>

namespace pelisto::terminal {
namespace {

constexpr std::string_view kSecureShell = "pelisto-ssh";
constexpr std::string_view kUsualName = "xterm-256color";
constexpr std::size_t kLongestName = 32;  // in characters
constexpr int kLongestWord = 4096;
constexpr std::uint32_t kMostCells = 4096;
constexpr std::uint32_t kMostPixels = 65'535;

bool is_letter_or_digit(char32_t code) {
    static const locale_t kUnicode = ::newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return ::iswalnum_l(static_cast<wint_t>(code), kUnicode) != 0;
}

bool is_name(std::string_view text) {
    std::size_t length = 0;
    while (!text.empty()) {
        const Character next = first_character(text);
        const bool fits = next.code == '-' || next.code == '_' || is_letter_or_digit(next.code);
        if (!fits || ++length > kLongestName) return false;
        text.remove_prefix(next.size);
    }
    return length > 0;
}

std::string name_of(const v1::TerminalRequest& request) {
    const auto told = std::ranges::find(request.env(), "TERM", &v1::EnvironmentVariable::key);
    if (told != request.env().end() && is_name(told->value())) return told->value();
    return is_name(request.terminal_type()) ? request.terminal_type() : std::string(kUsualName);
}

bool keeps_limits(const v1::TerminalRequest& request) {
    const auto is_size = [](std::uint32_t cells) { return cells >= 1 && cells <= kMostCells; };
    return is_size(request.cols()) && is_size(request.rows()) && request.width_px() <= kMostPixels &&
           request.height_px() <= kMostPixels &&
           std::ranges::all_of(request.initial_command(), [](const std::string& word) {
               return !word.empty() && word.size() <= kLongestWord && !word.contains('\0');
           });
}

}  // namespace

Result<TerminalConfig, TerminalConfig::ProtocolError> TerminalConfig::parse(
    const v1::TerminalRequest& request) {
    const bool ssh = request.terminal_type() == kSecureShell;
    const bool is_bare = request.initial_command().empty() && request.env().empty();
    if (!keeps_limits(request) || (ssh && !is_bare)) return std::unexpected(ProtocolError());
    return TerminalConfig{
        .term = name_of(request),
        .initial_command = {request.initial_command().begin(), request.initial_command().end()},
        .cols = static_cast<std::uint16_t>(request.cols()),
        .rows = static_cast<std::uint16_t>(request.rows()),
        .width_px = static_cast<std::uint16_t>(request.width_px()),
        .height_px = static_cast<std::uint16_t>(request.height_px()),
        .ssh = ssh};
}

}  // namespace pelisto::terminal
