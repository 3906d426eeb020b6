/*
 * Times the building of one graph from a fleet's devices, batteries and links. The three lists are
 * filled once, before the timed loop, and are tied together by device id: a battery names its
 * reporter, a link its two ends. Each pass hands the same lists to the build.
 */
#include "model/battery.h"
#include "model/device.h"
#include "model/fleet_graph.h"
#include "model/ids_testing.h"

#include <benchmark/benchmark.h>

namespace pelisto::model {
namespace {

// Gives 27 different capabilities. The result of parse is dereferenced unchecked, so a text added
// here has to be one that Capability::parse takes.
CapabilitySet desktop_capabilities() {
    CapabilitySet capabilities;
    for (const std::string_view text : {"battery.accessories",
                                        "battery.alerts",
                                        "clipboard.files.receive.v1",
                                        "clipboard.files.send.v1",
                                        "clipboard.receive",
                                        "clipboard.send",
                                        "continue.open",
                                        "files.receive",
                                        "files.set.v1",
                                        "find.ring",
                                        "folder.host.v1",
                                        "input.capture.v1",
                                        "input.edge.v1",
                                        "input.inject.v1",
                                        "link.quic",
                                        "media.control",
                                        "notifications.sink",
                                        "presence.live",
                                        "screen.sink.v1",
                                        "screen.source.v1",
                                        "settings.sync.v1",
                                        "sms.sink",
                                        "system.actions.v1",
                                        "tabs.handoff.v1",
                                        "telephony.control",
                                        "terminal.client.v1",
                                        "terminal.host.v1"}) {
        capabilities.insert(*Capability::parse(text));
    }
    return capabilities;
}

// To stay under 2 ms: the state document builds the graph anew whenever something changes.
void fleet_graph_of_200_devices_and_400_accessories(benchmark::State& state) {
    std::vector<DeviceRecord> devices;
    std::vector<BatterySource> batteries;
    std::vector<FleetLink> links;
    for (int i = 0; i < 200; ++i) {
        const DeviceId id = device_id(i);
        // Each device holds a full set of its own, so 200 times 27, or 5,400 capabilities, go into
        // the build.
        devices.push_back({id, {.name = "Device", .capabilities = desktop_capabilities()}});
        batteries.push_back({SourceId::for_device(id), {.reporter = id, .name = "Battery"}});
        // Every link has device 0 as its second end, so the links form a star and not a mesh.
        links.push_back({id, device_id(0), LinkPath::Direct});
        // Device i reports accessories 2i and 2i + 1: device 0 has 0 and 1, device 199 has 398 and
        // 399. No number comes twice, which gives 400 accessories and, with one battery for each
        // device, 600 sources.
        for (const int accessory : {2 * i, 2 * i + 1}) {
            batteries.push_back({accessory_id(accessory),
                                 {.reporter = id, .kind = SourceKind::Accessory, .name = "Accessory"}});
        }
    }
    // DoNotOptimize keeps the compiler from dropping a graph that nobody reads. The graph is a
    // temporary, so its destruction is timed too.
    for (auto _ : state) benchmark::DoNotOptimize(FleetGraph::build(devices, batteries, {}, links, {}));
}
BENCHMARK(fleet_graph_of_200_devices_and_400_accessories)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pelisto::model
