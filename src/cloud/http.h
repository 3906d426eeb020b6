#pragma once

#include "async/task.h"
#include "base/json.h"
#include "base/time.h"
#include "cloud/failure.h"
#include "cloud/url.h"

#include <cstdint>
#include <optional>
#include <string>

namespace pelisto::cloud {

struct HttpRequest {
    enum class Method : std::uint8_t { Get, Post };

    Method method = Method::Get;
    Url url;
    std::string content_type;  // of the body
    std::string body;
    std::string bearer;                         // goes into the header "Authorization"; none where empty
    Duration limit = std::chrono::seconds(30);  // for all of it, connecting included
    std::uint64_t longest_answer = 8 << 20;     // read as a tree, small numbers take twenty times as much
};

HttpRequest get(Url url);
HttpRequest post_json(Url url, const json::Value& body);
HttpRequest post_form(Url url, const FormFields& fields);

struct HttpResponse {
    int status = 0;
    std::string body;
    bool complete = true;             // false where the connection ended within the body
    std::optional<Timestamp> date{};  // when the server answered, by its own clock, in whole seconds
    Duration wished_pause{};          // before it is asked again
};

// Sends requests to the cloud: http_client() over the network, a test's own without.
class HttpTransport {
public:
    virtual ~HttpTransport() = default;

    // Any answer at all is a success, a redirect too: it is not followed. Fails with Unexpected where the
    // request can't be sent as it is, else with NetworkUnavailable.
    virtual async::Task<CloudResult<HttpResponse>> send(HttpRequest request) = 0;
};

// The answer itself if its status is a success, else what its error means.
CloudResult<HttpResponse> checked(CloudResult<HttpResponse> response, ErrorForm form);

// The body of a successful answer, as a record or a tree.
template <class T>
CloudResult<T> read_json(const HttpResponse& response) {
    if (!response.complete) return std::unexpected(CloudFailure::NetworkUnavailable);
    auto value = json::read_text<T>(response.body);
    if (!value) return std::unexpected(CloudFailure::InvalidData);
    return *std::move(value);
}

// All three steps of a usual call.
template <class T>
async::Task<CloudResult<T>> fetch(HttpTransport& http, HttpRequest request, ErrorForm form) {
    auto response = checked(co_await http.send(std::move(request)), form);
    if (!response) co_return failure(response);
    co_return read_json<T>(*response);
}

}  // namespace pelisto::cloud
