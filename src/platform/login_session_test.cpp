/*
 * Checks is_same with pairs of sessions as a daemon and a program that talks to it may have them.
 * Each row names two sessions and the expected answer, and the loop asks in both orders.
 */
#include "platform/login_session.h"

#include <gtest/gtest.h>

namespace pelisto::platform {
namespace {

// As programs have them: on GNOME, on Plasma and Xfce, in a shell over SSH, on the console.
const LoginSession kGnome{"ICE/119", "", "user/bus", true};
// Differs from kGnome in the manager alone, so nothing else can tell these two log-ins apart.
const LoginSession kNextGnome{"ICE/699", "", "user/bus", true};
const LoginSession kPlasma{"ICE/200", "11", "user/bus", true};
const LoginSession kNextPlasma{"ICE/300", "14", "user/bus", true};
const LoginSession kSsh{"", "5", "user/bus", false};
const LoginSession kConsole{"", "3", "user/bus", false};

TEST(LoginSession, IsToldByWhatBothProcessesKnow) {
    // When a service opened the terminal, neither manager nor id is known on both sides. The empty
    // id then differs from "14", which gives false although the bus is equal. The bus decides only
    // in rows where both sides lack manager and id, as with "a" and "b".
    const struct {
        const char* case_;
        LoginSession daemon;
        LoginSession entry;
        bool same;
    } cases[]{
        {"a terminal of GNOME", kGnome, kGnome, true},
        {"GNOME, logged in to again", kGnome, kNextGnome, false},
        {"Plasma, logged in to again", kPlasma, kNextPlasma, false},
        {"a terminal that Plasma's shortcut opened", {"", "11", "user/bus", true}, kPlasma, true},
        {"such a one before the next log-in", {"", "11", "user/bus", true}, kNextPlasma, false},
        {"a terminal that a service opened, before the next log-in",
         {"", "", "user/bus", true},
         kNextPlasma,
         false},
        {"SSH, before GNOME", kSsh, kGnome, false},
        {"SSH, before Plasma", kSsh, kPlasma, false},
        {"the console that a desktop was started from", kConsole, {"ICE/400", "3", "user/bus", true}, false},
        {"a window manager without more", {"", "3", "user/bus", true}, {"", "3", "user/bus", true}, true},
        {"no log-in that anybody keeps, and a bus for each", {"", "", "a", true}, {"", "", "b", true}, false},
        {"no log-in at all", {}, {}, true},
    };
    for (const auto& [case_, daemon, entry, same] : cases) {
        EXPECT_EQ(is_same(daemon, entry), same) << case_;
        // The answer mustn't depend on which side knows less.
        EXPECT_EQ(is_same(entry, daemon), same) << case_;
    }
}

}  // namespace
}  // namespace pelisto::platform
