/*
 * Drives whole sign-ins against a simulated cloud, with openers in place of the browser: they
 * click a link, fail, or do nothing, and the real flow handles what follows. A Scene ties together
 * one cloud, session and token store, whose state the tests look at after each attempt. Each test
 * is a coroutine that play runs on virtual time, so that waits of minutes can be checked to the
 * second.
 */
#include "cloud/desktop_google_sign_in.h"

#include "async/testing.h"
#include "cloud/desktop_refresh_token_store.h"
#include "cloud/testing.h"
#include "platform/keyring_testing.h"
#include "tests/cloud/configuration.h"
#include "tests/cloud/http.h"

#include <algorithm>

#include <gmock/gmock.h>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;
using async::Task;
using small_cloud::kAda;
using small_cloud::kDeniz;
using small_cloud::SmallCloud;
using small_cloud::Use;
using ::testing::IsEmpty;
using testing::MemoryTokenStore;
using testing::TestSession;

void play(Task<> test) {
    async::Loop(async::Loop::Time::Virtual).run(std::move(test));
}

// Who is signed in now, or what went wrong.
template <class T>
std::string outcome(const CloudResult<T>& result) {
    if (!result) return result.error().debug_text();
    // A sign-out yields no user, and reading user_id from a void result wouldn't compile.
    if constexpr (std::is_void_v<T>) {
        return "done";
    } else {
        return result->user_id;
    }
}

InstalledGoogleClient client() {
    return *InstalledGoogleClient::from_json(small_cloud::client_configuration("127.0.0.2:5001"),
                                             testing::small_cloud_config());
}

// The order of the members matters: google is built from the session, the cloud and the store
// above it, and is destroyed before them.
struct Scene {
    TestSession test;
    std::shared_ptr<MemoryTokenStore> store = std::make_shared<MemoryTokenStore>();
    DesktopGoogleSignIn google{client(), store, test.session,
                               std::make_shared<testing::DirectTransport>(test.cloud)};
};

Task<CloudResult<void>> open_and_click(SmallCloud& cloud, std::string address, std::string link) {
    co_await small_cloud::click(cloud, std::move(address), std::move(link));
    // Success whichever link was clicked: a person who cancels has to be noticed through the
    // loopback, not through the opener.
    co_return CloudResult<void>();
}

// A browser in which somebody clicks that link.
DesktopGoogleSignIn::Opener clicking(SmallCloud& cloud, const std::string& link) {
    // The link is copied because the opener outlives this call; the cloud is held by reference and
    // has to outlive the opener.
    return [&cloud, link](std::string address) { return open_and_click(cloud, std::move(address), link); };
}

Task<> sign_in_and_out() {
    Scene scene;
    SmallCloud& cloud = scene.test.cloud;
    EXPECT_EQ(outcome(co_await scene.google.sign_in_with_browser(clicking(cloud, "Ada"))), "ada");
    EXPECT_EQ(scene.test.session->user().get()->user_id, "ada");
    // Looked up by its use, so that the session's own refresh token, kept by mistake, wouldn't
    // pass.
    EXPECT_EQ(cloud.tokens.find(Use::ProviderRefresh, scene.store->token.value()), &kAda);
    const auto log = cloud.take_log();
    // The challenge is a hash of 32 bytes: 256 bits at 6 bits a character take 43 characters
    // without padding. State and nonce are as long.
    EXPECT_THAT(
        log.at(0).target,
        ::testing::MatchesRegex("/provider/sign-in\\?client_id=[^&]*&redirect_uri=[^&]*&response_type=code"
                                "&scope=openid\\+email\\+profile&state=[^&]{43}&nonce=[^&]{43}"
                                "&code_challenge=[^&]{43}&code_challenge_method=S256"
                                "&access_type=offline&prompt=consent"));
    // The code is "code/1", whose slash has to be escaped in a form.
    EXPECT_THAT(log.at(1).body,
                ::testing::StartsWith("grant_type=authorization_code&code=code%2F1&redirect_uri="));

    // The store is asked before the session, so its refusal must leave Ada signed in, and a second
    // try must still work.
    scene.store->broken = true;
    EXPECT_EQ(outcome(co_await scene.google.sign_out()), "CredentialStorage");
    EXPECT_TRUE(scene.test.session->user().get());
    scene.store->broken = false;
    EXPECT_EQ(outcome(co_await scene.google.sign_out()), "done");
    EXPECT_EQ(scene.store->token, std::nullopt);
    EXPECT_EQ(scene.test.session->user().get(), std::nullopt);
}

TEST(DesktopGoogleSignIn, SignsInWithTheBrowser) {
    play(sign_in_and_out());
}

Task<CloudResult<void>> fail_to_open(std::string) {
    co_return std::unexpected(CloudFailure::BrowserUnavailable);
}
// Ends at once and well, which doesn't end the sign-in: the wait goes on without the opener.
Task<CloudResult<void>> open_for_nobody(std::string) {
    co_return CloudResult<void>();
}

// Answers in place of the provider. In the body, ID stands for a good token and OTHER for one of another
// sign-in.
Task<CloudResult<void>> answer(SmallCloud& cloud, int status, std::string text, std::string address) {
    // Following the address gives the provider's page, whose query holds the nonce that a good ID
    // token has to repeat.
    std::string page = co_await small_cloud::follow(std::move(address));
    const FormFields query = read_form(Url::parse(page)->query);
    const std::string& nonce = std::ranges::find(query, "nonce", &FormFields::value_type::first)->second;
    for (const auto& [word, its_nonce] : {std::pair("ID", nonce), std::pair("OTHER", std::string("other"))}) {
        // The search minds case, so "id_token" stays as it is. A body with neither word goes out
        // unchanged.
        const std::size_t at = text.find(word);
        if (at != std::string::npos)
            text.replace(at, std::string_view(word).size(), cloud.provider.id_token(kDeniz, its_nonce));
    }
    // Set before the click, because the click is what lets the flow go on to the exchange that
    // gets this answer.
    cloud.respond("POST code", {status, text});
    co_return co_await open_and_click(cloud, std::move(page), "Deniz");
}

DesktopGoogleSignIn::Opener answering(SmallCloud& cloud, int status, const std::string& body) {
    return [&cloud, status, body](std::string address) {
        return answer(cloud, status, body, std::move(address));
    };
}

Task<> fail_to_sign_in() {
    Scene scene;
    SmallCloud& cloud = scene.test.cloud;
    // Ada signs in first, so that every failure below has a session and a token that it could
    // spoil.
    co_await scene.google.sign_in_with_browser(clicking(cloud, "Ada"));
    const auto remembered = scene.store->token;

    const async::Instant start = async::MonoClock::now();
    EXPECT_EQ(outcome(co_await scene.google.sign_in_with_browser(fail_to_open)), "BrowserUnavailable");
    EXPECT_EQ(outcome(co_await scene.google.sign_in_with_browser(clicking(cloud, "Cancel"))),
              "SignInCancelled");
    // Neither the opener's failure nor the cancelling waited for anything, so the virtual clock
    // hasn't moved.
    EXPECT_EQ(async::MonoClock::now(), start);
    EXPECT_EQ(outcome(co_await scene.google.sign_in_with_browser(open_for_nobody)), "SignInCancelled");
    // Nobody clicks, so the wait runs to its limit of three minutes.
    EXPECT_EQ(async::MonoClock::now() - start, 180s);

    struct Case {
        int status;
        std::string body;
        std::string_view expected;
    };
    // The answers with status 200 each have one flaw: no ID token, no refresh token, a blank one,
    // an access token that is a number, and the nonce of another sign-in. The last can be read but
    // isn't meant for this sign-in, hence Unauthorized.
    const Case cases[] = {
        {400, R"({"error":"invalid_grant"})", "InvalidRefreshToken"},
        {503, "", "NetworkUnavailable"},
        {200, R"({"refresh_token":"r"})", "InvalidData"},
        {200, R"({"id_token":"ID"})", "InvalidData"},
        {200, R"({"id_token":"ID","refresh_token":" "})", "InvalidData"},
        {200, R"({"id_token":"ID","refresh_token":"r","access_token":7})", "InvalidData"},
        {200, R"({"id_token":"OTHER","refresh_token":"r"})", "Unauthorized"},
    };
    for (const Case& each : cases) {
        const auto result =
            co_await scene.google.sign_in_with_browser(answering(cloud, each.status, each.body));
        EXPECT_EQ(outcome(result), each.expected) << each.body;
    }
    // All these attempts ended within ask_provider, before the session or the store was touched.
    EXPECT_EQ(scene.test.session->user().get()->user_id, "ada");
    EXPECT_EQ(scene.store->token, remembered);

    // What can't be kept is no sign-in.
    scene.store->broken = true;
    // Here the session has already taken Deniz when the store refuses. Signing out again leaves
    // nobody, not Ada, whom Deniz had replaced.
    EXPECT_EQ(outcome(co_await scene.google.sign_in_with_browser(clicking(cloud, "Deniz"))),
              "CredentialStorage");
    EXPECT_EQ(scene.test.session->user().get(), std::nullopt);
}

TEST(DesktopGoogleSignIn, AFailureLeavesWhoWasSignedIn) {
    play(fail_to_sign_in());
}

Task<> sign_out_twice(platform::testing::TestKeyring& keyring) {
    const TestSession test;
    const auto store =
        *DesktopRefreshTokenStore::for_google(client(), "default", std::make_shared<platform::Keyring>());
    // Signing out asks the store and the session, never the transport, so null will do.
    DesktopGoogleSignIn google(client(), store, test.session, nullptr);
    EXPECT_TRUE(co_await store->replace("token"));
    keyring.lock();
    // Each sign-out calls ask_again first, so the refusal of the first doesn't keep the second
    // from opening a window of its own.
    for (const int windows : {1, 2}) {
        EXPECT_EQ(outcome(co_await google.sign_out()), "CredentialStorage");
        EXPECT_EQ(keyring.windows(), windows);
    }
}

TEST(DesktopGoogleSignIn, AsksForTheKeyringEachTimeThatThePersonSignsOut) {
    platform::testing::TestKeyring keyring;
    play(sign_out_twice(keyring));
}

Task<> sign_in_twice() {
    Scene scene;
    SmallCloud& cloud = scene.test.cloud;
    auto first = async::start(scene.google.sign_in_with_browser(open_for_nobody));
    auto second = async::start(scene.google.sign_in_with_browser(clicking(cloud, "Deniz")));
    // One second short of the limit, the first sign-in still holds the lock. Its opener never
    // calls the cloud, so any name in the log would come from the second.
    co_await async::sleep(179s);
    EXPECT_THAT(cloud.take_names(), IsEmpty()) << "a second page in the browser";
    // Stopping it frees the lock, and the second goes on to show its page.
    first.stop();  // the person has given up
    EXPECT_EQ(outcome(co_await second), "deniz");
}

// The person closes the page, and signs in on the next one that they ask for.
Task<> close_the_page() {
    Scene scene;
    SmallCloud& cloud = scene.test.cloud;
    std::vector<std::string> pages;
    const auto open = [&](std::string address) {
        pages.push_back(address);
        return open_for_nobody(std::move(address));
    };
    EXPECT_FALSE(scene.google.show_again());
    auto signing_in = async::start(scene.google.sign_in_with_browser(open));
    // The sleeps add up to 341 s, well over one limit of 180 s: the page shown at 170 s gets a
    // time of its own. The wish at 171 s comes within 3 s of that page and opens none, which
    // leaves two pages.
    co_await async::sleep(170s);
    EXPECT_TRUE(scene.google.show_again());
    co_await async::sleep(1s);
    EXPECT_TRUE(scene.google.show_again());  // a second click
    co_await async::sleep(170s);
    EXPECT_EQ(pages.size(), 2);
    EXPECT_NE(pages.front(), pages.back());
    co_await small_cloud::click(cloud, pages.back());
    EXPECT_EQ(outcome(co_await signing_in), "ada");
    // The reader has gone with the wait, so there is no page to show.
    EXPECT_FALSE(scene.google.show_again());
}

TEST(DesktopGoogleSignIn, ShowsItsPageAgain) {
    play(close_the_page());
}

TEST(DesktopGoogleSignIn, AsksOnePersonAtATime) {
    play(sign_in_twice());
    async::testing::abandon_everywhere(sign_in_twice, [] {});
}

}  // namespace
}  // namespace pelisto::cloud
