/*
 * Hands the address to a detached xdg-open as its only argument and takes exit status 0 for
 * success.
 */
#include "platform/browser.h"

#include "platform/child.h"

#include <utility>

namespace pelisto::platform {

async::Task<bool> open_in_browser(std::string address) {
    auto opener = Child::watch_detached("xdg-open", {std::move(address)});
    if (!opener) co_return false;
    const int status = co_await opener->ended();
    co_return status == 0;
}

}  // namespace pelisto::platform
