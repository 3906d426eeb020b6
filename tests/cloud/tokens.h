#pragma once

#include "async/loop.h"
#include "base/json.h"

#include <array>
#include <chrono>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace pelisto::small_cloud {

// Who can sign in: nobody has a password here.
struct Person {
    std::string_view user_id;
    std::string_view email;
    std::string_view name;
};
inline constexpr std::array<Person, 2> kPeople{
    {{"ada", "ada@example.com", "Ada"}, {"deniz", "deniz@example.com", "Deniz"}}};
inline constexpr const Person& kAda = kPeople[0];
inline constexpr const Person& kDeniz = kPeople[1];

// A token in which programs can read whose it is. Nobody here checks the signature.
std::string web_token(std::string_view algorithm, const json::Value& claims, std::string_view signature = {});

// What somebody can do who holds a token.
enum class Use : std::uint8_t { ProviderId, ProviderAccess, ProviderRefresh, Custom, Id, Refresh };

// All tokens that are accepted. Those that serve to get others never run out, as with the real services.
class Tokens {
public:
    std::chrono::seconds lifetime{3600};

    std::string issue(Use use, const Person& person);
    void add(std::string token, Use use, const Person& person);

    // Null for a token that has run out, is for another use, or never was one.
    const Person* find(Use use, const std::string& token) const;

    // Whose session the header "Authorization" of a request belongs to.
    const Person* bearer(std::string_view authorization) const;

    // Signs the person out everywhere.
    void end_sessions(const Person& person);

private:
    struct Entry {
        Use use;
        const Person* person;
        async::Instant end;
    };
    std::string name(Use use, const Person& person);

    std::map<std::string, Entry> entries_;
    int issued_ = 0;
};

}  // namespace pelisto::small_cloud
