#pragma once

#include "tests/cloud/message.h"
#include "tests/cloud/tokens.h"

#include <map>
#include <string>
#include <string_view>

namespace pelisto::small_cloud {

// Whom people show that it is them: the sign-in page that a browser opens, and the OAuth endpoint where a
// program exchanges the code from there for tokens.
class Provider {
public:
    explicit Provider(Tokens& tokens) : tokens_(tokens) {}

    Response sign_in_page(const Form& query);
    Answer exchange_code(const Form& body);

    // What a program gets after the browser, for tests that begin there.
    std::string id_token(const Person& person, std::string_view nonce = {});

private:
    struct Grant {
        const Person* person;
        Form query;
    };

    std::string link(const Person& person, const Form& query);

    Tokens& tokens_;
    std::map<std::string, Grant> grants_;  // by code
    int codes_ = 0;
    int id_tokens_ = 0;
};

}  // namespace pelisto::small_cloud
