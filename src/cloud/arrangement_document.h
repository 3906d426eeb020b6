#pragma once

#include "async/task.h"
#include "cloud/arrangement_state.h"
#include "cloud/repository.h"

#include <cstdint>
#include <set>
#include <vector>

// The one document in which an account's arrangement is stored.
namespace pelisto::cloud {

async::Task<CloudResult<ArrangementSnapshot>> read_arrangement(FirestoreFleetRepository repository,
                                                               std::uint64_t epoch);

// Repeats the edits on what is stored at that moment, takes the revoked devices out, and writes the whole, if
// that has changed anything. An edit that doesn't apply any more is skipped. Gives what is stored then.
async::Task<CloudResult<DeviceArrangement>> change_arrangement(FirestoreFleetRepository repository,
                                                               std::uint64_t epoch,
                                                               std::vector<ArrangementOp> ops,
                                                               std::set<DeviceId> revoked);

// How that fails where a newer version has stored the arrangement.
inline constexpr CloudFailure kNewerArrangement =
    CloudFailure::invalid_input("arrangement schema is newer than this client");

}  // namespace pelisto::cloud
