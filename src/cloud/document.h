#pragma once

#include "cloud/failure.h"
#include "cloud/typed_value.h"
#include "model/alert.h"
#include "model/arrangement.h"
#include "model/battery.h"
#include "model/command.h"
#include "model/device.h"

#include <optional>
#include <string>
#include <string_view>

namespace pelisto::cloud {

// One document as the store hands it out. Each reader gives the record that the document holds, or
// InvalidData if anything in it breaks a rule, be it a field that the record doesn't know. The identifier is
// the last part of the document's name, which only the caller can tell from the rest.
struct Document {
    std::string name;  // "projects/.../documents/" and its path
    DocumentFields fields;
    std::optional<std::string> updated;  // as it was received: the store compares it to the last digit

    CloudResult<model::DeviceRecord> device(std::string_view id) const;
    CloudResult<model::BatterySource> battery(std::string_view id) const;
    CloudResult<model::BatterySample> sample(const model::SourceId& source) const;
    CloudResult<model::BatteryAlert> alert(std::string_view id) const;
    CloudResult<model::FleetCommand> command(std::string_view id) const;

    // Takes what it can read: versions to come may store more, and one bad tile must not cost the others.
    CloudResult<model::ArrangementFields> arrangement() const;

    // What a write sends along so that it fails if the document has changed since: {"updateTime": "..."}.
    CloudResult<json::Value> version() const;
    CloudResult<std::optional<Timestamp>> update_time() const;

    static const json::Record json_table;
};

}  // namespace pelisto::cloud
