/*
 * Turns the command line, the environment and the stored key into a running relay. run checks all
 * settings before it starts the loop, and serve then opens the port, prints the relay's place and
 * works until the relay ends or a stop signal comes. Wrong usage or a wrong limit ends with 2,
 * trouble with the key or the port with EXIT_FAILURE.
 */
#include "async/async.h"
#include "base/environment.h"
#include "base/file.h"
#include "base/number.h"
#include "base/program.h"
#include "base/random.h"
#include "platform/signals.h"
#include "relay/relay.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <string>
#include <tuple>

namespace pelisto::relay {
namespace {

constexpr std::uint16_t kUsualPort = 4433;
constexpr const char* kUsage =
    "usage: pelisto-relay [PORT]\n\n"
    "Carries sealed packets between devices that can't reach each other. It listens on one\n"
    "UDP port, 4433 unless told otherwise, and prints what the devices have to know:\n"
    "KEY@HOST:PORT. Its key is kept in the folder STATE_DIRECTORY. Limits against strangers:\n"
    "  PELISTO_RELAY_BYTES_A_SECOND       of one device (2000000)\n"
    "  PELISTO_RELAY_DEVICES_AN_ADDRESS   at the same time (16)\n"
    "  PELISTO_RELAY_DEVICES              at the same time, of 90 KB of memory each (4000)\n";

// Where the key stays the same from start to start.
std::filesystem::path state_folder() {
    if (const auto folder = environment_variable("STATE_DIRECTORY")) return *folder;
    return std::filesystem::path(data_home().value_or(".")) / "pelisto-relay";
}

Result<Ed25519Seed, std::string> load_or_create_key(const std::filesystem::path& folder) {
    const std::filesystem::path file = folder / "key";
    // The key's 32 bytes are written as 64 hex digits, which fit well within this.
    constexpr std::size_t kLargest = 100;
    auto text = read_file(file, kLargest);
    // Only a missing file leads to a new key. After another error, such as a lack of permission, a
    // new one would make this a different relay to devices that know the old KEY.
    if (!text && text.error() == std::errc::no_such_file_or_directory) {
        const auto seed = random_bytes<32>();
        if (!seed) return std::unexpected(std::string(seed.error().text()));
        if (const auto made = make_folder(folder); !made) return std::unexpected(made.error().message());
        // Stored before it is used: a relay that ran with an unsaved key would have another one at
        // the next start.
        if (const auto kept = create_file(file, to_hex(*seed)); !kept)
            return std::unexpected(kept.error().message());
        return *seed;
    }
    if (!text) return std::unexpected(text.error().message());
    const auto bytes = from_hex(*text);
    Ed25519Seed seed;
    // The size is checked before the copy, which would otherwise run past the end of the seed. A
    // damaged file is reported and left as it is.
    if (!bytes || bytes->size() != seed.size()) return std::unexpected(file.string() + " is damaged");
    std::ranges::copy(*bytes, seed.begin());
    return seed;
}

template <class T>
bool read_limit(const char* variable, T& limit) {
    const auto text = environment_variable(variable);
    // An unset variable is no failure: the limit keeps the value it came with.
    if (!text) return true;
    const auto number = read_number<T>(*text);
    if (number && *number > 0) {
        limit = *number;
        return true;
    }
    print_failure(std::string(variable) + " is not a number above 0");
    return false;
}

// The address that devices elsewhere most likely reach. The maker knows better where a router stands between.
std::string host_of(std::vector<quic::Address> addresses) {
    if (addresses.empty()) return "HOST";
    const quic::Address best = std::ranges::min(addresses, {}, [](const quic::Address& address) {
        // False sorts before true, so an address that is neither loopback nor local wins, then a
        // local one, and loopback comes last. The address itself decides between equals.
        return std::tuple(address.is_loopback(), address.is_local_network(), address);
    });
    const std::string text = best.text();
    // Cuts off the port. It has to be the last colon, as an IPv6 address has colons of its own.
    return text.substr(0, text.rfind(':'));
}

async::Task<int> serve(std::uint16_t port_number, Ed25519Seed seed, Limits limits) {
    const auto port = quic::open_port(quic::Address().with_port(port_number));
    if (!port) {
        print_failure("UDP port " + std::to_string(port_number) + ": " + port.error().message());
        co_return EXIT_FAILURE;
    }
    Relay relay(seed, *port, limits);
    // run has refused port 0, so the number asked for is also the one that the socket has.
    const quic::RelayPlace place{relay.key(), host_of((*port)->addresses()), port_number};
    const auto printed = print(place.text() + '\n');
    // The relay works on even if nobody could read its place.
    if (!printed) print_failure(printed.error());
    {
        const auto ended = co_await async::select(relay.run(), platform::stop_signal());
        std::ignore = ended;
    }
    co_await relay.shut_down();
    co_return EXIT_SUCCESS;
}

int run(int count, char** arguments) {
    // What can't be read as a port becomes 0, so that one check below refuses "abc" and "0" alike.
    // Without an argument it is 4433.
    const auto port = count == 2 ? read_number<std::uint16_t>(arguments[1]).value_or(0) : kUsualPort;
    if (count > 2 || port == 0) {
        print_failure(kUsage);
        return 2;
    }
    Limits limits;
    // Stops at the first wrong variable, so only that one is reported.
    if (!read_limit("PELISTO_RELAY_BYTES_A_SECOND", limits.bytes_a_second) ||
        !read_limit("PELISTO_RELAY_DEVICES_AN_ADDRESS", limits.devices_an_address) ||
        !read_limit("PELISTO_RELAY_DEVICES", limits.devices))
        return 2;
    const auto seed = load_or_create_key(state_folder());
    if (!seed) {
        print_failure("The relay's key: " + seed.error());
        return EXIT_FAILURE;
    }
    async::Loop loop;
    return loop.run(serve(port, *seed, limits));
}

}  // namespace
}  // namespace pelisto::relay

int main(int count, char** arguments) {
    return pelisto::relay::run(count, arguments);
}
