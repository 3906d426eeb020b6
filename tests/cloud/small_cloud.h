#pragma once

#include "async/async.h"
#include "tests/cloud/documents.h"
#include "tests/cloud/identity.h"
#include "tests/cloud/message.h"
#include "tests/cloud/provider.h"
#include "tests/cloud/tokens.h"

#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// A small cloud in memory, which speaks as the real services do: the provider's sign-in page, the identity
// service, the function that deletes an account, and the document store. A test asks it directly (ask) or
// through a socket (http.h), tells it what is to go wrong, and reads in its log what the program under test
// has asked for.
//
// Log and scripts name a request by its method and by what it asks of its service:
//
//     GET sign-in                    the page in the browser
//     POST code                      the provider's tokens for the code from there
//     POST accounts:signInWithIdp    also signInWithCustomToken and lookup
//     POST token                     new tokens for a refresh token
//     POST deleteAccount
//     GET documents/apps/pelisto/users/ada/devices        a collection, or a document by its id behind it
//     POST documents/apps/pelisto/users/ada:runQuery
//     POST documents:commit                               also batchGet, beginTransaction and rollback
namespace pelisto::small_cloud {

// An answer that is held back until this is dropped.
struct Held {
    async::Answer<async::Unit> arrived;  // ready once the request has been carried out
    async::Reply<async::Unit> release;
};

class SmallCloud {
public:
    // Nothing: the connection ended without an answer.
    async::Task<std::optional<Response>> ask(Request request);

    // While this is false, no request arrives.
    bool reachable = true;

    // How long each request is under way. Random times let programs overtake each other.
    std::function<Duration()> delay;

    // What stands in between, such as a proxy: answers a request in the cloud's place, or lets it pass.
    std::function<std::optional<Response>(const Request& request)> between;

    // Words what was carried out as another cloud would.
    std::function<void(const Request& request, Response& response)> reword;

    // What happens to the next request of a name. Several for one name are for as many requests, in order.
    void respond(std::string name, Response response);  // in place of carrying it out
    void refuse(const std::string& name, int status, const std::string& word,
                int times = 1);   // the same, as its service would
    void lose(std::string name);  // carries it out, but the connection ends before the answer
    Held hold(std::string name);  // carries it out, but holds the answer back

    // What arrived since this was last asked, as far back as the log goes.
    std::vector<Request> take_log();
    std::vector<std::string> take_names();

    Tokens tokens;
    Provider provider{tokens};
    Identity identity{tokens};
    Documents documents{tokens};

private:
    struct Script {
        std::string name;
        std::function<Response(Service)> instead;
        bool lost = false;
        std::optional<std::pair<async::Reply<async::Unit>, async::Answer<async::Unit>>> held;
    };

    Script next_script(std::string_view name);
    Response carry_out(Service service, std::string_view operation, const Request& request);
    Answer delete_account(const Request& request);

    std::vector<Script> scripts_;
    std::deque<Request> log_;
};

}  // namespace pelisto::small_cloud
