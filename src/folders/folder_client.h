#pragma once

#include "async/async.h"
#include "folders/farewells.h"
#include "folders/remote_folder.h"
#include "link/link_router.h"
#include "link/link_session.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace pelisto::folders {

// Works on a folder that the device at the other end of a link shares. Each request has 30 seconds from when
// it is sent; others wait for their turn. First one is mounted:
//
//     FolderClient folder(link, *std::move(route));
//     const auto shares = co_await folder.shares();
//     const auto mounted = co_await folder.mount(shares->front().share_id(), true);
class FolderClient final : public RemoteFolder {
public:
    // The route is that of LinkFeature::Folder.
    FolderClient(std::shared_ptr<link::PeerLink> link, link::LinkRoute route);

    // Which folders the device shares with this one.
    async::Task<FolderResult<std::vector<v1::FolderShare>>> shares();
    async::Task<FolderResult<void>> mount(std::string share, bool read_only);

    // Tells the device that the folder is not needed any more.
    async::Task<FolderResult<void>> unmount();

    const std::string& root() const override { return root_; }
    async::Task<FolderResult<v1::FolderOpResult>> request(v1::FolderOpRequest operation) override;
    async::Task<FolderResult<OpenFile>> open(std::string node, v1::FolderOpenRequest::Mode mode) override;
    async::Task<FolderResult<OpenFile>> create(std::string parent, std::string name,
                                               std::uint32_t mode) override;
    void discard(std::string parent, std::string name) override;

    // Ready once the device has left, or shares it no more. What is still asked then fails at once.
    async::CancelToken::Cancelled gone() const { return gone_.cancelled(); }

private:
    struct Question {
        std::function<bool(const proto::Body& message)> is_answer;
        async::Reply<proto::Body> reply;
    };

    template <class Answer>
    async::Task<FolderResult<Answer>> ask(proto::Body request, std::function<bool(const Answer&)> is_answer);
    template <class Answer, class Request>
    async::Task<FolderResult<Answer>> ask_in_session(Request request);
    async::Task<FolderResult<OpenFile>> attach(std::string handle, v1::FolderAttrs attributes);
    v1::FolderStop stop(std::string handle) const;
    async::Task<> read_messages(link::LinkRoute route);

    const std::shared_ptr<link::PeerLink> link_;
    const async::CancelToken gone_;
    std::string session_;
    std::string root_;
    std::uint64_t last_number_ = 0;  // of a request

    async::Mutex asking_;
    std::optional<Question> question_;  // the latest, also when whoever asked has gone

    const std::shared_ptr<Farewells> farewells_ = std::make_shared<Farewells>();
    async::Running<void> saying_farewell_;
    async::Running<void> reader_;
};

}  // namespace pelisto::folders
