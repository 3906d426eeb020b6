#pragma once

// All that tasks are written with. Apart from it stand blocking.h (work that blocks), stream.h (descriptors)
// and asio.h (the reactor's own coroutines), which fewer files need.
#include "async/channel.h"
#include "async/select.h"
#include "async/sync.h"
#include "async/task.h"
#include "async/task_set.h"
#include "async/watch.h"
