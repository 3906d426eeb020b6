/*
 * Times reading, writing and listing through a DavServer, with a folder in memory as the other
 * device. Served binds the server and starts it on its own loop; ask then runs that same loop
 * until the answer is there, so client and server take turns on one thread. The folder is filled
 * before the rounds, and the checks abort the benchmark if the work was not really done.
 */
#include "async/async.h"
#include "folders/dav_client_testing.h"
#include "folders/dav_server.h"
#include "folders/memory_folder_testing.h"

#include <benchmark/benchmark.h>

// A folder of another device as a program of this machine has it, both and the device on one core. Reading
// and writing a file of 100 MB is to reach 150 MB/s, a listing of 1,000 entries to take less than 20 ms.
namespace pelisto::folders {
namespace {

constexpr std::size_t kSize = 100'000'000;
const std::string kToken(32, 'a');

struct Served {
    Served() {
        folder.add("Photos", "old", std::string(kSize, 'x'));
        server.show(shown, false);
    }

    // The headers must each end in a line break of their own, as the blank line that closes the
    // head follows directly. Only the size of the answer is returned, so callers judge success by
    // length or by what the folder holds.
    std::size_t ask(const std::string& request, const std::string& headers = {},
                    const std::string& body = {}) {
        const std::string head = request + " HTTP/1.1\r\nHost: 127.0.0.1:" + std::to_string(server.port()) +
                                 "\r\n" + headers + "\r\n";
        return loop.run(testing::ask(testing::connect_to(server.port()), head + body)).size();
    }

    // The order counts: serving uses the server and the loop, so it comes last and is the first to
    // go.
    async::Loop loop;
    std::shared_ptr<testing::MemoryFolder> shown = std::make_shared<testing::MemoryFolder>();
    testing::MemoryFolder& folder = *shown;
    DavServer server = DavServer::bind(kToken, std::make_shared<DavWriter>("this computer")).value();
    async::Running<void> serving = async::start(server.run());
};

void read_file_of_another_device(benchmark::State& state) {
    Served served;
    for (auto _ : state) {
        // An answer with the file in it cannot be shorter than the file, while a refusal would be.
        if (served.ask("GET /" + kToken + "/Photos/old") < kSize) std::abort();
    }
    state.SetBytesProcessed(static_cast<std::int64_t>(kSize) * state.iterations());
}
BENCHMARK(read_file_of_another_device)->Unit(benchmark::kMillisecond);

void write_file_of_another_device(benchmark::State& state) {
    Served served;
    const std::string file(kSize, 'y');
    const std::string length = "Content-Length: " + std::to_string(kSize) + "\r\n";
    // Writes to the same name each time, so from the second round on the file is already there.
    for (auto _ : state) served.ask("PUT /" + kToken + "/Photos/new", length, file);
    // Compares once, outside the timed loop, so that the comparison of 100 MB is not counted.
    if (served.folder.text("new") != file) std::abort();
    state.SetBytesProcessed(static_cast<std::int64_t>(kSize) * state.iterations());
}
BENCHMARK(write_file_of_another_device)->Unit(benchmark::kMillisecond);

void list_folder_of_another_device(benchmark::State& state) {
    Served served;
    for (int i = 0; i < 1'000; ++i) served.folder.add("Documents", "Document " + std::to_string(i), "");
    for (auto _ : state) {
        // Depth 1 asks for the folder and what is directly in it. The limit comes to 300 bytes for
        // each of the 1,000 entries, so a listing that lacks many of them is noticed.
        if (served.ask("PROPFIND /" + kToken + "/Documents", "Depth: 1\r\n") < 300'000) std::abort();
    }
}
BENCHMARK(list_folder_of_another_device)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace pelisto::folders
