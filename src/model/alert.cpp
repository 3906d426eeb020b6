/*
 * Says under which name an alert is stored, who may claim it and which combinations of its fields
 * are valid. The methods only read the alert, and is_claimable() doesn't validate it first.
 */
#include "model/alert.h"

#include "base/json.h"

#include <chrono>

namespace pelisto::model {

using json::field;

constinit const json::Record BatteryAlert::json_table{"BatteryAlert",
                                                      {
                                                          field<&BatteryAlert::source_id>("sourceId"),
                                                          field<&BatteryAlert::kind>("kind"),
                                                          field<&BatteryAlert::level_percent>("levelPercent"),
                                                          field<&BatteryAlert::raised_at>("raisedAt"),
                                                          field<&BatteryAlert::raised_by>("raisedBy"),
                                                          field<&BatteryAlert::claimed_by>("claimedBy"),
                                                          field<&BatteryAlert::claimed_at>("claimedAt"),
                                                          field<&BatteryAlert::shown_at>("shownAt"),
                                                          field<&BatteryAlert::dismissed_at>("dismissedAt"),
                                                          field<&BatteryAlert::cleared_at>("clearedAt"),
                                                          field<&BatteryAlert::expire_at>("expireAt"),
                                                      }};

std::string BatteryAlert::id_for(const SourceId& source, AlertKind kind) {
    std::string id(source.text());
    id += "__";
    // The names stand in the order of the enumerators, which serve as the index. They are also the
    // names in JSON, so renaming one changes the ids: a critical alert ends in "__CRITICAL".
    id += json_names(kind)[static_cast<std::size_t>(kind)];
    return id;
}

bool BatteryAlert::is_claimable(Timestamp now) const {
    if (cleared_at || dismissed_at || shown_at) return false;
    // A claim lapses only after more than two minutes: at exactly 120 seconds it still holds. One
    // that lies ahead of now gives a negative age and holds too.
    return !claimed_at || now - *claimed_at > std::chrono::minutes(2);
}

Validated BatteryAlert::validate() const {
    // Both 0 and 100 are valid, and so is no level at all.
    if (level_percent && (*level_percent < 0 || *level_percent > 100)) {
        return std::unexpected(ValidationError("levelPercent"));
    }
    if (claimed_by.has_value() != claimed_at.has_value()) {
        return std::unexpected(ValidationError("alert claim"));
    }
    // The check above has made sure that a claimant comes with its time, so one of the two is
    // enough here.
    if (shown_at && !claimed_by) return std::unexpected(ValidationError("shownAt without claim"));
    // The alert has to live for some time, and a full 24 hours are still allowed.
    if (expire_at <= raised_at || expire_at - raised_at > std::chrono::hours(24)) {
        return std::unexpected(ValidationError("alert lifetime"));
    }
    return {};
}

}  // namespace pelisto::model
