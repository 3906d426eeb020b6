/*
 * Builds GET and POST requests with the content type that fits their body, and sorts answers into
 * successes and classified failures.
 */
#include "cloud/http.h"

#include <utility>

namespace pelisto::cloud {

HttpRequest get(Url url) {
    return {.url = std::move(url)};
}

HttpRequest post_json(Url url, const json::Value& body) {
    // A tree that was put together by hand can always be written.
    return {.method = HttpRequest::Method::Post,
            .url = std::move(url),
            .content_type = "application/json",
            .body = json::write_text(body).value()};
}

HttpRequest post_form(Url url, const FormFields& fields) {
    return {.method = HttpRequest::Method::Post,
            .url = std::move(url),
            .content_type = "application/x-www-form-urlencoded",
            .body = write_form(fields)};
}

CloudResult<HttpResponse> checked(CloudResult<HttpResponse> response, ErrorForm form) {
    // A failure of the transport passes through unchanged, and so does a 204, while a 302 goes on
    // to classify().
    if (!response || (response->status >= 200 && response->status <= 299)) return response;
    json::Value body;
    // A body that broke off isn't parsed and one that isn't JSON becomes null, so the status gets
    // classified either way.
    if (response->complete) body = json::read_text<json::Value>(response->body).value_or(nullptr);
    return std::unexpected(classify(response->status, body, form));
}

}  // namespace pelisto::cloud
