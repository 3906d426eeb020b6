/*
 * Times two computations over made-up fleets: building the whole view of the interface, and
 * dispatching a ring action toward each device. Both take their fleet from fleet_of, built before
 * the timed loop, so only the call on UiState is measured. The benchmark arguments set the numbers
 * of devices, accessories and placed tiles, in that order. Device 0 is passed as the device on
 * whose behalf the calls are made, and one fixed time serves for both the records and the present.
 */
#include "model/ids_testing.h"
#include "ui-core/fleet_snapshot.h"
#include "ui-core/host_snapshot.h"
#include "ui-core/ui_state.h"
#include "ui-core/view_state.h"

#include <benchmark/benchmark.h>

namespace pelisto::ui_core {
namespace {

const Timestamp kNow = *Timestamp::parse("2026-01-02T03:04:05Z");

// Builds a star: device 0 has a direct link to each other device. With 50 devices and 100
// accessories this gives 49 links and 150 batteries. Accessories need at least one device, because
// their reporter is found by a remainder.
FleetSnapshot fleet_of(int devices, int accessories, int placed) {
    model::CapabilitySet capabilities{model::kPeerLink, model::kBatteryReport};
    for (const std::string_view text :
         {"battery.accessories", "battery.alerts", "clipboard.receive", "clipboard.send", "continue.open",
          "files.receive", "find.ring", "folder.host.v1", "input.capture.v1", "input.edge.v1",
          "input.inject.v1", "media.control", "notifications.sink", "presence.live", "screen.sink.v1",
          "screen.source.v1", "settings.sync.v1", "telephony.control", "terminal.host.v1"}) {
        // The result of parse is used unchecked, so each text in the list must be a valid
        // capability.
        capabilities.insert(*model::Capability::parse(text));
    }
    const auto battery = [](int reporter, model::SourceKind kind, std::string name) {
        return model::BatteryFields{.reporter = model::device_id(reporter),
                                    .kind = kind,
                                    .name = std::move(name),
                                    .components = {{.level_percent = 50}},
                                    .observed_at = kNow};
    };
    FleetSnapshot fleet;
    for (int i = 0; i < devices; ++i) {
        const model::DeviceId id = model::device_id(i);
        const std::string name = "Device " + std::to_string(i);
        fleet.devices.push_back({id,
                                 {.name = name,
                                  .form_factor = model::FormFactor::Laptop,
                                  .capabilities = capabilities,
                                  .last_seen_at = kNow}});
        fleet.batteries.push_back(
            {model::SourceId::for_device(id), battery(i, model::SourceKind::Self, name)});
        if (i > 0) fleet.active_links.push_back({model::device_id(0), id, model::LinkPath::Direct});
        // Tiles fill rows of eight: device 19 stands in column 3 of row 2. The devices from placed
        // onward get no tile, which leaves their position to the view.
        if (i < placed) fleet.arrangement.tiles[id] = {i % 8, i / 8};
    }
    for (int i = 0; i < accessories; ++i) {
        // Accessories are dealt out to the devices in turn: with 50 devices, accessory 73 is
        // reported by device 23.
        fleet.batteries.push_back({model::accessory_id(i), battery(i % devices, model::SourceKind::Accessory,
                                                                   "Accessory " + std::to_string(i))});
    }
    return fleet;
}

// To stay under 1 ms with 50 devices and 100 accessories, and under 20 ms with 500 and 1000: it runs on every
// change of the fleet and whenever the window is drawn.
void view_of_the_interface(benchmark::State& state) {
    const FleetSnapshot fleet = fleet_of(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)),
                                         static_cast<int>(state.range(2)));
    const HostSnapshot host{.width_dp = 1360, .height_dp = 900, .graph_width_px = 1270, .graph_node_px = 84};
    UiState ui = UiState::with_profile(ReleaseProfile::Full, {});
    // Device 1 is focused and has its details open, so the view has these to work out too. The
    // fleet must therefore have at least two devices.
    ui.detail_node = ui.focus_node = model::device_id(1);
    for (auto _ : state) {
        // Keeps the compiler from dropping a view that nobody reads.
        benchmark::DoNotOptimize(ui.view(fleet, host, model::device_id(0), kNow));
    }
}
BENCHMARK(view_of_the_interface)
    ->ArgNames({"devices", "accessories", "placed"})
    ->Args({50, 100, 0})
    ->Args({50, 100, 20})
    ->Args({500, 1000, 0})
    ->Args({500, 1000, 32})
    ->Unit(benchmark::kMillisecond);

// The daemon asks for each device which actions it may offer, on every change of the fleet.
void actions_toward_all_devices(benchmark::State& state) {
    const FleetSnapshot fleet =
        fleet_of(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)), 0);
    const HostSnapshot host{.routes = {DeviceAction::Ring}};
    const UiState ui = UiState::with_profile(ReleaseProfile::Full, {});
    for (auto _ : state) {
        // One iteration is a full round over the fleet, so the reported time is for all devices
        // together, not for one.
        for (const model::DeviceRecord& device : fleet.devices) {
            const intent::Activate ring{device.id, DeviceAction::Ring};
            benchmark::DoNotOptimize(ui.dispatch(ring, fleet, host, model::device_id(0), kNow));
        }
    }
}
BENCHMARK(actions_toward_all_devices)
    ->ArgNames({"devices", "accessories"})
    ->Args({50, 100})
    ->Args({500, 1000})
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pelisto::ui_core
