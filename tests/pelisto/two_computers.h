#pragma once

#include "async/task.h"
#include "ipc/desktop_snapshot.h"
#include "model/device.h"
#include "platform/child.h"
#include "platform/keyring_testing.h"
#include "tests/cloud/http.h"
#include "tests/cloud/small_cloud.h"
#include "tests/pelisto/desk.h"

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

namespace pelisto::testing {

// One of Ada's computers.
struct Computer {
    Computer(const std::filesystem::path& program, std::string its_name, const std::string& cloud);

    // Sets it up, with a shell server for others or without, and signs in.
    async::Task<> begin(small_cloud::SmallCloud& cloud, std::optional<std::string> ssh_server,
                        model::CapabilitySet capabilities = {});

    // What the desktop application is shown, once it is so.
    async::Task<ipc::DesktopSnapshot> see(std::function<bool(const ipc::DesktopSnapshot&)> holds);

    std::string name;
    Desk desk;
    async::LineStream browser;
    std::optional<Program> daemon;
};

// What ssh-proxy tells who has to wait for the other computer.
inline constexpr std::string_view kWait = "Pelisto · Diğer cihazda birinin izin vermesi gerekebilir.";

// What a command on one computer prints that reaches for the other one, when the person there says this.
// Without kWait, which depends on how quick the machine is.
async::Task<std::string> reach(Computer& from, Computer& to, std::string command, bool allow);

// A real server for one key, on this machine alone. At its own address the port is free.
class ShellServer {
public:
    explicit ShellServer(std::string_view own_address);

    // What ssh and scp need to know, to go straight there...
    std::string options() const;
    // ...or through Pelisto, to a device by its identifier.
    std::string options_through_pelisto() const;

    const std::string address;

private:
    TestFolder folder_;
    std::optional<platform::Child> process_;
};

// Two of them, which know each other: the desk lets the laptop in.
struct TwoComputers {
    // Of the full edition.
    explicit TwoComputers(const std::filesystem::path& program);
    async::Task<> begin();

    // From the laptop to the desk.
    async::Task<std::string> reach(std::string command, bool allow) {
        return testing::reach(laptop, desk, std::move(command), allow);
    }

    platform::testing::TestKeyring keyring;
    small_cloud::SmallCloud cloud;
    small_cloud::HttpServer server{cloud};
    ShellServer shells;
    Computer desk;
    Computer laptop;
    std::string host;  // the desk, as the laptop knows it
};

}  // namespace pelisto::testing
