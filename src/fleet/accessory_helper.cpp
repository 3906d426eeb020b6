/*
 * Reads accessory batteries from a helper program that writes one JSON snapshot per line, and
 * joins several such readers into one. detect_accessories() finds the program and builds the
 * reader; no process is started before the stream is first asked for a list. Helper then starts
 * it, returns a list for each usable line, and on a failure returns an empty list at once and
 * takes its pause in the following call. Merge keeps a read pending for each source that hasn't
 * ended, stores what arrives as that source's latest list and returns the union.
 */
#include "fleet/accessory_helper.h"

#include "async/async.h"
#include "async/line_stream.h"
#include "async/pause.h"
#include "base/environment.h"
#include "base/json.h"
#include "base/log.h"
#include "fleet/helper_snapshot.h"
#include "platform/child.h"
#include "platform/own_process.h"

#include <chrono>
#include <map>
#include <memory>
#include <ranges>
#include <utility>

namespace pelisto::fleet {
namespace {

using async::MonoClock;
using async::Task;
using std::chrono::seconds;
using List = std::vector<AccessoryReading>;
using Item = std::optional<engine::EngineResult<List>>;

constexpr std::string_view kTarget = "pelisto_desktop_platform::daemon::accessories";
constexpr std::string_view kProgram = "pelisto-accessory-helper";
constexpr std::uint8_t kVersion = 1;

constexpr std::size_t kLongestLine = 262'144;  // with its line feed
constexpr int kMostLinesInASecond = 100;       // accessories come and go at a person's pace
// Counts anew for each line, and one that read() rejects ends the silence too.
constexpr Duration kLongestSilence = seconds(90);
constexpr Duration kProvenAfter = seconds(90);  // a program that has run so long may start at once again
constexpr Duration kShortestPause = seconds(1);
constexpr Duration kLongestPause = seconds(60);

// ---- One program, started again and again ----

class Helper {
public:
    Helper(std::filesystem::path program, const model::DeviceId& device)
        : program_(std::move(program)),
          device_(device) {}

    // An empty list each time that the program has ended or doesn't start.
    Task<List> next() {
        // The pause comes here and not after the failure, so that the empty list reaches the
        // caller first and old readings go at once.
        if (has_failed_) co_await rest();
        if (!running_ && !start()) co_return List();
        for (;;) {
            const auto line = co_await next_line();
            if (!line) {
                stop(line.error());
                co_return List();
            }
            // After a rejected line the loop waits for the next one, and the process runs on.
            auto readings = read(*line);
            if (readings) co_return std::move(*readings);
        }
    }

private:
    struct Running {
        platform::Child process;
        async::LineStream output;
        async::Instant since;
        // Takes its value from since, which therefore has to be declared before it.
        async::Instant counted_since = since;
        int lines = 0;  // counted within a second
    };

    bool start() {
        auto child = platform::Child::start_with_output(program_, {});
        if (child) {
            running_.emplace(Running{.process = std::move(child->process),
                                     .output = async::LineStream(std::move(child->output)),
                                     .since = MonoClock::now()});
            return true;
        }
        log::warn(kTarget, "HID battery helper failed to start",
                  {{"error", child.error().message()}, {"retry", begin_pause()}});
        // running_ stays empty here, so rest() has the pause alone to wait for.
        has_failed_ = true;
        return false;
    }

    // Or why there is none. The program may just have ended: that needs no reason.
    Task<Result<std::string, std::string_view>> next_line() {
        // The reasons given below are literals, so the views stay valid when running_ is gone.
        const auto line =
            co_await async::with_timeout(kLongestSilence, running_->output.read_line(kLongestLine));
        if (!line) co_return std::unexpected("no line in time");
        // Comes before the look at the line itself, so that overlong lines count too.
        if (is_flooding()) co_return std::unexpected("too many lines");
        if (*line) co_return **line;
        if (line->error() == async::LineError::TooLong) co_return std::unexpected("line too long");
        // Bytes left at the end without a line feed are an incomplete line, even if they hold
        // whole JSON.
        co_return std::unexpected(running_->output.take_received().empty() ? "" : "incomplete line");
    }

    bool is_flooding() {
        const auto now = MonoClock::now();
        // The windows are fixed, not sliding: 100 lines at 0.9 s and 100 more at 1.0 s pass, but
        // the 101st within one window doesn't.
        if (now - running_->counted_since >= seconds(1)) {
            running_->counted_since = now;
            running_->lines = 0;
        }
        return ++running_->lines > kMostLinesInASecond;
    }

    // Nothing for a line that is of no use.
    std::optional<List> read(std::string_view line) {
        auto snapshot = json::read_text<HelperSnapshot>(line);
        if (!snapshot) {
            log::warn(kTarget, "Invalid HID battery helper frame", {{"error", snapshot.error().text()}});
            return std::nullopt;
        }
        if (snapshot->version != kVersion) {
            log::warn(kTarget, "Unsupported HID battery helper protocol");
            return std::nullopt;
        }
        // Comes after both checks, so that rubbish from a program that has run for 90 s doesn't
        // shorten its next pause.
        if (MonoClock::now() - running_->since >= kProvenAfter) pauses_.reset();
        return std::move(*snapshot).readings(device_);
    }

    void stop(std::string_view reason) {
        if (!reason.empty()) {
            log::warn(kTarget, "HID battery helper stream interrupted", {{"result", reason}});
        }
        // running_ is kept, because rest() still has to wait for the killed process to end.
        running_->process.kill();
        log::warn(kTarget, "HID battery helper stopped; restarting", {{"retry", begin_pause()}});
        has_failed_ = true;
    }

    // The kernel may hold the old process for a while; there are never two.
    Task<> rest() {
        if (running_) co_await running_->process.ended();
        running_.reset();
        co_await pauses_.over();
        has_failed_ = false;
    }

    // Does more than make text: begin() starts a pause and makes the one after it longer, so it is
    // called once for each failure.
    std::string begin_pause() { return std::to_string(pauses_.begin() / seconds(1)) + "s"; }

    const std::filesystem::path program_;
    const model::DeviceId device_;
    std::optional<Running> running_;
    bool has_failed_ = false;
    async::Pauses pauses_{async::Comeback(), kShortestPause, kLongestPause};
};

// Takes the pointer by value, so that the helper lives as long as the task. next_merged() does the
// same for Merge.
Task<Item> next_list(std::shared_ptr<Helper> helper) {
    co_return co_await helper->next();
}

// ---- Several readers as one ----

struct Source {
    Readings<AccessoryReading> stream;
    List latest;
};

struct Arrival {
    Source* source;
    Item item;
};

Task<Arrival> arrival(Source* source) {
    Item item = co_await source->stream.next();
    co_return Arrival{source, std::move(item)};
}

class Merge {
public:
    explicit Merge(const std::vector<AccessoryReader>& readers) {
        for (const AccessoryReader& reader : readers) sources_.push_back({reader(), {}});
        // Has a loop of its own because the tasks keep pointers into sources_, whose elements
        // another push_back() could move.
        for (Source& source : sources_) arrivals_.spawn(arrival(&source));
    }

    // Nothing once all have ended.
    Task<Item> next() {
        while (arrivals_.size() > 0) {
            auto next = co_await arrivals_.next();
            // An exception in a reader goes on to the caller, while an error value just empties
            // that reader's list.
            if (next.error) std::rethrow_exception(next.error);
            auto& [source, item] = *next.value;
            // This source has ended: it isn't read again, and its latest list stays in the union.
            if (!item) continue;
            if (!*item) {
                log::warn(kTarget, "Accessory battery source unavailable", {{"error", item->error().text()}});
            }
            source->latest = std::move(*item).value_or(List());
            arrivals_.spawn(arrival(source));
            co_return all();
        }
        co_return std::nullopt;
    }

private:
    List all() const {
        // Holds copies, since the latest lists are needed for the next union too. The map also
        // leaves the result sorted by key.
        std::map<std::string, AccessoryReading> by_key;
        for (const Source& source : sources_) {
            for (const AccessoryReading& reading : source.latest)
                by_key.insert_or_assign(reading.key, reading);
        }
        List result;
        for (auto& [key, reading] : by_key) result.push_back(std::move(reading));
        return result;
    }

    std::vector<Source> sources_;
    // Declared after sources_ and so destroyed before it, while the pointers in its tasks still
    // hold.
    async::TaskSet<Arrival> arrivals_;
};

Task<Item> next_merged(std::shared_ptr<Merge> merge) {
    co_return co_await merge->next();
}

}  // namespace

AccessoryReader detect_accessories(const model::DeviceId& device) {
    const auto own = platform::program_file();
    // If the own program file isn't known, the folder is an empty path, which is not absolute and
    // so is passed over.
    auto program = find_accessory_helper(own ? own->parent_path() : std::filesystem::path(),
                                         environment_variable("PATH").value_or(""));
    if (!program) {
        log::info(kTarget, "HID battery helper unavailable");
        return nullptr;
    }
    // Even a single reader goes through merge(), so its list comes sorted, with each key once.
    return merge({read_helper(*std::move(program), device)});
}

std::optional<std::filesystem::path> find_accessory_helper(const std::filesystem::path& folder,
                                                           std::string_view search_path) {
    std::vector<std::filesystem::path> folders{folder};
    for (const auto entry : std::views::split(search_path, ':'))
        folders.emplace_back(entry.begin(), entry.end());
    for (const std::filesystem::path& each : folders) {
        std::error_code error;
        // With an error_code, a folder that can't be read gives false instead of an exception.
        // Empty entries, as in "::", aren't absolute and are passed over, and so is a folder that
        // bears the program's name.
        if (each.is_absolute() && std::filesystem::is_regular_file(each / kProgram, error))
            return each / kProgram;
    }
    return std::nullopt;
}

AccessoryReader read_helper(std::filesystem::path program, const model::DeviceId& device) {
    return [program = std::move(program), device] {
        // Each call of the reader makes a Helper, so two streams run two processes.
        return Readings<AccessoryReading>(
            [helper = std::make_shared<Helper>(program, device)] { return next_list(helper); });
    };
}

AccessoryReader merge(std::vector<AccessoryReader> readers) {
    return [readers = std::move(readers)] {
        return Readings<AccessoryReading>([readers, merge = std::shared_ptr<Merge>()]() mutable {
            // Made when the first list is asked for, so that opening the stream starts no reads.
            // The lambda is mutable to keep it for later calls.
            if (!merge) merge = std::make_shared<Merge>(readers);
            return next_merged(merge);
        });
    };
}

}  // namespace pelisto::fleet
