/*
 * Passes reads on to the contents while they work. After the first failure it lets go of them and
 * of the folder, then looks for the file again and again, and reads on from the same offset once
 * it is back unchanged. The wait ends with the piece, with a file that is gone or changed, or when
 * the client leaves.
 */
#include "folders/awaited_file.h"

#include "async/pause.h"
#include "async/select.h"

#include <chrono>
#include <utility>

namespace pelisto::folders {
namespace {

using async::Task;

constexpr Duration kBetweenLooks = std::chrono::seconds(10);
constexpr Duration kBetweenRefusals = std::chrono::minutes(10);  // of a device that is there

// Nobody knows that of files without a time.
bool is_same(const v1::FolderAttrs& one, const v1::FolderAttrs& other) {
    // Two files with time 0 never count as the same, even with equal sizes.
    return one.size() == other.size() && one.modified_ms() == other.modified_ms() && one.modified_ms() > 0;
}

}  // namespace

Task<FolderResult<Bytes>> AwaitedFile::read(std::uint64_t offset, std::size_t most) {
    auto piece = co_await contents_->read(offset, most);
    if (piece) co_return piece;
    let_go();
    // Without the client in this race, a device that stays away would keep the read waiting after
    // everybody has left.
    auto first = co_await async::select(client_.ended(), read_later(offset, most));
    if (first.index() == 0) co_return std::unexpected(v1::Cancelled);
    co_return std::get<1>(std::move(first));
}

Task<FolderResult<void>> AwaitedFile::write(std::uint64_t, ByteView) {
    co_return std::unexpected(v1::ReadOnly);
}

Task<FolderResult<Bytes>> AwaitedFile::read_later(std::uint64_t offset, std::size_t most) {
    async::Pauses pauses(async::Comeback(), kBetweenLooks, kBetweenRefusals);
    for (int times_away = 0;; co_await pauses.next()) {
        auto piece = co_await read_anew(offset, most);
        // These two are final. Other failures may pass, so they are tried again.
        if (piece || piece.error() == v1::NotFound || piece.error() == v1::Conflict) co_return piece;
        let_go();
        if (piece.error() != v1::Offline) continue;
        // Refusals let the pauses grow up to ten minutes. A device that is away is looked for
        // every ten seconds, however long the pauses had become.
        pauses.reset();
        if (++times_away == 2) shown_.missed();  // once, and not where it comes back by itself
    }
}

// Fails with v1::Conflict where another file has its place.
Task<FolderResult<Bytes>> AwaitedFile::read_anew(std::uint64_t offset, std::size_t most) {
    folder_ = shown_.current.lock();
    if (!folder_) co_return std::unexpected(v1::Offline);
    const auto node = co_await find(*folder_, seen_.path);
    if (!node) co_return std::unexpected(node.error());
    // Has to come before the read, or the client would get the start of one file and the end of
    // another.
    if (!is_same(*node, seen_.attributes)) co_return std::unexpected(v1::Conflict);
    auto file = co_await folder_->open(node->node_id(), v1::FolderOpenRequest::Read);
    if (!file) co_return failure(file);
    contents_ = std::move(file->contents);
    co_return co_await contents_->read(offset, most);
}

void AwaitedFile::let_go() {
    contents_.reset();
    folder_.reset();
}

}  // namespace pelisto::folders
