/*
 * Checks the reading of the command line with two tables, one of arguments and the orders they
 * give, one of arguments and the exact texts of their errors. Between them they pin down which
 * option wins when several are given.
 */
#include "desktop/command_line.h"

#include <gtest/gtest.h>

namespace pelisto::desktop {
namespace {

using Arguments = std::vector<std::string>;

// Among the rules held here: the last --mode counts, orders that stand alone win over the proof
// directory, and -h ends the reading before "--nonsense" is seen.
TEST(CommandLine, SaysWhatToDo) {
    const struct {
        Arguments arguments;
        std::optional<std::string> proof_directory;
        Order order;
    } cases[] = {
        {{}, {}, order::OpenWindow{ui::Mode::Desktop}},
        {{"--mode", "popup", "--mode", "widget"}, {}, order::OpenWindow{ui::Mode::Widget}},
        {{"--render-proofs", "--mode", "popup"}, {}, order::RenderProofs{"pelisto-proofs"}},
        {{}, "/tmp/pictures", order::RenderProofs{"/tmp/pictures"}},
        {{"--mode", "popup", "--start-service"}, "/tmp/pictures", order::StartService()},
        {{"--show"}, {}, order::ShowWindow()},
        {{"--start-session"}, {}, order::StartService{"start-session"}},
        {{"--stop-service"}, {}, order::StopService()},
        {{"--mode", "popup", "-h", "--nonsense"}, {}, order::ShowUsage()},
    };
    // Order is compared as a whole, so both the kind of order and its fields have to agree.
    for (const auto& [arguments, proof_directory, order] : cases)
        EXPECT_EQ(read_command_line(arguments, proof_directory), order);
}

// Names of modes are case-sensitive, and the first mistake wins: "--nonsense" is refused before
// "--help" is reached.
TEST(CommandLine, RefusesWhatItDoesNotKnow) {
    const struct {
        Arguments arguments;
        std::string error;
    } cases[] = {
        {{"--mode"}, "Geçerli kipler desktop, popup ve Linux'ta widget."},
        {{"--mode", "Popup"}, "Geçerli kipler desktop, popup ve Linux'ta widget."},
        {{"--nonsense", "--help"}, "Bilinmeyen seçenek --nonsense"},
        {{"\xff"}, "Bilinmeyen seçenek \uFFFD"},
        {{"--start-service", "--mode", "popup"}, "--start-service başka argüman almaz."},
    };
    for (const auto& [arguments, error] : cases)
        EXPECT_EQ(read_command_line(arguments, std::nullopt), std::unexpected(error));
}

}  // namespace
}  // namespace pelisto::desktop
