/*
 * Plays the desktop's side of the tray protocol on a test's session bus, so that a status icon can
 * be tried without a desktop. An icon's registration goes through a queue to take_icon, which
 * makes it the current icon; properties, clicks and the menu's path are then asked of that one.
 * menu has to run before choose, because it stores the path that call_menu sends to. Failures
 * mostly show as failed expectations of the running test rather than as results.
 */
#include "platform/status_icon_testing.h"

#include <gtest/gtest.h>

namespace pelisto::platform::testing {

using async::Task;

namespace {

constexpr const char* kName = "org.kde.StatusNotifierWatcher";
constexpr const char* kItem = "org.kde.StatusNotifierItem";

}  // namespace

// Runs when an icon registers. The address is made of the sender's name on the bus and the object
// path it sent. Both are copied into strings, since the message owns the originals. A full queue
// fails the test, but the icon gets its empty reply all the same.
int TestNotificationArea::take_registration(sd_bus_message* call, void* self, sd_bus_error*) {
    const char* path = "";
    EXPECT_GT(sd_bus_message_read(call, "s", &path), 0);
    Address icon{sd_bus_message_get_sender(call), path};
    EXPECT_TRUE(static_cast<TestNotificationArea*>(self)->waiting_.first.try_send(icon));
    return sd_bus_reply_method_return(call, "");
}

// The match rules name no sender, so a signal from any icon on this bus wakes the waiting test.
// The two slots are declared after the notifiers they use and after the service, so they are
// destroyed first.
TestNotificationArea::TestNotificationArea()
    : service_("/StatusNotifierWatcher", kName, kMembers, this),
      tooltips_(service_.bus().listen("type='signal',member='NewToolTip'", tooltip_changed_)),
      statuses_(service_.bus().listen("type='signal',member='NewStatus'", status_changed_)) {}

Task<> TestNotificationArea::appear() {
    return service_.appear(kName);
}
Task<> TestNotificationArea::vanish() {
    return service_.vanish(kName);
}

// Waits until an icon has registered. Earlier registrations stay queued in their order, so a
// second call moves on to the next icon.
Task<> TestNotificationArea::take_icon() {
    auto icon = co_await waiting_.second.recv();
    icon_ = *std::move(icon);
}

BusMessage TestNotificationArea::call(const char* interface, const char* method) {
    return service_.bus().call({icon_.program.c_str(), icon_.path.c_str(), interface, method});
}

// Get wants the interface and the property's name, and answers with a variant that the callers
// unpack.
Task<SystemResult<BusMessage>> TestNotificationArea::property(const char* name) {
    BusMessage question = call("org.freedesktop.DBus.Properties", "Get");
    sd_bus_message_append(question.get(), "ss", kItem, name);
    return service_.bus().ask(std::move(question));
}

Task<std::string> TestNotificationArea::text(const char* property) {
    const auto answer = co_await this->property(property);
    // The error's message takes the place of the text, so a failed comparison in a test shows the
    // reason.
    if (!answer) co_return answer.error().message();
    const char* text = "";
    // After "v" comes the type expected inside the variant; a property of another type fails here.
    // The text points into the answer and is copied on return, while the answer still lives.
    EXPECT_GT(sd_bus_message_read(answer->get(), "v", "s", &text), 0);
    co_return text;
}

Task<std::string> TestNotificationArea::tooltip() {
    const auto answer = co_await property("ToolTip");
    if (!answer) co_return answer.error().message();
    const char* title = "";
    const char* text = "";
    // The variant and the structure in it are entered one by one, so that the icon's name and
    // pictures can be skipped without being read.
    sd_bus_message_enter_container(answer->get(), 'v', "(sa(iiay)ss)");
    sd_bus_message_enter_container(answer->get(), 'r', "sa(iiay)ss");
    sd_bus_message_skip(answer->get(), "sa(iiay)");
    EXPECT_GT(sd_bus_message_read(answer->get(), "ss", &title, &text), 0);
    // Title and text are joined with nothing between them: "Mail" and "2 new" give "Mail2 new".
    co_return std::string(title) + text;
}

Task<> TestNotificationArea::click(IconClick button) {
    BusMessage question = call(kItem, button == IconClick::Left ? "Activate" : "ContextMenu");
    sd_bus_message_append(question.get(), "ii", 10, 20);  // where on the screen
    const auto answer = co_await service_.bus().ask(std::move(question));
    EXPECT_TRUE(answer);
}

BusMessage TestNotificationArea::call_menu(const char* method) {
    return service_.bus().call({icon_.program.c_str(), menu_.c_str(), "com.canonical.dbusmenu", method});
}

Task<std::vector<std::string>> TestNotificationArea::menu() {
    std::vector<std::string> entries;
    const auto path = co_await property("Menu");
    // An icon without a menu gives an empty list, and menu_ keeps its former value.
    if (!path) co_return entries;
    const char* text = "";
    EXPECT_GT(sd_bus_message_read(path->get(), "v", "o", &text), 0);
    // Copied because the text points into the answer, and the same variable is used again below.
    menu_ = text;

    // First what there is, then what it is called.
    BusMessage question = call_menu("GetLayout");
    // Asks from the root, 0, to any depth, -1, for two named properties. The 2 is the length of
    // the array of names.
    sd_bus_message_append(question.get(), "iias", 0, -1, 2, "type", "children-display");
    const auto layout = co_await service_.bus().ask(std::move(question));
    const char* name = "";
    int id = 0;
    int first = 0;
    int second = 0;
    // The counts in this call fix the shape: a root with one property and two entries, each with
    // one property and no children. Any other layout fails the expectation. Of what is read, the
    // two ids are what the next question needs.
    EXPECT_GT(sd_bus_message_read(layout.value().get(), "u(ia{sv}av)", nullptr, &id, 1, &name, "s", &text, 2,
                                  "(ia{sv}av)", &first, 1, &name, "s", &text, 0, "(ia{sv}av)", &second, 1,
                                  &name, "s", &text, 0),
              0);
    question = call_menu("GetGroupProperties");
    // Two ids, then an empty array of names, which asks for every property.
    sd_bus_message_append(question.get(), "aias", 2, first, second, 0);
    const auto properties = co_await service_.bus().ask(std::move(question));
    sd_bus_message_enter_container(properties.value().get(), 'a', "(ia{sv})");
    // Reads until the array ends. An entry with id 1 and the label "Open" becomes "1 label Open".
    while (sd_bus_message_read(properties->get(), "(ia{sv})", &id, 1, &name, "s", &text) > 0)
        entries.push_back(std::to_string(id) + ' ' + name + ' ' + text);
    co_return entries;
}

Task<> TestNotificationArea::choose(int entry) {
    // Goes through the events a desktop sends around a choice, each answered before the next is
    // sent. The entry's action should run once, for "clicked".
    for (const char* event : {"opened", "clicked", "closed"}) {
        BusMessage question = call_menu("Event");
        sd_bus_message_append(question.get(), "isvu", entry, event, "i", 0, 0);
        const auto answer = co_await service_.bus().ask(std::move(question));
        EXPECT_TRUE(answer);
    }
}

}  // namespace pelisto::platform::testing
