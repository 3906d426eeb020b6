/*
 * Builds one line of text for each event and gives it to the sink, or to standard error when there
 * is none. The four public functions differ only in the level they pass to write, which drops
 * unwanted events before building anything. Fields arrive already rendered and escaped by their
 * constructors. The level is atomic and read without a lock; the mutex guards the sink and is held
 * while a line goes out.
 */
#include "base/log.h"

#include "base/environment.h"
#include "base/text.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <mutex>
#include <utility>

#include <unistd.h>

namespace pelisto::inline base::log {
namespace {

// Indexed by Level, so the order must match the enumeration.
constexpr std::array<std::string_view, 4> kLevels{"DEBUG", "INFO", "WARN", "ERROR"};

// Read before main, so that no program has to think of it.
Level wanted_level() {
    constexpr std::array<std::string_view, 4> kNames{"debug", "info", "warn", "error"};
    // The offset found is the Level itself: "warn" is at 2, Level::Warn. An unknown or differently
    // cased name gives Info.
    const auto named = std::ranges::find(kNames, environment_variable("PELISTO_LOG").value_or("info"));
    return named == kNames.end() ? Level::Info : static_cast<Level>(named - kNames.begin());
}

std::atomic<Level> lowest_level = wanted_level();

struct Output {
    std::mutex mutex;
    Sink sink;
};

Output& output() {
    static Output& output = *new Output;  // outlives every thread and every guard that still logs at the end
    return output;
}

// A text can't end its line early or pretend to be another field.
void append_escaped(std::string& line, std::string_view text, bool quoted) {
    while (!text.empty()) {
        const Character character = first_character(text);
        if (is_control(character.code)) {
            // Room for a backslash, u, four digits and the closing zero, seven bytes in all.
            char escape[8];
            std::snprintf(escape, sizeof escape, "\\u%04x", static_cast<unsigned>(character.code));
            line += character.code == '\n' ? "\\n" : escape;
        } else {
            // Only quoted texts need this, where a bare quote would end the field.
            if (quoted && (character.code == '"' || character.code == '\\')) line += '\\';
            append_utf8(line, character.code);
        }
        text.remove_prefix(character.size);
    }
}

void write(Level level, std::string_view target, std::string_view message, Fields fields) {
    // Relaxed is enough, since no other data depends on the level.
    if (level < lowest_level.load(std::memory_order_relaxed)) return;
    std::string line(kLevels[static_cast<std::size_t>(level)]);
    line += ' ';
    line += target;
    line += ": ";
    append_escaped(line, message, false);
    for (const Field& field : fields) {
        line += ' ';
        line += field.name;
        line += '=';
        line += field.text;
    }
    Output& out = output();
    // Held during the sink's call too, so a sink must not log or call set_sink.
    const std::lock_guard lock(out.mutex);
    if (out.sink) {
        out.sink(line);
        return;
    }
    line += '\n';
    // One call for each line keeps the lines of several processes apart. Where nobody can read them, nobody
    // can be told either.
    [[maybe_unused]] const ssize_t written = ::write(STDERR_FILENO, line.data(), line.size());
}

}  // namespace

Field::Field(std::string_view field_name, double number) : name(field_name) {
    char digits[32];
    // Six significant digits at most: 0.5 stays 0.5, 1234567.0 becomes 1.23457e+06.
    std::snprintf(digits, sizeof digits, "%g", number);
    text = digits;
}

Field::Field(std::string_view field_name, std::string_view value) : name(field_name), text("\"") {
    append_escaped(text, value, true);
    text += '"';
}

void debug(std::string_view target, std::string_view message, Fields fields) {
    write(Level::Debug, target, message, fields);
}
void info(std::string_view target, std::string_view message, Fields fields) {
    write(Level::Info, target, message, fields);
}
void warn(std::string_view target, std::string_view message, Fields fields) {
    write(Level::Warn, target, message, fields);
}
void error(std::string_view target, std::string_view message, Fields fields) {
    write(Level::Error, target, message, fields);
}

void set_lowest_level(Level level) {
    lowest_level = level;
}

Sink set_sink(Sink sink) {
    Output& out = output();
    const std::lock_guard lock(out.mutex);
    // The lock means that no line is still inside the old sink when it is handed back.
    return std::exchange(out.sink, std::move(sink));
}

}  // namespace pelisto::inline base::log
