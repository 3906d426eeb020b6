#include "async/async.h"
#include "ipc/server.h"
#include "platform/local_socket.h"
#include "tests/desktop/daemon.h"
#include "tests/desktop/fleet.h"

#include <cstdio>
#include <cstdlib>

// For people who work on the desktop application: stands in for the daemon, with a fleet that needs no
// account. pelisto-made-up-daemon [DEVICES [ACCESSORIES]], at PELISTO_SOCKET.
int main(int count, char** arguments) {
    using namespace pelisto;
    const auto number = [&](int place, int otherwise) {
        return count > place ? std::atoi(arguments[place]) : otherwise;
    };
    async::Loop loop;
    const auto daemon =
        std::make_shared<made_up::Daemon>(made_up::fleet(async::utc_now(), number(1, 6), number(2, 3)));
    const auto served = loop.run(ipc::serve(platform::local_socket_path(), daemon, daemon->state(), {}));
    if (!served) std::fprintf(stderr, "pelisto-made-up-daemon: %s\n", served.error().message().c_str());
    return served ? 0 : 1;
}
