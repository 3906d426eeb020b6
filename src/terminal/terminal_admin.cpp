#include "terminal/terminal_admin.h"

namespace pelisto::terminal {

std::optional<LocalSession> TerminalAdmin::reserve(const std::string& id) const {
    if (!shared_->reserved.insert(id).second) return std::nullopt;
    return LocalSession(id, shared_);
}

bool TerminalAdmin::stop(const std::string& id) const {
    const auto session = shared_->shown.get().find(id);
    if (session == shared_->shown.get().end()) return false;
    session->second.stop_token.cancel();
    return true;
}

std::optional<proto::Body> TerminalAdmin::current(const std::string& id) const {
    const auto session = shared_->shown.get().find(id);
    if (session == shared_->shown.get().end()) return std::nullopt;
    return session->second.state;
}

LocalSession::~LocalSession() {
    if (!shared_) return;
    LocalTerminals shown = shared_->shown.get();
    if (shown.erase(id_) > 0) shared_->shown.set(std::move(shown));
    shared_->reserved.erase(id_);
}

void LocalSession::publish(LocalTerminalState state) {
    LocalTerminals shown = shared_->shown.get();
    shown.insert_or_assign(id_, std::move(state));
    shared_->shown.set(std::move(shown));
}

void LocalSession::data_connected() {
    LocalTerminals shown = shared_->shown.get();
    const auto session = shown.find(id_);
    if (session == shown.end()) return;
    session->second.data_connected = true;
    shared_->shown.set(std::move(shown));
}

}  // namespace pelisto::terminal
