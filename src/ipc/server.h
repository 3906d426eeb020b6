#pragma once

#include "async/sync.h"
#include "async/task.h"
#include "async/watch.h"
#include "ipc/commands.h"
#include "ipc/state_document.h"
#include "platform/system_error.h"

#include <filesystem>
#include <memory>

namespace pelisto::ipc {

// Serves the local channel at a socket (platform::local_socket_path) until it is cancelled, which is a
// success. It fails when the socket cannot be had, such as while another daemon has it, or cannot be used any
// more. Clients send one request each. 32 are served at a time, and as many that stay: subscribers and secure
// shells. A client that neither sends nor takes anything for 3 seconds is dropped, and before that where
// others wait for its place.
async::Task<platform::SystemResult<void>> serve(std::filesystem::path socket,
                                                std::shared_ptr<Commands> commands,
                                                async::WatchReader<StateDocument> state,
                                                async::CancelToken cancelled);

}  // namespace pelisto::ipc
