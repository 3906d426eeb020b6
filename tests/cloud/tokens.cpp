/*
 * Issues tokens and keeps them in one map from the token's text to its use, person and end. Both
 * issue and add fill the map, and find accepts a token only for the use it was entered with and
 * before its end. Requests with an Authorization header come through bearer, which looks for Id
 * tokens alone.
 */
#include "tests/cloud/tokens.h"

#include "base/bytes.h"
#include "tests/cloud/configuration.h"

#include <utility>

namespace pelisto::small_cloud {

std::string web_token(std::string_view algorithm, const json::Value& claims, std::string_view signature) {
    const auto encoded = [](const json::Value& part) {
        return to_base64url(bytes_of(json::write_text(part).value()));
    };
    json::Value header;
    header["alg"] = algorithm;
    header["typ"] = "JWT";
    return encoded(header) + '.' + encoded(claims) + '.' + to_base64url(bytes_of(signature));
}

std::string Tokens::issue(Use use, const Person& person) {
    std::string token = name(use, person);
    if (use == Use::Id) {
        // The emulator of the real document store takes it, too.
        json::Value claims;
        claims["iss"] = "https://securetoken.google.com/" + std::string(kProject);
        claims["aud"] = kProject;
        claims["sub"] = person.user_id;
        claims["user_id"] = person.user_id;
        // The numbered name keeps two tokens apart that one person gets within the same second.
        claims["jti"] = token;
        claims["iat"] = async::utc_now().unix_seconds();
        claims["exp"] = async::utc_now().unix_seconds() + lifetime.count();
        token = web_token("none", claims);
    }
    // For Id the map's key is the whole web token, not the readable name inside it.
    add(token, use, person);
    return token;
}

// Readable and the same in each run, so that tests can name them. They keep nobody out, and need not: whoever
// reaches the small cloud can sign in as anybody.
std::string Tokens::name(Use use, const Person& person) {
    // In the order of Use, whose value is the index here. The first refresh token of a new Tokens,
    // issued to Ada, is "ada-refresh-token-1".
    static constexpr std::array<std::string_view, 6> kNames{
        "provider-id", "provider-access", "provider-refresh", "custom", "id", "refresh"};
    std::string token(person.user_id);
    token.append("-").append(kNames[static_cast<std::size_t>(use)]).append("-token-");
    return token += std::to_string(++issued_);
}

void Tokens::add(std::string token, Use use, const Person& person) {
    const bool lasting = use == Use::Refresh || use == Use::ProviderRefresh;
    const async::Instant end =
        lasting ? async::Instant::max() : async::later(async::MonoClock::now(), lifetime);
    // Keeps the person's address, so the person has to outlive the entry. Adding a known token
    // again replaces its use, person and end.
    entries_.insert_or_assign(std::move(token), Entry{use, &person, end});
}

const Person* Tokens::find(Use use, const std::string& token) const {
    const auto entry = entries_.find(token);
    if (entry == entries_.end() || entry->second.use != use) return nullptr;
    return entry->second.end > async::MonoClock::now() ? entry->second.person : nullptr;
}

const Person* Tokens::bearer(std::string_view authorization) const {
    static constexpr std::string_view kScheme = "Bearer ";
    if (!authorization.starts_with(kScheme)) return nullptr;
    return find(Use::Id, std::string(authorization.substr(kScheme.size())));
}

void Tokens::end_sessions(const Person& person) {
    std::erase_if(entries_, [&](const auto& item) {
        const Entry& entry = item.second;
        // Compares addresses, so a copy of a person matches nothing. Provider and custom tokens
        // stay valid, and the person can sign in again with them.
        return entry.person == &person && (entry.use == Use::Id || entry.use == Use::Refresh);
    });
}

}  // namespace pelisto::small_cloud
