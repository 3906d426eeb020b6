/*
 * Reads the files that the kernel keeps for each power supply and makes one PowerStatus of them.
 * find_supplies picks out the machine's own batteries and the state of its plugs, read_battery
 * reads each battery, and as_one joins them. What a battery doesn't tell stays an empty optional
 * on the way, and each sum or average decides what that means. Only a folder that can't be listed
 * is an error.
 */
#include "platform/power.h"

#include "base/file.h"
#include "base/number.h"
#include "base/text.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <vector>

namespace pelisto::platform {
namespace {

using Path = std::filesystem::path;

// What the kernel tells, in millionths of a watt and of a watt-hour.
struct Battery {
    std::string state;
    std::optional<std::int64_t> level;
    std::optional<std::int64_t> energy;
    std::optional<std::int64_t> energy_when_full;
    // Without a sign, so whether the battery fills or empties is told by state alone.
    std::optional<std::int64_t> power;
};

// Empty where the kernel has no such attribute, or no answer.
std::string attribute(const Path& file) {
    const auto text = read_file(file, 4096);
    return text ? std::string(trim(*text)) : std::string();
}

std::optional<std::int64_t> number(const Path& file) {
    return read_number<std::int64_t>(attribute(file));
}

// Some batteries tell their energy, others their charge. Some tell with a minus that it gets less.
std::optional<std::int64_t> energy(const Path& battery, const char* as_energy, const char* as_charge) {
    if (const auto energy = number(battery / as_energy)) return std::abs(*energy);
    const auto charge = number(battery / as_charge);
    const auto voltage = number(battery / "voltage_now");
    if (!charge || !voltage) return std::nullopt;
    // Millionths of an ampere-hour times millionths of a volt are too small by a million:
    // 2'000'000 * 10'000'000 / 1'000'000 is 20'000'000, or 20 watt-hours.
    return std::abs(*charge) * *voltage / 1'000'000;
}

// Power goes through energy() as well, since current times voltage gives watts just as charge
// times voltage gives watt-hours.
Battery read_battery(const Path& battery) {
    return {.state = attribute(battery / "status"),
            .level = number(battery / "capacity"),
            .energy = energy(battery, "energy_now", "charge_now"),
            .energy_when_full = energy(battery, "energy_full", "charge_full"),
            .power = energy(battery, "power_now", "current_now")};
}

// Nothing if one doesn't tell.
std::optional<std::int64_t> sum(const std::vector<Battery>& batteries,
                                std::optional<std::int64_t> Battery::* part) {
    std::int64_t result = 0;
    for (const Battery& battery : batteries) {
        // A sum without this battery would look complete but be too small.
        if (!(battery.*part)) return std::nullopt;
        result += *(battery.*part);
    }
    return result;
}

// Each counts by what it can hold, or all the same when one doesn't tell. It is 100 only when all are full.
std::optional<std::int32_t> common_level(const std::vector<Battery>& batteries) {
    const bool weighed = sum(batteries, &Battery::energy_when_full).value_or(0) > 0;
    std::int64_t levels = 0;
    std::int64_t weights = 0;
    for (const Battery& battery : batteries) {
        if (!battery.level) continue;
        // The value is there, because weighed is true only if sum() found one in every battery.
        const std::int64_t weight = weighed ? *battery.energy_when_full : 1;
        // Firmware may tell 103, which counts as 100.
        levels += weight * std::clamp<std::int64_t>(*battery.level, 0, 100);
        weights += weight;
    }
    // Either no battery tells its level, or those that do have a weight of 0. It also keeps the
    // division below from dividing by zero.
    if (weights == 0) return std::nullopt;
    // Rounds down, so 99 and 100 with equal weights give 99.
    return static_cast<std::int32_t>(levels / weights);
}

std::optional<std::int64_t> common_seconds_left(const std::vector<Battery>& batteries) {
    const auto energy = sum(batteries, &Battery::energy);
    const auto power = sum(batteries, &Battery::power);
    // A battery at rest has a power of 0, by which nothing can be divided.
    if (!energy || power.value_or(0) == 0) return std::nullopt;
    // Watt-hours by watts are hours, so 21'000'000 * 3600 / 10'500'000 gives 7200 seconds.
    // Multiplying first keeps the fraction of an hour.
    return *energy * 3600 / *power;
}

// Needs at least one battery, since full would be true for an empty list.
PowerStatus as_one(const std::vector<Battery>& batteries, std::optional<bool> plugged_in) {
    const auto any = [&](std::string_view state) {
        return std::ranges::any_of(batteries, [&](const Battery& battery) { return battery.state == state; });
    };
    PowerStatus status{.external_power = plugged_in,
                       .charging = any("Charging"),
                       .level_percent = common_level(batteries),
                       .seconds_left = common_seconds_left(batteries),
                       .full = std::ranges::all_of(
                           batteries, [](const Battery& battery) { return battery.state == "Full"; })};
    // What a battery does says more than a plug, which may give too little, or be of a kind that isn't told.
    if (!status.charging && any("Discharging")) {
        status.external_power = false;
    } else if (!plugged_in && (status.charging || any("Full") || any("Not charging"))) {
        // Here !plugged_in means that no plug has told anything. A plug that tells 0 keeps its
        // false.
        status.external_power = true;
    }
    return status;
}

struct Supplies {
    std::vector<Path> batteries;
    std::optional<bool> plugged_in;
};

SystemResult<Supplies> find_supplies(const Path& power_supplies) {
    Supplies found;
    std::error_code error;
    for (std::filesystem::directory_iterator supply(power_supplies, error), end; supply != end;
         supply.increment(error)) {
        const Path& path = supply->path();
        if (attribute(path / "scope") == "Device") continue;
        if (attribute(path / "type") == "Battery") {
            // A battery without this attribute counts as present, as its text is empty and not
            // "0".
            if (attribute(path / "present") != "0") found.batteries.push_back(path);
        } else if (const auto online = number(path / "online")) {
            // One plug with power is enough: 0 from the mains and 1 from USB give true, in either
            // order.
            found.plugged_in = found.plugged_in.value_or(false) || *online != 0;
        }
    }
    // A failure ends the loop early, so it is looked at only here. A missing folder means that
    // there are no supplies.
    if (error && error != std::errc::no_such_file_or_directory) return std::unexpected(error);
    return found;
}

}  // namespace

SystemResult<std::optional<PowerStatus>> power_status(const Path& power_supplies) {
    auto supplies = find_supplies(power_supplies);
    if (!supplies) return failure(supplies);
    if (supplies->batteries.empty()) return std::nullopt;
    std::vector<Battery> batteries;
    for (const Path& battery : supplies->batteries) batteries.push_back(read_battery(battery));
    return as_one(batteries, supplies->plugged_in);
}

// Doesn't read the batteries' levels or energies, so it asks the firmware for less than
// power_status does.
bool has_battery(const Path& power_supplies) {
    const auto supplies = find_supplies(power_supplies);
    return supplies && !supplies->batteries.empty();
}

}  // namespace pelisto::platform
