#include "base/file.h"
#include "tests/cloud/configuration.h"
#include "tests/cloud/http.h"

#include <cstdio>
#include <exception>
#include <filesystem>
#include <string_view>

namespace {

using namespace pelisto;
using namespace pelisto::small_cloud;

constexpr const char* kUsage =
    "pelisto-small-cloud                    serves a small cloud on this machine, until it is ended\n"
    "pelisto-small-cloud configure FOLDER   writes the two files there that lead Pelisto to it\n";

int configure(const std::filesystem::path& folder) {
    const std::string host = std::string(kAddress) + ':' + std::to_string(kPort);
    const auto web = replace_file(folder / "firebase-web-config.json", web_configuration());
    const auto client = replace_file(folder / "google-oauth-client.json", client_configuration(host));
    if (web && client) return 0;
    std::fprintf(stderr, "pelisto-small-cloud: %s cannot be written to\n", folder.c_str());
    return 1;
}

async::Task<> serve() {
    SmallCloud cloud;
    const HttpServer server(cloud, std::string(kAddress));
    std::printf("FIREBASE_AUTH_EMULATOR_HOST=%s FIRESTORE_EMULATOR_HOST=%s\n", server.host().c_str(),
                server.host().c_str());
    std::fflush(stdout);
    co_await async::sleep_until(async::Instant::max());
}

}  // namespace

int main(int count, char** arguments) {
    if (count == 3 && std::string_view(arguments[1]) == "configure") return configure(arguments[2]);
    if (count != 1) {
        std::fputs(kUsage, stderr);
        return 2;
    }
    try {
        async::Loop loop;
        loop.run(serve());
    } catch (const std::exception& error) {
        std::fprintf(stderr, "pelisto-small-cloud: %s:%d cannot be used: %s\n", std::string(kAddress).c_str(),
                     kPort, error.what());
        return 1;
    }
}
