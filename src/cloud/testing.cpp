#include "cloud/testing.h"

#include "tests/cloud/configuration.h"

#include <utility>

namespace pelisto::cloud::testing {

async::Task<CloudResult<HttpResponse>> DirectTransport::send(HttpRequest request) {
    auto answer = co_await async::with_timeout(
        request.limit, cloud_.ask({.method = request.method == HttpRequest::Method::Get ? "GET" : "POST",
                                   .target = request.url.target(),
                                   .authorization = request.bearer.empty() ? "" : "Bearer " + request.bearer,
                                   .content_type = std::move(request.content_type),
                                   .body = std::move(request.body)}));
    if (!answer || !*answer) co_return std::unexpected(CloudFailure::NetworkUnavailable);
    co_return HttpResponse{.status = (*answer)->status, .body = std::move((*answer)->body)};
}

async::Task<CloudResult<std::optional<std::string>>> MemoryTokenStore::read() {
    if (broken) co_return std::unexpected(CloudFailure::CredentialStorage);
    co_return token;
}

async::Task<CloudResult<void>> MemoryTokenStore::replace(std::optional<std::string> its_token) {
    if (broken) co_return std::unexpected(CloudFailure::CredentialStorage);
    token = std::move(its_token);
    co_return CloudResult<void>();
}

FirebaseConfig small_cloud_config(const std::string& host) {
    return FirebaseConfig::from_web_config(small_cloud::web_configuration())
        ->with_emulators(host, host)
        .value();
}

std::shared_ptr<FirebaseAuthSession> TestSession::start() {
    return std::make_shared<FirebaseAuthSession>(small_cloud_config(),
                                                 std::make_shared<DirectTransport>(cloud), store);
}

async::Task<CloudResult<SignedInUser>> TestSession::sign_in(const small_cloud::Person& person) {
    return session->sign_in_with_google_id_token(cloud.provider.id_token(person));
}

}  // namespace pelisto::cloud::testing
