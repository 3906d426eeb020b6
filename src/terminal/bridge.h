#pragma once

#include "async/stream.h"
#include "async/task.h"
#include "engine/files_error.h"
#include "link/data_stream.h"

#include <string>

namespace pelisto::terminal {

using engine::files::EngineError;
using engine::files::EngineResult;

// Carries bytes between a socket of this machine and a peer's stream, beginning with those that came over the
// socket already, until both sides have said that they have no more. Where one side ends, the other one
// learns it and may go on: a secure shell has its last words then, unless nobody is left to read them. Both
// have to outlive the task.
async::Task<EngineResult<void>> bridge(std::string received, async::Stream& local, link::DataStream& peer);

}  // namespace pelisto::terminal
