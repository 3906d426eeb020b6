/*
 * Turns model records into the plain values that lists and details show, and ties their members to
 * JSON keys. Both build functions take the stored fields over, pick an icon through an icon_of
 * overload and leave the battery part to BatteryView::build. The stored default and custom names
 * travel beside the resolved display name, so a reader can tell where the shown name comes from.
 * Nothing is kept between calls: the current time and the local device id come in as arguments.
 */
#include "ui-core/device_view.h"

#include "base/json.h"

namespace pelisto::ui_core {

using json::field;
using model::AccessoryType;
using model::FormFactor;

// The members are spelled out by hand, so a new member of the struct needs its own row here. Being
// constinit, the table is ready before any dynamic initialisation runs.
constinit const json::Record DeviceView::json_table{"DeviceView",
                                                    {
                                                        field<&DeviceView::id>("id"),
                                                        field<&DeviceView::name>("name"),
                                                        field<&DeviceView::default_name>("default_name"),
                                                        field<&DeviceView::custom_name>("custom_name"),
                                                        field<&DeviceView::icon>("icon"),
                                                        field<&DeviceView::platform>("platform"),
                                                        field<&DeviceView::form_factor>("form_factor"),
                                                        field<&DeviceView::local>("local"),
                                                        field<&DeviceView::presence>("presence"),
                                                        field<&DeviceView::last_seen>("last_seen"),
                                                        field<&DeviceView::battery>("battery"),
                                                    }};

// An accessory carries no presence or last-seen time; the reporter id leads to the device that has
// them.
constinit const json::Record AccessoryView::json_table{
    "AccessoryView",
    {
        field<&AccessoryView::id>("id"),
        field<&AccessoryView::name>("name"),
        field<&AccessoryView::default_name>("default_name"),
        field<&AccessoryView::custom_name>("custom_name"),
        field<&AccessoryView::icon>("icon"),
        field<&AccessoryView::reporter>("reporter"),
        field<&AccessoryView::accessory_type>("accessory_type"),
        field<&AccessoryView::battery>("battery"),
    }};

// Nothing is returned after the switch, so a new form factor needs its own case here.
DeviceIcon icon_of(FormFactor form_factor) {
    switch (form_factor) {
        case FormFactor::Phone: return DeviceIcon::Phone;
        case FormFactor::Tablet: return DeviceIcon::Tablet;
        case FormFactor::Watch: return DeviceIcon::Watch;
        case FormFactor::Desktop: return DeviceIcon::Desktop;
        case FormFactor::Laptop: return DeviceIcon::Laptop;
    }
}

// A missing type counts as Other, so the caller need not test for it. A watch gets the same icon
// here as by its form factor.
DeviceIcon icon_of(std::optional<AccessoryType> accessory) {
    switch (accessory.value_or(AccessoryType::Other)) {
        case AccessoryType::Earbuds: return DeviceIcon::Earbuds;
        case AccessoryType::Headset: return DeviceIcon::Headphones;
        case AccessoryType::Mouse: return DeviceIcon::Mouse;
        case AccessoryType::Keyboard: return DeviceIcon::Keyboard;
        case AccessoryType::Gamepad: return DeviceIcon::Gamepad;
        case AccessoryType::Stylus: return DeviceIcon::Stylus;
        case AccessoryType::Watch: return DeviceIcon::Watch;
        case AccessoryType::Other: return DeviceIcon::Other;
    }
}

// Presence is worked out for the given time, so the same device can yield a different view later
// on.
DeviceView DeviceView::build(const model::DeviceRecord& device, const model::BatterySource* battery,
                             const model::DeviceId& local, Timestamp now) {
    const model::DeviceFields& fields = device.fields;
    DeviceView view{.id = device.id,
                    .name = device.display_name(),
                    .default_name = fields.name,
                    .custom_name = fields.custom_name,
                    .icon = icon_of(fields.form_factor),
                    .platform = fields.platform,
                    .form_factor = fields.form_factor,
                    .local = device.id == local,
                    .presence = device.presence(now),
                    .last_seen = fields.last_seen_at};
    // A null source leaves the battery empty, which differs from a battery view without a level.
    if (battery) view.battery = BatteryView::build(*battery, device, now);
    return view;
}

// The reporter id is taken from the source, while the name and the battery are worked out with the
// passed record, so the two must belong together.
AccessoryView AccessoryView::build(const model::BatterySource& source, const model::DeviceRecord& reporter,
                                   Timestamp now) {
    const model::BatteryFields& fields = source.fields;
    return {.id = source.id,
            .name = source.display_name(&reporter),
            .default_name = fields.name,
            .custom_name = fields.custom_name,
            .icon = icon_of(fields.accessory_type),
            .reporter = fields.reporter,
            .accessory_type = fields.accessory_type,
            .battery = BatteryView::build(source, reporter, now)};
}

}  // namespace pelisto::ui_core
