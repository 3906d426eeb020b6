#pragma once

#include "tests/cloud/small_cloud.h"

#include <memory>
#include <optional>
#include <string>

// The small cloud's way through sockets of this machine. In virtual time, hold the clock (Loop::HoldClock)
// while bytes are under way, or all time limits pass at once.
namespace pelisto::small_cloud {

// Serves a cloud until it is dropped, at a loopback address that nobody else uses.
class HttpServer {
public:
    explicit HttpServer(SmallCloud& cloud);

    // At this address. Throws a std::runtime_error where another program has the port.
    HttpServer(SmallCloud& cloud, const std::string& address);
    ~HttpServer();

    // Address and port, as the programs' environment names them.
    const std::string& host() const { return host_; }

    // How many connections were made so far.
    int connections() const;

    // Ends them all, as a server does with those that stay silent.
    void hang_up();

private:
    struct State;
    std::string host_;
    std::unique_ptr<State> state_;
};

// Sends one request to whoever listens on this machine, over a connection of its own. Nothing: no answer.
async::Task<std::optional<Response>> send(std::string host, Request request);

// The page to which an address of the program under test leads a browser. Nothing: it leads nowhere.
async::Task<std::string> follow(std::string address);

// Stands in for the person and the browser: opens a sign-in page, or the program's address that leads there,
// clicks the link of that name, and gives what the program then shows.
async::Task<std::optional<Response>> click(SmallCloud& cloud, std::string page, std::string name = "Ada");

}  // namespace pelisto::small_cloud
