#pragma once

#include "async/item_stream.h"
#include "base/time.h"
#include "engine/error.h"
#include "model/battery.h"

#include <functional>
#include <string>
#include <vector>

// What this device reads of batteries, its own and those of its accessories.
namespace pelisto::fleet {

// One accessory, as it was last seen.
struct AccessoryReading {
    std::string key;  // names the accessory, on all devices that can
    std::string name;
    std::vector<model::BatteryComponent> components;
    Timestamp observed_at;
    model::AccessoryType accessory_type{};

    bool operator==(const AccessoryReading&) const = default;
};

// Each list replaces the one before; an empty one tells that there is nothing to read. After a failure the
// stream is of no more use.
template <class T>
using Readings = async::ItemStream<engine::EngineResult<std::vector<T>>>;

// Open a new stream with each call; nothing is read until it is asked for its first item.
using BatteryReader = std::function<Readings<model::BatteryComponent>()>;
using AccessoryReader = std::function<Readings<AccessoryReading>()>;

}  // namespace pelisto::fleet
