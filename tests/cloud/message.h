#pragma once

#include "base/json.h"

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

// What programs and the small cloud say to each other.
namespace pelisto::small_cloud {

// Names and values of a query, or of a body in the same form.
using Form = std::map<std::string, std::string>;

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
};

Response json_response(const json::Value& body, int status = 200);

// Each service writes its failures in a form of its own; the word is what tells a program which one it is.
enum class Service : std::uint8_t { Provider, Identity, Functions, Documents };
Response refusal(Service service, int status, std::string_view word);

Form read_form(std::string_view text);

// As a value in a query, which then may stand in a page too.
std::string encode_value(std::string_view text);

}  // namespace pelisto::small_cloud
