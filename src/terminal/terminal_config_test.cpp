#include "terminal/terminal_config.h"

#include <functional>

#include <gtest/gtest.h>
#include <pelisto/v1/terminal.pb.h>

namespace pelisto::terminal {
namespace {

using Request = v1::TerminalRequest;

Request with(const std::function<void(Request&)>& change) {
    Request request;
    request.set_cols(80);
    request.set_rows(24);
    request.set_terminal_type("xterm");
    change(request);
    return request;
}

std::string repeated(const std::string& text, int times) {
    std::string all;
    while (times-- > 0) all += text;
    return all;
}

TEST(TerminalConfig, ChoosesANameThatProgramsCanUse) {
    const auto in_environment = [](const std::string& term) {
        return with([&](Request& it) {
            for (const std::string& value : {term, std::string("second")}) {
                auto* variable = it.add_env();
                variable->set_key("TERM");
                variable->set_value(value);
            }
        });
    };
    for (const auto& [request, name] : {
             std::pair{with([](Request&) {}), std::string("xterm")},
             {with([](Request& it) { it.set_terminal_type(""); }), "xterm-256color"},
             {in_environment("screen_2"), "screen_2"},
             {in_environment(repeated("ş", 32)), repeated("ş", 32)},
             {in_environment(repeated("ş", 33)), "xterm"},
             {in_environment("a.b"), "xterm"},
         }) {
        EXPECT_EQ(TerminalConfig::parse(request)->term, name);
    }
}

TEST(TerminalConfig, KeepsToTheLimits) {
    struct Case {
        std::function<void(Request&)> change;
        bool is_valid;
    };
    const auto command = [](const std::string& word) {
        return [word](Request& it) { it.add_initial_command(word); };
    };
    int number = 0;
    for (const auto& [change, is_valid] : {
             Case{[](Request& it) { it.set_cols(4096); }, true},
             Case{[](Request& it) { it.set_cols(4097); }, false},
             Case{[](Request& it) { it.set_rows(0); }, false},
             Case{[](Request& it) { it.set_height_px(65'536); }, false},
             Case{command(std::string(4096, 'x')), true},
             Case{command(std::string(4097, 'x')), false},
             Case{command(""), false},
             Case{command(std::string(1, '\0')), false},
         }) {
        EXPECT_EQ(TerminalConfig::parse(with(change)).has_value(), is_valid) << number;
        ++number;
    }
}

}  // namespace
}  // namespace pelisto::terminal
