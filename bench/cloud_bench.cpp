/*
 * Times the listing of an account's devices, from a prepared HTTP answer to the records. page_of
 * encodes made-up devices into a page once, and Store hands it out from memory, so no network is
 * in the figures. The coroutine signs in, makes the repository on that session and only then
 * enters the timed loop, in which each listing is checked for its length.
 */
#include "cloud/repository_reads.h"
#include "cloud/repository_watch.h"
#include "model/ids.h"

#include <string>

#include <benchmark/benchmark.h>

// What following an account costs. Each page is that of so many devices as the store sends it.
namespace pelisto::cloud {
namespace {

constexpr std::string_view kCollection =
    "projects/small-cloud/databases/(default)/documents/apps/pelisto/users/ada/devices";

// The id is 26 letters and six digits, 32 characters in all: number 7 gives 100007 at the end.
// Starting at 100'000 keeps the digits at six, and so the records equally long, up to number
// 899'999.
model::DeviceRecord device(int number) {
    const Timestamp now = Timestamp::parse("2026-03-01T09:30:00.123456Z").value();
    const std::string digits = std::to_string(100'000 + number);
    model::DeviceRecord record{model::DeviceId::parse(std::string(26, 'a') + digits).value(),
                               {.name = "Ayşe's device " + digits,
                                .manufacturer = "Manufacturer",
                                .model = "Model " + digits,
                                .app_version = "1.0.0",
                                .node_id = std::string(64, 'a'),
                                .created_at = now,
                                .last_seen_at = now,
                                .last_location = model::DeviceLocation{41.01224, 28.976018, 12.5, now}}};
    for (const char* name :
         {"battery.alerts", "battery.report", "clipboard.receive", "clipboard.send", "find.ring",
          "input.inject.v1", "link.quic", "screen.sink.v1", "sms.source", "terminal.host.v1"}) {
        record.fields.capabilities.insert(model::Capability::parse(name).value());
    }
    return record;
}

std::string page_of(int devices) {
    json::Value page;
    json::Value::Array documents;
    for (int number = 0; number < devices; ++number) {
        const model::DeviceRecord record = device(number);
        json::Value& document = documents.emplace_back();
        // A document is named by its full path, the collection and then the device's id.
        document["name"] = std::string(kCollection) + "/" + std::string(record.id.text());
        document["fields"] = json::write_tree(documents::encode(record.fields).value()).value();
        document["createTime"] = "2026-03-01T09:30:00.123456Z";
        document["updateTime"] = "2026-03-01T09:30:00.123456Z";
    }
    // The page has no member but documents, so nothing in it points to a further page: the whole
    // account comes in one answer.
    page["documents"] = std::move(documents);
    return json::write_text(page).value();
}

// Signs everybody in as the same person, and gives the same page for whatever else is asked.
class Store final : public HttpTransport {
public:
    // Encodes the page here, before the timed loop, so that the rounds do not pay for making it.
    explicit Store(int devices) : page_(page_of(devices)) {}

    async::Task<CloudResult<HttpResponse>> send(HttpRequest request) override {
        // The method alone decides: a Post gets the sign-in answer, and neither address nor body
        // is looked at.
        const bool signs_in = request.method == HttpRequest::Method::Post;
        co_return HttpResponse{200, signs_in ? kSignedIn : page_};
    }

private:
    // The lifetime is in seconds, about 31 years, so the sign-in does not run out between rounds.
    // The localId is the same user as in kCollection and in the call that creates the repository.
    inline static const std::string kSignedIn =
        R"({"idToken":"i","refreshToken":"r","expiresIn":"1000000000","localId":"ada"})";
    const std::string page_;
};

async::Task<> list_again_and_again(benchmark::State& state) {
    const int devices = static_cast<int>(state.range(0));
    const auto session = std::make_shared<FirebaseAuthSession>(
        FirebaseConfig::create("small-cloud", "key").value(), std::make_shared<Store>(devices), nullptr);
    co_await session->sign_in_with_google_id_token("token");
    const auto repository = FirestoreFleetRepository::create(session, model::DeviceId(), "ada").value();
    for (auto _ : state) {
        const auto listed = co_await list_devices(repository);
        // The size is looked at only if the listing succeeded. A short list counts as an error
        // too, or a reader that drops records would look fast.
        if (!listed || listed->size() != static_cast<std::size_t>(devices)) state.SkipWithError("not read");
    }
}

// From the bytes of the answer to the records.
void CloudListDevices(benchmark::State& state) {
    async::Loop loop;
    loop.run(list_again_and_again(state));
}
BENCHMARK(CloudListDevices)->Arg(50)->Arg(300)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pelisto::cloud
