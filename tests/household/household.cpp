/*
 * Plays three devices that write to the cloud under one signed-in person, first for the hours
 * before the start and then along with the clock. Each device is a coroutine, live(), that enters
 * itself and then goes round: report_all() sends a heartbeat and asks each Reports in turn, which
 * works out the charge for that minute and writes what is due. The charge follows from the battery
 * and the minute alone, so the same minute gives the same level. Reports remembers what it has
 * written, and only after the write has succeeded.
 */
#include "tests/household/household.h"

#include "cloud/repository_alerts.h"
#include "cloud/repository_writes.h"
#include "cloud/testing.h"
#include "model/identity.h"

#include <array>
#include <set>

namespace pelisto::small_cloud {
namespace {

using namespace std::chrono_literals;
using cloud::CloudResult;
using cloud::FirestoreFleetRepository;

struct Battery {
    std::string_view name;
    std::optional<model::AccessoryType> accessory;  // none: the device's own
    int level;                                      // when the small cloud starts
    std::int64_t minutes;                           // that one percent lasts
};

struct Device {
    std::string_view name;
    model::Platform platform;
    model::FormFactor form_factor;
    std::string_view os_version;
    std::optional<std::string> push_token;  // it can be woken, so it sleeps where others are offline
    Duration past;                          // for how long it has been there when the small cloud starts
    Duration rhythm;                        // how often it is awake
    std::vector<Battery> batteries;
};

// run_household() starts these by index, so one more device needs a live() of its own there. The
// phone and the laptop are awake every minute. The tablet is awake at minutes -180, 1260, 2700 and
// so on, all multiples of 15, so whatever goes by 5 or 15 minutes is due each time.
const std::array<Device, 3> kDevices{{
    {.name = "Telefon",
     .platform = model::Platform::Android,
     .form_factor = model::FormFactor::Phone,
     .os_version = "15",
     .push_token = "phone",
     .past = 6h,
     .rhythm = 1min,
     .batteries = {{.name = "Telefon", .level = 34, .minutes = 1}}},
    {.name = "Tablet",
     .platform = model::Platform::Android,
     .form_factor = model::FormFactor::Tablet,
     .os_version = "14",
     .push_token = "tablet",
     .past = 3h,
     .rhythm = 24h,
     .batteries = {{.name = "Tablet", .level = 71, .minutes = 60}}},
    {.name = "Dizüstü",
     .platform = model::Platform::Windows,
     .form_factor = model::FormFactor::Laptop,
     .os_version = "11",
     .past = 6h,
     .rhythm = 1min,
     .batteries =
         {{.name = "Dizüstü", .level = 83, .minutes = 4},
          {.name = "Fare", .accessory = model::AccessoryType::Mouse, .level = 46, .minutes = 60},
          {.name = "Kulaklık", .accessory = model::AccessoryType::Headset, .level = 64, .minutes = 10}}},
}};

struct Charge {
    int level;
    bool charging;
    bool operator==(const Charge&) const = default;
};

// Down to eight percent and up again, three times as fast. Minutes before the start are negative.
Charge charge_of(const Battery& battery, std::int64_t minute) {
    // The bottom lies below both alert limits, 20 and 10, so a battery that runs down passes both.
    constexpr int kTop = 98;
    constexpr int kBottom = 8;
    const std::int64_t down = (kTop - kBottom) * battery.minutes;
    // For the phone 90 minutes down and 30 up, a round of 120: its six hours of past are three
    // whole rounds.
    const std::int64_t round = down + down / 3;
    // Shifts the round so that minute 0 meets the level that the battery is given. The phone is
    // then 98 - 34 = 64 minutes past the top, which gives 98 - 64 = 34.
    const std::int64_t since_top = minute + (kTop - battery.level) * battery.minutes;
    // The remainder of a negative number is negative, so minutes of the past need the second step.
    // For the phone at minute -360, -296 % 120 is -56, and -56 + 120 = 64: level 34 again.
    const std::int64_t at = (since_top % round + round) % round;
    if (at < down) return {static_cast<int>(kTop - at / battery.minutes), false};
    // Multiplies before it divides, or small steps would be lost. Three minutes into charging, the
    // laptop has 8 + 9 / 4 = 10, where 3 / 4 first would leave it at 8.
    return {static_cast<int>(kBottom + (at - down) * 3 / battery.minutes), true};
}

// A battery as its device reports it: what has changed, and every quarter of an hour that nothing has.
class Reports {
public:
    // Refers to the battery, which has to outlive this, as those in kDevices do. An accessory is
    // told apart by the person and its name, so two of one name would be one source.
    Reports(const FirestoreFleetRepository& repository, const Battery& battery)
        : repository_(repository),
          battery_(battery),
          source_(battery.accessory ? model::identity::accessory(repository.firestore().user_id(),
                                                                 "household:" + std::string(battery.name))
                                          .value()
                                    : model::SourceId::for_device(repository.device())) {}

    // Each step that fails ends the round here. What it should have written is not remembered as
    // written, so a later round still sees the difference.
    async::Task<CloudResult<void>> report(std::int64_t minute, Timestamp now) {
        const Charge charge = charge_of(battery_, minute);
        // An empty last_ is unequal to any charge, so the first round publishes whatever the
        // minute is.
        if (charge != last_ || minute % 15 == 0) {
            auto published = co_await cloud::publish_battery(repository_, reading(charge, now));
            if (!published) co_return published;
            last_ = charge;
        }
        // The history is thinner: every fifth minute at most, and only where the level has
        // changed. While the phone falls from 34 to 24 in ten minutes, it gets points at 34, 29
        // and 24.
        if (minute % 5 == 0 && charge.level != point_) {
            const auto sample = model::BatterySample::make(
                source_, now, {{model::ComponentRole::Main, charge.level}}, charge.charging);
            auto appended = co_await cloud::append_battery_sample(repository_, sample.value());
            if (!appended) co_return appended;
            point_ = charge.level;
        }
        // The two are independent: at 10 percent both stand, and charging clears both.
        auto low = co_await alert(model::AlertKind::Low, 20, charge, now);
        if (!low) co_return low;
        co_return co_await alert(model::AlertKind::Critical, 10, charge, now);
    }

private:
    model::BatterySource reading(Charge charge, Timestamp now) const {
        const auto state = charge.charging ? model::ChargeState::Charging : model::ChargeState::Discharging;
        return {source_,
                {.reporter = repository_.device(),
                 .kind = battery_.accessory ? model::SourceKind::Accessory : model::SourceKind::Self,
                 .accessory_type = battery_.accessory,
                 .name = std::string(battery_.name),
                 .components = {{.level_percent = charge.level, .charge_state = state}},
                 .observed_at = now}};
    }

    // Writes only when the condition begins or ends; alerts_ holds the kinds that stand. The phone
    // raises Low at minute 14, with 20 percent, and leaves it alone until charging begins at
    // minute 26.
    async::Task<CloudResult<void>> alert(model::AlertKind kind, int limit, Charge charge, Timestamp now) {
        const bool holds = !charge.charging && charge.level <= limit;
        if (holds == alerts_.contains(kind)) co_return CloudResult<void>();
        if (!holds) {
            auto cleared =
                co_await cloud::clear_alert(repository_, model::BatteryAlert::id_for(source_, kind), now);
            // Forgotten only when the cloud has cleared it. Otherwise the next round would find
            // nothing to do, and the alert would stand on.
            if (cleared) alerts_.erase(kind);
            co_return cleared;
        }
        const auto raised = co_await cloud::raise_alert(repository_, {.source_id = source_,
                                                                      .kind = kind,
                                                                      .level_percent = charge.level,
                                                                      .raised_at = now,
                                                                      .raised_by = repository_.device(),
                                                                      .expire_at = now + 24h});
        if (!raised) co_return std::unexpected(raised.error());
        alerts_.insert(kind);
        co_return CloudResult<void>();
    }

    FirestoreFleetRepository repository_;
    const Battery& battery_;
    model::SourceId source_;
    std::optional<Charge> last_;
    std::optional<int> point_;  // the newest of the history
    std::set<model::AlertKind> alerts_;
};

// One round of a device. The first failure ends it, so the batteries that come after have to wait
// for the next round.
async::Task<CloudResult<void>> report_all(const FirestoreFleetRepository& repository,
                                          std::vector<Reports>& batteries, std::int64_t minute,
                                          Timestamp now) {
    if (minute % 5 == 0) {
        auto seen = co_await cloud::heartbeat(repository, repository.device(), now, std::nullopt);
        if (!seen) co_return seen;
    }
    for (Reports& battery : batteries) {
        auto reported = co_await battery.report(minute, now);
        if (!reported) co_return reported;
    }
    co_return CloudResult<void>();
}

// Whoever is refused has been put out of the account, or the account is gone. All else passes.
bool is_out(const CloudResult<void>& result) {
    // Asks for failure first, as only then is there an error to read.
    return !result && (result.error() == cloud::CloudFailure::RuleDenied ||
                       result.error() == cloud::CloudFailure::Unauthorized);
}

async::Task<> live(std::shared_ptr<cloud::FirebaseAuthSession> session, const Person& person,
                   const Device& device) {
    const Timestamp start = async::utc_now();
    Timestamp now = start - device.past;
    const auto id = model::identity::device("household:" + std::string(device.name)).value();
    const auto repository =
        FirestoreFleetRepository::create(std::move(session), id, std::string(person.user_id)).value();
    const model::DeviceRecord record{id,
                                     {.name = std::string(device.name),
                                      .platform = device.platform,
                                      .form_factor = device.form_factor,
                                      .os_version = std::string(device.os_version),
                                      .app_version = "0.1.0",
                                      .push_token = device.push_token,
                                      .capabilities = {model::kBatteryReport},
                                      .created_at = now,
                                      .last_seen_at = now}};
    std::vector<Reports> batteries;
    // Filled before the first report and not touched after: a report() that is under way points to
    // its element, which would move if the vector grew.
    for (const Battery& battery : device.batteries) batteries.emplace_back(repository, battery);

    auto done = co_await cloud::upsert_device(repository, record);
    while (!is_out(done)) {
        // Minutes from the start, so the phone counts -360, -359 and on, and passes 0 where its
        // past meets the clock.
        done = co_await report_all(repository, batteries, (now - start) / 1min, now);
        now = now + device.rhythm;
        // Sleeps until a moment, not for a length of time, so the time that writing takes doesn't
        // add up. While now lies in the past the duration is negative, and there is nothing to
        // wait for: so the hours before the start are caught up.
        co_await async::sleep(now - async::utc_now());
    }
}

}  // namespace

async::Task<> run_household(SmallCloud& cloud, const Person& person) {
    // One session for all three, so they sign in once, and each live() holds a share of it.
    const auto session = std::make_shared<cloud::FirebaseAuthSession>(
        cloud::testing::small_cloud_config(), std::make_shared<cloud::testing::DirectTransport>(cloud),
        nullptr);
    co_await session->sign_in_with_google_id_token(cloud.provider.id_token(person));
    co_await async::join(live(session, person, kDevices[0]), live(session, person, kDevices[1]),
                         live(session, person, kDevices[2]));
}

}  // namespace pelisto::small_cloud
