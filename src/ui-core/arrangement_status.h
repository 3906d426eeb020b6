#pragma once

#include "base/names.h"
#include "base/time.h"
#include "model/ids.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>

// What the map says about the stored arrangement: whether it is in step with the cloud, and who changed it.
namespace pelisto::ui_core {

namespace arrangement_sync {

struct Plain {
    bool operator==(const Plain&) const = default;
};
struct Synced : Plain {};

// Changes are on their way to the cloud, or wait for a connection.
struct Pending {
    std::uint64_t ops = 0;

    bool operator==(const Pending&) const = default;
    static const json::Record json_table;
};
struct Offline {
    std::uint64_t ops = 0;

    bool operator==(const Offline&) const = default;
    static const json::Record json_table;
};

struct ReadOnly : Plain {};  // stored by a newer version, which this one only shows
struct Conflict : Plain {};  // changed on another device meanwhile

}  // namespace arrangement_sync

using ArrangementSyncState =
    std::variant<arrangement_sync::Synced, arrangement_sync::Pending, arrangement_sync::Offline,
                 arrangement_sync::ReadOnly, arrangement_sync::Conflict>;

namespace arrangement_sync {

constexpr auto json_union(const ArrangementSyncState*) {
    return json::tagged("ArrangementSyncState", "state", "synced", "pending", "offline", "read_only",
                        "conflict");
}

}  // namespace arrangement_sync

// The line under the map.
std::string_view sync_text(const ArrangementSyncState& state);

enum class ArrangementNoticeKind : std::uint8_t { Saved, ChangedElsewhere, Conflict };
constexpr auto json_names(ArrangementNoticeKind) {
    return json::names("saved", "changed_elsewhere", "conflict");
}

// Shown for a moment after a change.
struct ArrangementNotice {
    ArrangementNoticeKind kind{};
    std::string text_tr;
    bool undo = false;  // whether an undo is offered

    bool operator==(const ArrangementNotice&) const = default;
    static const json::Record json_table;
};

struct LastArrangementChange {
    model::DeviceId by;
    std::optional<std::string> by_name;
    std::optional<Timestamp> at;

    bool operator==(const LastArrangementChange&) const = default;
    static const json::Record json_table;
};

}  // namespace pelisto::ui_core
