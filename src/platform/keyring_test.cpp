/*
 * Tries Keyring against a test keyring, a played one of KDE and one that never answers. What is
 * checked above all is that a failure is never told as "no entry", and that the person is asked
 * once until ask_again. The played services answer from this process's own loop, so calls to them
 * go through run_patiently: made directly, they would block the thread that has to answer.
 */
#include "platform/keyring.h"

#include "async/async.h"
#include "async/blocking.h"
#include "platform/keyring_testing.h"

#include <gtest/gtest.h>
#include <systemd/sd-bus.h>

namespace pelisto::platform {
namespace {

// Folds the three outcomes into one text: the secret, "none" for no entry and "refused" for a
// failure. No test may keep a secret with one of these two words.
std::string read(Keyring& keyring, const std::string& name) {
    const auto secret = keyring.read(name);
    return secret ? secret->value_or("none") : "refused";
}

TEST(Keyring, KeepsSecretsByName) {
    const testing::TestKeyring person;
    Keyring keyring;
    EXPECT_EQ(read(keyring, "one"), "none");
    EXPECT_TRUE(keyring.remove("one"));
    EXPECT_TRUE(keyring.keep("one", "first"));
    // Replaces the first one. The space, the line break and the two-byte letter must come back
    // unchanged.
    EXPECT_TRUE(keyring.keep("one", " zw\xC3\xB6lf\n"));
    EXPECT_TRUE(keyring.keep("other", "second"));
    EXPECT_EQ(read(keyring, "one"), " zw\xC3\xB6lf\n");
    EXPECT_TRUE(keyring.remove("one"));
    EXPECT_EQ(read(keyring, "one"), "none");
    EXPECT_EQ(read(keyring, "other"), "second");
}

std::ptrdiff_t open_sockets() {
    return std::ranges::count_if(std::filesystem::directory_iterator("/proc/self/fd"), [](const auto& file) {
        // A descriptor may be closed between listing and looking; with an error code that counts
        // as no socket instead of throwing.
        std::error_code closed_meanwhile;
        return std::filesystem::is_socket(file.path(), closed_meanwhile);
    });
}

// Or a person would seem to be signed out, and a token that was to go would stay.
TEST(Keyring, NeverTakesALockedOrMissingOneForEmpty) {
    std::optional<testing::TestKeyring> person(std::in_place);
    // Counted before the first call of the keyring, which opens a connection.
    const auto sockets = open_sockets();
    Keyring keyring;
    ASSERT_TRUE(keyring.keep("one", "first"));
    person->lock();
    // In each round the first read asks and sets the flag, and the next three calls fail on it
    // without a window: 1 window after the first round, 2 after the second.
    for (int times_asked = 1; times_asked <= 2; ++times_asked) {
        EXPECT_EQ(read(keyring, "one"), "refused");
        EXPECT_FALSE(keyring.keep("one", "second"));
        EXPECT_FALSE(keyring.remove("one"));
        EXPECT_EQ(read(keyring, "one"), "refused");
        EXPECT_EQ(person->windows(), times_asked) << "a window that was closed comes back";
        keyring.ask_again();
    }

    person->end_when_it_asks();
    // The last ask_again cleared the flag, so this call does ask.
    EXPECT_EQ(read(keyring, "one"), "refused");
    // GLib lets go of its connection on another thread, and never of one whose bus ends meanwhile.
    while (open_sockets() > sockets) continue;
    person.reset();
    EXPECT_EQ(read(keyring, "one"), "refused");
    EXPECT_FALSE(keyring.keep("one", "second"));
    EXPECT_FALSE(keyring.remove("one"));

    person.emplace();  // the desktop's session has been started again
    // Not "refused": each call makes its own connection, so the same object finds the new bus.
    EXPECT_EQ(read(keyring, "one"), "none");
}

// Or a sign-out would leave its token.
TEST(Keyring, TellsOfAnEntryThatCouldNotBeChanged) {
    const testing::TestKeyring person;
    Keyring keyring;
    ASSERT_TRUE(keyring.keep("one", "first"));
    // Stays for the rest of the test, so neither removal nor replacement can be stored.
    const pelisto::testing::UnwritableFolder folder(person.folder());
    EXPECT_FALSE(keyring.remove("one"));
    EXPECT_FALSE(keyring.keep("one", "second"));
    EXPECT_EQ(read(keyring, "one"), "first");
}

// Plays KDE's keyring, which has the common name only once it is called by its own, and whose person refuses
// to make a keyring. It says so in its own way.
class KdeKeyring {
public:
    // The keyring code calls kwalletd6 first, finds nobody there, and then comes to this name.
    async::Task<> appear() { return service_.appear("org.kde.kwalletd5"); }
    int questions() const { return questions_; }

private:
    static int start(sd_bus_message* call, void* self, sd_bus_error*) {
        sd_bus* bus = static_cast<KdeKeyring*>(self)->service_.bus().handle();
        // Asked for before the reply goes out on the same connection, so the bus has dealt with
        // the name by the time the caller tries the service again.
        sd_bus_request_name_async(bus, nullptr, "org.freedesktop.secrets", 0, nullptr, nullptr);
        return sd_bus_reply_method_return(call, "b", 1);
    }
    static int open_session(sd_bus_message* call, void*, sd_bus_error* error) {
        const char* algorithm = nullptr;
        sd_bus_message_read(call, "s", &algorithm);
        // The library first proposes an encrypted session and goes on to a plain one when told
        // that this isn't supported.
        if (algorithm != std::string_view("plain")) return sd_bus_error_set_errno(error, ENOTSUP);
        return sd_bus_reply_method_return(call, "vo", "s", "", "/session");
    }
    static int tell_no_default(sd_bus_message* call, void*, sd_bus_error*) {
        // The path "/" stands for no keyring, which makes write ask for a new one.
        return sd_bus_reply_method_return(call, "o", "/");
    }
    static int make(sd_bus_message* call, void*, sd_bus_error*) {
        // No keyring yet, but the path of a question that has to be answered first.
        return sd_bus_reply_method_return(call, "oo", "/", "/question");
    }
    static int ask(sd_bus_message* call, void* self, sd_bus_error*) {
        auto& keyring = *static_cast<KdeKeyring*>(self);
        ++keyring.questions_;
        // The call is answered before the signal tells the outcome: 1 for dismissed, with an empty
        // list of paths as the result.
        const int answered = sd_bus_reply_method_return(call, "");
        sd_bus_emit_signal(keyring.service_.bus().handle(), "/question", "org.freedesktop.Secret.Prompt",
                           "Completed", "bv", 1, "ao", 0);
        return answered;
    }

    static constexpr sd_bus_vtable kOwn[]{
        SD_BUS_VTABLE_START(0), SD_BUS_METHOD("isEnabled", "", "b", start, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_VTABLE_END};
    static constexpr sd_bus_vtable kCommon[]{
        SD_BUS_VTABLE_START(0),
        SD_BUS_METHOD("OpenSession", "sv", "vo", open_session, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_METHOD("ReadAlias", "s", "o", tell_no_default, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_METHOD("CreateCollection", "a{sv}s", "oo", make, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_VTABLE_END};
    static constexpr sd_bus_vtable kQuestion[]{
        SD_BUS_VTABLE_START(0), SD_BUS_METHOD("Prompt", "s", "", ask, SD_BUS_VTABLE_UNPRIVILEGED),
        SD_BUS_SIGNAL("Completed", "bv", 0), SD_BUS_VTABLE_END};

    BusSlot offer(const char* path, const char* interface, const sd_bus_vtable* members) {
        sd_bus_slot* slot = nullptr;
        EXPECT_GE(sd_bus_add_object_vtable(service_.bus().handle(), &slot, path, interface, members, this),
                  0);
        return BusSlot(slot);
    }

    // Must stay before the two slots: offer needs its bus when they are made, and they have to go
    // before it does.
    testing::TestService service_{"/modules/kwalletd5", "org.kde.KWallet", kOwn, this};
    BusSlot common_ = offer("/org/freedesktop/secrets", "org.freedesktop.Secret.Service", kCommon);
    BusSlot question_ = offer("/question", "org.freedesktop.Secret.Prompt", kQuestion);
    int questions_ = 0;
};

async::Task<> refuse_to_make_a_keyring() {
    const testing::TestBus session;
    KdeKeyring person;
    co_await person.appear();
    // Shared with the function that runs off the loop, so that it lives as long as that needs it.
    const auto keyring = std::make_shared<Keyring>();
    const auto keep = [keyring] { return keyring->keep("one", "first").error().text(); };
    for (int times_asked = 1; times_asked <= 2; ++times_asked) {
        // The first call asks and the second fails on the flag, so the count stays equal to the
        // round.
        for (int i = 0; i < 2; ++i) {
            const std::string error = co_await async::run_patiently(keep);
            EXPECT_EQ(error, "the keyring is locked");
            EXPECT_EQ(person.questions(), times_asked);
        }
        keyring->ask_again();
    }
}

TEST(Keyring, StartsThatOfKdeWhosePersonMayRefuse) {
    async::Loop().run(refuse_to_make_a_keyring());
}

// Tells that the call has arrived and leaves it without a reply, so the caller is stuck in the
// middle of it.
int never_answer(sd_bus_message*, void* asked, sd_bus_error*) {
    static_cast<async::Notify*>(asked)->notify();
    return 1;
}

constexpr sd_bus_vtable kSilentKeyring[]{
    SD_BUS_VTABLE_START(0),
    SD_BUS_METHOD("OpenSession", "sv", "vo", never_answer, SD_BUS_VTABLE_UNPRIVILEGED),
    SD_BUS_VTABLE_END,
};

async::Task<> end_session(async::Notify& asked, std::optional<testing::TestBus>& session) {
    // Before this the call might not have reached the bus, and the session would end too early to
    // matter.
    co_await asked.notified();
    session.reset();
}

async::Task<> end_session_during_a_call() {
    std::optional<testing::TestBus> session(std::in_place);
    async::Notify asked;
    testing::TestService person("/org/freedesktop/secrets", "org.freedesktop.Secret.Service", kSilentKeyring,
                                &asked);
    co_await person.appear("org.freedesktop.secrets");
    const auto call = [] {
        Keyring keyring;
        return read(keyring, "one");
    };
    const auto [answer, ended] =
        co_await async::join(async::run_patiently(call), end_session(asked, session));
    // To get here at all is half of the test: by default GLib ends the process when its session
    // bus closes, which Entry switches off.
    EXPECT_EQ(answer, "refused");
}

TEST(Keyring, LetsThisProcessLiveWhenTheSessionEnds) {
    async::Loop().run(end_session_during_a_call());
}

}  // namespace
}  // namespace pelisto::platform
