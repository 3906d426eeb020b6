#pragma once

#include "base/json.h"
#include "base/result.h"
#include "base/time.h"
#include "model/arrangement.h"

#include <cstddef>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace pelisto::cloud {

using model::ArrangementFields;
using model::ArrangementOp;
using model::DeviceArrangement;
using model::DeviceId;
using model::DroppedTile;

enum class ArrangementSyncStatus : std::uint8_t {
    Synced,
    Pending,   // edits wait for their way to the cloud
    Offline,   // and the cloud can't be reached
    ReadOnly,  // stored by a newer version
    Diverged   // edits became something else than was shown here, or were refused
};

// What is shown of the arrangement.
struct ArrangementView {
    ArrangementSyncStatus status{};
    std::vector<ArrangementOp> pending;  // oldest first
    std::vector<DroppedTile> dropped;    // sorted
    std::optional<DeviceId> updated_by;  // of the stored document, as is the time
    std::optional<Timestamp> updated_at;
    DeviceArrangement arrangement;  // with the edits that wait

    bool operator==(const ArrangementView&) const = default;
};

// Why a person's edit was refused. Nothing has changed then.
struct ArrangementEditError {
    enum Kind : std::uint8_t {
        Invalid,
        ReadOnly,
        QueueFull,
        NotKept  // neither the cloud nor the disk took it
    };

    constexpr ArrangementEditError(Kind its_kind) : kind(its_kind) {}
    constexpr ArrangementEditError(model::ArrangementError error)
        : kind(error == model::ArrangementError::ReadOnly ? ReadOnly : Invalid),
          reason(error.text()) {}

    std::string text() const;

    bool operator==(const ArrangementEditError&) const = default;

    Kind kind;
    std::string_view reason;  // of what is invalid
};

// The stored document as it was read last.
struct ArrangementSnapshot {
    std::optional<ArrangementFields> fields;  // none where there is no document
    std::optional<Timestamp> update_time;     // by the clock of the store

    DeviceArrangement arrangement() const;

    bool operator==(const ArrangementSnapshot&) const = default;
};

// All that this machine knows of the account's arrangement: the stored document, and the edits that it has
// not got yet. What is shown follows from it.
struct ArrangementState {
    static constexpr std::size_t kMostPending = 16;

    ArrangementSnapshot stored;
    std::vector<ArrangementOp> pending;       // oldest first
    std::optional<DeviceArrangement> landed;  // what was written last, until it has been read again
    std::set<DeviceId> revoked;               // have no place in the arrangement
    bool offline = false;
    bool diverged = false;

    ArrangementView view() const;

    // Without the edits that wait.
    std::pair<DeviceArrangement, std::vector<DroppedTile>> base() const;

    // Queues all of the edits or none, and gives the arrangement that they lead to.
    Result<DeviceArrangement, ArrangementEditError> edit(const std::vector<ArrangementOp>& ops);

    // The stored document and the queue, as they are kept between runs.
    std::string cache_text() const;
    static json::Result<ArrangementState> from_cache_text(std::string_view text);
};

}  // namespace pelisto::cloud
