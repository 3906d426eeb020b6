#pragma once

#include "cloud/http.h"

#include <memory>
#include <string_view>

namespace pelisto::cloud {

// The certificates that Debian trusts web servers by, in PEM, as they were when this was built. Those of the
// machine that it runs on have no say.
std::string_view public_roots();

// The client for the network; the whole program shares one. Over https a server has to prove its name with a
// certificate under one of the roots. Connections are kept for the next requests, and closed after a minute
// without one. The loop and the text of the roots have to outlive it.
std::shared_ptr<HttpTransport> http_client(std::string_view roots = public_roots());

}  // namespace pelisto::cloud
