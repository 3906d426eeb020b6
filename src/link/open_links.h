#pragma once

#include "link/quic_link_session.h"
#include "platform/link_key.h"

#include <filesystem>
#include <memory>

namespace pelisto::link {

// What an installation has for its links.
struct LinkSetup {
    std::shared_ptr<const platform::LinkKeyStore> keys;
    std::filesystem::path peers;  // the folder where the devices of each account are remembered
    std::uint32_t protocol_version = 1;
    quic::Address bind_addr{};  // all interfaces, and any port
    std::string relay{};        // as quic::RelayPlace is written; empty where there is none
};

// Opens the links of an account. A damaged file of its devices is dropped: nobody is trusted then until the
// cloud has told who there is.
OpenLinks open_links(LinkSetup setup);

}  // namespace pelisto::link
