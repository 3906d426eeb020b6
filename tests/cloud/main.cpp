#include "base/file.h"
#include "tests/cloud/configuration.h"
#include "tests/cloud/http.h"

#include <cstdio>
#include <exception>
#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>

namespace {

using namespace pelisto;
using namespace pelisto::small_cloud;

constexpr const char* kUsage =
    "pelisto-small-cloud serve FOLDER       serves a small cloud on this machine, until it is ended\n"
    "pelisto-small-cloud configure FOLDER   only tells where that will be, if nobody else is there\n"
    "Both write the two files into the folder that lead Pelisto to it.\n";

void configure(const std::filesystem::path& folder, std::string_view host) {
    const auto web = replace_file(folder / "firebase-web-config.json", web_configuration());
    const auto client = replace_file(folder / "google-oauth-client.json", client_configuration(host));
    if (!web || !client) throw std::runtime_error(folder.string() + " cannot be written to");
}

// At the usual address, or at another one if a second small cloud runs on this machine.
std::unique_ptr<HttpServer> listen(SmallCloud& cloud) {
    try {
        return std::make_unique<HttpServer>(cloud, std::string(kAddress));
    } catch (const std::runtime_error&) {
        return std::make_unique<HttpServer>(cloud);
    }
}

async::Task<> serve(std::filesystem::path folder) {
    SmallCloud cloud;
    const auto server = listen(cloud);
    const std::string& host = server->host();
    configure(folder, host);
    // The variables that the programs need besides: once this line is there, they can start.
    std::printf("FIREBASE_AUTH_EMULATOR_HOST=%s FIRESTORE_EMULATOR_HOST=%s\n", host.c_str(), host.c_str());
    std::fflush(stdout);
    co_await async::sleep_until(async::Instant::max());
}

}  // namespace

int main(int count, char** arguments) {
    const std::string_view command = count == 3 ? arguments[1] : "";
    if (command != "serve" && command != "configure") {
        std::fputs(kUsage, stderr);
        return 2;
    }
    try {
        if (command == "serve") async::Loop().run(serve(arguments[2]));
        configure(arguments[2], std::string(kAddress) + ':' + std::to_string(kPort));
    } catch (const std::exception& error) {
        std::fprintf(stderr, "pelisto-small-cloud: %s\n", error.what());
        return 1;
    }
}
