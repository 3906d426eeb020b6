/*
 * Pins the JSON that the daemon and its clients exchange, together with the time limits of desktop
 * commands. Most cases go through json::text, which reads the first text as the given type and
 * compares what is written back, or the error, with the second. Passing one text twice therefore
 * demands an exact round trip, including key order and nulls. A failure here after a change to a
 * table means that the form on the wire has changed.
 */
#include "base/json_testing.h"
#include "ipc/desktop_command.h"
#include "ipc/desktop_snapshot.h"
#include "ipc/request.h"
#include "ipc/state_document.h"

#include <gtest/gtest.h>

namespace pelisto::ipc {
namespace {

const std::string kDevice = "00000000000000000000000000000001";

// The program at the other end may be of another version, so each form stands here as it is sent.
TEST(DesktopCommand, HasAFixedForm) {
    // An empty optional, here setup_cursor, is written as null and not left out, so the text has
    // to name it to come back unchanged.
    const std::string preferences = R"({"modules":["terminal"],"toggles":{},"setup_completed":[],)"
                                    R"("setup_cursor":null})";
    // The loop deduces one element type for the whole list, so an entry that is a lone literal is
    // wrapped in std::string to match those built with +.
    for (const std::string& text : {
             std::string(R"({"kind":"apply","preferences":null,"effect":null})"),
             R"({"kind":"apply","preferences":{"previous":)" + preferences + R"(,"next":)" + preferences +
                 R"(},"effect":{"kind":"revoke_device","device":")" + kDevice + R"("}})",
             R"({"kind":"battery_history","source":"dev_)" + kDevice + R"("})",
             std::string(R"({"kind":"setup","step":"hyprland_portal"})"),
             std::string(R"({"kind":"feature","scope":{"kind":"feature","page":"terminal"},"action":"a",)"
                         R"("fields":{"a":"\"","b":""}})"),
             std::string(R"({"kind":"feature","scope":{"kind":"settings"},"action":"","fields":{}})"),
         }) {
        json::text<DesktopCommand>(text, text);
    }
    // DesktopCommand carries refuse_unknown, so an extra key fails the whole command. The list of
    // expected keys leaves out the tag `kind`.
    json::text<DesktopCommand>(R"({"kind":"setup","step":"pam","when":"now"})",
                               "unknown field `when`, expected one of `step`");
    // An empty map of fields has to be sent as {}; leaving the key out is an error.
    json::text<DesktopCommand>(R"({"kind":"feature","scope":{"kind":"privacy"},"action":""})",
                               "missing field `fields`");
}

// Shows that the limit depends on more than the kind of command: the scope, the action id, the
// set-up step and the effect each make a difference. Each command is read from JSON first, so the
// cases also rely on the reading.
TEST(DesktopCommand, HasTheTimeThatItNeeds) {
    struct Case {
        const char* command;
        int seconds;
    };
    // The same id delete-account has 285 seconds on the settings screen but the usual 15 on the
    // privacy screen. For revoke-peer: the target follows the colon, so the id cannot be matched
    // as a whole. The last case leaves out both optionals of apply, which reads as a command with
    // nothing to do.
    for (const auto& [command, seconds] : {
             Case{R"({"kind":"feature","scope":{"kind":"settings"},"action":"delete-account","fields":{}})",
                  285},
             Case{R"({"kind":"feature","scope":{"kind":"privacy"},"action":"delete-account","fields":{}})",
                  15},
             Case{R"({"kind":"feature","scope":{"kind":"privacy"},"action":"revoke-peer:1","fields":{}})",
                  75},
             Case{R"({"kind":"setup","step":"pam"})", 120},
             Case{R"({"kind":"setup","step":"bluetooth"})", 15},
             Case{R"({"kind":"apply","effect":{"kind":"rename_device","custom_name":null,)"
                  R"("device":"00000000000000000000000000000001"}})",
                  75},
             Case{R"({"kind":"apply","effect":{"kind":"set_edge_crossing","enabled":true}})", 15},
             Case{R"({"kind":"apply"})", 15},
         }) {
        EXPECT_EQ(time_limit(json::read_text<DesktopCommand>(command).value()), std::chrono::seconds(seconds))
            << command;
    }
}

// Covers the two ends of what a snapshot may hold: only the required fields, and nearly everything
// filled in. Unlike a command, a snapshot passes over keys that it does not know.
TEST(DesktopSnapshot, IsReadWithWhateverItHolds) {
    const std::string start = R"({"local_device":")" + kDevice + R"(","fleet":)";
    const auto fleet = json::write_text(ui_core::FleetSnapshot()).value();
    const auto host = json::write_text(ui_core::HostSnapshot()).value();
    const auto preferences = json::write_text(ui_core::Preferences()).value();

    // The unknown key `later` is dropped and the missing fields come back with their defaults, the
    // release as "full". The clock lag and cloud_away_since do not appear at all, because they are
    // omitted when absent.
    json::text<DesktopSnapshot>(
        start + fleet + R"(,"later":1})",
        start + fleet + R"(,"host":)" + host + R"(,"preferences":)" + preferences +
            R"(,"consent_deadlines":{},"features":{},"diagnostics":null,"setup_details":{},)"
            R"("desktop_setup":null,"privacy":[],"settings":null,"viewer":null,"release":"full"})");

    // This one action is used in a row, in a section and as the stop of a privacy notice, so every
    // place that holds actions is covered with all its keys.
    const std::string action =
        R"({"id":"stop","label":"Durdur","inputs":[{"id":"confirm","label":"EVET","secret":true,)"
        R"("required":true}]})";
    const std::string screen =
        R"({"sections":[{"title":"Oturumlar","rows":[{"title":"Masa","detail":"Bağlı",)"
        R"("actions":[)" +
        action + R"(]}],"actions":[)" + action + R"(]}],"status":"Açık"})";
    // Names the fields in table order, since the written text is compared as a whole. It has
    // neither clock_lag_minutes nor cloud_away_since, so their written form is not covered here.
    const std::string full =
        start + fleet + R"(,"host":)" + host + R"(,"preferences":)" + preferences +
        R"(,"consent_deadlines":{"7":"2026-01-02T03:04:05Z"},"features":{"terminal":)" + screen +
        R"(},"diagnostics":)" + screen +
        R"(,"setup_details":{"bluetooth":{"title":"a","detail":"b","action_label":"c"}},)"
        R"("desktop_setup":{"autostart":true,"pam":false},"privacy":[{"text":"d","stop":)" +
        action + R"(}],"settings":)" + screen +
        R"(,"viewer":{"id":"e","peer_name":"f","kind":"camera","presenting":true,"control_active":true,)"
        R"("error":"g"},"release":"battery_v1"})";
    json::text<DesktopSnapshot>(full, full);
    json::text<DesktopSnapshot>("{}", "missing field `local_device`");
}

TEST(Request, IsReadFromOneLine) {
    struct Case {
        std::string line;
        std::string read;  // and written again, or why not
    };
    // Ends with the brace that closes the object, so it can only stand last in a line.
    const std::string peer = R"("peer":")" + kDevice + R"("})";
    for (const auto& [line, read] : {
             // A request ignores unknown keys, and the tag may stand anywhere but is written
             // first. The command with kind "?" passes because its content is kept as plain JSON
             // until someone reads it as a DesktopCommand. In the last case the first object takes
             // 13 characters and a space follows, so the stray brace is at column 15.
             Case{R"({"op":"snapshot","later":1})", R"({"op":"snapshot"})"},
             Case{R"({"op":"watch"})", R"({"op":"subscribe"})"},
             Case{R"({"op":"viewer_frame","id":"a","after":7})",
                  R"({"op":"viewer_frame","id":"a","after":7})"},
             Case{R"({"op":"viewer_input","id":"a","events":[1]})",
                  R"({"op":"viewer_input","id":"a","events":[1]})"},
             Case{R"({"op":"desktop_command","command":{"kind":"?"}})",
                  R"({"op":"desktop_command","command":{"kind":"?"}})"},
             Case{R"({"device":")" + kDevice + R"(","op":"device_action","action":"ring"})",
                  R"({"op":"device_action","device":")" + kDevice + R"(","action":"ring"})"},
             Case{R"({"op":"ssh_proxy",)" + peer, R"({"op":"ssh_proxy",)" + peer},
             Case{R"({"op":"answer_consent","id":7,"allow":true,"remember":true})",
                  R"({"op":"answer_consent","id":7,"allow":true,"remember":true})"},
             Case{R"({"op":"set_module","module":"camera","enabled":true})",
                  R"({"op":"set_module","module":"camera","enabled":true})"},
             Case{R"({"op":"set_capability","node":")" + kDevice +
                      R"(","capability":"battery.report","enabled":true})",
                  R"({"op":"set_capability","node":")" + kDevice +
                      R"(","capability":"battery.report","enabled":true})"},
             Case{R"({"op":"show","op":"show"})", "duplicate field `op`"},
             Case{R"("show")", "invalid type: string, expected internally tagged enum Request"},
             Case{R"({"op":"show"} {})", "syntax error at line 1, column 15: unexpected '{'"},
         }) {
        const auto request = read_request(line);
        // Success and failure both become text, so one comparison serves each case.
        EXPECT_EQ(request ? json::write_text(*request).value() : request.error().text(), read);
    }
}

TEST(PendingQuestion, TellsWhenItExpires) {
    // The id is 2^64 - 1, the largest that fits; passing it through a double would round it and
    // break the round trip.
    const std::string text = R"({"id":18446744073709551615,"peer":")" + kDevice +
                             R"(","peerName":"Masa","feature":"terminal","subject":"Terminal aç",)"
                             R"("expiresAt":"2026-01-02T03:04:05Z"})";
    json::text<PendingQuestion>(text, text);
}

// A default StateDocument has the layout of fleet_status, followed by the edition and the
// features. It has no key for the desktop part.
TEST(StateDocument, TellsNothingOfAFleetThatIsNotReady) {
    EXPECT_EQ(
        json::write_text(StateDocument()).value(),
        R"({"schemaVersion":1,"status":"loading","devices":[],"batteries":[],)"
        R"("summary":{"lowestLevel":null,"charging":false,"offlineCount":0},"edition":"full","features":{}})");
}

}  // namespace
}  // namespace pelisto::ipc
