/*
 * Measures round trips and bulk throughput of a QUIC link with its ends on two threads, through a
 * relay process, and on one thread, then TCP with TLS for comparison and the memory of idle links.
 * The dialling end times small messages on one stream while up to four others carry bulk; the
 * answering end echoes the first kind and discards the second. Round trips from all passes gather
 * in one vector, which is sorted at the end. A failed step in a transfer aborts the program, so no
 * figure comes from a broken run.
 */
#include "async/async.h"
#include "async/line_stream.h"
#include "base/testing.h"
#include "bench/process.h"
#include "platform/child.h"
#include "quic/endpoint.h"
#include "quic/testing.h"

#include <algorithm>
#include <array>
#include <future>
#include <thread>

#include <benchmark/benchmark.h>
#include <malloc.h>
#include <openssl/evp.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>
#include <sys/socket.h>

// Links between devices, on loopback. Bulk data over one is to reach 0.7 of what TCP with TLS 1.3 reaches
// with one core for each end. A message beside it stays under 1 ms (median) and 2 ms (99 of 100), without it
// under 0.2 ms. An idle link takes less than 150 KB. Through a relay, half of the throughput is to be left
// and a round trip to take at most 0.2 ms more, with less than a second of the relay's processor for a GB.
namespace pelisto::quic {
namespace {

using async::Task;
using testing::seed;

// 2^30 bytes, or 1,073,741,824. Each of the four bulk streams carries a quarter, 268,435,456.
constexpr std::size_t kBulk = 1 << 30;
constexpr int kBulkStreams = 4;
// Port 0 lets the kernel choose a free one, so the ends never compete for a fixed number.
const Address kLoopback = *Address::parse("127.0.0.1:0");

// ---- The end that is dialled: takes what comes one way and sends back what comes both ways ----

Task<> swallow(Stream stream) {
    Bytes piece(65'536);
    for (;;) {
        const auto size = co_await stream.read_some(piece);
        // An error and the end of the stream are treated alike: either way there is nothing more
        // to take.
        if (!size || *size == 0) co_return;
    }
}

Task<> echo(Stream stream) {
    // The asking end gives its side of this stream the same 2, against -1 for bulk, so that
    // answers are not queued behind it.
    stream.set_priority(2);
    Bytes piece(100);
    for (;;) {
        const auto size = co_await stream.read_some(piece);
        if (!size || *size == 0) co_return;
        // Sends back just what was read. A message of 100 bytes may come as 60 and 40 and is then
        // echoed in two writes, which read_all at the other end puts together again.
        co_await write_all(stream, Bytes(piece.begin(), piece.begin() + static_cast<std::ptrdiff_t>(*size)));
    }
}

// Serves one connection and returns once it is closed. Holding the shared pointer keeps the
// endpoint alive for as long.
Task<> answer(std::shared_ptr<Endpoint> endpoint) {
    const auto connection = co_await endpoint->accept();
    connection->admit();
    async::TaskSet<> streams;
    while (connection->is_open()) {
        // Waits for whichever comes first: a stream task that has ended (index 0), a new one-way
        // stream (1) or a new two-way stream (2). Index 0 needs no action. An accept can also come
        // back empty, so it is tested before it is dereferenced.
        auto event = co_await async::select(streams.next(), connection->accept(Direction::One),
                                            connection->accept(Direction::Both));
        if (event.index() == 1 && std::get<1>(event)) streams.spawn(swallow(*std::get<1>(event)));
        if (event.index() == 2 && std::get<2>(event)) streams.spawn(echo(*std::get<2>(event)));
    }
}

// Each call opens another port, so each end needs a call of its own.
Network place(const std::optional<RelayPlace>& relay) {
    return {.port = *open_port(kLoopback), .relay = relay};
}

Task<> answer_elsewhere(std::promise<Address> address, std::optional<RelayPlace> relay) {
    const auto endpoint = std::make_shared<Endpoint>(seed(2), place(relay), "bench/1");
    // The address is handed over only once the endpoint exists. The dialling thread waits for it
    // and so cannot dial too early.
    address.set_value(endpoint->addresses().front());
    co_await answer(endpoint);
}

// ---- The end that dials ----

Task<> send_bulk(std::shared_ptr<Connection> connection) {
    auto stream = co_await connection->open(Direction::One);
    // Below the 2 of the control stream, so that bulk gives way to the messages being timed.
    stream->set_priority(-1);
    const Bytes piece(65'536);
    for (std::size_t sent = 0; sent < kBulk / kBulkStreams;) {
        // write_some may take less than it is offered, so only what it took is counted. Whole
        // pieces add up exactly, 4,096 of them for each stream; after partial ones the last write
        // may pass the share by up to 65,535 bytes.
        const auto taken = co_await stream->write_some(piece);
        if (!taken) std::abort();
        sent += *taken;
    }
    stream->finish();
    // The task lasts until delivered() returns, not just until the last write, so measure goes on
    // asking while data is still under way.
    const auto delivered = co_await stream->delivered();
    if (!delivered) std::abort();
}

// One question at a time: the next is sent only after all 100 bytes of this answer are back, so
// answers cannot be mixed up. The stream is a copy of the caller's handle, which stays usable for
// the next question.
Task<> ask_once(Stream stream, std::vector<double>& milliseconds) {
    Bytes message(100);
    const async::Instant start = async::MonoClock::now();
    co_await write_all(stream, message);
    const auto size = co_await read_all(stream, message);
    if (!size || *size != message.size()) std::abort();
    milliseconds.push_back(
        std::chrono::duration<double, std::milli>(async::MonoClock::now() - start).count());
}

Task<> measure(std::shared_ptr<Connection> connection, bool with_bulk, std::vector<double>& milliseconds) {
    const auto control = co_await connection->open(Direction::Both);
    Stream(*control).set_priority(2);
    async::TaskSet<> bulk;
    for (int i = 0; with_bulk && i < kBulkStreams; ++i) bulk.spawn(send_bulk(connection));
    // With bulk, asks for as long as the set holds a bulk task, so the number of samples depends
    // on the speed. Without it, asks exactly 1,000 times.
    for (int asked = 0; with_bulk ? bulk.size() > 0 : asked < 1'000; ++asked) {
        co_await ask_once(*control, milliseconds);
        // Waits at most a millisecond for a bulk task to end, which also spaces the questions out.
        // An empty result means that the time ran out; a task that ended with an error aborts the
        // run.
        const auto ended = co_await async::with_timeout(std::chrono::milliseconds(1), bulk.next());
        if (ended && ended->error) std::abort();
    }
}

// Through the relay, if there is one.
Task<> dial_and_measure(Address address, std::optional<RelayPlace> relay, bool with_bulk,
                        std::vector<double>& milliseconds) {
    Endpoint endpoint(seed(1), place(relay), "bench/1");
    // With a relay the dial is given no address, only the public key, so the peer has to be found
    // through the relay.
    const std::vector<Address> known = relay ? std::vector<Address>() : std::vector{address};
    // The key comes from the same seed as the answering endpoint's. The two have to change
    // together.
    const auto connection = co_await endpoint.dial(ed25519_public_key(seed(2)), known);
    if (!connection) std::abort();
    // This has to be over before the close that follows, which ends the loop in answer and with it
    // the other end.
    co_await measure(*connection, with_bulk, milliseconds);
    (*connection)->close(0, "");
}

// Sorts the vector in place and takes the values by index: of 1,000 samples the median is number
// 500 and p99 number 990, counted from 0. It needs at least one sample.
void tell(benchmark::State& state, std::vector<double>& milliseconds) {
    std::ranges::sort(milliseconds);
    state.counters["median_ms"] = milliseconds[milliseconds.size() / 2];
    state.counters["p99_ms"] = milliseconds[milliseconds.size() * 99 / 100];
}

void measure_link(benchmark::State& state, async::Loop& loop, const std::optional<RelayPlace>& relay,
                  bool with_bulk) {
    std::vector<double> milliseconds;
    for (auto _ : state) {
        std::promise<Address> address;
        // The future is taken before the thread starts, as the thread moves the promise away.
        std::future<Address> known = address.get_future();
        // Captures by reference, which holds because the thread is declared after the promise and
        // is joined at the end of each pass, before the promise goes. That join is part of the
        // timed pass.
        std::jthread other(
            [&address, &relay] { async::Loop().run(answer_elsewhere(std::move(address), relay)); });
        // get() blocks this thread until the other has its address; only then does the loop run.
        loop.run(dial_and_measure(known.get(), relay, with_bulk, milliseconds));
    }
    tell(state, milliseconds);
    if (with_bulk) state.SetBytesProcessed(static_cast<std::int64_t>(kBulk) * state.iterations());
}

void link_with_a_core_for_each_end(benchmark::State& state, bool with_bulk) {
    async::Loop loop;
    measure_link(state, loop, std::nullopt, with_bulk);
}
// Real time, as much of the work is done on the other thread and the processor time of this one
// would leave it out. The bytes per second follow from the same clock.
BENCHMARK_CAPTURE(link_with_a_core_for_each_end, bulk, true)
    ->Iterations(2)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(link_with_a_core_for_each_end, quiet, false)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

Task<RelayPlace> start_relay(std::optional<platform::Child>& relay) {
    auto started = platform::Child::start_with_output(PELISTO_RELAY_PROGRAM, {"4433"}).value();
    // The process goes into the caller's optional, so it outlives this coroutine.
    relay.emplace(std::move(started.process));
    async::LineStream lines(std::move(started.output));
    // The relay prints its place as a line. Waiting for that line also makes sure that it has come
    // up before an end tries to use it.
    const auto line = co_await lines.read_line();
    RelayPlace place = RelayPlace::parse(line.value()).value();
    // Only the host is replaced, to stay on loopback; the rest remains as the relay gave it.
    place.host = "127.0.0.1";
    co_return place;
}

void link_through_a_relay(benchmark::State& state, bool with_bulk) {
    // Declared first and so destroyed last, after the relay. The variables are set before the
    // relay starts, since a process can inherit only what is there at its start.
    const pelisto::testing::TestFolder folder;
    ::setenv("STATE_DIRECTORY", folder.path().c_str(), 1);
    ::setenv("PELISTO_RELAY_BYTES_A_SECOND", "100000000000", 1);
    async::Loop loop;
    std::optional<platform::Child> relay;
    const RelayPlace place = loop.run(start_relay(relay));
    measure_link(state, loop, place, with_bulk);
    // Read while the relay is still held, and counted from its start over all passes. Hence the
    // division by both size and passes: 2 s over two passes of 1.074 GB is about 0.93 s for a GB.
    const auto seconds = std::chrono::duration<double>(processor_time(relay->id())).count();
    if (with_bulk)
        state.counters["relay_s_a_GB"] =
            seconds / (static_cast<double>(kBulk) / 1e9) / static_cast<double>(state.iterations());
}
BENCHMARK_CAPTURE(link_through_a_relay, bulk, true)
    ->Iterations(2)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(link_through_a_relay, quiet, false)
    ->Iterations(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

// Both ends run as tasks of one loop, and so on one thread. No promise is needed here, as the
// address can be read from the endpoint directly.
Task<> both_ends(std::vector<double>& milliseconds) {
    const auto endpoint =
        std::make_shared<Endpoint>(seed(2), Network{*open_port(kLoopback), nullptr}, "bench/1");
    // Started before the dial, so that someone accepts it, and held in a variable until the
    // measuring is over.
    const auto other = async::start(answer(endpoint));
    co_await dial_and_measure(endpoint->addresses().front(), std::nullopt, true, milliseconds);
}

void link_on_one_core(benchmark::State& state) {
    std::vector<double> milliseconds;
    async::Loop loop;
    for (auto _ : state) loop.run(both_ends(milliseconds));
    tell(state, milliseconds);
    state.SetBytesProcessed(static_cast<std::int64_t>(kBulk) * state.iterations());
}
BENCHMARK(link_on_one_core)->Iterations(2)->UseRealTime()->Unit(benchmark::kMillisecond);

// ---- What to compare it with ----

struct Tls13 {
    // One context serves both sides, as TLS_method fits client and server alike. The certificate
    // is signed with its own key and holds for an hour from now.
    Tls13() : context(SSL_CTX_new(TLS_method())) {
        EVP_PKEY* key = EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519");
        X509* certificate = X509_new();
        X509_gmtime_adj(X509_getm_notBefore(certificate), 0);
        X509_gmtime_adj(X509_getm_notAfter(certificate), 3'600);
        X509_set_pubkey(certificate, key);
        // No digest is named because Ed25519 has its hash built in; naming one would make the
        // signing fail.
        X509_sign(certificate, key, nullptr);
        SSL_CTX_use_certificate(context, certificate);
        SSL_CTX_use_PrivateKey(context, key);
        SSL_CTX_set_min_proto_version(context, TLS1_3_VERSION);
        // A single suite, so the result does not hang on what the two sides would otherwise agree
        // on.
        SSL_CTX_set_ciphersuites(context, "TLS_AES_128_GCM_SHA256");
        // The context holds references of its own to both, so they can be released here.
        X509_free(certificate);
        EVP_PKEY_free(key);
    }
    ~Tls13() { SSL_CTX_free(context); }
    SSL_CTX* context;
};

// Gives the connecting socket first and the accepted one second; the caller closes both.
std::array<int, 2> tcp_pair() {
    const int listener = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    auto* name = reinterpret_cast<sockaddr*>(&address);
    if (::bind(listener, name, size) != 0 || ::listen(listener, 1) != 0) std::abort();
    ::getsockname(listener, name, &size);
    const int one = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // The address now holds the port that the kernel chose, filled in by getsockname. One thread
    // is enough, because the kernel completes the connection from the listen queue before accept
    // is called.
    if (::connect(one, name, size) != 0) std::abort();
    const int other = ::accept(listener, nullptr, nullptr);
    ::close(listener);
    return {one, other};
}

void tcp_with_tls(benchmark::State& state) {
    // Made outside the loop, so that key and certificate are not timed. The handshake of each pass
    // is.
    const Tls13 tls;
    for (auto _ : state) {
        const auto [one, other] = tcp_pair();
        // Needs a thread of its own: on blocking sockets each side of the handshake waits for the
        // other.
        std::jthread reader([&tls, socket = other] {
            SSL* session = SSL_new(tls.context);
            SSL_set_fd(session, socket);
            if (SSL_accept(session) != 1) std::abort();
            Bytes piece(65'536);
            for (std::size_t read = 0; read < kBulk;) {
                // Returns at most one record, which is less than the piece, so the bytes are
                // counted as they come.
                const int size = SSL_read(session, piece.data(), static_cast<int>(piece.size()));
                if (size <= 0) std::abort();
                read += static_cast<std::size_t>(size);
            }
            SSL_free(session);
            ::close(socket);
        });
        SSL* session = SSL_new(tls.context);
        SSL_set_fd(session, one);
        if (SSL_connect(session) != 1) std::abort();
        const Bytes piece(65'536);
        // On a blocking socket SSL_write returns only when the whole piece is written, so its full
        // size is added. The piece has to divide kBulk, here into 16,384 writes, or more would be
        // sent than the reader takes.
        for (std::size_t sent = 0; sent < kBulk; sent += piece.size()) {
            if (SSL_write(session, piece.data(), static_cast<int>(piece.size())) <= 0) std::abort();
        }
        // Joined within the pass, so that the time runs until the last byte has been read.
        reader.join();
        SSL_free(session);
        ::close(one);
    }
    state.SetBytesProcessed(static_cast<std::int64_t>(kBulk) * state.iterations());
}
BENCHMARK(tcp_with_tls)->Iterations(2)->UseRealTime()->Unit(benchmark::kMillisecond);

// ---- Memory ----

Task<> hold_links(benchmark::State& state) {
    constexpr int kLinks = 20;
    testing::MemoryNetwork network;
    Endpoint hub(seed(1), network.join(1), "bench/1");
    std::vector<std::unique_ptr<Endpoint>> others;
    for (int i = 2; i < 2 + kLinks; ++i)
        others.push_back(std::make_unique<Endpoint>(seed(i), network.join(i), "bench/1"));
    // Taken after all endpoints exist, so that only what the links add is counted.
    const std::size_t before = mallinfo2().uordblks;
    std::vector<std::shared_ptr<Connection>> links;
    for (int i = 2; i < 2 + kLinks; ++i) {
        const auto link =
            co_await hub.dial(ed25519_public_key(seed(i)), {testing::MemoryNetwork::address(i)});
        // Keeps the connection held until the memory has been read.
        links.push_back(*link);
    }
    // Lets the links settle, so that memory released after the handshake is not counted. On the
    // virtual clock this costs no real waiting.
    co_await async::sleep(std::chrono::seconds(10));
    // Both ends of the 20 links live in this process, hence 40: 4,000,000 bytes more would give
    // 100 KB for each end.
    state.counters["KB_an_end"] = static_cast<double>(mallinfo2().uordblks - before) / 1'000 / (2.0 * kLinks);
}

void idle_links(benchmark::State& state) {
    async::Loop loop(async::Loop::Time::Virtual);
    for (auto _ : state) loop.run(hold_links(state));
}
BENCHMARK(idle_links)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pelisto::quic
