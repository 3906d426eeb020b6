/*
 * Turns battery readings into elements and words: a badge, cards with the values of each
 * component, the age of a reading and a comparison of two measurements. Badge and words both go
 * through charge_of(), so what is seen and what is read aloud rest on the same lowest level.
 * Values that weren't reported are empty optionals and are left out rather than shown as zero. The
 * functions keep no state, and the current time is passed in where it matters.
 */
#include "desktop/view_battery.h"

#include "desktop/icons.h"
#include "ui-core/phrase.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <string_view>
#include <system_error>

namespace pelisto::desktop {

using model::BatterySample;
using model::ChargeState;
using model::ComponentRole;
using ui_core::BatteryComponentView;
using ui_core::BatteryView;
using ui_core::phrase;

namespace {

std::string percent(std::int32_t level) {
    return "%" + std::to_string(level);
}

// With a point whatever the language, which the C library's own functions follow.
std::string decimal(double number, int digits) {
    char buffer[32];
    const auto [end, error] =
        std::to_chars(buffer, std::end(buffer), number, std::chars_format::fixed, digits);
    // On an error, as when the number doesn't fit the buffer, the range is empty and so is the
    // string.
    return {buffer, error == std::errc() ? end : buffer};
}

// Both limits belong to the lower range: 10 is Error, 11 and 20 are Tertiary, 21 is Primary.
ColorRole level_color(std::int32_t level) {
    if (level <= 10) return ColorRole::Error;
    return level <= 20 ? ColorRole::Tertiary : ColorRole::Primary;
}

std::string_view title(ComponentRole role) {
    switch (role) {
        case ComponentRole::Main: return "Ana pil";
        case ComponentRole::Left: return "Sol";
        case ComponentRole::Right: return "Sağ";
        case ComponentRole::Case: return "Kutu";
    }
}

std::string_view title(ChargeState state) {
    switch (state) {
        // Empty, so that details() adds neither words nor a separator for it.
        case ChargeState::Unknown: return "";
        case ChargeState::Discharging: return "Pille çalışıyor";
        case ChargeState::Charging: return "Şarj oluyor";
        case ChargeState::Full: return "Dolu";
        case ChargeState::NotCharging: return "Şarj olmuyor";
    }
}

// All that is reported beside the level, in one line.
std::string details(const BatteryComponentView& component) {
    std::string line;
    const auto add = [&line](std::string_view detail) {
        if (!line.empty() && !detail.empty()) line += " · ";
        line += detail;
    };
    if (component.charge_state) add(title(*component.charge_state));
    if (component.health_percent) add("Sağlık " + percent(*component.health_percent));
    // Given in tenths of a degree: -5 becomes -0.5. Dividing by 10.0 keeps the fraction that whole
    // numbers would lose.
    if (component.temperature_deci_celsius)
        add(decimal(*component.temperature_deci_celsius / 10.0, 1) + " °C");
    if (component.charge_rate_milliwatts) add(decimal(*component.charge_rate_milliwatts / 1000.0, 2) + " W");
    if (component.time_to_full_seconds) {
        // Whole minutes, rounded down: 119 seconds show as 1. The same holds for the time to
        // empty, where 59 seconds show as 0.
        add(phrase("Doluma {} dk", {std::to_string(*component.time_to_full_seconds / 60)}));
    }
    if (component.time_to_empty_seconds) {
        add(phrase("Kalan {} dk", {std::to_string(*component.time_to_empty_seconds / 60)}));
    }
    return line;
}

constexpr int kRingPx = 78;

std::optional<Element> level_in_ring(const BatteryComponentView& component, bool stale) {
    if (!component.level_percent) return std::nullopt;
    const std::int32_t level = *component.level_percent;
    // The label's box has the size of the ring, so centring the number in it puts it in the middle
    // of the ring.
    Element label{ui::Box{.centered = true}, elements(heading(percent(level), 21))};
    label.width = label.height = ui::pixels(kRingPx);
    return Element{ui::Stack(),
                   elements(battery_ring(level, component.tone.accent, stale, kRingPx), std::move(label))};
}

Element card(const BatteryComponentView& component, bool stale) {
    std::string line = details(component);
    // Said only where nothing at all is known; a component with a level but no details goes
    // without this line.
    if (line.empty() && !component.level_percent) line = "Bildirilmedi";
    std::optional<Element> more;
    if (!line.empty()) {
        more = Element{ui::Text{.text = std::move(line), .size = 14, .muted = true, .centered = true}};
    }
    Element parts{ui::Column{.spacing = 5, .centered = true},
                  elements(level_in_ring(component, stale), heading(std::string(title(component.role)), 14),
                           std::move(more))};
    parts.width = ui::pixels(120);
    return {ui::Box{.padding = {8, 0}}, elements(std::move(parts))};
}

std::string age(Duration time) {
    using namespace std::chrono;
    const auto text = [](auto count, std::string_view unit) {
        return phrase("{} {} önce", {std::to_string(count.count()), unit});
    };
    // A reading dated after now gives a negative age and lands here too. Longer ages are rounded
    // down, so 119 minutes are 1 hour.
    if (time < minutes(1)) return "Az önce";
    if (time < hours(1)) return text(duration_cast<minutes>(time), "dk");
    if (time < days(1)) return text(duration_cast<hours>(time), "sa");
    return text(duration_cast<days>(time), "gün");
}

// Callers unpack it by position, so the order of the fields matters.
struct Charge {
    std::optional<std::int32_t> level;  // the lowest of all components
    bool charging = false;              // any of them
};
Charge charge_of(const BatteryView& battery) {
    Charge charge;
    for (const BatteryComponentView& component : battery.components) {
        // INT32_MAX takes the place of a level not found yet, so the first one reported is
        // accepted: 40, 9 and 80 give 9.
        if (component.level_percent)
            charge.level = std::min(charge.level.value_or(INT32_MAX), *component.level_percent);
        charge.charging |= component.charge_state == ChargeState::Charging;
    }
    return charge;
}

// Of several at the same time, the last.
const BatterySample* latest_before(Timestamp end, const std::vector<BatterySample>& samples) {
    const BatterySample* latest = nullptr;
    // The samples may come in any order. The end itself is excluded, which lets history_summary()
    // ask for what came before the latest.
    for (const BatterySample& each : samples) {
        const Timestamp at = each.fields.observed_at;
        if (at < end && (!latest || at >= latest->fields.observed_at)) latest = &each;
    }
    return latest;
}

}  // namespace

std::optional<Element> battery_badge(const BatteryView& battery, int ring_px) {
    const auto [level, charging] = charge_of(battery);
    if (!level && !charging) return std::nullopt;
    Element badge = row(3);
    if (level) {
        // Charging outweighs a low level: 5 percent is Error by itself but Secondary while
        // charging.
        const ColorRole color = charging ? ColorRole::Secondary : level_color(*level);
        badge.children.push_back(battery_ring(*level, color, battery.stale, ring_px));
    }
    if (charging) badge.children.push_back(heading("ϟ", 16));
    if (level) badge.children.push_back(heading(percent(*level), 14));
    return badge;
}

std::string battery_words(const BatteryView& battery) {
    const auto [level, charging] = charge_of(battery);
    return battery_words(level, charging);
}

std::string battery_words(std::optional<std::int32_t> level, bool charging) {
    // A level of 40 while charging gives ", %40, Şarj oluyor". With neither, the text is empty.
    return (level ? ", " + percent(*level) : "") + (charging ? ", Şarj oluyor" : "");
}

Element battery_values(const BatteryView& battery) {
    Element cards = filling(wrap(12));
    const bool alone = battery.components.size() == 1;
    for (const BatteryComponentView& component : battery.components) {
        // A single component with nothing to tell gives way to the sentence below. Among several
        // it keeps its card, which then says that nothing was reported.
        const bool is_empty = !component.level_percent && details(component).empty();
        if (!alone || !is_empty) cards.children.push_back(card(component, battery.stale));
    }
    return cards.children.empty() ? muted("Pil ölçümü bildirilmedi.") : cards;
}

std::string battery_freshness(const BatteryView& battery, Timestamp now) {
    // At exactly fresh_until the reading still counts as fresh.
    return (now > battery.fresh_until ? "Son bilinen · " : "Ölçüm · ") + age(now - battery.observed_at);
}

std::optional<std::string> history_summary(const std::vector<BatterySample>& samples) {
    const BatterySample* latest = latest_before(Timestamp::latest(), samples);
    // Strictly earlier, so that samples of the same time count as one measurement, of which the
    // last is used.
    const BatterySample* previous = latest ? latest_before(latest->fields.observed_at, samples) : nullptr;
    if (!previous) return std::nullopt;

    // The lowest level, of what both have measured.
    std::optional<std::int32_t> before;
    std::optional<std::int32_t> after;
    // Left 80 and Right 70 followed by 78 and 69 give 70 and 69. A Case of 55 in the earlier
    // sample alone is passed over, or it would look like a rise from 55 to 69. The lowest
    // component may differ between the two.
    for (const auto& [role, level] : latest->fields.levels) {
        const auto earlier = previous->fields.levels.find(role);
        if (earlier == previous->fields.levels.end()) continue;
        before = std::min(before.value_or(INT32_MAX), earlier->second);
        after = std::min(after.value_or(INT32_MAX), level);
    }
    // Both are set together, so this test covers the later level as well.
    if (!before) return std::nullopt;
    const std::int32_t change = *after - *before;
    // std::to_string brings the minus itself; a plus is added for a rise and for no change.
    return phrase("Son iki ölçüm · {} → {} ({} puan)",
                  {percent(*before), percent(*after), (change < 0 ? "" : "+") + std::to_string(change)});
}

}  // namespace pelisto::desktop
