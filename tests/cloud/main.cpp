/*
 * Runs the small cloud as a program of its own, or only writes the configuration files that lead
 * to it. For serving, main starts a coroutine on an event loop that opens the socket server,
 * writes the files with the address really in use, and prints the environment line. That order
 * matters, because whoever waits for the line may read the files at once. Two households then run
 * against the cloud unless it is to be empty.
 */
#include "base/file.h"
#include "tests/cloud/configuration.h"
#include "tests/cloud/http.h"
#include "tests/household/household.h"

#include <algorithm>
#include <cstdio>
#include <exception>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

namespace {

using namespace pelisto;
using namespace pelisto::small_cloud;

constexpr const char* kUsage =
    "pelisto-small-cloud serve FOLDER [OPTION...]   serves a small cloud on this machine, until it is ended\n"
    "          --empty          nobody has other devices\n"
    "          --transactions   the document store gives transactions, as the real one does not\n"
    "pelisto-small-cloud configure FOLDER           only tells where that will be, if nobody else is there\n"
    "Both write the two files into the folder that lead Pelisto to it.\n";

struct Options {
    bool empty = false;
    bool transactions = false;
};

// Nothing where one of them is unknown.
std::optional<Options> read_options(std::span<char* const> arguments) {
    Options options;
    for (const std::string_view argument : arguments) {
        // The conditional names one of the two flags, and the assignment sets it. Giving an option
        // twice changes nothing.
        if (argument != "--empty" && argument != "--transactions") return std::nullopt;
        (argument == "--empty" ? options.empty : options.transactions) = true;
    }
    return options;
}

void configure(const std::filesystem::path& folder, std::string_view host) {
    // Both files are attempted before either result is checked, so one may have been written when
    // this throws.
    const auto web = replace_file(folder / "firebase-web-config.json", web_configuration());
    const auto client = replace_file(folder / "google-oauth-client.json", client_configuration(host));
    if (!web || !client) throw std::runtime_error(folder.string() + " cannot be written to");
}

// At the usual address, or at another one if a second small cloud runs on this machine.
std::unique_ptr<HttpServer> listen(SmallCloud& cloud) {
    try {
        return std::make_unique<HttpServer>(cloud, std::string(kAddress));
    } catch (const std::runtime_error&) {
        // If this fails too, the exception passes through serve to main, which prints it and
        // returns 1.
        return std::make_unique<HttpServer>(cloud);
    }
}

async::Task<> serve(std::filesystem::path folder, Options options) {
    SmallCloud cloud;
    cloud.documents.has_transactions = options.transactions;
    // Declared after the cloud that it refers to, so that it is destroyed first.
    const auto server = listen(cloud);
    const std::string& host = server->host();
    configure(folder, host);
    // The variables that the programs need besides: once this line is there, they can start.
    std::printf("FIREBASE_AUTH_EMULATOR_HOST=%s FIRESTORE_EMULATOR_HOST=%s\n", host.c_str(), host.c_str());
    // Output to a pipe is usually buffered in full. As serve goes on waiting, the line could
    // otherwise stay in the buffer unseen.
    std::fflush(stdout);
    if (!options.empty) co_await async::join(run_household(cloud, kAda), run_household(cloud, kDeniz));
    // Keeps cloud and server alive, with or without households.
    co_await async::sleep_until(async::Instant::max());
}

}  // namespace

int main(int count, char** arguments) {
    const std::span all(arguments, static_cast<std::size_t>(count));
    const std::string_view command = count >= 3 ? all[1] : "";
    // The minimum keeps the offset within the span when fewer than three arguments came, and the
    // options are then empty.
    const auto options = read_options(all.subspan(std::min<std::size_t>(count, 3)));
    const bool serves = command == "serve" && options;
    // An unknown option makes serves false and so leads to the usage text. The configure command
    // takes no options, hence exactly three arguments.
    if (!serves && (command != "configure" || count != 3)) {
        std::fputs(kUsage, stderr);
        return 2;
    }
    try {
        if (serves) async::Loop().run(serve(arguments[2], *options));
        configure(arguments[2], std::string(kAddress) + ':' + std::to_string(kPort));
    } catch (const std::exception& error) {
        std::fprintf(stderr, "pelisto-small-cloud: %s\n", error.what());
        return 1;
    }
}
