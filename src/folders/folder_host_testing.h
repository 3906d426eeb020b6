#pragma once

#include "async/async.h"
#include "folders/memory_folder_testing.h"
#include "link/feature_subscription.h"
#include "link/link_session.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace pelisto::folders::testing {

// The capability with which a device takes the streams of its files.
inline constexpr model::KnownCapability kSharesFolders = "folder.host.v1";

// A device that shares a folder over its links, for as long as it is there. Its identifier is kShare.
struct FolderHost {
    static constexpr std::string_view kShare = "0000000000000000000000000000cafe";

    explicit FolderHost(std::shared_ptr<link::LinkSession> session);

    MemoryFolder folder;
    bool read_only = false;
    std::vector<std::string> sessions{};  // that are mounted
    bool is_silent = false;               // answers nothing any more

    // May change what is said, to lie.
    std::function<void(v1::FolderMountState& state)> lie_of_mount{};
    std::function<void(v1::FolderOpenResult& result)> lie_of_open{};
    std::function<void(v1::FolderFrameHeader& header)> lie_of_frame{};

private:
    async::Task<> share(std::shared_ptr<link::LinkSession> session);
    async::Task<> serve(link::FeatureLink peer);
    async::Task<> serve_file(link::DataStream stream);
    async::Task<std::vector<proto::Body>> answer(proto::Body message);

    async::TaskSet<> streams_;
    async::Running<void> sharing_;
};

}  // namespace pelisto::folders::testing
