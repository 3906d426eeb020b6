#pragma once

#include "async/async.h"
#include "base/json.h"
#include "cloud/list_stream.h"
#include "cloud/repository.h"

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string_view>
#include <utility>
#include <vector>

// How lists are read and followed: for the files that offer them.
namespace pelisto::cloud {

inline constexpr Duration kPollInterval = std::chrono::seconds(5);

// Hands each listed document and its identifier to `read`. Those that it refuses, or that don't belong into
// the collection, are skipped, with a warning unless that was so the last time.
void decode_each(const FirestoreFleetRepository& repository, const json::Value::Array& listed,
                 std::string_view collection,
                 const std::function<CloudResult<void>(const Document&, std::string_view id)>& read);

// The records of a list. `read` is a function of the document and its identifier, such as &Document::device.
template <class T, class Read>
std::vector<T> decode_list(const FirestoreFleetRepository& repository, const json::Value::Array& listed,
                           std::string_view collection, Read read) {
    std::vector<T> records;
    records.reserve(listed.size());
    decode_each(repository, listed, collection,
                [&](const Document& document, std::string_view id) -> CloudResult<void> {
                    CloudResult<T> record = std::invoke(read, document, id);
                    if (!record) return failure(record);
                    records.push_back(*std::move(record));
                    return {};
                });
    return records;
}

// One of the reads that a stream repeats, under the epoch in which it began.
template <class T>
using ReadList =
    std::function<async::Task<CloudResult<std::vector<T>>>(FirestoreFleetRepository, std::uint64_t)>;

template <class T>
struct ListWatch {
    FirestoreFleetRepository repository;
    ReadList<T> read;
    std::optional<async::WatchReader<std::uint64_t>> epochs{};  // from the first request on
    std::uint64_t epoch = 0;
    bool has_read = false;
    bool ended = false;
    std::optional<std::vector<T>> last{};
};

// Whether the repository's person is signed in.
bool is_current_user(const FirestoreFleetRepository& repository);

template <class T>
async::Task<std::optional<CloudResult<std::vector<T>>>> next_list(std::shared_ptr<ListWatch<T>> watch) {
    if (watch->ended) co_return std::nullopt;
    const FirebaseAuthSession& session = watch->repository.firestore().session();
    if (!watch->epochs) {
        watch->epochs = session.epochs();
        watch->epoch = watch->epochs->get_and_mark();
        if (!is_current_user(watch->repository)) {
            watch->ended = true;
            co_return std::unexpected(CloudFailure::Unauthorized);
        }
    }
    while (true) {
        if (watch->has_read) {
            const auto paused = co_await async::select(watch->epochs->changed(), async::sleep(kPollInterval));
            if (paused.index() == 0) break;
        }
        watch->has_read = true;
        auto answer =
            co_await async::select(watch->epochs->changed(), watch->read(watch->repository, watch->epoch));
        if (answer.index() == 0 || session.epoch() != watch->epoch) break;
        CloudResult<std::vector<T>>& list = std::get<1>(answer);
        if (!list) {
            const CloudFailure& failed = list.error();
            watch->ended = failed != CloudFailure::NetworkUnavailable && failed != CloudFailure::Conflict;
            co_return std::move(list);
        }
        if (watch->last == *list) continue;
        watch->last = *list;
        co_return std::move(list);
    }
    watch->ended = true;
    if (watch->last) co_return std::nullopt;
    co_return std::unexpected(CloudFailure::Unauthorized);
}

// Follows what `read` gives, as repository_reads.h tells.
template <class T>
ListStream<T> watch(FirestoreFleetRepository repository, ReadList<T> read) {
    auto state = std::make_shared<ListWatch<T>>(ListWatch<T>{std::move(repository), std::move(read)});
    return ListStream<T>([state] { return next_list(state); });
}

}  // namespace pelisto::cloud
