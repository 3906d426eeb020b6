/*
 * Runs the OAuth code flow with PKCE for an installed application: a page in the browser leads
 * back to a loopback address with a code, the code is exchanged for tokens, and the verified ID
 * token signs in to the session. The provider's refresh token is stored after the session has
 * accepted the person, and a store that refuses it undoes the sign-in. Signing in and out hold one
 * lock from start to end; show_again does without it and reaches the waiting sign-in through a
 * watch.
 */
#include "cloud/desktop_google_sign_in.h"

#include "async/select.h"
#include "base/bytes.h"
#include "base/digest.h"
#include "base/text.h"
#include "cloud/id_token.h"
#include "cloud/loopback.h"
#include "platform/browser.h"

#include <chrono>
#include <utility>

namespace pelisto::cloud {
namespace {

using json::field;

constexpr Duration kOneWish = std::chrono::seconds(3);  // a second click means the same page

// All members are optional, so that ask_provider decides what a missing one means. One of the
// wrong type still spoils the whole answer, even the access token that nobody uses.
struct GoogleTokens {
    std::optional<std::string> id_token;
    std::optional<std::string> access_token;  // of no use here: the cloud has its own
    std::optional<std::string> refresh_token;
    static const json::Record json_table;
};
constinit const json::Record GoogleTokens::json_table{
    "GoogleTokens",
    {field<&GoogleTokens::id_token>("id_token"), field<&GoogleTokens::access_token>("access_token"),
     field<&GoogleTokens::refresh_token>("refresh_token")},
    json::only_object};

// What only this sign-in knows.
struct Secrets {
    std::string verifier;  // proves to the provider that whoever brings the code is who asked for it
    std::string nonce;     // comes back within the ID token
};

CloudResult<Secrets> draw_secrets() {
    auto verifier = random_token();
    if (!verifier) return failure(verifier);
    auto nonce = random_token();
    if (!nonce) return failure(nonce);
    return Secrets{std::move(*verifier), std::move(*nonce)};
}

std::string sign_in_page(const InstalledGoogleClient& client, const Loopback& loopback,
                         const Secrets& secrets) {
    Url url = client.auth_uri;
    url.append_query("client_id", client.client_id);
    url.append_query("redirect_uri", loopback.redirect_address());
    url.append_query("response_type", "code");
    url.append_query("scope", "openid email profile");
    url.append_query("state", loopback.state());
    url.append_query("nonce", secrets.nonce);
    // The browser sees just the hash; the verifier itself goes out with the code in ask_provider,
    // where the provider compares the two. The 32 bytes of the hash make 43 characters.
    url.append_query("code_challenge", to_base64url(sha256(bytes_of(secrets.verifier))));
    url.append_query("code_challenge_method", "S256");
    // Google gives a refresh token for offline access alone, and to a person who has agreed before
    // only if they are asked again. Without one ask_provider fails.
    url.append_query("access_type", "offline");
    url.append_query("prompt", "consent");
    return url.text();
}

// The code that the browser brings, or why it won't bring any.
async::Task<CloudResult<std::string>> wait_for_code(Loopback& loopback, std::string page,
                                                    DesktopGoogleSignIn::Opener open,
                                                    async::WatchReader<async::Unit> wanted_again) {
    // One wait serves every showing of the page, while each round of the loop gets an address and
    // an opener of its own.
    auto waiting = loopback.wait();
    for (;;) {
        auto address = loopback.lead_to(page);
        if (!address) co_return failure(address);
        auto opening = open(*std::move(address));
        const async::Instant shown = async::MonoClock::now();
        bool is_opening = true;
        bool is_wanted_again = false;
        while (!is_wanted_again) {
            // The index tells what came first: 0 the end of the wait, 1 the end of the opener, 2 a
            // wish for the page. An opener that has ended is switched off by is_opening, so that
            // it isn't awaited twice.
            auto first =
                co_await async::select(waiting, async::when(is_opening, opening), wanted_again.changed());
            if (first.index() == 0) co_return std::get<0>(std::move(first));
            if (first.index() == 1) {
                if (auto& opened = std::get<1>(first); !opened) co_return failure(opened);
                is_opening = false;
            } else {
                // Counted from when the opener was called. A wish after 1 s is dropped and the
                // wait goes on; one after 3 s or more leaves the inner loop and shows the page
                // anew.
                is_wanted_again = async::MonoClock::now() - shown >= kOneWish;
            }
        }
    }
}

// What the provider gives for a person.
struct Proof {
    std::string id_token;
    std::string refresh_token;
};

async::Task<CloudResult<Proof>> ask_provider(const InstalledGoogleClient& client, HttpTransport& http,
                                             DesktopGoogleSignIn::Opener open,
                                             const async::Watch<async::Unit>& wanted_again) {
    // Bound before the page is made, because its address goes into the page and again into the
    // exchange, where OAuth demands the same one.
    auto loopback = Loopback::bind();
    if (!loopback) co_return failure(loopback);
    auto secrets = draw_secrets();
    if (!secrets) co_return failure(secrets);
    auto code = co_await wait_for_code(*loopback, sign_in_page(client, *loopback, *secrets), std::move(open),
                                       wanted_again.subscribe());
    if (!code) co_return failure(code);

    HttpRequest exchange = post_form(client.token_uri, {{"grant_type", "authorization_code"},
                                                        {"code", std::move(*code)},
                                                        {"redirect_uri", loopback->redirect_address()},
                                                        {"code_verifier", std::move(secrets->verifier)},
                                                        {"client_id", client.client_id},
                                                        {"client_secret", client.client_secret}});
    auto tokens = co_await fetch<GoogleTokens>(http, std::move(exchange), ErrorForm::OAuthTokenEndpoint);
    if (!tokens) co_return failure(tokens);
    if (!tokens->id_token) co_return std::unexpected(CloudFailure::InvalidData);
    // Ties the token to this client and, by the nonce, to this very sign-in.
    auto verified = verify_claims(*tokens->id_token, client.client_id, secrets->nonce);
    if (!verified) co_return failure(verified);
    if (trim(tokens->refresh_token.value_or("")).empty())
        co_return std::unexpected(CloudFailure::InvalidData);
    co_return Proof{std::move(*tokens->id_token), std::move(*tokens->refresh_token)};
}

async::Task<CloudResult<void>> open_system_browser(std::string address) {
    const bool opened = co_await platform::open_in_browser(std::move(address));
    if (!opened) co_return std::unexpected(CloudFailure::BrowserUnavailable);
    co_return CloudResult<void>();
}

}  // namespace

DesktopGoogleSignIn::DesktopGoogleSignIn(InstalledGoogleClient client,
                                         std::shared_ptr<RefreshTokenStore> store,
                                         std::shared_ptr<AuthSession> session,
                                         std::shared_ptr<HttpTransport> http)
    : client_(std::move(client)),
      store_(std::move(store)),
      session_(std::move(session)),
      http_(std::move(http)) {}

async::Task<CloudResult<SignedInUser>> DesktopGoogleSignIn::sign_in() {
    return sign_in_with_browser(open_system_browser);
}

bool DesktopGoogleSignIn::show_again() {
    // wait_for_code holds a reader for as long as it waits, so no readers means no page. True says
    // that the wish was passed on, even if it comes too soon to open anything.
    if (wanted_again_.readers() == 0) return false;
    wanted_again_.set({});
    return true;
}

async::Task<CloudResult<SignedInUser>> DesktopGoogleSignIn::sign_in_with_browser(Opener open) {
    // Held until the store has answered, so that no other sign-in or sign-out comes between the
    // session and its token.
    const auto lock = co_await lock_.lock();
    store_->ask_again();
    auto proof = co_await ask_provider(client_, *http_, std::move(open), wanted_again_);
    if (!proof) co_return failure(proof);
    // Up to here neither the session nor the stored token has changed, so an earlier failure
    // leaves whoever was signed in.
    auto user = co_await session_->sign_in_with_google_id_token(std::move(proof->id_token));
    if (!user) co_return user;

    auto stored =
        co_await async::with_timeout(kStorePatience, store_->replace(std::move(proof->refresh_token)));
    // An empty outer result means that kStorePatience ran out, which counts as signed in. Just a
    // refusal that came in time leads on to the sign-out.
    if (!stored || *stored) co_return user;
    auto signed_out = co_await session_->sign_out();  // half a sign-in is none
    if (!signed_out) co_return failure(signed_out);
    co_return failure(*stored);
}

async::Task<CloudResult<void>> DesktopGoogleSignIn::sign_out() {
    const auto lock = co_await lock_.lock();
    store_->ask_again();
    // In the other order, a refusal would leave the provider's token stored with nobody signed in.
    // Unlike in signing in, no time limit applies.
    auto removed = co_await store_->replace(std::nullopt);
    if (!removed) co_return removed;
    co_return co_await session_->sign_out();
}

}  // namespace pelisto::cloud
