#pragma once

#include "async/loop.h"
#include "async/task.h"
#include "base/time.h"
#include "engine/account_context.h"
#include "engine/error.h"
#include "fleet/alert_policy.h"
#include "fleet/readings.h"
#include "fleet/write_backoff.h"
#include "model/alert.h"
#include "model/battery.h"
#include "model/device.h"
#include "model/ids.h"

#include <functional>
#include <map>
#include <optional>
#include <utility>
#include <vector>

namespace pelisto::fleet {

// Shows an alert to the person at this device, and ends when that is done. Empty where nothing can show one.
using AlertPresenter = std::function<async::Task<engine::EngineResult<void>>(model::BatteryAlert alert)>;

// What this device tells an account of batteries: the readings that are worth it, and the alerts that follow.
// It keeps what the store holds and what is still to be written, so that calls cost nothing while there is no
// news. One call at a time; a failed or abandoned one is made up for by the next. `now` is the time at which
// the caller decided.
class Publications {
public:
    Publications(engine::AccountContext account, BatteryAlertPolicy policy)
        : account_(std::move(account)),
          policy_(policy) {}

    // Of all devices, as last read from the store. Whoever reads them puts them here.
    std::vector<model::BatterySource> batteries;
    std::vector<model::BatteryAlert> alerts;

    // ---- Readings ----

    // This device's own battery; without components it has none.
    engine::EngineResult<void> self_reading(std::vector<model::BatteryComponent> components, Timestamp now);

    // All accessories that it reaches: those that are missing are forgotten.
    void accessories(std::vector<AccessoryReading> readings);

    // The latest of each source, all of them candidates for publish().
    std::map<model::SourceId, model::BatterySource> pending() const;

    // Writes a reading if it matters, and a point of history if one is due. A reading that is older than the
    // stored one is dropped, which is no failure.
    async::Task<engine::EngineResult<void>> publish(model::BatterySource reading, Timestamp now);

    // What a person has done to a source, and the store knows.
    void rename(const model::SourceId& source, const std::optional<std::string>& name);
    void remove(const model::SourceId& source);

    // ---- Alerts ----

    // Takes what the store holds as known, so that only what has changed since raises alerts. Once, before
    // this device has written anything.
    void seed_alert_baseline();

    // Raises and clears the alerts of what this device reports. One that can't be written, as where its
    // document can't be read, holds back no other.
    async::Task<> reconcile(WriteBackoff& writes, Timestamp now);

    // Claims and presents each alert that nobody has shown. For the device that is elected to show them.
    async::Task<engine::EngineResult<void>> show(AlertPresenter present, Timestamp now);

private:
    // Clocks may be put right while a reading waits to be written, so the moment counts at which it was made.
    // Its source has the time that the reader told.
    struct Reading {
        model::BatterySource source;
        async::Instant at;
    };

    // What the store holds of a source.
    struct Publication {
        model::BatterySource source;
        std::optional<model::BatterySample> sample;  // the newest point of its history
        Timestamp published_at;
    };

    // What was decided last for a source and a kind of alert: Raise or Clear.
    struct AlertTransition {
        AlertAction action{};
        bool due = false;  // has yet to be written
    };
    using AlertKey = std::pair<model::SourceId, model::AlertKind>;
    struct AlertChange {
        AlertKey key;
        std::optional<model::BatteryAlert> raised;  // none to clear the alert
    };

    const model::DeviceId& device() const { return account_.local.id; }
    const cloud::FleetClock& clock() const { return account_.repository.clock(); }

    async::Task<engine::EngineResult<void>> take_stored(model::SourceId source);
    async::Task<engine::EngineResult<void>> append_history(model::SourceId source, Timestamp now);

    bool is_open(const AlertKey& key) const;
    AlertTransition first_transition(const AlertKey& key, AlertAction action) const;
    std::map<model::SourceId, const model::BatterySource*> latest_readings(Timestamp now) const;
    std::vector<AlertChange> due_changes(Timestamp now);
    async::Task<cloud::CloudResult<void>> write(AlertChange change, Timestamp now);

    bool can_be_shown(const model::BatteryAlert& alert, Timestamp now) const;
    async::Task<engine::EngineResult<void>> show_one(std::string id, AlertPresenter present, Timestamp now);

    engine::AccountContext account_;
    BatteryAlertPolicy policy_;
    std::map<model::SourceId, Reading> pending_;
    std::map<model::SourceId, Publication> published_;
    std::map<AlertKey, AlertTransition> transitions_;
};

}  // namespace pelisto::fleet
