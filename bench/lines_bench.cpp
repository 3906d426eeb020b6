#include "async/async.h"
#include "folders/dav_client_testing.h"
#include "folders/dav_server.h"
#include "folders/folder_client.h"
#include "folders/folder_host_testing.h"
#include "link/devices_testing.h"

#include <algorithm>
#include <array>
#include <span>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>
#include <sys/socket.h>

// Links on the lines that people have, in virtual time: which part of a line a stream, or a file that is read
// from or stored in a folder of the other device, uses; and how long a typed letter takes there and back
// while that stream is busy. Bulk is to use 0.85 of the first five lines and 0.7 of the others, files 0.6 and
// 0.4; a letter is to need no more than 20 ms beside the way itself. It needs more, as the first third of
// them shows, while the sender finds out how fast the line is and fills it: for a second within a city, for
// four from abroad.
namespace pelisto {
namespace {

using namespace std::chrono_literals;
using async::Task;
using folders::testing::FolderHost;
using link::testing::LinkedDevices;

constexpr std::uint64_t kSeconds = 10;  // for which the line is busy
constexpr std::uint64_t kLargestFile = 200'000'000;
constexpr model::KnownCapability kTakesTerminals = "terminal.host.v1";
const std::string kToken(32, 'a');

struct NamedLine {
    const char* name;
    LinkedDevices::Network::Line line;
};
const std::array<NamedLine, 7> kLines{{
    {"cable", {.delay = 200us, .bytes_a_second = 110'000'000}},
    {"wifi", {.delay = 2ms, .bytes_a_second = 50'000'000}},
    {"wifi_with_loss", {.delay = 2ms, .drop_every = 1'000, .bytes_a_second = 50'000'000}},
    {"city", {.delay = 10ms, .bytes_a_second = 12'000'000}},
    {"city_with_loss", {.delay = 10ms, .drop_every = 1'000, .bytes_a_second = 12'000'000}},
    {"abroad", {.delay = 50ms, .bytes_a_second = 12'000'000, .buffer = 100ms}},
    {"abroad_with_loss", {.delay = 50ms, .drop_every = 1'000, .bytes_a_second = 12'000'000, .buffer = 100ms}},
}};

double seconds_since(async::Instant start) {
    return std::chrono::duration<double>(async::MonoClock::now() - start).count();
}

struct Pair {
    explicit Pair(const LinkedDevices::Network::Line& line) : devices(2, line) {}

    Task<> join() {
        const model::CapabilitySet all{folders::testing::kSharesFolders, kTakesTerminals};
        one = co_await devices.join(1, all);
        other = co_await devices.join(2, all);
        link = (co_await one->ensure_connected(LinkedDevices::id(2), false)).value();
    }

    LinkedDevices devices;
    std::shared_ptr<link::LinkSession> one;
    std::shared_ptr<link::LinkSession> other;
    std::shared_ptr<link::PeerLink> link;
};

// ---- Streams ----

// Of the first link that the other device has for the feature.
Task<link::DataStream> next_stream(link::LinkRoute& route) {
    for (;;) {
        auto event = co_await route.next();
        if (auto* stream = std::get_if<link::DataStream>(&**event)) co_return std::move(*stream);
    }
}

Task<> send_bulk(quic::Stream stream) {
    for (;;) co_await quic::write_all(stream, Bytes(65'536));
}

Task<std::uint64_t> count_bulk(quic::Stream stream, async::Instant end) {
    Bytes piece(65'536);
    std::uint64_t size = 0;
    while (async::MonoClock::now() < end) size += (co_await stream.read_some(piece)).value();
    co_return size;
}

Task<> echo(quic::Stream stream) {
    std::uint8_t letter = 0;
    for (;;) {
        co_await stream.read_some({&letter, 1});
        co_await quic::write_all(stream, {letter});
    }
}

// What letters need there and back.
Task<std::vector<double>> type(quic::Stream stream, async::Instant end) {
    std::vector<double> seconds;
    while (async::MonoClock::now() < end) {
        const async::Instant start = async::MonoClock::now();
        std::uint8_t letter = 'x';
        co_await quic::write_all(stream, {letter});
        co_await stream.read_some({&letter, 1});
        seconds.push_back(seconds_since(start));
        co_await async::sleep(100ms);
    }
    co_return seconds;
}

double median_ms(std::span<double> seconds) {
    std::ranges::sort(seconds);
    return 1e3 * seconds[seconds.size() / 2];
}

Task<> use_streams(benchmark::State& state, const LinkedDevices::Network::Line& line) {
    Pair pair(line);
    co_await pair.join();
    auto files = pair.other->claim_feature(link::LinkFeature::Folder, true);
    auto terminals = pair.other->claim_feature(link::LinkFeature::Terminal, true);
    auto file = (co_await pair.link->open_stream("folder_1")).value();
    auto terminal = (co_await pair.link->open_stream("term_1")).value();
    auto files_there = co_await files->next();
    auto file_there = co_await next_stream((*files_there)->route);
    auto terminals_there = co_await terminals->next();
    auto terminal_there = co_await next_stream((*terminals_there)->route);

    const auto sending = async::start(send_bulk(file.bytes()));
    const auto answering = async::start(echo(terminal_there.bytes()));
    const async::Instant end = async::MonoClock::now() + std::chrono::seconds(kSeconds);
    auto [size, letters] =
        co_await async::join(count_bulk(file_there.bytes(), end), type(terminal.bytes(), end));
    state.counters["bulk"] = static_cast<double>(size) / static_cast<double>(kSeconds * line.bytes_a_second);
    const std::size_t first = letters.size() / 3;
    state.counters["first_letters_ms"] = median_ms(std::span(letters).first(first));
    state.counters["letter_ms"] = median_ms(std::span(letters).subspan(first));
}

// ---- Files ----

// Over a connection that brings everything at once. The network of this machine may take a moment, in which
// virtual time would go on.
Task<std::string> ask(folders::DavServer& server, std::string request) {
    std::array<int, 2> ends{};
    ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data());
    const auto serving = async::start(server.serve(async::Stream(ends[0])));
    co_return co_await folders::testing::ask(async::LineStream(async::Stream(ends[1])), std::move(request));
}

Task<> exchange_file(benchmark::State& state, const LinkedDevices::Network::Line& line) {
    Pair pair(line);
    co_await pair.join();
    FolderHost host(pair.other);
    const auto folder = std::make_shared<folders::FolderClient>(
        pair.link, pair.link->claim(link::LinkFeature::Folder, false).value());
    co_await folder->mount(std::string(FolderHost::kShare), false);
    auto server =
        folders::DavServer::bind(kToken, std::make_shared<folders::DavWriter>("this computer")).value();
    server.show(folder, false);

    const std::uint64_t size = std::min(kSeconds * line.bytes_a_second, kLargestFile);
    const std::string head = " /" + kToken +
                             "/a HTTP/1.1\r\nHost: 127.0.0.1:" + std::to_string(server.port()) +
                             "\r\nContent-Length: ";
    const auto used = [&](async::Instant start) {
        return static_cast<double>(size) / seconds_since(start) / static_cast<double>(line.bytes_a_second);
    };
    async::Instant start = async::MonoClock::now();
    co_await ask(server, "PUT" + head + std::to_string(size) + "\r\n\r\n" + std::string(size, 'x'));
    state.counters["stored"] = used(start);
    start = async::MonoClock::now();
    const std::string answer = co_await ask(server, "GET" + head + "0\r\n\r\n");
    state.counters["read"] = used(start);
    if (answer.size() < size) std::abort();
}

void use(benchmark::State& state, const LinkedDevices::Network::Line& line) {
    for (auto _ : state) {
        async::Loop(async::Loop::Time::Virtual).run(use_streams(state, line));
        async::Loop(async::Loop::Time::Virtual).run(exchange_file(state, line));
    }
}

const int kRegistered = [] {
    for (const NamedLine& each : kLines) {
        benchmark::RegisterBenchmark((std::string("line/") + each.name).c_str(), use, each.line)
            ->Iterations(1)
            ->Unit(benchmark::kMillisecond);
    }
    return 0;
}();

}  // namespace
}  // namespace pelisto
