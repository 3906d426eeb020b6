/*
 * Translates between the text of HTTP messages and the forms, paths and JSON that the services
 * work with. Forms are split at their separators first and decoded afterwards, so an escaped '&'
 * or '=' stays part of its name or value. In the other direction, response_of shapes an Answer as
 * the service in question would.
 */
#include "tests/cloud/message.h"

#include "base/bytes.h"

#include <algorithm>

namespace pelisto::small_cloud {
namespace {

std::string decode(std::string_view text, bool plus_is_space) {
    std::string decoded;
    for (std::size_t at = 0; at < text.size(); ++at) {
        // For a '%' at the very end, substr starts at the size, which is allowed and gives an
        // empty text. What is not a proper escape stays in the result as it stands.
        const auto escaped = text[at] == '%' ? from_hex(text.substr(at + 1, 2)) : std::nullopt;
        if (escaped && !escaped->empty()) {
            decoded += static_cast<char>(escaped->front());
            // With the loop's own step this passes over three characters: "%2F" becomes one.
            at += 2;
        } else {
            decoded += text[at] == '+' && plus_is_space ? ' ' : text[at];
        }
    }
    return decoded;
}

}  // namespace

Response response_of(Service service, const Answer& answer) {
    if (answer) return {200, json::write_text(*answer).value()};
    const Refusal& refusal = answer.error();
    json::Value body;
    json::Value& error = body["error"];
    if (service == Service::Provider) {
        error = refusal.word;
    } else if (service == Service::Identity) {
        error["code"] = refusal.status;
        // For instance "INVALID_IDP_RESPONSE : The supplied credential is malformed or has
        // expired."
        error["message"] = refusal.text.empty() ? refusal.word : refusal.word + " : " + refusal.text;
    } else {
        error["code"] = refusal.status;
        error["message"] = refusal.text;
        error["status"] = refusal.word;
    }
    if (service == Service::DocumentStreams) body = json::Value::Array{body};
    return {refusal.status, json::write_text(body).value()};
}

Form read_form(std::string_view text) {
    Form form;
    while (!text.empty()) {
        const std::string_view pair = text.substr(0, text.find('&'));
        // The last pair has no '&' behind it. In "a=1&b=2" four characters go first, then three
        // instead of four.
        text.remove_prefix(std::min(pair.size() + 1, text.size()));
        const std::string_view name = pair.substr(0, pair.find('='));
        const std::string_view value = pair.substr(std::min(name.size() + 1, pair.size()));
        // A later entry of the same name replaces the earlier one. A name without '=' gets an
        // empty value.
        form.insert_or_assign(decode(name, true), decode(value, true));
    }
    return form;
}

std::string path_of(const Request& request) {
    // A '+' in a path is a plain character, not a space.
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
            // Works byte by byte, so '/' becomes "%2f" and a character of several bytes becomes
            // several escapes.
            encoded += '%' + to_hex(bytes_of({&character, 1}));
        }
    }
    return encoded;
}

}  // namespace pelisto::small_cloud
