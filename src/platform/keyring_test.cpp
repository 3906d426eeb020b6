#include "platform/keyring.h"

#include "async/async.h"
#include "async/blocking.h"
#include "platform/keyring_testing.h"

#include <gtest/gtest.h>
#include <systemd/sd-bus.h>

namespace pelisto::platform {
namespace {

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
    EXPECT_TRUE(keyring.keep("one", " zw\xC3\xB6lf\n"));
    EXPECT_TRUE(keyring.keep("other", "second"));
    EXPECT_EQ(read(keyring, "one"), " zw\xC3\xB6lf\n");
    EXPECT_TRUE(keyring.remove("one"));
    EXPECT_EQ(read(keyring, "one"), "none");
    EXPECT_EQ(read(keyring, "other"), "second");
}

// Or a person would seem to be signed out, and a token that was to go would stay.
TEST(Keyring, NeverTakesALockedOrMissingOneForEmpty) {
    std::optional<testing::TestKeyring> person(std::in_place);
    Keyring keyring;
    ASSERT_TRUE(keyring.keep("one", "first"));
    person->lock();
    for (int times_asked = 1; times_asked <= 2; ++times_asked) {
        EXPECT_EQ(read(keyring, "one"), "refused");
        EXPECT_FALSE(keyring.keep("one", "second"));
        EXPECT_FALSE(keyring.remove("one"));
        EXPECT_EQ(read(keyring, "one"), "refused");
        EXPECT_EQ(person->windows(), times_asked) << "a window that was closed comes back";
        keyring.ask_again();
    }

    person.reset();
    EXPECT_EQ(read(keyring, "one"), "refused");
    EXPECT_FALSE(keyring.keep("one", "second"));
    EXPECT_FALSE(keyring.remove("one"));

    person.emplace();  // the desktop's session has been started again
    EXPECT_EQ(read(keyring, "one"), "none");
}

// Or a sign-out would leave its token.
TEST(Keyring, TellsOfAnEntryThatCouldNotBeChanged) {
    const testing::TestKeyring person;
    Keyring keyring;
    ASSERT_TRUE(keyring.keep("one", "first"));
    const pelisto::testing::UnwritableFolder folder(person.folder());
    EXPECT_FALSE(keyring.remove("one"));
    EXPECT_FALSE(keyring.keep("one", "second"));
    EXPECT_EQ(read(keyring, "one"), "first");
}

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
    EXPECT_EQ(answer, "refused");
}

TEST(Keyring, LetsThisProcessLiveWhenTheSessionEnds) {
    async::Loop().run(end_session_during_a_call());
}

}  // namespace
}  // namespace pelisto::platform
