/*
 * Turns the program's arguments into a single order. The arguments are read from left to right:
 * help and the orders that stand alone end the reading at once, as do mistakes, while --mode and
 * --render-proofs are only noted. What was noted counts at the end, where pictures go before a
 * window.
 */
#include "desktop/command_line.h"

#include "base/text.h"

#include <algorithm>

namespace pelisto::desktop {
namespace {

std::optional<ui::Mode> find_mode(std::string_view name) {
    constexpr auto kNames = json_names(ui::Mode());
    const auto found = std::ranges::find(kNames, name);
    if (found == kNames.end()) return std::nullopt;
    // The place in the list of names is taken as the mode's value, so names and enumerators need
    // the same order.
    return static_cast<ui::Mode>(found - kNames.begin());
}

}  // namespace

Result<Order, std::string> read_command_line(const std::vector<std::string>& arguments,
                                             const std::optional<std::string>& proof_directory) {
    ui::Mode mode{};
    bool proofs = false;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const std::string& argument = arguments[i];
        if (argument == "-h" || argument == "--help") return order::ShowUsage();
        if (argument == "--render-proofs") {
            proofs = true;
        } else if (argument == "--mode") {
            // Steps on to the name, so the loop doesn't take it for an option. A missing name and
            // an unknown one end alike, and of several modes the last one counts.
            const auto wanted = ++i < arguments.size() ? find_mode(arguments[i]) : std::nullopt;
            if (!wanted) return std::unexpected("Geçerli kipler desktop, popup ve Linux'ta widget.");
            mode = *wanted;
        } else if (argument == "--show" || argument == "--start-service" || argument == "--start-session" ||
                   argument == "--stop-service") {
            // Only what follows is refused; a --mode before it is dropped without a word.
            if (i + 1 < arguments.size()) return std::unexpected(argument + " başka argüman almaz.");
            if (argument == "--show") return order::ShowWindow();
            if (argument == "--start-service") return order::StartService();
            if (argument == "--start-session") return order::StartService{.command = "start-session"};
            return order::StopService();
        } else {
            // An argument can be any bytes, but the text is shown to people: a lone 0xFF becomes
            // U+FFFD.
            return std::unexpected("Bilinmeyen seçenek " + to_valid_utf8(argument));
        }
    }
    // The given directory wins over the default one and needs no --render-proofs. The mode plays
    // no part in either case.
    if (proof_directory) return order::RenderProofs{*proof_directory};
    if (proofs) return order::RenderProofs{"pelisto-proofs"};
    return order::OpenWindow{mode};
}

}  // namespace pelisto::desktop
