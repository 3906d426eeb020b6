#pragma once

#include "folders/remote_folder.h"
#include "link/link_router.h"
#include "link/link_session.h"

#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <vector>

namespace pelisto::folders {

// Works on a folder that the device at the other end of a link shares. Each request has 30 seconds. First one
// is mounted:
//
//     FolderClient folder(link, *std::move(route));
//     const auto shares = co_await folder.shares();
//     const auto mounted = co_await folder.mount(shares->front().share_id(), true);
class FolderClient final : public RemoteFolder {
public:
    // The route is that of LinkFeature::Folder.
    FolderClient(std::shared_ptr<link::PeerLink> link, link::LinkRoute route)
        : link_(std::move(link)),
          route_(std::move(route)) {}

    // Which folders the device shares with this one.
    async::Task<FolderResult<std::vector<v1::FolderShare>>> shares();
    async::Task<FolderResult<void>> mount(std::string share, bool read_only);

    const std::string& root() const override { return root_; }
    async::Task<FolderResult<v1::FolderOpResult>> request(v1::FolderOpRequest operation) override;
    async::Task<FolderResult<OpenFile>> open(std::string node, v1::FolderOpenRequest::Mode mode) override;
    async::Task<FolderResult<std::unique_ptr<RemoteFile>>> attach(std::string handle) override;
    async::Task<FolderResult<void>> close_files() override;
    async::Task<> gone() override;

    // Tells the device that the folder is not needed any more.
    async::Task<FolderResult<void>> unmount();

private:
    template <class Answer, class Matches>
    async::Task<FolderResult<Answer>> ask(proto::Body request, Matches matches);
    template <class Answer, class Matches>
    async::Task<FolderResult<Answer>> next_matching(Matches matches);
    async::Task<std::optional<proto::Body>> next_message();
    async::Task<FolderResult<void>> stop(std::string handle);

    const std::shared_ptr<link::PeerLink> link_;
    link::LinkRoute route_;
    std::string session_;
    std::string root_;
    std::uint64_t last_number_ = 0;  // of a request
    std::set<std::string> open_;     // handles
};

}  // namespace pelisto::folders
