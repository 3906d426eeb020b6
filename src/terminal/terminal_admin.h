#pragma once

#include "async/sync.h"
#include "async/watch.h"
#include "model/ids.h"
#include "proto/envelope.h"

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>

namespace pelisto::terminal {

// A terminal that another device has on this one.
struct LocalTerminalState {
    model::DeviceId device;
    std::string label;  // the device's name, as people here know it
    proto::Body state;  // the TerminalState that the device was told last
    async::CancelToken stop_token;
    bool data_connected = false;
};
using LocalTerminals = std::map<std::string, LocalTerminalState>;  // by the sessions' identifiers

class LocalSession;

// All terminals that other devices have on this one: those who host them tell here how they stand, the person
// sees them and may stop them. Copies are the same register.
class TerminalAdmin {
public:
    // The right to an identifier; none while somebody else has it.
    std::optional<LocalSession> reserve(const std::string& id) const;

    // Asks a session to end. It is gone once it is no longer shown. False if there is none.
    bool stop(const std::string& id) const;

    // What the device was told last.
    std::optional<proto::Body> current(const std::string& id) const;

    async::WatchReader<LocalTerminals> observe() const { return shared_->shown.subscribe(); }

private:
    friend class LocalSession;
    struct Shared {
        async::Watch<LocalTerminals> shown;
        std::set<std::string> reserved;
    };
    std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
};

// One reserved identifier, shown from its first state on. It is free again when this is dropped.
class LocalSession {
public:
    LocalSession(LocalSession&&) noexcept = default;
    LocalSession& operator=(LocalSession&&) = delete;
    ~LocalSession();

    // In place of what was shown before.
    void publish(LocalTerminalState state);

    // The device uses it now.
    void data_connected();

private:
    friend class TerminalAdmin;
    LocalSession(std::string id, std::shared_ptr<TerminalAdmin::Shared> shared)
        : id_(std::move(id)),
          shared_(std::move(shared)) {}

    std::string id_;
    std::shared_ptr<TerminalAdmin::Shared> shared_;
};

}  // namespace pelisto::terminal
