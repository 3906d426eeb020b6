#pragma once

#include "async/async.h"
#include "cloud/arrangement_cache.h"
#include "cloud/arrangement_state.h"
#include "cloud/repository.h"
#include "model/device.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace pelisto::cloud {

// The arrangement of an account's devices, which can be seen and edited whether or not the cloud can be
// reached. Edits wait in a queue until the cloud has got them. The queue is kept in a file, so that it
// outlives the daemon, and shrinks only by what was written or refused.
//
// The store has to outlive its tasks.
class ArrangementStore {
public:
    // With what the cache holds. Where that can't be read, there is a warning and an empty arrangement.
    static async::Task<std::shared_ptr<ArrangementStore>> open(FirestoreFleetRepository repository,
                                                               FileCache cache);

    const ArrangementView& view() const { return views_.get(); }
    async::WatchReader<ArrangementView> subscribe() const { return views_.subscribe(); }

    // Queues all of the edits or none, and gives the arrangement that they lead to.
    async::Task<Result<DeviceArrangement, ArrangementEditError>> edit(std::vector<ArrangementOp> ops);

    // The account's devices, of which revoked ones have no place in the arrangement.
    void set_devices(const std::vector<model::DeviceRecord>& devices);

    // For as long as nobody is signed in, so that nothing can be synchronised.
    void show_offline();

    // Sends the edits that wait, then reads what is stored.
    async::Task<CloudResult<void>> sync_now();

    // Does so after each edit and every five seconds, until the account's credentials are refused.
    async::Task<CloudFailure> run();

private:
    ArrangementStore(FirestoreFleetRepository repository, FileCache cache, std::string cache_key,
                     ArrangementState state, std::optional<std::string> cached_text);

    async::Task<CloudResult<void>> flush();
    async::Task<CloudResult<void>> fetch(bool after_flush);

    // For edits that are queued in memory alone, and would go with the daemon: whether they were sent after
    // all. Else they are taken back.
    async::Task<bool> send_or_withdraw(const std::vector<ArrangementOp>& ops);

    // Brings the cache up to date, and tells whether it is.
    async::Task<bool> persist();
    void publish() { views_.set_if_changed(state_.view()); }

    const FirestoreFleetRepository repository_;
    const FileCache cache_;
    const std::string cache_key_;

    ArrangementState state_;
    async::Watch<ArrangementView> views_;
    async::Notify edited_;
    async::Mutex passes_;  // of the synchronisation, one at a time
    Standing refusal_;
    Standing loss_;

    async::Mutex writing_;
    std::optional<std::string> cached_text_;  // none while nobody knows what the cache holds
};

}  // namespace pelisto::cloud
