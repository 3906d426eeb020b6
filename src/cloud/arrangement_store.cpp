/*
 * Keeps the arrangement in step between memory, disk and cloud. An edit joins the queue in memory,
 * is saved to the cache and wakes the loop, which sends the queue and then reads the document
 * back. One lock keeps passes that send or withdraw edits apart, another keeps cache writes apart.
 * The queue survives failures that may pass, and loses edits when they are sent, finally refused,
 * or can be neither sent nor saved.
 */
#include "cloud/arrangement_store.h"

#include "base/digest.h"
#include "base/log.h"
#include "cloud/arrangement_document.h"
#include "cloud/repository_reads.h"
#include "cloud/repository_watch.h"

#include <algorithm>
#include <set>
#include <utility>

namespace pelisto::cloud {
namespace {

constexpr std::string_view kTarget = "pelisto_cloud::arrangement_store";

// People's identifiers are no names for files.
std::string cache_key_of(const std::string& user_id) {
    return to_hex(sha256(bytes_of(user_id)));
}

std::set<DeviceId> revoked_of(const std::vector<model::DeviceRecord>& devices) {
    std::set<DeviceId> revoked;
    for (const model::DeviceRecord& device : devices) {
        if (device.fields.revoked) revoked.insert(device.id);
    }
    return revoked;
}

// The loop returns with these, while after other failures it tries again.
bool ends_session(const CloudFailure& failed) {
    return failed == CloudFailure::Unauthorized || failed == CloudFailure::InvalidRefreshToken;
}

// Whether the edits may never get through: the service has said no to them, or what it has stored is no map.
// Whatever else fails may be over with the next try: a busy or garbled answer, a concurrent change, a locked
// keyring.
bool is_refusal(const CloudFailure& failed) {
    return failed == CloudFailure::RuleDenied || failed == CloudFailure::NotFound ||
           failed == CloudFailure::InvalidData || failed == CloudFailure::Unexpected ||
           failed.kind == CloudFailure::InvalidInput;
}

}  // namespace

ArrangementStore::ArrangementStore(FirestoreFleetRepository repository, FileCache cache,
                                   std::string cache_key, ArrangementState state,
                                   std::optional<std::string> cached_text)
    : repository_(std::move(repository)),
      cache_(std::move(cache)),
      cache_key_(std::move(cache_key)),
      state_(std::move(state)),
      views_(state_.view()),
      cached_text_(std::move(cached_text)) {}

// A cache that can't be read or understood is logged and doesn't stop the opening: the store then
// starts from an empty state.
async::Task<std::shared_ptr<ArrangementStore>> ArrangementStore::open(FirestoreFleetRepository repository,
                                                                      FileCache cache) {
    std::string key = cache_key_of(repository.firestore().user_id());
    ArrangementState state;
    std::optional<std::string> cached_text;
    auto text = co_await cache.read(key);
    if (!text) {
        log::warn(kTarget, "Could not read the arrangement cache", {{"error", text.error().debug_text()}});
    } else if (*text) {
        auto cached = ArrangementState::from_cache_text(**text);
        if (!cached) {
            log::warn(kTarget, "Ignored an unreadable arrangement cache", {{"error", cached.error().text()}});
        } else {
            state = *std::move(cached);
            cached_text = *std::move(text);
        }
    }
    if (state.pending.size() > ArrangementState::kMostPending) {
        log::warn(kTarget, "Dropped an over-long arrangement queue from the cache");
        state.pending.clear();
        // The disk still holds the long queue, so its text must not pass for the current one, or
        // an equal text could later be left unwritten.
        cached_text.reset();
    }
    co_return std::shared_ptr<ArrangementStore>(new ArrangementStore(
        std::move(repository), std::move(cache), std::move(key), std::move(state), std::move(cached_text)));
}

async::Task<Result<DeviceArrangement, ArrangementEditError>> ArrangementStore::edit(
    std::vector<ArrangementOp> ops) {
    // Queues before anything is awaited, so a pass that begins during the disk write sends these
    // edits too.
    auto edited = state_.edit(ops);
    if (!edited || ops.empty()) co_return edited;
    bool is_kept = false;
    {
        // Also if the caller goes before the disk is done: the edit is queued by now.
        struct Announcement {
            ArrangementStore& store;
            ~Announcement() {
                store.publish();
                store.edited_.notify();
            }
        } const announcement{*this};
        is_kept = co_await persist();
    }
    // Without the disk, the cloud can still take the edits; they are given up when that fails as
    // well.
    if (!is_kept) is_kept = co_await send_or_withdraw(ops);
    if (!is_kept) co_return std::unexpected(ArrangementEditError::NotKept);
    co_return edited;
}

async::Task<bool> ArrangementStore::send_or_withdraw(const std::vector<ArrangementOp>& ops) {
    const auto pass = co_await passes_.lock();
    // Searches for the batch as a run from the back, as an equal one may have been waiting longer:
    // of A, B, A it finds the last A.
    const auto waiting = [&] { return std::ranges::find_end(state_.pending, ops); };
    // Another pass may have dealt with them while this one waited for the lock.
    if (waiting().empty()) co_return true;
    if (!state_.offline) co_await flush();
    const auto unsent = waiting();
    // A known cache text means that a later write went through, and these edits were in the queue
    // then, so they are kept after all.
    if (unsent.empty() || cached_text_) co_return true;
    state_.pending.erase(unsent.begin(), unsent.end());
    refusal_ = {};
    publish();
    co_return false;
}

void ArrangementStore::set_devices(const std::vector<model::DeviceRecord>& devices) {
    state_.revoked = revoked_of(devices);
    publish();
}

void ArrangementStore::show_offline() {
    state_.offline = true;
    publish();
}

async::Task<bool> ArrangementStore::persist() {
    const auto writing = co_await writing_.lock();
    // Taken once the lock is held, so a writer that had to wait saves the newest state, or nothing
    // if that is on disk already.
    std::string text = state_.cache_text();
    if (text == cached_text_) co_return true;
    // Forgotten before the write, because after a failure or an abandoned call it isn't known what
    // the disk holds. The next call then writes again.
    cached_text_.reset();
    const auto written = co_await cache_.write(cache_key_, text);
    if (written) {
        cached_text_ = std::move(text);
    } else {
        log::warn(kTarget, "Could not write the arrangement cache",
                  {{"error", written.error().debug_text()}});
    }
    co_return written.has_value();
}

async::Task<CloudFailure> ArrangementStore::run() {
    while (true) {
        const auto synced = co_await sync_now();
        if (!synced) {
            if (ends_session(synced.error())) co_return synced.error();
            log::debug(kTarget, "Arrangement sync deferred", {{"error", synced.error().debug_text()}});
        }
        // An edit cuts the wait short; otherwise the interval brings the next try and picks up
        // what other devices have stored.
        co_await async::select(edited_.notified(), async::sleep(kPollInterval));
    }
}

async::Task<CloudResult<void>> ArrangementStore::sync_now() {
    const auto pass = co_await passes_.lock();
    // A read-only map takes no edits, so the queue isn't sent; the fetch below drops it if the map
    // is still read-only.
    const bool flushes = !state_.pending.empty() && !state_.view().arrangement.read_only;
    CloudResult<void> flushed;
    if (flushes) flushed = co_await flush();
    if (!flushed && ends_session(flushed.error())) co_return flushed;
    // Reads even if sending failed, so that the view is fresh. The failure to send is still the
    // one that is reported.
    auto fetched = co_await fetch(flushes);
    co_return flushed ? fetched : flushed;
}

async::Task<CloudResult<void>> ArrangementStore::flush() {
    const std::uint64_t epoch = repository_.epoch();
    // Copies, since edits may be queued during the awaits below. The expected map belongs to
    // exactly these edits.
    const std::vector<ArrangementOp> ops = state_.pending;
    const DeviceArrangement expected = state_.view().arrangement;

    // Read anew so that the write leaves out devices revoked by now. Without the list nothing is
    // sent.
    const auto devices = co_await list_devices(repository_);
    std::set<DeviceId> revoked;
    CloudResult<DeviceArrangement> written;
    if (devices) {
        revoked = revoked_of(*devices);
        written = co_await change_arrangement(repository_, epoch, ops, revoked);
    } else {
        written = std::unexpected(devices.error());
    }

    // Edits that were made meanwhile stand behind these.
    const auto forget_sent = [&] {
        // Takes as many from the front as were sent: of three sent and one added meanwhile, the
        // last stays. This needs the caller to hold the pass lock, so that nobody else removes
        // edits in between.
        state_.pending.erase(state_.pending.begin(), state_.pending.begin() + std::ssize(ops));
    };
    const bool is_refused = devices && !written && is_refusal(written.error());
    const bool stands = refusal_.lasts(is_refused);
    if (written) {
        forget_sent();
        state_.revoked = std::move(revoked);
        state_.offline = false;
        // Compares tiles alone. They differ if an edit was skipped or another device's change came
        // in between.
        state_.diverged = written->tiles != expected.tiles;
        state_.landed = *written;
    } else if (written.error() == CloudFailure::NetworkUnavailable) {
        state_.offline = true;
    } else if (is_refused) {
        // What we find wrong ourselves is no trouble of the cloud's.
        const bool is_our_own = written.error().kind == CloudFailure::InvalidInput;
        // A verdict of our own is final at once. One from the service has to last, and until then
        // the queue stays for another try.
        if (is_our_own || stands) {
            log::warn(kTarget, "Dropped arrangement changes the service refused",
                      {{"error", written.error().debug_text()}});
            forget_sent();
            refusal_ = {};
            state_.diverged = written.error() != kNewerArrangement;
        }
    }
    co_await persist();
    publish();
    if (!written) co_return failure(written);
    co_return CloudResult<void>();
}

async::Task<CloudResult<void>> ArrangementStore::fetch(bool after_flush) {
    auto stored = co_await read_arrangement(repository_, repository_.epoch());
    // Counts as missing only if a document was known before; an account that has had none is no
    // failure.
    bool is_missing = stored && !stored->fields && state_.stored.fields;
    if (is_missing) {
        // Nobody removes it from an account. A cloud that finds nothing at all has no devices either.
        const auto devices = co_await list_devices(repository_);
        // With the devices readable, the arrangement alone is gone, and that counts towards a
        // lasting loss. If they can't be read either, their error stands and the loss isn't
        // counted.
        stored = std::unexpected(devices ? CloudFailure(CloudFailure::NotFound) : devices.error());
        is_missing = devices.has_value();
    }
    // A loss that has lasted is accepted, and an empty snapshot takes the place of the old
    // document.
    if (loss_.lasts(is_missing)) stored = ArrangementSnapshot();
    if (stored) {
        state_.offline = false;
        // The flush of this pass may just have set the flag, and clearing it here would hide it at
        // once. A later pass without edits clears it.
        if (!after_flush) state_.diverged = false;
        if (stored->arrangement().read_only && !state_.pending.empty()) {
            log::warn(kTarget, "Dropped queued arrangement changes: the map is read-only");
            state_.pending.clear();
        }
        state_.stored = *stored;
        state_.landed.reset();
    } else if (stored.error() == CloudFailure::NetworkUnavailable) {
        state_.offline = true;
    }
    co_await persist();
    publish();
    if (!stored) co_return std::unexpected(stored.error());
    co_return CloudResult<void>();
}

}  // namespace pelisto::cloud
