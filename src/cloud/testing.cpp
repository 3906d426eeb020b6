/*
 * Lets a session run against a small cloud in the same process. Requests become direct calls to
 * the cloud, and the refresh token lives in memory. Both the transport and the token store first
 * ask an optional Outside whether there is trouble: a failure becomes an error, while silence
 * leaves a request unanswered or locks the store. A session started again shares the cloud, the
 * store and the memory with the one before.
 */
#include "cloud/testing.h"

#include "tests/cloud/configuration.h"

#include <utility>

namespace pelisto::cloud::testing {

async::Task<std::optional<small_cloud::Response>> DirectTransport::ask(small_cloud::Request request) {
    const Outside::Trouble trouble = outside_ ? outside_->call() : Outside::None;
    if (trouble == Outside::Failure) co_return std::nullopt;
    // A task without a coroutine never finishes, so silence lasts until the time limit in send
    // ends it. The cloud never sees the request.
    async::Task<> never;
    if (trouble == Outside::Silence) co_await never;
    co_return co_await cloud_.ask(std::move(request));
}

async::Task<CloudResult<HttpResponse>> DirectTransport::send(HttpRequest request) {
    auto answer = co_await async::with_timeout(
        request.limit, ask({.method = request.method == HttpRequest::Method::Get ? "GET" : "POST",
                            .target = request.url.target(),
                            .authorization = request.bearer.empty() ? "" : "Bearer " + request.bearer,
                            .content_type = std::move(request.content_type),
                            .body = std::move(request.body)}));
    // The outer value is missing after the time limit, the inner one after a failure. Callers
    // can't tell them apart.
    if (!answer || !*answer) co_return std::unexpected(CloudFailure::NetworkUnavailable);
    co_return HttpResponse{.status = (*answer)->status,
                           .body = std::move((*answer)->body),
                           .date = Timestamp::from_unix(cloud_.documents.now().unix_seconds()),
                           .wished_pause = (*answer)->retry_after};
}

// Whether the call is refused.
bool MemoryTokenStore::meets_trouble() {
    const Outside::Trouble trouble = outside ? outside->call() : Outside::None;
    // Silence is no refusal: the call goes on and waits in opened until somebody opens the store.
    if (trouble == Outside::Silence) lock();
    return broken || trouble == Outside::Failure;
}

async::Task<> MemoryTokenStore::opened() {
    auto is_open = is_open_.subscribe();
    while (!is_open.get_and_mark()) co_await is_open.changed();
}

void MemoryTokenStore::open() {
    // What was asked for is applied in order, so the last one wins, and before the store opens, so
    // a waiting read gets the new token.
    for (auto& asked : std::exchange(waiting_, {})) token = std::move(asked);
    is_open_.set(true);
}

async::Task<CloudResult<std::optional<std::string>>> MemoryTokenStore::read() {
    if (meets_trouble()) co_return std::unexpected(CloudFailure::CredentialStorage);
    co_await opened();
    co_return token;
}

async::Task<CloudResult<void>> MemoryTokenStore::replace(std::optional<std::string> its_token) {
    if (meets_trouble() || full) co_return std::unexpected(CloudFailure::CredentialStorage);
    // Queued even if the store is open, so there is one way to the token. A caller that gives up
    // waiting doesn't take its request back.
    waiting_.push_back(std::move(its_token));
    if (is_open_.get()) open();
    co_await opened();
    co_return CloudResult<void>();
}

FirebaseConfig small_cloud_config(const std::string& host) {
    return FirebaseConfig::from_web_config(small_cloud::web_configuration())
        ->with_emulators(host, host)
        .value();
}

std::shared_ptr<FirebaseAuthSession> TestSession::start() {
    return std::make_shared<FirebaseAuthSession>(
        small_cloud_config(), std::make_shared<DirectTransport>(cloud, outside), store, memory);
}

async::Task<CloudResult<SignedInUser>> TestSession::sign_in(const small_cloud::Person& person) {
    return session->sign_in_with_google_id_token(cloud.provider.id_token(person));
}

}  // namespace pelisto::cloud::testing
