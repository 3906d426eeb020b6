#include "cloud/repository_reads.h"

#include "cloud/repository_watch.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace pelisto::cloud {
namespace {

using model::BatteryAlert;
using model::BatterySample;
using model::BatterySource;
using model::DeviceRecord;
using model::FleetCommand;
using model::SourceId;

template <class T>
using Reader = CloudResult<T> (Document::*)(std::string_view id) const;

template <class T>
async::Task<CloudResult<std::vector<T>>> read_collection(FirestoreFleetRepository repository,
                                                         std::uint64_t epoch, std::string name,
                                                         Reader<T> read) {
    const Firestore& store = repository.firestore();
    const std::string path = store.collection(name);
    const auto listed = co_await store.list(epoch, path);
    if (!listed) co_return std::unexpected(listed.error());
    if (auto current = repository.check_epoch(epoch); !current) co_return failure(current);
    co_return decode_list<T>(repository, *listed, path, read);
}

// All that works for the account hangs on this list. So one without this device counts only if its record is
// gone, too.
async::Task<CloudResult<std::vector<DeviceRecord>>> read_devices(FirestoreFleetRepository repository,
                                                                 std::uint64_t epoch) {
    auto devices = co_await read_collection(repository, epoch, "devices", &Document::device);
    const bool is_listed =
        devices && std::ranges::count(*devices, repository.device(), &DeviceRecord::id) > 0;
    OwnRecord& own = repository.own_record();
    if (is_listed) own = {.is_known = true};
    if (!devices) own.loss = {};
    if (!devices || is_listed || !own.is_known) co_return devices;

    const std::string id(repository.device().text());
    const auto stored = co_await repository.firestore().get(epoch, repository.path("devices", id));
    const bool is_gone = stored && (!*stored || !(*stored)->device(id));
    if (!own.loss.lasts(is_gone)) {
        co_return std::unexpected(stored ? CloudFailure(CloudFailure::NetworkUnavailable) : stored.error());
    }
    own = {};  // from now on nobody takes it for an outage
    co_return devices;
}

struct HistoryQuery {
    Timestamp from;
    const char* direction;
    std::optional<int> limit;
};

async::Task<CloudResult<std::vector<BatterySample>>> read_samples(FirestoreFleetRepository repository,
                                                                  SourceId source, HistoryQuery wanted) {
    json::Value history;
    history["collectionId"] = "history";
    json::Value order;
    order["field"]["fieldPath"] = "observedAt";
    order["direction"] = wanted.direction;
    json::Value query;
    query["from"] = json::Value::Array{std::move(history)};
    query["where"] = where_field("observedAt", "GREATER_THAN_OR_EQUAL", documents::timestamp(wanted.from));
    query["orderBy"] = json::Value::Array{std::move(order)};
    if (wanted.limit) query["limit"] = *wanted.limit;

    const std::uint64_t epoch = repository.epoch();
    const std::string parent = repository.path("batteries", source.text());
    const auto found = co_await repository.firestore().query(epoch, parent, std::move(query));
    if (!found) co_return std::unexpected(found.error());
    if (auto current = repository.check_epoch(epoch); !current) co_return failure(current);
    co_return decode_list<BatterySample>(
        repository, *found, parent + "/history",
        [&](const Document& document, std::string_view) { return document.sample(source); });
}

}  // namespace

// ---- Once ----

async::Task<CloudResult<std::vector<BatterySource>>> read_batteries(FirestoreFleetRepository repository,
                                                                    std::uint64_t epoch) {
    return read_collection(std::move(repository), epoch, "batteries", &Document::battery);
}
async::Task<CloudResult<std::vector<BatteryAlert>>> read_alerts(FirestoreFleetRepository repository,
                                                                std::uint64_t epoch) {
    return read_collection(std::move(repository), epoch, "alerts", &Document::alert);
}

async::Task<CloudResult<std::vector<DeviceRecord>>> list_devices(FirestoreFleetRepository repository) {
    const std::uint64_t epoch = repository.epoch();
    return read_devices(std::move(repository), epoch);
}
async::Task<CloudResult<std::vector<BatterySource>>> list_batteries(FirestoreFleetRepository repository) {
    const std::uint64_t epoch = repository.epoch();
    return read_batteries(std::move(repository), epoch);
}
async::Task<CloudResult<std::vector<BatteryAlert>>> list_alerts(FirestoreFleetRepository repository) {
    const std::uint64_t epoch = repository.epoch();
    return read_alerts(std::move(repository), epoch);
}

async::Task<CloudResult<std::optional<BatterySample>>> latest_battery_sample(
    FirestoreFleetRepository repository, SourceId source) {
    const Timestamp from = repository.now() - std::chrono::days(30);
    auto samples = co_await read_samples(std::move(repository), source,
                                         {.from = from, .direction = "DESCENDING", .limit = 1});
    if (!samples) co_return failure(samples);
    if (samples->empty()) co_return std::nullopt;
    co_return std::move(samples->front());
}

async::Task<CloudResult<std::vector<BatterySample>>> read_battery_history(FirestoreFleetRepository repository,
                                                                          SourceId source, Timestamp from) {
    return read_samples(std::move(repository), source, {.from = from, .direction = "ASCENDING"});
}

async::Task<CloudResult<std::optional<FleetCommand>>> read_command(FirestoreFleetRepository repository,
                                                                   std::string id) {
    if (auto valid = validate_id(id); !valid) co_return failure(valid);
    const std::uint64_t epoch = repository.epoch();
    const auto stored = co_await repository.firestore().get(epoch, repository.path("commands", id));
    if (auto current = repository.check_epoch(epoch); !current) co_return failure(current);
    if (!stored) co_return std::unexpected(stored.error());
    if (!*stored) co_return std::nullopt;
    auto command = (*stored)->command(id);
    if (!command) co_return failure(command);
    if (command->fields.expire_at <= repository.now()) co_return std::nullopt;
    co_return *std::move(command);
}

// ---- Again and again ----

namespace {

// Two follow the alerts, and the store bills every document that it hands out. So an answer is for whoever
// asks up to half an interval after it, be it a failure.
async::Task<CloudResult<std::vector<BatteryAlert>>> ask_for_all(FirestoreFleetRepository repository,
                                                                std::uint64_t epoch) {
    FollowedAlerts& latest = repository.followed_alerts();
    const async::Instant oldest = async::MonoClock::now() - kPollInterval / 2;
    const auto turn = co_await latest.asking.lock();
    if (latest.at < oldest) {
        latest.answer = co_await read_alerts(repository, epoch);
        latest.at = async::MonoClock::now();
    }
    co_return latest.answer;
}

// In a task of its own: who follows a list may not be asked for a while, and must not keep the other from it.
async::Task<CloudResult<std::vector<BatteryAlert>>> share_alerts(FirestoreFleetRepository repository,
                                                                 std::uint64_t epoch) {
    co_return co_await async::start(ask_for_all(std::move(repository), epoch));
}

}  // namespace

ListStream<DeviceRecord> devices(FirestoreFleetRepository repository) {
    return watch<DeviceRecord>(std::move(repository), read_devices);
}
ListStream<BatterySource> batteries(FirestoreFleetRepository repository) {
    return watch<BatterySource>(std::move(repository), read_batteries);
}
ListStream<BatteryAlert> alerts(FirestoreFleetRepository repository) {
    // Each begins with what is stored now.
    return watch<BatteryAlert>(std::move(repository), [has_begun = false](FirestoreFleetRepository its,
                                                                          std::uint64_t epoch) mutable {
        const auto read = std::exchange(has_begun, true) ? share_alerts : read_alerts;
        return read(std::move(its), epoch);
    });
}

}  // namespace pelisto::cloud
