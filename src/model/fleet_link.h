#pragma once

#include "base/names.h"
#include "model/ids.h"

#include <cstdint>

namespace pelisto::model {

// How two linked devices reach each other: straight, or through a relay server.
enum class LinkPath : std::uint8_t { Direct, Relay };
constexpr auto json_names(LinkPath) {
    return json::names("DIRECT", "RELAY");
}

struct FleetLink {
    DeviceId first;
    DeviceId second;
    LinkPath path{};

    bool operator==(const FleetLink&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::model
