#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>

namespace pelisto::inline base::log {

// One line for each event on standard error: level, target, message, fields.
//
//     log::warn("pelisto::daemon", "Feature stopped", {{"feature", name}, {"delay_ms", 1000}});
//
//     WARN pelisto::daemon: Feature stopped feature="fleet" delay_ms=1000
//
// Secrets never come near it. Any thread may log.

enum class Level : std::uint8_t { Debug, Info, Warn, Error };

struct Field {
    template <std::integral T>
    Field(std::string_view field_name, T number) : name(field_name),
                                                   text(std::to_string(number)) {}
    Field(std::string_view field_name, bool value) : name(field_name), text(value ? "true" : "false") {}
    Field(std::string_view field_name, double number);
    Field(std::string_view field_name, std::string_view value);
    Field(std::string_view field_name, const char* value) : Field(field_name, std::string_view(value)) {}
    Field(std::string_view field_name, const std::string& value)
        : Field(field_name, std::string_view(value)) {}

    std::string_view name;
    std::string text;  // as it stands in the line: texts quoted, with control characters escaped
};

using Fields = std::initializer_list<Field>;

void debug(std::string_view target, std::string_view message, Fields fields = {});
void info(std::string_view target, std::string_view message, Fields fields = {});
void warn(std::string_view target, std::string_view message, Fields fields = {});
void error(std::string_view target, std::string_view message, Fields fields = {});

// Events below this level are dropped. PELISTO_LOG in the environment names the first one ("debug"), or Info.
void set_lowest_level(Level level);

// Where the lines go, without their line feed; an empty function means standard error. The log is the one
// thing that the whole process shares, so that every function can speak. Gives the sink that it replaces.
using Sink = std::function<void(std::string_view line)>;
Sink set_sink(Sink sink);

}  // namespace pelisto::inline base::log
