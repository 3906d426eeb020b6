/*
 * Takes the arrangement store through the trouble that an edit can meet on its way from the queue
 * to the cloud: outages, refusals, answers that prove nothing, other devices' changes, a newer
 * schema and a cache that can't be written. Each test is a coroutine that play() runs in virtual
 * time, on an Ada of its own with a cloud and a cache folder. It edits and synchronises the store,
 * bends the cloud's answers between the passes, and compares the store's view with the document in
 * the cloud. Time matters to the outcome, since a refusal or a missing map is believed only if it
 * is still there a minute later.
 */
#include "cloud/arrangement_store.h"

#include "base/file.h"
#include "base/testing.h"
#include "cloud/repository_testing.h"
#include "model/ids_testing.h"

#include <map>

#include <gmock/gmock.h>

namespace pelisto::cloud {
namespace {

using namespace std::chrono_literals;
using enum ArrangementSyncStatus;
using async::Task;
using model::Cell;
using model::device_id;
using model::Place;
using model::Unplace;
using pelisto::testing::LogCapture;
using pelisto::testing::TestFolder;
using pelisto::testing::UnwritableFolder;
using ::testing::ElementsAre;
using testing::failure_of;
using ::testing::IsEmpty;

using Tiles = std::map<DeviceId, Cell>;

// The store under test writes as the phone, which is how updated_by tells its writes from those of
// Ada::store(), signed by the desk. The numbers also name the documents: the watch's record is at
// "devices/" and the digits of 3.
const DeviceId kPhone = device_id(1);
const DeviceId kDesk = device_id(2);
const DeviceId kWatch = device_id(3);

// Method and path together, as the cloud names its requests. The tests pick by them what to
// refuse, hold or answer otherwise.
const std::string kRead = "GET documents/apps/pelisto/users/ada/arrangement/current";
const std::string kDevices = "GET documents/apps/pelisto/users/ada/devices";
const std::string kCommit = "POST documents:commit";

// Ada's phone, and all her other devices.
struct Ada {
    TestFolder folder;
    testing::TestFleet fleet;
    // Refers into fleet, so it has to be declared after it.
    small_cloud::SmallCloud& cloud = fleet.cloud();

    // As each run of the daemon does.
    Task<std::shared_ptr<ArrangementStore>> open() {
        // Each store gets the same folder and the same cloud, so a second one knows of the first
        // only what has reached the cache file.
        return ArrangementStore::open(fleet.device(), FileCache(folder.path()));
    }

    // As another device stores it.
    void store(const Tiles& tiles, std::uint32_t schema = 1) {
        // The first call stores revision 1, the next one 2. Only the writes made here are counted,
        // not those of the store under test.
        ArrangementFields fields = DeviceArrangement{.tiles = tiles, .revision = ++revision}.to_stored(kDesk);
        fields.schema = schema;
        fleet.put("arrangement/current", fields);
    }
    std::uint64_t revision = 0;

    Tiles stored() const {
        // No document reads as no tiles, the same as an empty map. Tests that care about the
        // difference look at the view or at the failure instead.
        const auto fields = json::read_text<DocumentFields>(fleet.stored("arrangement/current"));
        if (!fields) return {};
        return DeviceArrangement::from_stored(Document{.fields = *fields}.arrangement().value()).first.tiles;
    }
};

// A sleep of an hour costs no real time, and the clock stands still while there is work to do.
// That is why the tests can compare instants exactly.
void play(Task<> test) {
    async::Loop(async::Loop::Time::Virtual).run(std::move(test));
}

// Follows two edits through an outage, a restart and a map that has changed in the meantime.
Task<> edit_offline() {
    Ada ada;
    co_await ada.fleet.start(3);
    ada.store({{kDesk, {0, 0}}, {kWatch, {1, 0}}});
    auto store = co_await ada.open();
    EXPECT_TRUE(co_await store->sync_now());
    EXPECT_EQ(store->view().status, Synced);

    // Answers every request in the cloud's place. A bare 404 without the service's own error is
    // taken for a broken network, not for a map that is gone.
    ada.cloud.between = [](const small_cloud::Request&) {
        return std::optional(small_cloud::Response{.status = 404, .body = "{}"});
    };
    EXPECT_EQ(failure_of(co_await store->sync_now()), "NetworkUnavailable");
    EXPECT_EQ(store->view().arrangement.tiles.size(), 2) << "nobody has cleared it";
    ada.cloud.between = nullptr;

    ada.cloud.reachable = false;
    EXPECT_TRUE(co_await store->edit({Place{kPhone, {0, 0}}}));
    // The yield finishes first and the edit's task is given up while it waits for the disk. The
    // edit is in the queue by then and has to stay there, which the restart below confirms.
    const auto abandoned = co_await async::select(store->edit({Place{kPhone, {1, 0}}}), async::yield());
    EXPECT_EQ(abandoned.index(), 1) << "the caller goes before the disk is done";
    EXPECT_EQ(store->view().pending.size(), 2);
    EXPECT_EQ(failure_of(co_await store->sync_now()), "NetworkUnavailable");
    EXPECT_EQ(store->view().status, Offline);
    // The phone first pushes the desk out of (0, 0). Its move to (1, 0) then changes places with
    // the watch, since the phone has a place to give by now. So the watch is at (0, 0).
    const DeviceArrangement shown = store->view().arrangement;
    EXPECT_EQ(shown.tiles, (Tiles{{kPhone, {1, 0}}, {kWatch, {0, 0}}}));

    store = co_await ada.open();
    EXPECT_EQ(store->view().arrangement, shown);
    EXPECT_EQ(store->view().pending.size(), 2);

    // The phone takes the desk's place and goes on; in the other order the two would change places.
    ada.store({{kDesk, {0, 0}}, {kWatch, {5, 5}}});
    ada.cloud.reachable = true;
    EXPECT_TRUE(co_await store->sync_now());
    // Replayed on the new map, the second edit finds (1, 0) empty, because the watch is at (5, 5).
    // Nothing changes places this time, and the result differs from what was shown offline.
    const Tiles both{{kPhone, {1, 0}}, {kWatch, {5, 5}}};
    EXPECT_EQ(ada.stored(), both);
    EXPECT_EQ(store->view().arrangement.tiles, both);
    EXPECT_EQ(store->view().status, Diverged) << "than was shown here";
    EXPECT_EQ(store->view().updated_by, kPhone);

    // Diverged lasts until the next pass that finds cloud and view alike.
    EXPECT_TRUE(co_await store->sync_now());
    EXPECT_EQ(store->view().status, Synced);
    // The whole view has to come back from the cache, status and last writer included.
    const ArrangementView last = store->view();
    store = co_await ada.open();
    EXPECT_EQ(store->view(), last);
}

TEST(ArrangementStore, EditsMadeOfflineOutliveARestartAndArriveInOrder) {
    play(edit_offline());
}

// Has the cloud fail in one way per row and checks whether the waiting edit is kept or dropped.
// What counts is whether the edit itself was refused, and whether it was refused again later.
Task<> fail_to_send() {
    Ada ada;
    co_await ada.fleet.start(3);
    const auto store = co_await ada.open();
    struct Case {
        std::string request;
        std::string word;  // none: somebody else's page
        std::string expected;
        int status;
        int times;
        bool dropped;
    };
    // A failure to read the devices or the map says nothing about the edit, so it stays, and so it
    // does after a conflict. A refused commit costs the edit only if it is refused in both passes:
    // the last two rows differ in nothing but a second 400.
    const Case cases[] = {
        {kCommit, "PERMISSION_DENIED", "RuleDenied", 403, 20, true},  // while nothing is stored yet
        {kDevices, "UNAVAILABLE", "NetworkUnavailable", 503, 1, false},
        {kDevices, "", "NetworkUnavailable", 200, 1, false},
        {kDevices, "INVALID_ARGUMENT", "NetworkUnavailable", 400, 1, false},
        {kDevices, "PERMISSION_DENIED", "NetworkUnavailable", 403, 2, false},
        {kRead, "", "NetworkUnavailable", 200, 1, false},
        {kCommit, "ABORTED", "Conflict", 409, 5, false},
        {kCommit, "PERMISSION_DENIED", "RuleDenied", 403, 20, true},
        {kCommit, "INVALID_ARGUMENT", "Unexpected", 400, 1, false},
        {kCommit, "INVALID_ARGUMENT", "Unexpected", 400, 2, true},
    };
    int row = 0;
    for (const Case& each : cases) {
        const LogCapture log;
        const Tiles before = ada.stored();
        // Each row has a cell of its own, so that the edit always changes something and can be
        // told from what earlier rows stored.
        const Cell cell{0, ++row};
        co_await async::sleep(1min);  // no refusal of the last one counts here
        EXPECT_TRUE(co_await store->edit({Place{kPhone, cell}}));
        if (each.word.empty())
            ada.cloud.respond(each.request, {.status = each.status, .body = "<html>"});
        else
            ada.cloud.refuse(each.request, each.status, each.word, each.times);

        const std::string what = each.request + ' ' + each.expected;
        EXPECT_EQ(failure_of(co_await store->sync_now()), each.expected) << what;
        // The first refused pass leaves the edit in the queue. Only the same refusal a minute
        // later removes it.
        if (each.dropped) {
            EXPECT_EQ(store->view().pending.size(), 1) << what;
            co_await async::sleep(1min);  // a refusal that stands
            EXPECT_EQ(failure_of(co_await store->sync_now()), each.expected) << what;
        }
        EXPECT_EQ(ada.stored(), before) << what;
        EXPECT_EQ(store->view().pending.size(), each.dropped ? 0 : 1) << what;
        EXPECT_EQ(store->view().status, each.dropped ? Diverged : Pending) << what;
        EXPECT_EQ(log.contains("Dropped arrangement changes the service refused"), each.dropped) << what;
        // With the trouble over, an edit that was kept arrives now. One that was dropped must not
        // turn up after all.
        EXPECT_TRUE(co_await store->sync_now());
        EXPECT_EQ(ada.stored(), each.dropped ? before : (Tiles{{kPhone, cell}})) << what;
    }

    // New tokens that can't be kept, since the keyring is locked.
    EXPECT_TRUE(co_await store->edit({Unplace{kPhone}}));
    // The access token has run out after an hour, so the pass needs new ones. That they can't be
    // kept fails the pass, but the edit waits and arrives once they can.
    co_await async::sleep(1h);
    ada.fleet.tokens().broken = true;
    EXPECT_EQ(failure_of(co_await store->sync_now()), "CredentialStorage");
    ada.fleet.tokens().broken = false;
    EXPECT_TRUE(co_await store->sync_now());
    EXPECT_THAT(ada.stored(), IsEmpty());
}

TEST(ArrangementStore, KeepsEditsThatNobodyRefused) {
    play(fail_to_send());
}

// An edit can't be applied to a document that can't be read, and would block the queue for good if
// it were kept.
Task<> edit_what_is_no_map() {
    Ada ada;
    co_await ada.fleet.start(3);
    const auto store = co_await ada.open();
    // Text where the schema's number belongs.
    ada.fleet.put_fields("arrangement/current", {{"schema", documents::string("new")}});
    EXPECT_TRUE(co_await store->edit({Place{kPhone, {0, 0}}}));
    const LogCapture log;
    EXPECT_EQ(failure_of(co_await store->sync_now()), "InvalidData");
    EXPECT_EQ(store->view().pending.size(), 1);
    co_await async::sleep(1min);
    EXPECT_EQ(failure_of(co_await store->sync_now()), "InvalidData");
    EXPECT_TRUE(log.contains("Dropped arrangement changes the service refused error=\"InvalidData\""));
    EXPECT_EQ(store->view().status, Diverged);
}

TEST(ArrangementStore, DropsEditsOfAMapThatCannotBeRead) {
    play(edit_what_is_no_map());
}

// Whoever asks such a store can't tell from its answer whether it is in trouble.
Task<> edit_where_commits_are_answered_by_nothing() {
    Ada ada;
    co_await ada.fleet.start(3);
    const auto store = co_await ada.open();
    // Here the commit is carried out and only its answer is emptied, unlike with between, which
    // keeps the request from the cloud.
    ada.cloud.reword = [](const small_cloud::Request& request, small_cloud::Response& response) {
        if (request.name == kCommit) response.body = "{}";
    };
    // A removal has to be recognised as well, where the only proof is that the tile is no longer
    // in the map.
    for (const ArrangementOp& op : {ArrangementOp(Place{kPhone, {0, 0}}), ArrangementOp(Unplace{kPhone}),
                                    ArrangementOp(Place{kDesk, {1, 0}})}) {
        EXPECT_TRUE(co_await store->edit({op}));
        EXPECT_TRUE(co_await store->sync_now());
        EXPECT_EQ(store->view().status, Synced);
    }

    EXPECT_TRUE(co_await store->edit({Place{kPhone, {0, 0}}}));
    // The same empty answer, but now the commit never arrives. Reading the map shows that the edit
    // is missing, so the pass fails.
    ada.cloud.between = [](const small_cloud::Request& request) {
        const bool is_lost = request.name == kCommit;
        return is_lost ? std::optional(small_cloud::Response{.body = "{}"}) : std::nullopt;
    };
    // Failing for minutes on end doesn't drop the edit as a standing refusal would, since nobody
    // has refused it.
    for (int minute = 0; minute < 5; ++minute) {
        EXPECT_EQ(failure_of(co_await store->sync_now()), "NetworkUnavailable");
        co_await async::sleep(1min);
    }
    ada.cloud.between = nullptr;
    EXPECT_TRUE(co_await store->sync_now());
    EXPECT_EQ(ada.stored(), (Tiles{{kPhone, {0, 0}}, {kDesk, {1, 0}}}));

    // Another device changes the map before anybody has looked.
    EXPECT_TRUE(co_await store->edit({Place{kPhone, {2, 0}}}));
    // Runs after the commit is stored, so the other device's map replaces one that already has the
    // edit. That map lacks the desk, so the condition holds only once. The edit's tile is in both
    // maps: the queue has to end up empty, and the watch must not be overwritten.
    ada.cloud.reword = [&](const small_cloud::Request& request, small_cloud::Response& response) {
        if (request.name != kCommit) return;
        response.body = "{}";
        if (ada.stored().contains(kDesk)) ada.store({{kPhone, {2, 0}}, {kWatch, {3, 0}}});
    };
    EXPECT_TRUE(co_await store->sync_now());
    EXPECT_EQ(ada.stored(), (Tiles{{kPhone, {2, 0}}, {kWatch, {3, 0}}}));
    EXPECT_THAT(store->view().pending, IsEmpty());
}

TEST(ArrangementStore, LooksWhetherEditsWereStored) {
    play(edit_where_commits_are_answered_by_nothing());
}

// A map that is reported missing empties the view only if the service itself says so twice, a
// minute apart, with no sight of the map in between.
Task<> miss_the_map() {
    Ada ada;
    co_await ada.fleet.start(3);
    const auto store = co_await ada.open();
    EXPECT_TRUE(co_await store->sync_now()) << "a new account has none";
    const Tiles tiles{{kDesk, {0, 0}}, {kWatch, {1, 0}}};
    ada.store(tiles);
    EXPECT_TRUE(co_await store->sync_now());

    // An answer in between has it.
    for (int i = 0; i < 3; ++i) {
        ada.cloud.refuse(kRead, 404, "NOT_FOUND");
        EXPECT_EQ(failure_of(co_await store->sync_now()), "NotFound");
        EXPECT_EQ(store->view().arrangement.tiles, tiles);
        // Finding the map starts the count afresh. Without that, the second round's 404 would come
        // a minute after the first and clear the view.
        EXPECT_TRUE(co_await store->sync_now());
        co_await async::sleep(1min);
    }
    // Nor does an outage say anything of it, however long.
    for (const bool finds_nothing : {true, false}) {
        // First the map's 404 comes amid 503s for all else, then there are only 503s. Neither may
        // be taken for the service's word that the map is gone.
        ada.cloud.between = [=](const small_cloud::Request& request) {
            const bool is_missing = finds_nothing && request.name == kRead;
            return std::optional(small_cloud::Response{.status = is_missing ? 404 : 503, .body = "{}"});
        };
        for (int i = 0; i < 3; ++i) {
            EXPECT_EQ(failure_of(co_await store->sync_now()), "NetworkUnavailable");
            EXPECT_EQ(store->view().arrangement.tiles, tiles);
            co_await async::sleep(1min);
        }
    }
    ada.cloud.between = nullptr;

    // Now it is really gone. The first pass reports it and keeps the tiles, the second one accepts
    // it.
    ada.fleet.remove("arrangement/current");
    EXPECT_EQ(failure_of(co_await store->sync_now()), "NotFound");
    co_await async::sleep(1min);
    EXPECT_TRUE(co_await store->sync_now());
    EXPECT_THAT(store->view().arrangement.tiles, IsEmpty()) << "whoever made the cloud has removed all";

    ada.store(tiles);
    EXPECT_TRUE(co_await store->sync_now());
    // A map that is there and empty is an answer in itself, so one pass is enough.
    ada.store({});
    EXPECT_TRUE(co_await store->sync_now());
    EXPECT_THAT(store->view().arrangement.tiles, IsEmpty()) << "another device has cleared it";
}

TEST(ArrangementStore, MissesTheMapOnlyIfItIsGone) {
    play(miss_the_map());
}

// Lets others act at chosen points of a pass, by holding a request until the test has done its
// part.
Task<> change_meanwhile() {
    Ada ada;
    co_await ada.fleet.start(3);
    const auto store = co_await ada.open();
    EXPECT_TRUE(co_await store->edit({Place{kPhone, {0, 0}}}));
    // The pass has to get over these by trying again by itself, before it reports anything.
    ada.cloud.refuse(kRead, 403, "PERMISSION_DENIED");
    ada.cloud.refuse(kCommit, 403, "PERMISSION_DENIED", 2);
    EXPECT_TRUE(co_await store->sync_now()) << "neither refusal stands";

    // The store refuses what doesn't follow from its present document. That says nothing about the edit.
    EXPECT_TRUE(co_await store->edit({Place{kPhone, {0, 1}}}));
    auto reading = ada.cloud.hold(kRead);
    ada.cloud.refuse(kCommit, 403, "PERMISSION_DENIED");
    auto pass = store->sync_now();
    // Runs the pass until its request is held, without giving it up: it is awaited again further
    // down.
    co_await async::select(reading.arrived, pass);
    ada.store({{kWatch, {3, 3}}});
    reading.release.send({});

    // Edits made while others are on their way wait for the next pass.
    auto writing = ada.cloud.hold(kCommit);
    co_await async::select(writing.arrived, pass);
    EXPECT_TRUE(co_await store->edit({Place{kDesk, {1, 0}}, Place{kDesk, {2, 0}}}));
    writing.release.send({});
    EXPECT_TRUE(co_await pass);
    EXPECT_EQ(ada.stored(), (Tiles{{kPhone, {0, 1}}, {kWatch, {3, 3}}}));
    EXPECT_THAT(store->view().pending,
                ElementsAre(ArrangementOp(Place{kDesk, {1, 0}}), ArrangementOp(Place{kDesk, {2, 0}})));
    // Both edits go in the order in which they were made, so the desk ends at (2, 0).
    EXPECT_TRUE(co_await store->sync_now());
    EXPECT_EQ(ada.stored(), (Tiles{{kPhone, {0, 1}}, {kDesk, {2, 0}}, {kWatch, {3, 3}}}));
}

TEST(ArrangementStore, SendsWhatOthersChangeMeanwhile) {
    play(change_meanwhile());
}

// A map with a newer schema is shown but never written, since this version would lose what it
// doesn't know.
Task<> meet_a_newer_version() {
    Ada ada;
    co_await ada.fleet.start(3);
    const auto store = co_await ada.open();
    EXPECT_TRUE(co_await store->edit({Place{kPhone, {0, 0}}}));
    const Tiles tiles{{kWatch, {3, 3}}};
    ada.store(tiles, 2);
    const LogCapture log;
    // Compared as text, so that a change to fields other than the tiles would show too.
    const std::string stored = ada.fleet.stored("arrangement/current");
    EXPECT_EQ(failure_of(co_await store->sync_now()),
              "InvalidInput(\"arrangement schema is newer than this client\")");
    EXPECT_EQ(store->view().status, ReadOnly);
    EXPECT_EQ(store->view().arrangement.tiles, tiles);
    EXPECT_THAT(store->view().pending, IsEmpty());
    EXPECT_EQ((co_await store->edit({Unplace{kWatch}})).error(), ArrangementEditError::ReadOnly);
    // With the queue emptied there is nothing left to send, and reading alone succeeds.
    EXPECT_TRUE(co_await store->sync_now());
    EXPECT_EQ(ada.fleet.stored("arrangement/current"), stored);
}

TEST(ArrangementStore, LeavesWhatANewerVersionHasStored) {
    play(meet_a_newer_version());
}

// Takes the cache away in several ways: a folder that can't be written, then files with contents
// that are of no use.
Task<> lose_the_cache() {
    Ada ada;
    co_await ada.fleet.start(3);
    auto store = co_await ada.open();
    EXPECT_TRUE(co_await store->edit({Place{kPhone, {0, 0}}}));
    const std::string name = "fdee430d40bd57deeac186cd9790033d0f06f909a8806e7ce6e717ab7c7d5029.json";
    EXPECT_THAT(ada.folder.names(), ElementsAre(name)) << "the digest of \"ada\"";
    {
        const UnwritableFolder full(ada.folder.path());
        const LogCapture log;
        // Nobody calls sync_now() here. As the file can't keep the edit, edit() sends it to the
        // cloud itself before it reports success.
        EXPECT_TRUE(co_await store->edit({Place{kPhone, {1, 0}}}));
        EXPECT_TRUE(log.contains("Could not write the arrangement cache"));
        EXPECT_EQ(ada.stored(), (Tiles{{kPhone, {1, 0}}})) << "or it would go with the daemon";

        const ArrangementView before = store->view();
        ada.cloud.reachable = false;
        // With neither disk nor cloud to hold it, the edit is taken back, and the view is as it
        // was before.
        EXPECT_EQ((co_await store->edit({Place{kPhone, {2, 0}}})).error(), ArrangementEditError::NotKept);
        EXPECT_EQ(store->view().arrangement, before.arrangement);
        EXPECT_THAT(store->view().pending, IsEmpty());
        ada.cloud.reachable = true;
        EXPECT_TRUE(co_await store->sync_now());
        // One refusal is enough here, while an edit that is in the file would wait for a second
        // one.
        ada.cloud.refuse(kCommit, 400, "INVALID_ARGUMENT");
        EXPECT_EQ((co_await store->edit({Place{kPhone, {2, 0}}})).error(), ArrangementEditError::NotKept);
    }
    // The refusal of the withdrawn edit must not count against the next one. If it did, the
    // refusal below would be the second after a minute and would drop the edit, and (3, 0) would
    // never arrive.
    co_await async::sleep(1min);
    EXPECT_TRUE(co_await store->edit({Place{kPhone, {3, 0}}}));
    ada.cloud.refuse(kCommit, 400, "INVALID_ARGUMENT");
    EXPECT_FALSE(co_await store->sync_now());
    EXPECT_TRUE(co_await store->sync_now());
    store = co_await ada.open();
    EXPECT_EQ(store->view().arrangement.tiles, (Tiles{{kPhone, {3, 0}}}));
    // The time of the last write shows whether the file was touched. As run() makes a pass every
    // five seconds, writing an unchanged cache would never let the disk rest.
    const auto written = std::filesystem::last_write_time(ada.folder / name);
    EXPECT_TRUE(co_await store->sync_now());
    EXPECT_EQ(std::filesystem::last_write_time(ada.folder / name), written) << "nothing has changed";

    ArrangementState crowded;
    // More edits than a queue may have. All else in this state is empty, so the view is empty once
    // the queue is dropped.
    crowded.pending.assign(17, Unplace{kPhone});
    // The three fail at different stages: the first one parses and is too long, the second is cut
    // short, and the third isn't valid UTF-8, so it fails as early as the reading.
    const std::pair<std::string, std::string> broken[] = {
        {crowded.cache_text(), "Dropped an over-long arrangement queue from the cache"},
        {"{", "Ignored an unreadable arrangement cache"},
        {"\xff", "Could not read the arrangement cache"},
    };
    for (const auto& [text, warning] : broken) {
        EXPECT_TRUE(replace_file(ada.folder / name, text));
        const LogCapture log;
        store = co_await ada.open();
        EXPECT_TRUE(log.contains(warning));
        EXPECT_EQ(store->view(), ArrangementView());
    }
}

TEST(ArrangementStore, WorksWithoutItsCache) {
    play(lose_the_cache());
}

// Has run() do the synchronising, and watches through a subscription when and how often the view
// changes.
Task<> run_for_a_while() {
    Ada ada;
    co_await ada.fleet.start(3);
    const auto store = co_await ada.open();
    auto view = store->subscribe();
    store->show_offline();
    // Marks the offline view as seen, so that changed() below waits for the first pass of run().
    EXPECT_EQ(view.get_and_mark().status, Offline);
    async::Running<CloudFailure> running = async::start(store->run());
    co_await view.changed();
    EXPECT_EQ(store->view().status, Synced);

    const async::Instant start = async::MonoClock::now();
    ada.store({{kDesk, {1, 1}}, {kWatch, {2, 2}}});
    co_await view.changed();
    // Found by the next regular pass, as nothing tells the store of changes in the cloud.
    EXPECT_EQ(async::MonoClock::now() - start, 5s);
    co_await async::sleep(1min);
    // A dozen passes have gone by. Since they found the same map, no view was published.
    EXPECT_FALSE(view.has_changed());

    // A revoked device loses its place, here at once and in the cloud with the next edit.
    const model::DeviceRecord watch{kWatch, {.name = "Watch", .app_version = "1", .revoked = true}};
    // The desk isn't in this list at all and still keeps its place: only a revoked record takes a
    // tile away.
    store->set_devices({watch});
    EXPECT_EQ(store->view().arrangement.tiles, (Tiles{{kDesk, {1, 1}}}));
    // The store reads the devices from the cloud before it commits, so the record has to be
    // revoked there too for the watch to leave the stored map.
    ada.fleet.put("devices/" + model::digits(3), watch.fields);
    const async::Instant edited = async::MonoClock::now();
    EXPECT_TRUE(co_await store->edit({Place{kDesk, {0, 0}}}));
    while (store->view().status != Synced) co_await view.changed();
    // No virtual time has passed, so the edit has woken run() at once instead of waiting for the
    // next five seconds.
    EXPECT_EQ(async::MonoClock::now(), edited);
    EXPECT_EQ(ada.stored(), (Tiles{{kDesk, {0, 0}}}));

    // Ends run(), which otherwise goes on after failures. Awaiting it also makes sure that it is
    // done before the store goes.
    EXPECT_TRUE(co_await ada.fleet.session().sign_out());
    EXPECT_EQ(co_await running, CloudFailure::Unauthorized);
}

TEST(ArrangementStore, KeepsInStepUntilThePersonSignsOut) {
    play(run_for_a_while());
}

}  // namespace
}  // namespace pelisto::cloud
