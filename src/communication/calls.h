#pragma once

#include "communication/peers.h"
#include "communication/presence.h"
#include "communication/view.h"

#include <map>
#include <string>
#include <vector>

namespace pelisto::communication {

// The calls of all devices. One of the devices rings for a call, and links stay open while there are any.
class Calls {
public:
    static constexpr std::size_t kMost = 128;  // of one device

    Calls(Peers& peers, const Presence& presence) : peers_(peers), presence_(presence) {}

    // All calls of this device, as they are now; peers are told what has changed. A list with a call that is
    // no good, or there twice, counts for nothing.
    void calls_change(const std::vector<v1::CallState>& calls);

    engine::EngineResult<void> receive(const Link& link, const v1::CallState& call);
    void greet(const Link& link) const;
    void forget(const model::DeviceId& peer);
    bool prune();

    bool is_local(const std::string& call_id) const { return local_.contains(call_id); }
    bool empty() const { return local_.empty() && remote_.empty(); }

    // Elects who rings, and keeps the links open that matter now.
    void refresh_calls(CommunicationView& view);

private:
    using ById = std::map<std::string, proto::Kept<v1::CallState>>;

    std::map<std::string, PresentedCall> present(const model::DeviceId& device, const ById& calls) const;
    void keep_links(const CommunicationView& view);

    Peers& peers_;
    const Presence& presence_;
    ById local_;  // none that has ended
    ByDevice<ById> remote_;
    ByDevice<link::LinkLease> leases_;
};

}  // namespace pelisto::communication
