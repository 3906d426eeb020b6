/*
 * Times a round trip of a fleet's device records through JSON. The records and their text are made
 * once, ahead of the timed loop. Each pass then parses that text, writes the result and compares
 * it with the text it began with, so the figure covers all three.
 */
#include "base/json.h"
#include "model/device.h"

#include <benchmark/benchmark.h>

namespace pelisto::model {
namespace {

std::vector<DeviceRecord> fleet_of(int size) {
    const Timestamp seen = *Timestamp::parse("2025-03-01T09:30:00.123456Z");
    CapabilitySet capabilities{kPeerLink, kBatteryReport};
    for (int i = 0; i < 30; ++i) {
        capabilities.insert(*Capability::parse("feature.number" + std::to_string(i) + ".v1"));
    }
    std::vector<DeviceRecord> devices;
    for (int i = 0; i < size; ++i) {
        // Six digits after 26 zeros make an id of 32 characters: i = 7 ends in 100007. Counting
        // from 100'000 keeps that width for up to 900'000 devices.
        const std::string number = std::to_string(100'000 + i);
        devices.push_back({*DeviceId::parse(std::string(26, '0') + number),
                           {
                               .name = "Device " + number,
                               .manufacturer = "Manufacturer",
                               .model = "Model",
                               .os_version = "14",
                               .app_version = "1.0.0",
                               .node_id = std::string(64, 'a'),
                               .capabilities = capabilities,
                               .created_at = seen,
                               .last_seen_at = seen,
                               .last_interaction_at = seen,
                           }});
    }
    return devices;
}

// To stay under 4 ms: the daemon reads the inventory when it starts, and writes it whenever the fleet
// changes.
void read_and_write_inventory_of_200_devices(benchmark::State& state) {
    const std::string text = *json::write_text(fleet_of(200));
    while (state.KeepRunning()) {
        const auto devices = json::read_text<std::vector<DeviceRecord>>(text);
        // Equality needs the writing to be repeatable, down to the order of the capabilities.
        // After SkipWithError, KeepRunning returns false, so the loop ends by itself.
        if (!devices || json::write_text(*devices) != text) state.SkipWithError("the inventory has changed");
    }
}
BENCHMARK(read_and_write_inventory_of_200_devices)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pelisto::model
