#pragma once

#include "async/stream.h"
#include "platform/system_error.h"

namespace pelisto::platform {

// Standard input or output, to be waited for like any other stream. Whoever shares it with this program, such
// as the shell whose terminal it is, finds it as it was.
SystemResult<async::Stream> standard_input();
SystemResult<async::Stream> standard_output();

}  // namespace pelisto::platform
