#pragma once

#include "base/json.h"

#include <chrono>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>

// What programs and the small cloud say to each other.
namespace pelisto::small_cloud {

// Names and values of a query, or of a body in the same form.
using Form = std::map<std::string, std::string>;
Form read_form(std::string_view text);

// As a value in a query, which then may stand in a page too.
std::string encode_value(std::string_view text);

struct Request {
    std::string method = "GET";
    std::string target;  // path and query, as they stand in the first line
    std::string authorization;
    std::string content_type;
    std::string body;
    std::string name;  // in the small cloud's log
};

std::string path_of(const Request& request);
Form query_of(const Request& request);

struct Response {
    int status = 200;
    std::string body;
    std::string content_type = "application/json";
    std::string location{};               // where it leads on to
    std::chrono::seconds retry_after{0};  // none
};

// Why a service does not do what it was asked: a word that programs go by, and perhaps a text for people.
struct Refusal {
    int status = 400;
    std::string word;
    std::string text;
};
using Answer = Result<json::Value, Refusal>;
inline std::unexpected<Refusal> refusal(int status, std::string_view word, std::string text = {}) {
    return std::unexpected(Refusal{status, std::string(word), std::move(text)});
}

// Each service has a form of its own for refusals. That of DocumentStreams is for those operations of the
// document store that answer with a list.
enum class Service : std::uint8_t { Provider, Identity, Functions, Documents, DocumentStreams };
Response response_of(Service service, const Answer& answer);

}  // namespace pelisto::small_cloud
