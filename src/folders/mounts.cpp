/*
 * Shows folders of other devices on this computer, each by a WebDAV server of its own and a
 * bookmark that leads there. show_folders() checks the selections and gives a feature, whose run()
 * starts a server and keep_shown() for each of them. The server stays while links come and go:
 * follow() waits for the device and a link, mount() opens the folder over it, and show() puts it
 * into the server until the connection is gone. Errors go back the same way, up to the supervisor,
 * which calls follow().
 */
#include "folders/mounts.h"

#include "async/async.h"
#include "base/json.h"
#include "base/log.h"
#include "base/random.h"
#include "engine/files_error.h"
#include "engine/supervisor.h"
#include "folders/dav_server.h"
#include "folders/folder_client.h"
#include "link/link_feature.h"

#include <algorithm>
#include <chrono>
#include <set>
#include <utility>

namespace pelisto::folders {

using async::Task;
using engine::AccountContext;
using engine::EngineError;
using engine::EngineResult;
using json::field;
using model::DeviceRecord;
using Link = std::shared_ptr<link::PeerLink>;

constinit const json::Record MountSelection::json_table{
    "MountSelection",
    {field<&MountSelection::device>("device"), field<&MountSelection::share>("share"),
     field<&MountSelection::writable>("writable", json::defaulted)},
    json::refuse_unknown | json::only_object};

namespace {

using namespace std::chrono_literals;

constexpr std::string_view kTarget = "pelisto_desktop_platform::windows::folders";
constexpr model::KnownCapability kSharesFolders = "folder.host.v1";
constexpr Duration kBetweenBookmarks = 10s;  // until one can be written
constexpr Duration kFarewell = 2s;
constexpr Duration kBetweenUses = 100s;  // devices end links that nobody there has used for two minutes
constexpr Duration kOneUse = 2s;         // then people have their turn again
constexpr Duration kProven = 30s;        // a link that has carried the folder for so long wasn't lost by that

// ---- One folder ----

EngineError webdav_error(std::string_view error) {
    // The cause is told in the log alone, as the error that goes on has a fixed text.
    log::warn(kTarget, "Desktop WebDAV unavailable", {{"error", error}});
    return EngineError::Temporary("desktop WebDAV unavailable");
}

bool shares_folders(const std::vector<DeviceRecord>& devices, const model::DeviceId& id) {
    const auto device = std::ranges::find(devices, id, &DeviceRecord::id);
    // A device that is unknown, revoked or without the capability counts the same: it doesn't
    // share.
    return device != devices.end() && !device->fields.revoked && device->has(kSharesFolders);
}

// Whoever chooses one has nowhere else to look up its identifier.
std::string describe(const std::vector<v1::FolderShare>& shares) {
    std::string text;
    for (const v1::FolderShare& share : shares) {
        if (!text.empty()) text += ", ";
        text += share.display_name() + " = " + share.share_id();
    }
    return text;
}

// The identifier is taken by value, as it is needed again after the wait for the answer.
Task<EngineResult<v1::FolderShare>> find_share(FolderClient& folder, std::string id) {
    const auto shares = co_await folder.shares();
    if (!shares) {
        log::warn(kTarget, "Remote folder inventory unavailable",
                  {{"error", v1::FolderError_Name(shares.error())}});
        co_return std::unexpected(EngineError::Temporary("remote folder inventory unavailable"));
    }
    const auto share = std::ranges::find(*shares, id, &v1::FolderShare::share_id);
    if (share == shares->end()) {
        log::warn(kTarget, "The device has other folders than the one in folder_mounts",
                  {{"wanted", id}, {"folders", describe(*shares)}});
        // Not Temporary, as the failure above is: the device did answer, and the selection names
        // something that it doesn't offer.
        co_return std::unexpected(EngineError::LocalSetup("remote folder is not published to this device"));
    }
    co_return *share;
}

// A device doesn't know that its folder is shown here, and lets go of whoever asks for nothing. What it
// answers, if anything, doesn't matter.
Task<> stay_in_use(std::shared_ptr<FolderClient> folder) {
    // The first use is due after 100 seconds and not at once, since mounting has just used the
    // link.
    async::Interval uses(kBetweenUses, async::MonoClock::now() + kBetweenUses);
    for (;;) {
        co_await uses.tick();
        v1::FolderOpRequest request;
        // Asking for the attributes of the top folder changes nothing there.
        request.mutable_getattr()->set_node_id(folder->root());
        co_await async::with_timeout(kOneUse, folder->request(std::move(request)));
    }
}

// Whoever has a full disk may need the folder all the more: it is served, and bookmarked once there is room.
Task<> bookmark(const NetworkLocation& location) {
    // The failure is logged in the first round only, while the attempts go on every 10 seconds
    // until one succeeds.
    for (bool is_told = false;; is_told = true) {
        const auto installed = co_await location.install();
        if (installed) co_return;
        if (!is_told) {
            log::warn(kTarget, "Could not bookmark a remote folder",
                      {{"error", installed.error().message()}});
        }
        co_await async::sleep(kBetweenBookmarks);
    }
}

Task<EngineError> show(std::shared_ptr<FolderClient> folder, const v1::FolderShare& share, bool read_only,
                       DavServer& server, std::shared_ptr<Bookmarks> bookmarks) {
    // File managers may look at the place as soon as they see it.
    server.show(folder, read_only);
    // Port and token are those of the server, which outlasts the link, so the next link leads to
    // the same place. It has to live here, as bookmark() holds just a reference to it.
    const NetworkLocation location(std::move(bookmarks), {.port = server.port(),
                                                          .token = server.token(),
                                                          .share = share.share_id(),
                                                          .display_name = share.display_name()});
    // stay_in_use() never returns, so the two joined tasks don't end when the bookmark is written.
    // What ends the wait is the loss of the folder.
    co_await async::select(folder->gone(), async::join(bookmark(location), stay_in_use(folder)));
    co_return webdav_error("remote folder connection closed");
}

Task<EngineResult<void>> mount(MountSelection selection, Link link, DavServer& server,
                               std::shared_ptr<Bookmarks> bookmarks) {
    // Held until this function ends, so also during the farewell below.
    const link::LinkLease lease = link->lease();
    auto route = link->claim(link::LinkFeature::Folder, false);
    if (!route) co_return std::unexpected(EngineError(route.error()));

    const auto folder = std::make_shared<FolderClient>(link, *std::move(route));
    const auto share = co_await find_share(*folder, selection.share);
    if (!share) co_return std::unexpected(share.error());
    // Either side can forbid writing: a writable selection of a read-only share is mounted
    // read-only. The device and the server are both told this same value.
    const bool read_only = !selection.writable || share->read_only();
    const auto mounted = co_await folder->mount(selection.share, read_only);
    if (!mounted) {
        log::warn(kTarget, "Remote folder mount failed", {{"error", v1::FolderError_Name(mounted.error())}});
        co_return std::unexpected(EngineError::Temporary("remote folder mount failed"));
    }
    auto error = co_await show(folder, *share, read_only, server, std::move(bookmarks));
    // The connection may be gone already, so the farewell has a limit, and its outcome doesn't
    // replace the error that ended the folder.
    co_await async::with_timeout(kFarewell, folder->unmount());
    co_return std::unexpected(std::move(error));
}

// Ready once it is so. Says no where the account's devices are told no more.
Task<bool> sharing(async::WatchReader<std::vector<DeviceRecord>> devices, model::DeviceId id, bool shares) {
    // The list is marked as seen when it is read, so a change that comes before the wait below
    // still ends it.
    while (shares_folders(devices.get_and_mark(), id) != shares) {
        const bool changed = co_await devices.changed();
        if (!changed) co_return false;
    }
    co_return true;
}

// The folder goes with its link, and comes back with the next one. Only where links break as soon as they are
// asked for it does that need a pause.
Task<EngineResult<void>> follow(AccountContext account, MountSelection selection, DavServer& server,
                                std::shared_ptr<Bookmarks> bookmarks) {
    const model::DeviceId& device = selection.device;
    while (co_await sharing(account.devices, device, true)) {
        if (!account.link) {
            co_return std::unexpected(EngineError::LocalSetup("WebDAV requires the peer-to-peer link"));
        }
        // Without the first of the two, this would go on waiting for a link to a device that has
        // stopped sharing meanwhile.
        auto event =
            co_await async::select(sharing(account.devices, device, false), account.link->wait_for(device));
        // True means that the device shares no more, so the wait for it begins again. False means
        // that the list of devices has ended, which leads to the error at the end.
        if (event.index() == 0 && std::get<0>(event)) continue;
        if (event.index() == 0) break;
        const auto link = std::get<1>(std::move(event));
        if (!link) co_return std::unexpected(EngineError(link.error()));

        const async::Instant start = async::MonoClock::now();
        auto ended = co_await mount(selection, *link, server, bookmarks);
        // With the link still there, it was something else that failed, such as a missing share,
        // and trying again at once would meet the same.
        if ((*link)->is_open()) co_return ended;
        // A link that broke after 5 seconds is reported as closed, which leaves the next attempt
        // to the supervisor. After 45 seconds the loop just waits for the next link.
        if (async::MonoClock::now() - start < kProven) {
            co_return std::unexpected(EngineError(link::LinkError::Closed));
        }
    }
    co_return std::unexpected(EngineError::Temporary("account fleet ended"));
}

EngineResult<DavServer> start_server(const AccountContext& account, const model::DeviceId& device,
                                     std::shared_ptr<DavWriter> writer) {
    auto token = engine::files::random_id();
    if (!token) return std::unexpected(RandomError());
    // The function is kept by the server and outlives this call, so it has its own copies of the
    // link and the device. Without a link it does nothing; follow() reports that.
    auto server = DavServer::bind(*std::move(token), std::move(writer), [link = account.link, device] {
        if (link) link->want(device);
    });
    if (!server) return std::unexpected(webdav_error(server.error().message()));
    return *std::move(server);
}

// While the device comes and goes, the server stays, and so do the programs that stand in the folder.
Task<> keep_shown(AccountContext account, MountSelection selection, DavServer server,
                  std::shared_ptr<Bookmarks> bookmarks) {
    const engine::FeatureSupervisor supervisor(account.comeback);
    // The server and the supervision run side by side, and the end of either ends both. follow()
    // gets a reference to the server, which stays in this frame over all attempts.
    co_await async::select(server.run(), supervisor.supervise(std::string(selection.device.text()), [&] {
        return follow(account, selection, server, bookmarks);
    }));
}

// ---- All of them ----

// Ends when none of them can be shown any more.
Task<EngineResult<void>> run(AccountContext account, std::vector<MountSelection> selections,
                             std::shared_ptr<Bookmarks> bookmarks) {
    // All servers share one writer.
    const auto writer = std::make_shared<DavWriter>(std::string(account.local.id.text()));
    async::TaskSet<> mounts;
    for (const MountSelection& selection : selections) {
        auto server = start_server(account, selection.device, writer);
        // One server that can't start ends the run for all selections, not just for its own.
        if (!server) co_return std::unexpected(server.error());
        mounts.spawn(keep_shown(account, selection, *std::move(server), bookmarks));
    }
    while (mounts.size() > 0) co_await mounts.next();
    co_return std::unexpected(EngineError::LocalSetup("WebDAV mount ended"));
}

}  // namespace

EngineResult<engine::AccountFeature> show_folders(const model::DeviceId& local,
                                                  std::vector<MountSelection> selections,
                                                  std::shared_ptr<Bookmarks> bookmarks) {
    // This device is in the set from the start, so one failed insertion below covers both a
    // selection of this device and a second one of another.
    std::set<model::DeviceId> devices{local};
    for (const MountSelection& selection : selections) {
        const bool has_share = is_opaque_id(selection.share);
        if (!has_share || !devices.insert(selection.device).second) {
            log::error(kTarget, "folder_mounts has an entry that can't be shown",
                       {{"device", selection.device.text()},
                        {"error", has_share ? "the device is this one, or there twice"
                                            : "the share isn't an identifier"}});
            // A single bad entry refuses them all, before any server is started.
            return std::unexpected(EngineError::LocalSetup("invalid Windows folder selection"));
        }
    }
    // Each run gets copies of the selections and the bookmarks, so the feature can be run more
    // than once.
    return engine::AccountFeature{
        .name = "desktop-webdav",
        .run = [selections = std::move(selections), bookmarks = std::move(bookmarks)](
                   AccountContext account) { return run(std::move(account), selections, bookmarks); }};
}

}  // namespace pelisto::folders
