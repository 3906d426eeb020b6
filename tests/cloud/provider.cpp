/*
 * Plays the provider's part of an OAuth sign-in with a code and a proof of the program's identity.
 * The page checks the query and makes a link with a new code for each person; a Grant keeps person
 * and query under that code. The exchange takes the grant out again and compares it with what the
 * program now sends, so the first request decides what the second may get. The tokens go into the
 * shared store, where the identity service finds them.
 */
#include "tests/cloud/provider.h"

#include "base/bytes.h"
#include "base/digest.h"
#include "tests/cloud/configuration.h"

namespace pelisto::small_cloud {
namespace {

// Empty where it is missing.
std::string_view value(const Form& form, const std::string& name) {
    // The view points into the form, so it must not outlive the entry.
    const auto entry = form.find(name);
    return entry == form.end() ? std::string_view() : std::string_view(entry->second);
}

// What is wrong with the address that a program has opened. Empty if nothing is.
std::string_view fault(const Form& query) {
    // The first wrong parameter is the one reported. A missing one reads as empty and fails its
    // check in the same way.
    if (value(query, "client_id") != kClientId) return "client_id";
    if (value(query, "response_type") != "code") return "response_type";
    const std::string_view back = value(query, "redirect_uri");  // will stand in the page as it is
    // Only loopback addresses pass. Quotes, angle brackets and '&' would break the link in the
    // page, and '?' or '#' would spoil the query that is appended to it.
    if (!back.starts_with("http://127.") || back.find_first_of("\"'<>&?#") != back.npos) {
        return "redirect_uri";
    }
    if (!value(query, "scope").contains("openid")) return "scope";
    if (value(query, "state").empty()) return "state";
    // A SHA-256 digest has 32 bytes, or 256 bits. At six bits a character, base64url without
    // padding needs 43 characters.
    if (value(query, "code_challenge").size() != 43) return "code_challenge";
    if (value(query, "code_challenge_method") != "S256") return "code_challenge_method";
    return {};
}

Response page(int status, std::string_view contents) {
    std::string text = R"(<!doctype html>
<html lang="en">
<meta charset="utf-8">
<title>Sign in to the small cloud</title>
<style>
  body { font: 1.1em sans-serif; max-width: 24em; margin: 15vh auto; text-align: center }
  a { display: block; margin: 1em; padding: .8em; border: 1px solid; border-radius: .5em; text-decoration: none }
</style>
)";
    return {status, text.append(contents).append("</html>\n"), "text/html; charset=utf-8"};
}

}  // namespace

Response Provider::sign_in_page(const Form& query) {
    if (const std::string_view wrong = fault(query); !wrong.empty()) {
        return page(400, "<p>The program asks for a sign-in with a wrong " + std::string(wrong) + ".</p>\n");
    }
    std::string contents = "<h1>Pelisto</h1>\n<p>This is the small cloud on your machine. Who are you?</p>\n";
    for (const Person& person : kPeople) contents += link(person, query);
    // Both at() calls find their entry because fault has already refused queries without them. In
    // the page '&' is written as "&amp;", which a browser turns back.
    const std::string back = query.at("redirect_uri") + "?state=" + encode_value(query.at("state"));
    contents += "<a href=\"" + back + "&amp;error=access_denied\">Cancel</a>\n";
    return page(200, contents);
}

std::string Provider::link(const Person& person, const Form& query) {
    // Counts up first, so the first code is "code/1", which stands in the link as "code%2f1". Each
    // showing of the page makes new codes, whether or not a link is clicked.
    const std::string code = "code/" + std::to_string(++codes_);  // real ones have a slash, too
    // The grant keeps a pointer, so the person must outlive it, as the entries of kPeople do.
    grants_.insert_or_assign(code, Grant{&person, query});
    return "<a href=\"" + query.at("redirect_uri") + "?state=" + encode_value(query.at("state")) +
           "&amp;code=" + encode_value(code) + "\">" + std::string(person.name) + "</a>\n";
}

Answer Provider::exchange_code(const Form& body) {
    if (value(body, "client_id") != kClientId || value(body, "client_secret") != kClientSecret) {
        return refusal(401, "invalid_client");
    }
    if (value(body, "grant_type") != "authorization_code") {
        return refusal(400, "unsupported_grant_type");
    }
    const auto entry = grants_.find(std::string(value(body, "code")));
    if (entry == grants_.end()) return refusal(400, "invalid_grant");
    // Taken out before the checks below, so a failed attempt with a wrong verifier or redirect
    // address uses up the code as well.
    const Grant grant = std::move(entry->second);
    grants_.erase(entry);  // a code serves once
    // Only whoever made the challenge knows the text that hashes to it, so a code alone is not
    // enough.
    const std::string challenge = to_base64url(sha256(bytes_of(value(body, "code_verifier"))));
    if (value(body, "redirect_uri") != value(grant.query, "redirect_uri") ||
        challenge != value(grant.query, "code_challenge")) {
        return refusal(400, "invalid_grant");
    }

    json::Value answer;
    answer["access_token"] = tokens_.issue(Use::ProviderAccess, *grant.person);
    answer["expires_in"] = tokens_.lifetime.count();
    // A refresh token is given only if the page was opened with access_type=offline.
    if (value(grant.query, "access_type") == "offline") {
        answer["refresh_token"] = tokens_.issue(Use::ProviderRefresh, *grant.person);
    }
    answer["scope"] = value(grant.query, "scope");
    answer["token_type"] = "Bearer";
    answer["id_token"] = id_token(*grant.person, value(grant.query, "nonce"));
    return answer;
}

std::string Provider::id_token(const Person& person, std::string_view nonce) {
    json::Value claims;
    claims["iss"] = "https://accounts.google.com";
    claims["aud"] = kClientId;
    claims["sub"] = person.user_id;
    claims["email"] = person.email;
    claims["name"] = person.name;
    if (!nonce.empty()) claims["nonce"] = nonce;
    const std::int64_t now = async::utc_now().unix_seconds();
    claims["iat"] = now;
    claims["exp"] = now + tokens_.lifetime.count();

    // The counter makes tokens differ even if they are for the same person within the same second.
    std::string token = web_token("RS256", claims, "signature " + std::to_string(++id_tokens_));
    // This token is built here and not by issue, so it has to be entered by hand, or signing in
    // with it would find nobody.
    tokens_.add(token, Use::ProviderId, person);
    return token;
}

}  // namespace pelisto::small_cloud
