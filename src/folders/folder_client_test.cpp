/*
 * Runs a folder client against a simulated host on a second device, in virtual time and over a
 * line whose delay and speed a test can set. The first tests talk to the client itself: normal
 * work, answers that don't fit the question, silence and slow lines. The later ones put a DAV
 * server in front of it and send HTTP requests, while a connection breaks or other requests change
 * the folder, at a moment that moves on with each round. Pair outlives the Sites built on it, so
 * what a broken round leaves on the host is still there for the next.
 */
#include "folders/folder_client.h"

#include "folders/dav_client_testing.h"
#include "folders/dav_server.h"
#include "folders/folder_host_testing.h"
#include "link/devices_testing.h"
#include "link/link_feature.h"
#include "proto/stream_header.h"

#include <gmock/gmock.h>

namespace pelisto::folders {
namespace {

using namespace std::chrono_literals;
using async::Task;
using link::testing::LinkedDevices;
using testing::FolderHost;
using Header = v1::FolderFrameHeader;

// Two devices with a link between them. The second one shares a folder.
struct Pair {
    explicit Pair(const LinkedDevices::Network::Line& line) : devices(2, line) {}
    static Task<std::unique_ptr<Pair>> make(LinkedDevices::Network::Line line = {.delay = 5ms}) {
        auto pair = std::make_unique<Pair>(line);
        pair->one = co_await pair->devices.join(1);
        pair->other = co_await pair->devices.join(2, {testing::kSharesFolders});
        pair->host = std::make_unique<FolderHost>(pair->other);
        co_await pair->connect();
        co_return pair;
    }
    // Replaces the link, also after the old one was closed: Site::connect() comes back here for
    // the next one.
    Task<> connect() { link = (co_await one->ensure_connected(LinkedDevices::id(2), false)).value(); }
    // Takes the folder route of the current link, so a client made before another connect() stays
    // with the old link.
    FolderClient claim() const { return {link, link->claim(link::LinkFeature::Folder, false).value()}; }

    // Declared first and so destroyed last: the link, the host and the sessions below go before
    // the network under them.
    LinkedDevices devices;
    std::shared_ptr<link::LinkSession> one;
    std::shared_ptr<link::LinkSession> other;
    std::unique_ptr<FolderHost> host;
    std::shared_ptr<link::PeerLink> link;
};

void run(Task<> task) {
    // In virtual time a wait of 30 seconds or a minute costs nothing, and durations can be
    // compared exactly.
    async::Loop loop(async::Loop::Time::Virtual);
    loop.run(std::move(task));
}

// The parent is the root that mounting has given the client, so the folder has to be mounted
// first.
v1::FolderOpRequest lookup(const RemoteFolder& folder, const std::string& name) {
    v1::FolderOpRequest request;
    request.mutable_lookup()->set_parent_node_id(folder.root());
    request.mutable_lookup()->set_name(name);
    return request;
}

Task<> work() {
    const auto pair = co_await Pair::make();
    FolderHost& host = *pair->host;
    host.folder.add("", "a", "text");
    FolderClient folder = pair->claim();
    const auto shares = co_await folder.shares();
    EXPECT_EQ(shares->front().display_name(), "Fotoğraflar");
    const auto mounted = co_await folder.mount(shares->front().share_id(), false);
    EXPECT_TRUE(mounted);
    EXPECT_EQ(folder.root(), host.folder.root());

    const auto missing = co_await folder.request(lookup(folder, "b"));
    EXPECT_EQ(missing.error(), v1::NotFound);
    const auto found = co_await folder.request(lookup(folder, "a"));
    auto file = co_await folder.open(found->attrs().node_id(), v1::FolderOpenRequest::Read);
    EXPECT_EQ(file->attributes.size(), 4);
    // From offset 1, up to 100 bytes of "text" are the three of "ext". Offset 4 is the end of the
    // file, which gives an empty success and no error.
    const auto text = co_await file->contents->read(1, 100);
    EXPECT_EQ(text_of(*text), "ext");
    const auto end = co_await file->contents->read(4, 100);
    EXPECT_TRUE(end->empty());

    file = co_await folder.open(found->attrs().node_id(), v1::FolderOpenRequest::Write);
    const Bytes large(proto::kLargestPayload, 'x');
    // Two full payloads, the second at 1 << 20 = 1048576, have to join without gap or overlap to
    // make the 2 << 20 bytes expected below.
    for (const std::uint64_t offset : {0, 1 << 20}) {
        const auto written = co_await file->contents->write(offset, large);
        EXPECT_TRUE(written);
    }
    EXPECT_EQ(host.folder.text("a"), std::string(2 << 20, 'x'));

    const auto created = co_await folder.create(folder.root(), "b", 0600);
    EXPECT_TRUE(created);
    {
        // Dropped at the end of this block after 1 ms, while question and answer take 5 ms each.
        // The host may open the file all the same, and then its handle has to be closed though
        // nobody has received it.
        const auto given_up =
            async::start(folder.open(found->attrs().node_id(), v1::FolderOpenRequest::Read));
        co_await async::sleep(1ms);  // the answer needs ten
    }
    co_await async::sleep(1s);
    // Of four files opened, the first reader was replaced by assignment and the last was given up.
    // The writer of "a" and the new "b" are still held.
    EXPECT_EQ(host.folder.open_files.size(), 2) << "two have no user any more";
    co_await folder.unmount();
    co_await async::sleep(1s);
    EXPECT_TRUE(host.sessions.empty());
}

TEST(FolderClient, WorksOverALink) {
    run(work());
}

Task<> doubt() {
    const auto pair = co_await Pair::make();
    FolderHost& host = *pair->host;
    host.folder.add("", "a", "text");
    FolderClient folder = pair->claim();
    for (const auto& lie : std::vector<std::function<void(v1::FolderMountState&)>>{
             [](auto& state) { state.set_read_only(false); },
             [](auto& state) { state.set_root_node_id("top"); },
             [](auto& state) { state.set_error(static_cast<v1::FolderError>(40)); },
         }) {
        // One client goes through all the lies, so a refused mount must not keep it from mounting
        // again. The mount asks for read-only, which the first lie denies.
        host.lie_of_mount = lie;
        const auto mounted = co_await folder.mount(std::string(FolderHost::kShare), true);
        EXPECT_EQ(mounted.error(), v1::ProtocolError);
    }
    host.lie_of_mount = nullptr;
    // The lookup below needs a true root, so the folder is mounted once more without a lie.
    co_await folder.mount(std::string(FolderHost::kShare), true);

    const auto node = (co_await folder.request(lookup(folder, "a")))->attrs().node_id();
    for (const auto& lie : std::vector<std::function<void(v1::FolderOpenResult&)>>{
             [](auto& result) { result.clear_attrs(); },
             [](auto& result) { result.set_handle_id(std::string(32, 'A')); },
         }) {
        host.lie_of_open = lie;
        const auto opened = co_await folder.open(node, v1::FolderOpenRequest::Read);
        EXPECT_EQ(opened.error(), v1::ProtocolError);
    }
    host.lie_of_open = nullptr;

    // Each of these spoils one thing in the answer to a read of 4 bytes at offset 0: another
    // offset, 5 bytes where 4 were asked for, another sequence number, or a failure with no
    // payload to explain it.
    for (const auto& lie : std::vector<std::function<void(Header&)>>{
             [](auto& header) { header.set_offset(1); },
             [](auto& header) { header.set_payload_bytes(5); },
             [](auto& header) { header.set_seq(1); },
             [](auto& header) {
                 header.set_kind(Header::Failed);
                 header.set_payload_bytes(0);
             },
         }) {
        host.lie_of_frame = lie;
        // Opened anew for each lie, because a file whose contents have once lied can't be used
        // further.
        const auto file = co_await folder.open(node, v1::FolderOpenRequest::Read);
        const auto text = co_await file->contents->read(0, 4);
        EXPECT_EQ(text.error(), v1::ProtocolError);
        // The lie is still in force. Offline instead of a second ProtocolError shows that the
        // contents are given up after the first false frame.
        const auto again = co_await file->contents->read(0, 4);
        EXPECT_EQ(again.error(), v1::Offline);
    }
}

TEST(FolderClient, BelievesNoLies) {
    run(doubt());
}

Task<> wait_in_vain() {
    const auto pair = co_await Pair::make();
    FolderClient folder = pair->claim();
    co_await folder.mount(std::string(FolderHost::kShare), true);
    // Created while the host still answers; otherwise this would time out itself, and there would
    // be no contents to read from below.
    const auto file = co_await folder.create(folder.root(), "b", 0600);
    pair->host->is_silent = true;
    async::Instant start = async::MonoClock::now();
    const auto late = co_await folder.request(lookup(folder, "a"));
    EXPECT_EQ(late.error(), v1::Timeout);
    EXPECT_EQ(async::MonoClock::now() - start, 30s);
    // Measured anew: reading contents has a limit of 30 seconds of its own, apart from that of
    // requests.
    start = async::MonoClock::now();
    const auto read = co_await file->contents->read(0, 1);
    EXPECT_EQ(read.error(), v1::Timeout);
    EXPECT_EQ(async::MonoClock::now() - start, 30s);

    // With the link gone, the same request that ran into Timeout above has to fail as Offline.
    pair->link->close();
    co_await folder.gone();
    const auto offline = co_await folder.request(lookup(folder, "a"));
    EXPECT_EQ(offline.error(), v1::Offline);
}

TEST(FolderClient, DoesNotWaitForEver) {
    run(wait_in_vain());
}

Task<> be_slow() {
    // At 20,000 bytes a second a payload of 1 MiB takes about 52 seconds, once to write and once
    // to read. Each is longer than the 30 seconds that a silent device gets, so slow progress must
    // not count as silence.
    const auto pair = co_await Pair::make({.delay = 5ms, .bytes_a_second = 20'000});
    FolderClient folder = pair->claim();
    co_await folder.mount(std::string(FolderHost::kShare), false);
    const auto file = co_await folder.create(folder.root(), "a", 0600);
    const auto written = co_await file->contents->write(0, Bytes(proto::kLargestPayload, 'x'));
    EXPECT_TRUE(written);
    const auto read = co_await file->contents->read(0, proto::kLargestPayload);
    EXPECT_EQ(read->size(), proto::kLargestPayload);
    EXPECT_GT(async::MonoClock::now() - async::Instant(), 100s);
}

TEST(FolderClient, HasTimeForSlowLines) {
    run(be_slow());
}

// The folder as programs of this machine find it, over a new link.
struct Site {
    static Task<std::unique_ptr<Site>> open(Pair& pair) {
        auto site = std::make_unique<Site>();
        co_await site->connect(pair);
        co_return site;
    }
    // Can be called again on a running Site: the server keeps its port and token and is shown a
    // new client over the new link. Mounting comes before show(), so that the server gets a folder
    // whose root is known.
    Task<> connect(Pair& pair) {
        co_await pair.connect();
        folder = std::make_shared<FolderClient>(pair.link,
                                                pair.link->claim(link::LinkFeature::Folder, false).value());
        co_await folder->mount(std::string(FolderHost::kShare), false);
        server.show(folder, false);
    }
    // `rest` follows the Host line directly and brings its own headers, the empty line and the
    // body. For a DELETE without further headers it is just "\r\n", which ends the head. An empty
    // name asks for the top folder.
    Task<std::string> ask(const std::string& method, const std::string& rest,
                          const std::string& name = "a") const {
        return testing::ask(testing::connect_to(server.port()),
                            method + " /" + server.token() + '/' + name + " HTTP/1.1\r\nHost: 127.0.0.1:" +
                                std::to_string(server.port()) + "\r\n" + rest);
    }

    std::shared_ptr<FolderClient> folder;
    DavServer server =
        DavServer::bind(std::string(32, 'a'), std::make_shared<DavWriter>("this computer")).value();
    // Declared after the server, so the task is destroyed before the server that it runs on.
    async::Running<void> serving = async::start(server.run());
};

// Stores "new", and so long after the beginning ends the link. Whether it was stored in time. A client that
// has said that there is more to come leaves then.
Task<bool> store_for(Pair& pair, Duration time, int length = 3) {
    const auto site = co_await Site::open(pair);
    // With a length of 4 the body "new" is one byte short, so the server waits for more and can't
    // finish the upload.
    auto storing =
        async::start(site->ask("PUT", "Content-Length: " + std::to_string(length) + "\r\n\r\nnew"));
    // Running out of time ends the wait but not the request, which goes on until stop().
    const auto answer = co_await async::with_timeout(time, storing);
    storing.stop();
    // The link stays up for another second here, so that the server can notice the lost client and
    // remove its draft from the device.
    if (length > 3) co_await async::sleep(1s);
    pair.link->close();
    co_await async::sleep(1s);
    // 204 is the answer for a file that was replaced, so "a" has to exist before this is called.
    co_return answer && answer->contains(" 204 ");
}

Task<> break_everywhere() {
    const auto pair = co_await Pair::make();
    testing::MemoryFolder& folder = pair->host->folder;
    folder.add("", "a", "old");
    co_await store_for(*pair, 1s, 4);
    EXPECT_EQ(folder.text("a"), "old");
    // The top folder and "a": the draft of the upload that broke off is gone.
    EXPECT_EQ(folder.nodes.size(), 2);

    bool is_stored = false;
    // Steps of 4 ms are shorter than the 5 ms that a message travels, so the link ends between the
    // steps of an upload too, until one gets its answer in time.
    for (Duration time{}; !is_stored; time += 4ms) {
        is_stored = co_await store_for(*pair, time);
        const std::string text = folder.text("a").value_or("none");
        // "new" is right even without an answer, since the link can end after the file was moved
        // into place and before anybody is told. "old" after a 204 would be a loss, and "none" a
        // gap between the two files.
        EXPECT_TRUE(text == "new" || (text == "old" && !is_stored)) << text;
    }
    // Drafts can stay behind where the link ended before they could be discarded. This Site has no
    // upload under way, so the listing takes any draft of its writer for a leftover and removes
    // it.
    const auto site = co_await Site::open(*pair);
    co_await site->ask("PROPFIND", "Depth: 1\r\n\r\n", "");
    co_await async::sleep(1s);
    EXPECT_EQ(folder.nodes.size(), 2) << "What a lost link has left goes when somebody looks.";
}

TEST(FolderClient, LeavesTheOldFileOrTheNewOneWhereverItBreaks) {
    run(break_everywhere());
}

using Break = std::function<void(Pair& pair, Site& site)>;

// What a client takes for the file, when that happens so long after the beginning.
Task<std::optional<std::string>> read_until(Pair& pair, Duration time, const Break& breaks) {
    const auto site = co_await Site::open(pair);
    auto reading = async::start(site->ask("GET", "User-Agent: gvfs/1.50.3\r\nAccept-Encoding: gzip\r\n\r\n"));
    // When the time is up the request goes on, so that the client's view of the break can be
    // awaited below.
    auto answer = co_await async::with_timeout(time, reading);
    breaks(pair, *site);
    if (!answer) answer = co_await reading;
    // The Pair is used again in the next round, which couldn't mount with a silent host.
    pair.host->is_silent = false;
    pair.link->close();
    co_return testing::download(*answer);
}

Task<> read_while_it_breaks() {
    const auto pair = co_await Pair::make({.delay = 5ms, .bytes_a_second = 10'000'000});
    // 2,097,161 bytes take about 210 ms at this speed. Steps of 20 ms therefore break the transfer
    // in at least ten places, which the count at the end checks.
    const std::string film((2 << 20) + 9, 'x');
    pair->host->folder.add("", "a", film);
    const Break link_ends = [](Pair& all, Site&) { all.link->close(); };
    const Break device_falls_silent = [](Pair& all, Site&) { all.host->is_silent = true; };
    const Break pelisto_ends = [](Pair&, Site& site) {
        // The task runs on the server, so it stops first. The server then moves into a local
        // object and is destroyed with it at the end of this function.
        site.serving.stop();
        const DavServer closed = std::move(site.server);
    };
    for (const Break& breaks : {link_ends, device_falls_silent, pelisto_ends}) {
        int broken = 0;
        for (std::optional<std::string> got; !got; ++broken) {
            got = co_await read_until(*pair, broken * 20ms, breaks);
            // Failing visibly is allowed, and so is the whole film. A shorter text that passes for
            // a complete download is not.
            EXPECT_TRUE(!got || *got == film) << got->size();
        }
        EXPECT_GT(broken, 10);
    }
}

TEST(FolderClient, GivesNoPieceForTheWholeFileWhereverItBreaks) {
    run(read_while_it_breaks());
}

// KIO 6 can't be told that the rest is missing.
Task<> read_over_two_links() {
    const auto pair = co_await Pair::make({.delay = 5ms, .bytes_a_second = 10'000'000});
    const std::string film((2 << 20) + 9, 'x');
    pair->host->folder.add("", "a", film);
    int mended = 0;
    std::optional<std::string> early;
    for (Duration time{}; !early; time += 20ms) {
        const auto site = co_await Site::open(*pair);
        auto reading = async::start(site->ask("GET", "User-Agent: Mozilla/5.0 KIO/6.13\r\n\r\n"));
        early = co_await async::with_timeout(time, reading);
        pair->link->close();
        // Longer than the 30 seconds of a request, so the reader has to outlast a failed one and
        // still be waiting when the next link comes.
        co_await async::sleep(1min);
        co_await site->connect(*pair);
        const auto got = testing::download(early ? *early : co_await reading);
        EXPECT_TRUE(!got || *got == film) << got->size();
        // Counts the rounds in which the file was whole although the link ended before the answer
        // was complete.
        if (got && !early) ++mended;
    }
    EXPECT_GT(mended, 5) << "At the beginning it can still be refused.";
}

TEST(FolderClient, GivesTheRestOfAFileOverTheNextLink) {
    run(read_over_two_links());
}

// Shifts the start of one task among several that are joined.
Task<std::string> after(Duration time, Task<std::string> task) {
    co_await async::sleep(time);
    co_return co_await std::move(task);
}

// Whoever moves the folder away takes along what it was told of, and removes the rest.
Task<> list_while_it_changes() {
    const auto pair = co_await Pair::make();
    testing::MemoryFolder& folder = pair->host->folder;
    // With "a", "b" and the leftover these make 303 entries, more than two pages of 128, so
    // changes can fall between the pages of one listing.
    for (int i = 100; i < 400; ++i) folder.add("", std::to_string(i), "");
    const auto site = co_await Site::open(*pair);
    // The listing starts between 0 and 190 ms, and so before, amid and after the changes, which
    // begin at 50 and 90 ms and are given up at 100 ms.
    for (Duration time{}; time < 200ms; time += 10ms) {
        folder.add("", "a", "old");
        folder.add("", "b", "old");
        folder.add("", ".pelisto-this computer-900", "left by a lost link");
        const auto [listed, stored, removed, given_up] = co_await async::join(
            after(time, site->ask("PROPFIND", "Depth: 1\r\n\r\n", "")),
            after(50ms, site->ask("PUT", "Content-Length: 3\r\n\r\nnew")),
            after(90ms, site->ask("DELETE", "\r\n", "b")),
            async::with_timeout(100ms, site->ask("PUT", "Content-Length: 9\r\n\r\nnew", "c")));
        for (int i = 100; i < 400; ++i) {
            const std::string name = '>' + std::to_string(i) + '<';
            // The first and the last place of the name must be the same: listed once, neither lost
            // nor doubled by a change between pages.
            EXPECT_TRUE(listed.contains(name) && listed.find(name) == listed.rfind(name)) << name << time;
        }
        EXPECT_THAT(stored, ::testing::HasSubstr(" 204 "));
        EXPECT_THAT(removed, ::testing::HasSubstr(" 204 "));
        co_await async::sleep(1s);
        // 300 numbered files, "a" and the top folder. "b" was deleted, "c" was never finished, and
        // the listing has removed the leftover.
        EXPECT_EQ(folder.nodes.size(), 302) << "with the top folder and what was stored";
        folder.discard(folder.root(), "a");
    }
}

TEST(FolderClient, HidesNothingOfAFolderThatChanges) {
    run(list_while_it_changes());
}

}  // namespace
}  // namespace pelisto::folders
