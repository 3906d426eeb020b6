#pragma once

#include "model/ids_testing.h"
#include "ui-core/edge_crossing.h"

#include <set>
#include <string>
#include <vector>

// Devices side by side, for tests of what the pointer does at their edges and how they are rearranged.
namespace pelisto::ui_core {

// Everything works here: Masa is the local device, Tablet stands to its right, and the pointer crosses. Saat
// and Dizüstü are not placed.
struct Desk {
    const model::DeviceId masa = model::device_id(1);
    const model::DeviceId tablet = model::device_id(2);
    const model::DeviceId saat = model::device_id(3);
    const model::DeviceId dizustu = model::device_id(4);

    model::DeviceArrangement arrangement{.tiles = {{masa, {0, 0}}, {tablet, {1, 0}}}, .revision = 7};
    std::vector<model::DeviceRecord> devices = {
        device(masa, "Masa", model::FormFactor::Desktop),
        device(tablet, "Tablet", model::FormFactor::Tablet),
        device(saat, "Saat", model::FormFactor::Watch),
        device(dizustu, "Dizüstü", model::FormFactor::Laptop),
    };
    model::DeviceId local = masa;
    HelloCapabilities capabilities;
    std::set<model::DeviceId> online = {masa, tablet, saat, dizustu};
    EdgeRuntimes runtime = {{model::ScreenEdge::Right, edge_runtime::Active()}};
    bool edges_enabled = true;

    // Made by inputs().
    mutable model::DeviceArrangement shown;
    mutable DeviceIndex index;

    // Good until the next call.
    EdgeInputs inputs() const {
        shown = view_arrangement(arrangement, devices);
        index = index_devices(devices);
        return {shown, index, local, capabilities, online, runtime, edges_enabled};
    }

    static model::DeviceRecord device(const model::DeviceId& id, std::string name,
                                      model::FormFactor form_factor) {
        static constexpr model::KnownCapability kCapture = "input.capture.v1";
        static constexpr model::KnownCapability kInject = "input.inject.v1";
        static constexpr model::KnownCapability kEdge = "input.edge.v1";
        return {id,
                {.name = std::move(name),
                 .form_factor = form_factor,
                 .capabilities = {kCapture, kInject, kEdge}}};
    }
};

}  // namespace pelisto::ui_core
