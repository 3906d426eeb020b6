/*
 * Times four conversions of the same data: JSON text to device records and back, and text to the
 * nlohmann tree and back. The records are made once and the text is written from them once; both
 * are then kept, so the four share one input. Each benchmark reports the size of that text beside
 * its time, which makes them comparable.
 */
#include "base/json.h"
#include "model/device.h"

#include <benchmark/benchmark.h>
#include <nlohmann/json.hpp>

// About a megabyte of device records, from text to records and back, beside what the parser underneath takes
// for text to its own tree and back.
namespace pelisto {
namespace {

const std::vector<model::DeviceRecord>& records() {
    // Made on the first call and kept until the program ends, so the reference that is returned
    // stays valid.
    static const std::vector<model::DeviceRecord> all = [] {
        std::vector<model::DeviceRecord> made;
        const Timestamp now = *Timestamp::parse("2025-03-01T09:30:00.123Z");
        // For a megabyte of text, 1150 records come to about 870 bytes each.
        for (int i = 0; i < 1150; ++i) {
            const std::string number = std::to_string(100'000 + i);
            model::DeviceRecord& record = made.emplace_back();
            // Always 32 characters: 26 letters and six digits, from 100000 to 101149.
            record.id = *model::DeviceId::parse(std::string(26, 'a') + number);
            record.fields = {.name = "Ayşe's device " + number,
                             .manufacturer = "Manufacturer",
                             .model = "Model " + number,
                             .app_version = "1.0.0",
                             .node_id = std::string(64, 'a'),
                             .created_at = now,
                             .last_seen_at = now,
                             .last_location = model::DeviceLocation{41.01224, 28.976018, 12.5, now}};
            for (const char* name : {"battery.alerts", "clipboard.receive", "clipboard.send", "find.ring",
                                     "input.inject.v1", "screen.sink.v1", "sms.source", "terminal.host.v1"}) {
                record.fields.capabilities.insert(*model::Capability::parse(name));
            }
        }
        return made;
    }();
    return all;
}

const std::string& text() {
    // Written from records() on the first call, which makes those too if nothing has asked for
    // them yet.
    static const std::string all = *json::write_text(records());
    return all;
}

// Gives the size of the text and not a speed: 1 MB in 5 ms would be 200 MB/s. It is called after
// the timed loop.
void count_bytes(benchmark::State& state) {
    state.counters["MB"] = static_cast<double>(text().size()) / 1e6;
}

void JsonTextToRecords(benchmark::State& state) {
    // Reads straight into the records' types, so checking and converting the fields is in the
    // time, unlike in the parser's own case below.
    for (auto _ : state) benchmark::DoNotOptimize(json::read_text<std::vector<model::DeviceRecord>>(text()));
    count_bytes(state);
}
void JsonRecordsToText(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(json::write_text(records()));
    count_bytes(state);
}
void NlohmannTextToTree(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(nlohmann::json::parse(text()));
    count_bytes(state);
}
void NlohmannTreeToText(benchmark::State& state) {
    // Parsed before the loop, so that only the writing is timed.
    const nlohmann::json tree = nlohmann::json::parse(text());
    for (auto _ : state) benchmark::DoNotOptimize(tree.dump());
    count_bytes(state);
}
BENCHMARK(JsonTextToRecords)->Unit(benchmark::kMillisecond);
BENCHMARK(JsonRecordsToText)->Unit(benchmark::kMillisecond);
BENCHMARK(NlohmannTextToTree)->Unit(benchmark::kMillisecond);
BENCHMARK(NlohmannTreeToText)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pelisto
