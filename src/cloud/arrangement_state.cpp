/*
 * Works out what to show of the arrangement and queues edits for it, without touching disk or
 * network. The shown map is built in layers: the stored fields, or a newer landed write in their
 * place, less the revoked devices, with the waiting edits on top. A new edit is tried on that same
 * map before it joins the queue. The cache text carries the stored document and the queue; the
 * other members start from their defaults after loading.
 */
#include "cloud/arrangement_state.h"

#include <algorithm>
#include <tuple>

namespace pelisto::cloud {
namespace {

// The fields leave out when they were stored, so that stands beside them.
struct CacheFile {
    std::optional<ArrangementFields> fields;
    std::optional<Timestamp> updated_at;
    std::optional<Timestamp> update_time;
    std::vector<ArrangementOp> pending;

    static const json::Record json_table;
};

// The queue isn't optional, so it needs a default for a text without it to load, as "{}" does.
constinit const json::Record CacheFile::json_table{
    "CacheFile",
    {
        json::field<&CacheFile::fields>("fields"),
        json::field<&CacheFile::updated_at>("updatedAt"),
        json::field<&CacheFile::update_time>("updateTime"),
        json::field<&CacheFile::pending>("pendingOps", json::defaulted),
    }};

}  // namespace

std::string ArrangementEditError::text() const {
    switch (kind) {
        case Invalid: return "invalid arrangement change: " + std::string(reason);
        case ReadOnly: return "the arrangement was saved by a newer client and is read-only";
        case QueueFull: return "too many arrangement changes are waiting for a connection";
        case NotKept: return "Yerleşim değişikliği ne gönderilebildi ne de kaydedilebildi.";
    }
    return {};
}

DeviceArrangement ArrangementSnapshot::arrangement() const {
    return fields ? DeviceArrangement::from_stored(*fields).first : DeviceArrangement{};
}

std::pair<DeviceArrangement, std::vector<DroppedTile>> ArrangementState::base() const {
    std::pair<DeviceArrangement, std::vector<DroppedTile>> base;
    auto& [arrangement, dropped] = base;
    if (stored.fields) base = DeviceArrangement::from_stored(*stored.fields);
    // Takes a higher revision only: with 7 stored, a landed 7 is passed over and a landed 8 is
    // shown. The dropped tiles are still those of the stored fields.
    if (landed && landed->revision > arrangement.revision) arrangement = *landed;
    const auto removed =
        arrangement.retain_devices([this](const DeviceId& device) { return !revoked.contains(device); });
    dropped.insert(dropped.end(), removed.begin(), removed.end());
    // Two lists have been joined, so the order has to be made anew.
    std::ranges::sort(dropped);
    return base;
}

ArrangementView ArrangementState::view() const {
    ArrangementView view{.pending = pending};
    std::tie(view.arrangement, view.dropped) = base();
    // One that doesn't apply now may do so on what is stored when it is sent.
    for (const ArrangementOp& op : pending) std::ignore = view.arrangement.apply(op);
    if (stored.fields) {
        view.updated_by = stored.fields->updated_by;
        view.updated_at = stored.fields->updated_at;
    }
    // The first condition that holds wins, so their order is the ranking: offline with edits
    // waiting shows Offline, not Pending.
    view.status = view.arrangement.read_only ? ArrangementSyncStatus::ReadOnly
                  : offline                  ? ArrangementSyncStatus::Offline
                  : diverged                 ? ArrangementSyncStatus::Diverged
                  : !pending.empty()         ? ArrangementSyncStatus::Pending
                                             : ArrangementSyncStatus::Synced;
    return view;
}

Result<DeviceArrangement, ArrangementEditError> ArrangementState::edit(
    const std::vector<ArrangementOp>& ops) {
    // A copy of what is shown, waiting edits included. The queue isn't touched until the whole
    // batch has applied to it and the result is valid.
    DeviceArrangement arrangement = view().arrangement;
    if (arrangement.read_only) return std::unexpected(ArrangementEditError::ReadOnly);
    // Leaves an earlier diverged flag standing, which a real edit clears below.
    if (ops.empty()) return arrangement;
    // The batch counts as a whole: with 10 waiting, 6 more fit and 7 are refused.
    if (pending.size() + ops.size() > kMostPending) return std::unexpected(ArrangementEditError::QueueFull);
    for (const ArrangementOp& op : ops) {
        if (const auto applied = arrangement.apply(op); !applied) return std::unexpected(applied.error());
    }
    if (const auto sound = arrangement.validate(); !sound) return std::unexpected(sound.error());
    pending.insert(pending.end(), ops.begin(), ops.end());
    diverged = false;
    return arrangement;
}

std::string ArrangementState::cache_text() const {
    const CacheFile file{.fields = stored.fields,
                         .updated_at = stored.fields ? stored.fields->updated_at : std::nullopt,
                         .update_time = stored.update_time,
                         .pending = pending};
    return json::write_text(file).value();
}

json::Result<ArrangementState> ArrangementState::from_cache_text(std::string_view text) {
    auto file = json::read_text<CacheFile>(text);
    if (!file) return failure(file);
    ArrangementState state{.stored = {std::move(file->fields), file->update_time},
                           .pending = std::move(file->pending)};
    // Puts back the time that the fields' own JSON lacks. Without fields there is no place for it,
    // and it is let go.
    if (state.stored.fields) state.stored.fields->updated_at = file->updated_at;
    return state;
}

}  // namespace pelisto::cloud
