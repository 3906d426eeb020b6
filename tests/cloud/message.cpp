#include "tests/cloud/message.h"

#include "base/bytes.h"

#include <algorithm>

namespace pelisto::small_cloud {
namespace {

std::string decode(std::string_view text, bool plus_is_space) {
    std::string decoded;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const auto escaped = text[at] == '%' ? from_hex(text.substr(at + 1, 2)) : std::nullopt;
        if (escaped && !escaped->empty()) {
            decoded += static_cast<char>(escaped->front());
            at += 2;
        } else {
            decoded += text[at] == '+' && plus_is_space ? ' ' : text[at];
        }
    }
    return decoded;
}

}  // namespace

Response json_response(const json::Value& body, int status) {
    return {status, json::write_text(body).value()};
}

Response refusal(Service service, int status, std::string_view word) {
    json::Value body;
    json::Value& error = body["error"];
    if (service == Service::Provider) {
        error = word;
        return json_response(body, status);
    }
    error["code"] = status;
    if (service == Service::Identity) {
        error["message"] = word;
    } else {
        error["message"] = "The small cloud refuses this request.";
        error["status"] = word;
    }
    return json_response(body, status);
}

Form read_form(std::string_view text) {
    Form form;
    while (!text.empty()) {
        const std::string_view pair = text.substr(0, text.find('&'));
        text.remove_prefix(std::min(pair.size() + 1, text.size()));
        const std::string_view name = pair.substr(0, pair.find('='));
        const std::string_view value = pair.substr(std::min(name.size() + 1, pair.size()));
        form.insert_or_assign(decode(name, true), decode(value, true));
    }
    return form;
}

std::string path_of(const Request& request) {
    return decode(std::string_view(request.target).substr(0, request.target.find('?')), false);
}

Form query_of(const Request& request) {
    const std::size_t mark = request.target.find('?');
    return mark == std::string::npos ? Form() : read_form(std::string_view(request.target).substr(mark + 1));
}

std::string encode_value(std::string_view text) {
    static constexpr std::string_view kPlain =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-._";
    std::string encoded;
    for (const char character : text) {
        if (kPlain.contains(character)) {
            encoded += character;
        } else {
            encoded += '%' + to_hex(bytes_of({&character, 1}));
        }
    }
    return encoded;
}

}  // namespace pelisto::small_cloud
