/*
 * Answers requests in memory, with one coroutine for each. In ask, a request passes the delay, the
 * reachable switch, the table of places, the log, the between hook and the scripts, in that order,
 * before carry_out hands it to the provider, the identity service, the document store or
 * delete_account. Tests queue scripts with respond, refuse, lose and hold, and next_script uses
 * each one up, so a script has to be queued before its request gets that far.
 */
#include "tests/cloud/small_cloud.h"

#include "tests/cloud/configuration.h"

#include <algorithm>
#include <array>

namespace pelisto::small_cloud {
namespace {

constexpr std::size_t kLongestLog = 10'000;  // or else a program that runs for weeks would fill the memory

// Where programs find the services when they are told of a cloud on this machine.
struct Place {
    std::string_view path;
    Service service;
};
constexpr std::array<Place, 5> kPlaces{{
    {"/provider/", Service::Provider},
    {"/identitytoolkit.googleapis.com/v1/", Service::Identity},
    {"/securetoken.googleapis.com/v1/", Service::Identity},
    {"/small-cloud/europe-west3/", Service::Functions},
    {"/v1/projects/small-cloud/databases/(default)/", Service::Documents},
}};

}  // namespace

async::Task<std::optional<Response>> SmallCloud::ask(Request request) {
    if (delay) co_await async::sleep(delay());
    // Read after the delay, so a request already under way is lost too if the cloud becomes
    // unreachable meanwhile. It leaves no trace in the log.
    if (!reachable) co_return std::nullopt;
    const std::string path = path_of(request);
    const auto* place =
        std::ranges::find_if(kPlaces, [&](const Place& known) { return path.starts_with(known.path); });
    const bool known = place != kPlaces.end();
    // POST to /v1/projects/small-cloud/databases/(default)/documents:commit becomes "POST
    // documents:commit". An unknown path stays whole, so its name keeps the leading slash.
    const std::string operation = known ? path.substr(place->path.size()) : path;
    request.name = request.method + ' ' + operation;
    if (log_.size() == kLongestLog) log_.pop_front();
    // Logged before anything can answer, so the log also holds requests that between answers or
    // that end in the 404 below.
    log_.push_back(request);
    if (between) {
        // Leaves before next_script, so a script for this name waits for the next such request.
        if (auto answer = between(request)) co_return answer;
    }
    if (!known) co_return Response{404, "There is no such service.", "text/plain"};

    const bool streams = operation.ends_with(":batchGet") || operation.ends_with(":runQuery");
    const Service service = streams ? Service::DocumentStreams : place->service;
    Script script = next_script(request.name);
    // An instead script leaves the services' state untouched, whereas lost and held requests are
    // carried out first.
    Response response = script.instead ? script.instead(service) : carry_out(service, operation, request);
    if (reword && !script.instead) reword(request, response);
    if (script.held) {
        // Sent after carry_out, so a test that has waited for arrived finds the effects in place
        // while the program still has no answer.
        script.held->first.send({});
        co_await script.held->second;
    }
    if (script.lost) co_return std::nullopt;
    co_return response;
}

Response SmallCloud::carry_out(Service service, std::string_view operation, const Request& request) {
    // The named operations come first: deleteAccount belongs to Functions, which otherwise refuses
    // with 404.
    if (request.name == "GET sign-in") return provider.sign_in_page(query_of(request));
    if (request.name == "POST code")
        return response_of(service, provider.exchange_code(read_form(request.body)));
    if (request.name == "POST deleteAccount") return response_of(service, delete_account(request));
    if (service == Service::Identity) return response_of(service, identity.answer(operation, request));
    if (service == Service::Functions) return response_of(service, refusal(404, "NOT_FOUND"));
    return response_of(service, documents.answer(operation, request));
}

Answer SmallCloud::delete_account(const Request& request) {
    const Person* person = tokens.bearer(request.authorization);
    if (!person) return refusal(401, "UNAUTHENTICATED");
    // Compares the text, not the JSON value, so even an added space gets a 400.
    if (request.content_type != "application/json" || request.body != R"({"data":{}})") {
        return refusal(400, "INVALID_ARGUMENT");
    }
    documents.remove_all(*person);
    // From here on the token that authorized this request is no longer accepted either.
    tokens.end_sessions(*person);
    json::Value answer;
    json::Value& result = answer["result"];
    result["dataDeleted"] = true;
    result["signInDeleted"] = true;
    result["otherApps"] = json::Value::Array();
    return answer;
}

// ---- Scripts and log ----

void SmallCloud::respond(std::string name, Response response) {
    scripts_.push_back(
        {.name = std::move(name), .instead = [response = std::move(response)](Service) { return response; }});
}

void SmallCloud::refuse(const std::string& name, int status, const std::string& word, int times) {
    for (; times > 0; --times) {
        // The service is known only when the request arrives, so the refusal is put in its form
        // then.
        scripts_.push_back({.name = name, .instead = [=](Service service) {
                                return response_of(service, refusal(status, word));
                            }});
    }
}

void SmallCloud::lose(std::string name) {
    scripts_.push_back({.name = std::move(name), .lost = true});
}

Held SmallCloud::hold(std::string name) {
    // Two channels cross here: the script keeps the sender of the first and the receiver of the
    // second, and the test gets the other two ends.
    auto [arrival, arrived] = async::one_shot<async::Unit>();
    auto [release, released] = async::one_shot<async::Unit>();
    scripts_.push_back({.name = std::move(name), .held{{std::move(arrival), std::move(released)}}});
    return {std::move(arrived), std::move(release)};
}

SmallCloud::Script SmallCloud::next_script(std::string_view name) {
    const auto found = std::ranges::find(scripts_, name, &Script::name);
    // An empty script changes nothing: the request is carried out and answered as usual.
    if (found == scripts_.end()) return {};
    Script script = std::move(*found);
    scripts_.erase(found);
    return script;
}

std::vector<Request> SmallCloud::take_log() {
    std::vector<Request> requests(std::make_move_iterator(log_.begin()), std::make_move_iterator(log_.end()));
    // Moving the requests out leaves emptied ones behind, which have to go.
    log_.clear();
    return requests;
}

std::vector<std::string> SmallCloud::take_names() {
    std::vector<std::string> names;
    for (Request& request : take_log()) names.push_back(std::move(request.name));
    return names;
}

}  // namespace pelisto::small_cloud
