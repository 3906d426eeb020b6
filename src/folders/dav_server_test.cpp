/*
 * Drives a DavServer over real loopback connections against a folder kept in memory, and judges it
 * by the bytes that clients receive and by what is left in that folder. A test calls serve(),
 * which binds a server and starts run() on the fixture's loop, then speaks to it as GVfs, KDE,
 * davfs or rclone would, since answers depend on the program's name. The loop's time is virtual
 * and held still: it moves in wait(), in late_status() and where a test lifts the hold itself, so
 * hours cost nothing and limits can be checked to the second. The folder's hooks `trouble` and
 * `lie` make the device fail at a chosen question or alter what it tells. Many tests repeat a
 * request with the first, second, third question failing, and so on, until a run gets through
 * without meeting the failure.
 */
#include "folders/dav_server.h"

#include "async/async.h"
#include "base/text.h"
#include "folders/dav_client_testing.h"
#include "folders/memory_folder_testing.h"

#include <filesystem>

#include <gmock/gmock.h>
#include <sys/socket.h>

namespace pelisto::folders {
namespace {

using namespace std::literals;
using async::Task;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::Not;
using ::testing::StartsWith;

constexpr std::string_view kToken = "0123456789abcdef0123456789abcdef";
// The bar in front is what send() expects between path and headers. Tests that write a request by
// hand cut it off with substr(1). As this one accepts gzip, its GETs get the packed form.
const std::string kAsGvfs = "|User-Agent: gvfs/1.50.3\r\nAccept-Encoding: gzip, deflate";
const std::string kAsKde = "|User-Agent: Mozilla/5.0 (X11; Linux x86_64) KIO/5.103 dolphin/22.12.3";
// KDE 5 and 6 are told apart: where a GET fails, the older one gets a closed connection without an
// answer, and this one gets the status.
const std::string kAsKde6 = "|User-Agent: Mozilla/5.0 (X11; Linux x86_64) KIO/6.13 kioworker/6.13.0";

// The order of the members matters, as they are destroyed from the last to the first: serving_
// runs a coroutine inside server_ and has to go before it, and both have to go before the loop.
// The server holds the folder weakly, so shown_ is what keeps it alive.
class DavServerTest : public ::testing::Test {
protected:
    // The server is moved into its final place before run() starts, because the coroutine goes on
    // using that object. For the same reason, a test that calls this a second time has to reset
    // serving_ first: emplace() destroys the former server. The port may be another one
    // afterwards, so that a host() taken earlier no longer fits.
    void serve(bool read_only = false) {
        server_.emplace(DavServer::bind(std::string(kToken), writer_, [this] { ++missed_; }).value());
        server_->show(shown_, read_only);
        serving_.emplace(async::start(server_->run()));
    }

    async::LineStream connect() const { return testing::connect_to(server_->port()); }
    std::string host() const { return "127.0.0.1:" + std::to_string(server_->port()); }

    // Both take "GET /a b.txt" or "MOVE /a|Overwrite: F": a request for something in the folder, and headers.
    std::string send(const std::string& request, const std::string& body = {}) {
        // For "MOVE /a|Overwrite: F" the space is at 4 and the bar at 7, so that the path is the 2
        // characters from 5 on, "/a", and the header is what follows the bar. Without a bar,
        // find() gives npos, which min() turns into the end of the request.
        const std::size_t space = request.find(' ');
        const std::size_t bar = std::min(request.find('|'), request.size());
        std::string path;
        // Spaces alone are escaped. Whatever else a test puts into a path goes out as it stands,
        // so it can send addresses that are escaped already, or badly.
        for (const char c : request.substr(space + 1, bar - space - 1))
            path += c == ' ' ? "%20" : std::string(1, c);
        std::string head = request.substr(0, space) + " /" + std::string(kToken) + path +
                           " HTTP/1.1\r\nHost: " + host() + "\r\n";
        if (bar < request.size()) head += request.substr(bar + 1) + "\r\n";
        // A PUT tells its length even when it is 0, since one without a length is refused with
        // "411 Length Required". Other methods tell it where they have a body.
        if (!body.empty() || request.starts_with("PUT")) {
            head += "Content-Length: " + std::to_string(body.size()) + "\r\n";
        }
        return send_raw(head + "\r\n" + body);
    }
    // For an answer that takes time.
    std::string late_status(const std::string& request, const std::string& body = {}) {
        // With the clock held, an answer that depends on a timer would never come: for instance,
        // when a place gets free only after a pause of two minutes. The hold is back before the
        // caller looks at the time, so the difference of two now() around this call is how long
        // the answer took.
        still_.reset();
        std::string answer = status(request, body);
        still_.emplace();
        return answer;
    }
    std::string send_raw(std::string text) { return loop_.run(testing::ask(connect(), std::move(text))); }
    std::string status(const std::string& request, const std::string& body = {}) {
        return status_of(send(request, body));
    }
    // May take up to 1 MiB less one byte more than asked for, since a read fills as much of the
    // piece as has come. If the connection ends early, the assertion leaves this method but not
    // the test that called it.
    void take(async::LineStream& client, std::ptrdiff_t size) {
        Bytes piece(1 << 20);
        while (size > 0) {
            const std::ptrdiff_t count = loop_.run(client.read_some(piece));
            ASSERT_GT(count, 0);
            size -= count;
        }
    }
    // To be run as loop_.run(wait(...)). Whatever else is under way in the loop goes on meanwhile,
    // with its timers, and stops at the new time when the hold is back.
    Task<> wait(Duration time) {
        still_.reset();
        co_await async::sleep(time);
        still_.emplace();
    }
    // In "HTTP/1.1 200 OK" the first 9 characters are the protocol and a space, and the line ends
    // at 15, which leaves the 6 of "200 OK". An empty answer, from a connection closed without a
    // word, gives an empty status, as DavStatus has it.
    static std::string status_of(const std::string& answer) {
        return answer.empty() ? "" : answer.substr(9, answer.find('\r') - 9);
    }

    async::Loop loop_{async::Loop::Time::Virtual};
    // Time passes only where a test says so: the system may need a while for what is under way.
    std::optional<async::Loop::HoldClock> still_{std::in_place};
    std::shared_ptr<testing::MemoryFolder> shown_ = std::make_shared<testing::MemoryFolder>();
    // The same folder as shown_, for short. It has to be declared after it.
    testing::MemoryFolder& folder_ = *shown_;
    // Its name is part of the names of drafts: a file called ".pelisto-this computer-9" counts as
    // left by this device, and one of "that computer" doesn't. A test that plays a restart puts a
    // new writer here before it calls serve() again.
    std::shared_ptr<DavWriter> writer_ = std::make_shared<DavWriter>("this computer");
    int missed_ = 0;  // how often the device was
    std::optional<DavServer> server_;
    std::optional<async::Running<void>> serving_;
};

// A whole round of ordinary work: list, store, read, replace, move, copy and remove. The later
// steps build on the files that the earlier ones left, so their order can't be changed.
TEST_F(DavServerTest, WorksOnFilesAsAPersonWould) {
    serve();
    folder_.add("Yaz", "a<b&c.txt", "old");
    const std::string top = send("PROPFIND /|Depth: 0");
    EXPECT_THAT(top, StartsWith("HTTP/1.1 207 Multi-Status\r\n"));
    EXPECT_THAT(top, HasSubstr("\r\nConnection: close\r\nCache-Control: no-store\r\n"));
    EXPECT_THAT(top, HasSubstr("<D:href>/" + std::string(kToken) +
                               "/</D:href><D:propstat><D:prop><D:displayname>Pelisto</D:displayname>"
                               "<D:resourcetype><D:collection/></D:resourcetype>"));
    EXPECT_THAT(top, Not(HasSubstr("Yaz")));
    // One name in two spellings: percent signs in the address, entities in the name to be shown.
    // The size is that of "old", 3 bytes.
    EXPECT_THAT(send("PROPFIND /Yaz|Depth: 1"),
                HasSubstr("/Yaz/a%3Cb%26c.txt</D:href><D:propstat><D:prop>"
                          "<D:displayname>a&lt;b&amp;c.txt</D:displayname><D:resourcetype></D:resourcetype>"
                          "<D:getcontentlength>3</D:getcontentlength>"
                          "<D:getlastmodified>Tue, 14 Nov 2023 22:13:20 GMT</D:getlastmodified>"
                          "<D:creationdate>1970-01-01T00:00:01.500+00:00</D:creationdate></D:prop>"));

    // Far more than kBeginning, 65,536 bytes: that much is read before the head goes out, and
    // send_file() passes on the rest piece by piece. Both ways have to join without a gap.
    const std::string large(3'000'000, 'x');
    EXPECT_EQ(status("PUT /Yaz/a b.txt", large), "201 Created");
    EXPECT_THAT(send("GET /Yaz/a b.txt"), HasSubstr("Content-Length: 3000000\r\n"));
    EXPECT_TRUE(send("GET /Yaz/a b.txt").ends_with("\r\n\r\n" + large));
    EXPECT_EQ(status("PUT /Yaz/a b.txt", "new"), "204 No Content");
    EXPECT_TRUE(send("GET /Yaz/a b.txt").ends_with("\r\n\r\nnew"));
    EXPECT_THAT(send("HEAD /Yaz/a b.txt"), HasSubstr("Content-Length: 3\r\n"));
    EXPECT_TRUE(
        send("PUT /c|Expect: 100-Continue", "c").starts_with("HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 201"));

    EXPECT_EQ(status("MKCOL /New"), "201 Created");
    // Nothing is said of overwriting here, which permits it: the same MOVE is refused with
    // "Overwrite: F" and answered with 204, for a file that was replaced, without it.
    const std::string destination = "|Destination: http://" + host() + "/" + std::string(kToken) + "/New/d";
    EXPECT_EQ(status("MOVE /Yaz/a b.txt" + destination), "201 Created");
    EXPECT_EQ(status("MOVE /c" + destination + "\r\nOverwrite: F"), "412 Precondition Failed");
    EXPECT_EQ(folder_.text("d"), "new");
    EXPECT_EQ(status("MOVE /c" + destination), "204 No Content");
    EXPECT_EQ(folder_.text("d"), "c");
    // The scheme of a destination may be webdav as well as http, as long as host and token are
    // ours.
    EXPECT_EQ(status("COPY /New/d|Destination: webdav://" + host() + "/" + std::string(kToken) + "/New/e"),
              "201 Created");
    EXPECT_EQ(status("COPY /Yaz/a<b&c.txt" + destination + "\r\nOverwrite: F"), "412 Precondition Failed");
    EXPECT_EQ(folder_.text("d"), "c");
    EXPECT_EQ(folder_.text("e"), "c");
    EXPECT_EQ(status("DELETE /New"), "409 Conflict");
    EXPECT_EQ(status("DELETE /New/e"), "204 No Content");
    EXPECT_EQ(status("DELETE /New/d"), "204 No Content");
    EXPECT_EQ(status("DELETE /New"), "204 No Content");
    EXPECT_TRUE(folder_.open_files.empty());
}

// By dates, it takes the new one of two files of a second for the old one, and a piece for the whole file.
TEST_F(DavServerTest, TellsDavfsAloneWhichVersionAFileIs) {
    serve();
    folder_.add("", "a", "text");
    const std::string as_davfs = "|User-Agent: davfs2/1.6.1 neon/0.32.5";
    // 1,700,000,000,000 milliseconds after 1970 is 14 November 2023, 22:13:20, the date below, and
    // the text has 4 bytes. A test that changes either has to change this tag.
    const std::string version = "\"1700000000000-4\"";
    const std::string date = "\r\nIf-Modified-Since: Tue, 14 Nov 2023 22:13:20 GMT";
    const std::string known = "\r\nIf-None-Match: " + version + date;
    for (const std::string list : {"PROPFIND /a", "PROPFIND /"}) {
        EXPECT_THAT(send(list + as_davfs + "\r\nDepth: 1"), HasSubstr("<D:getetag>" + version + "<")) << list;
    }
    // The last of these gets no body, since it knows the file already, but the date and the tag
    // have to be there all the same.
    for (const std::string& request :
         {"HEAD /a" + as_davfs, "GET /a" + as_davfs, "GET /a" + as_davfs + known}) {
        EXPECT_THAT(
            send(request),
            HasSubstr("\r\nLast-Modified: Tue, 14 Nov 2023 22:13:20 GMT\r\nETag: " + version + "\r\n"))
            << request;
    }
    EXPECT_EQ(status("GET /a" + as_davfs + known), "304 Not Modified");
    EXPECT_THAT(send("GET /a" + as_davfs + known), EndsWith("\r\n\r\n"));
    // A date alone isn't believed, and a tag that differs counts for more than a date that fits:
    // both get the text again, not a 304.
    for (const std::string& other : {date, "\r\nIf-None-Match: \"1700000000000-5\"" + date}) {
        EXPECT_THAT(send("GET /a" + as_davfs + other), EndsWith("\r\n\r\ntext")) << other;
    }

    const std::string change = "PUT /a";
    const std::string none = "\r\nIf-None-Match: *";
    const std::string another = "\r\nIf-Match: \"1699999999999-4\"";
    // The first says "only if there is none", the second names a file that was there a millisecond
    // earlier. Either is refused, and the old text stays.
    for (const std::string& unseen : {none, another}) {
        EXPECT_EQ(status(change + as_davfs + unseen, "new"), "412 Precondition Failed") << unseen;
        EXPECT_EQ(folder_.text("a"), "text");
    }
    EXPECT_EQ(status(change + as_davfs + "\r\nIf-Match: " + version, "text"), "204 No Content");
    EXPECT_EQ(status("PUT /b" + as_davfs + none), "201 Created");

    // The folder took no files for a while, and has one of that name by now.
    folder_.trouble = [asked = 0]() mutable { return asked++ > 0 ? v1::AccessDenied : v1::None; };
    // The first question is answered and the next are refused, so the client learns of the refusal
    // and not that its condition failed: there is no such file yet. Once there is one, the same
    // request gets 412.
    EXPECT_EQ(status("PUT /c" + as_davfs + none, "new"), "403 Forbidden");
    folder_.trouble = nullptr;
    folder_.add("", "c", "text");
    EXPECT_EQ(status("PUT /c" + as_davfs + none, "new"), "412 Precondition Failed");

    // These get no tag in any letter case, and their conditions are passed over: a known tag still
    // brings the text, and a PUT that would get 412 from davfs goes through. The PUT stores "text"
    // again, so that the next program finds the file as it was.
    for (const std::string& program :
         {"|User-Agent: rclone/v1.60.1"s, "|User-Agent: Joplin/1.0"s, kAsGvfs, kAsKde, kAsKde6}) {
        for (const std::string request : {"PROPFIND /a", "HEAD /a", "GET /a"}) {
            EXPECT_THAT(to_ascii_lower(send(request + program)), Not(HasSubstr("etag")))
                << request << program;
        }
        EXPECT_THAT(send("HEAD /a" + program), Not(HasSubstr("Last-Modified"))) << program;
        EXPECT_EQ(testing::download(send("GET /a" + program + known)), "text") << program;
        for (const std::string& unseen : {none, another}) {
            EXPECT_EQ(status(change + program + unseen, "text"), "204 No Content") << program;
        }
    }

    folder_.lie = [](v1::FolderOpResult& result) { result.mutable_attrs()->clear_modified_ms(); };
    EXPECT_THAT(send("GET /a" + as_davfs), Not(HasSubstr("ETag"))) << "as its time is unknown";
}

// It tells `mv` that a file is stored before it sends anything, unless this question fails.
TEST_F(DavServerTest, KeepsGvfsFromLosingWhatCannotBeStored) {
    folder_.add("", "a", "text");
    for (const bool read_only : {true, false}) {
        // serve() replaces the server, so what runs in the former one has to end first.
        serving_.reset();
        serve(read_only);
        // The second name has a colon and the third a byte that isn't UTF-8. Neither can be
        // stored, even where writing is allowed. GVfs is then left without an answer, as it would
        // take "404 Not Found" for leave to go on; the others, and GVfs itself with another
        // method, are told that nothing is there.
        for (const auto& [name, fits] :
             {std::pair("new", !read_only), {"Re%3A%20Angebot.pdf", false}, {"caf%E9", false}}) {
            const std::string question = "HEAD /" + std::string(name);
            EXPECT_EQ(status(question + kAsGvfs), fits ? "404 Not Found" : "") << question;
            for (const std::string& other :
                 {question + kAsKde, question, "PROPFIND" + question.substr(4) + kAsGvfs}) {
                EXPECT_EQ(status(other), "404 Not Found") << other;
            }
        }
        EXPECT_EQ(status("HEAD /a" + kAsGvfs), "200 OK");
    }

    folder_.add("Yaz", "a", "text");
    // What the folder's attributes say isn't enough to turn GVfs away. With mode 0 and the mark
    // for read-only, but a device that takes a new file, it hears 404 like everybody else. It gets
    // no answer where the attributes forbid writing (0550, or marked) and the device refuses too.
    // With 0750 and no mark, a refusal alone doesn't do it.
    for (const auto& [mode, read_only, refuses, expected] : {std::tuple(0750, false, true, "404 Not Found"),
                                                             {0550, false, true, ""},
                                                             {0750, true, true, ""},
                                                             {0, true, false, "404 Not Found"}}) {
        folder_.lie = [mode, read_only](v1::FolderOpResult& result) {
            result.mutable_attrs()->set_mode(mode);
            result.mutable_attrs()->set_read_only(read_only);
        };
        // Three questions get through and those from the fourth on are refused. The count is kept
        // in the lambda, so each row starts from 0.
        folder_.trouble = [refuses, asked = 0]() mutable {
            return refuses && ++asked > 3 ? v1::AccessDenied : v1::None;  // of a new file
        };
        EXPECT_EQ(status("HEAD /Yaz/new" + kAsGvfs), expected) << mode << read_only << refuses;
        // The root, the two files and the folder: whatever was tried to find out is gone again.
        EXPECT_EQ(folder_.nodes.size(), 4) << "without a trace";
    }
}

TEST_F(DavServerTest, JumpsToWhereAPlayerWants) {
    serve();
    folder_.add("", "a", "0123456789");
    // The file has 10 bytes, 0 to 9. An end beyond it is cut to 9, and a start at 10 is past the
    // end. A range counted from the end, one that runs backwards and several at once are passed
    // over, and the whole file is sent. The expected texts reach across the empty line, so
    // Content-Range has to stay the last header.
    for (const auto& [range, expected] : {std::pair("1-3", "Content-Range: bytes 1-3/10\r\n\r\n123"),
                                          {"8-", "Content-Range: bytes 8-9/10\r\n\r\n89"},
                                          {"8-20", "Content-Range: bytes 8-9/10\r\n\r\n89"},
                                          {"10-", "Content-Range: bytes */10\r\n\r\n"},
                                          {"-3", "octet-stream\r\n\r\n0123456789"},
                                          {"3-2", "octet-stream\r\n\r\n0123456789"},
                                          {"0-1,3-4", "octet-stream\r\n\r\n0123456789"}}) {
        EXPECT_THAT(send("GET /a|Range: bytes=" + std::string(range)), EndsWith(expected)) << range;
    }
    EXPECT_EQ(status("GET /a|Range: bytes=1-3"), "206 Partial Content");
    EXPECT_EQ(status("GET /a|Range: bytes=10-"), "416 Range Not Satisfiable");
    // It takes that for a failure if there is no body.
    EXPECT_THAT(send("GET /a" + kAsGvfs + "\r\nRange: bytes=10-"), Not(EndsWith("\r\n\r\n")));
}

TEST_F(DavServerTest, PacksFilesForGvfsAlone) {
    serve();
    // The first three fit into kBeginning, 65,536 bytes, and are read whole before the head is
    // sent; the last goes on in send_file(). 65,535 is also the most that one stored block of the
    // deflate format can hold.
    for (const std::size_t size : {1, 65'535, 65'536, 2'500'000}) {
        std::string text(size, ' ');
        // A plain count would repeat after 256 bytes and hide a lost or doubled piece. With i /
        // 251 added, the byte 65,536 further on is higher by 5 or 6, since 65,536 / 251 is 261 and
        // a bit, and 261 - 256 is 5.
        for (std::size_t i = 0; i < size; ++i) text[i] = static_cast<char>(i / 251 + i);
        const std::string name = std::to_string(size);
        folder_.add("", name, text);
        const std::string answer = send("GET /" + name + kAsGvfs);
        const std::string packed = answer.substr(answer.find("\r\n\r\n") + 4);
        // The length is that of the packed form. It stands in the head and so has to be right
        // before most of a large file has been read.
        EXPECT_THAT(answer, HasSubstr("Content-Length: " + std::to_string(packed.size()) + "\r\n"));
        EXPECT_THAT(answer, HasSubstr("Content-Encoding: gzip\r\n"));
        // By which players know how long the file is.
        EXPECT_THAT(answer, HasSubstr("Content-Range: bytes 0-" + std::to_string(size - 1) + '/' + name));
        EXPECT_TRUE(testing::download(answer) == text) << size;
        const std::string half = std::to_string(size / 2);
        // A range counts the bytes of the file and not of its packed form: what comes unpacks to
        // the second half. For the file of one byte, half is 0, which asks for all of it.
        const std::string rest = send("GET /" + name + kAsGvfs + "\r\nRange: bytes=" + half + '-');
        EXPECT_THAT(rest, HasSubstr("Content-Range: bytes " + half + '-'));
        EXPECT_TRUE(testing::download(rest) == text.substr(size / 2)) << size;
    }
    // A HEAD, a gzip with q=0, another program and one without a name: each is told the plain
    // length, 1.
    for (const std::string& plain :
         {"HEAD /1" + kAsGvfs, "GET /1|User-Agent: gvfs/1.50.3\r\nAccept-Encoding: identity, gzip;q=0"s,
          "GET /1|User-Agent: rclone/v1.60.1\r\nAccept-Encoding: gzip"s, "GET /1|Accept-Encoding: gzip"s}) {
        EXPECT_THAT(send(plain), HasSubstr("Content-Length: 1\r\n")) << plain;
    }
}

// Whoever moves a file deletes the original after that.
TEST_F(DavServerTest, NeverGivesAPieceForTheWholeFile) {
    serve();
    for (const std::size_t size :
         {1'000, 3'000'000, (2 << 20) + 9}) {  // the last one ends with a short block
        folder_.add("", std::to_string(size), std::string(size, 'x'));
        bool is_whole = false;
        // Each round lets one later question fail, until the file comes whole because the failing
        // one was never reached. A failure in the first pieces meets an answer that hasn't begun,
        // a later one an answer under way, and neither may look complete.
        for (int failing = 0; !is_whole; ++failing) {
            SCOPED_TRACE(std::to_string(size) + " bytes fail at " + std::to_string(failing));
            const auto fail = [failing, asked = 0]() mutable {
                return asked++ == failing ? v1::Timeout : v1::None;
            };
            // Assigning copies the lambda with its count at 0, so that the same question fails for
            // each of the three requests.
            folder_.trouble = fail;
            const auto packed = testing::download(send("GET /" + std::to_string(size) + kAsGvfs));
            is_whole = packed.has_value();
            EXPECT_TRUE(!packed || *packed == std::string(size, 'x')) << packed->size();
            folder_.trouble = fail;
            const std::string piece = send("GET /" + std::to_string(size) + kAsGvfs + "\r\nRange: bytes=0-");
            EXPECT_EQ(testing::download(piece).has_value(), is_whole);
            folder_.trouble = fail;
            const std::string plain = send("GET /" + std::to_string(size));
            // Where the failure comes after the head, the connection is broken, and ask() then
            // gives the answer with "broken " in front. So this fails both for a refusal and for a
            // piece that ends early.
            EXPECT_EQ(plain.starts_with("HTTP/1.1 200"), is_whole) << plain.substr(0, 100);
        }
        folder_.trouble = nullptr;
    }
}

// Whether the system would then drop what it still has for a client.
bool would_break_if_killed() {
    // Looks at each descriptor of the process, as the server's end of a connection can't be
    // reached from here. Those that aren't sockets fail in getsockopt() and don't count.
    return std::ranges::any_of(std::filesystem::directory_iterator("/proc/self/fd"), [](const auto& file) {
        linger how{};
        socklen_t size = sizeof how;
        const int descriptor = std::stoi(file.path().filename());
        return ::getsockopt(descriptor, SOL_SOCKET, SO_LINGER, &how, &size) == 0 && how.l_onoff != 0;
    });
}

// Whatever ends the connection, KIO 6 takes what it has for the file, and removes the original.
TEST_F(DavServerTest, NeverLeavesWhoTakesThatForTheEnd) {
    serve();
    const std::string film(8 << 20, 'x');
    folder_.add("", "a", film);
    const std::string get = "GET /" + std::string(kToken) + "/a HTTP/1.1\r\nHost: " + host() + "\r\n" +
                            kAsKde6.substr(1) + "\r\n\r\n";
    // To this program the server gives back the place and waits without a limit. After ten hours,
    // far beyond the hour that others get, the whole film must still come.
    async::LineStream paused = connect();
    loop_.run(paused.write(get));
    loop_.run(wait(10h));
    EXPECT_TRUE(loop_.run(testing::ask(std::move(paused), "")).ends_with("\r\n\r\n" + film));

    // The system drops what it still has for a client some minutes after the connection is closed here.
    folder_.add("", "photo", std::string(200'000, 'x'));
    async::LineStream nearly_done = connect();
    loop_.run(nearly_done.write("GET /" + std::string(kToken) + "/photo" + get.substr(get.find(" HTTP"))));
    loop_.run(wait(10h));
    // 200,000 bytes fit into the buffers of the system, so the server has handed over all of it
    // and taken back the setting that breaks the connection. Were it still set, the end of the
    // process would take the photo from a client that hasn't read it.
    EXPECT_FALSE(would_break_if_killed());
    // What the client says after its request has to be read by the server: closing a connection
    // with something unread in it resets it, and the rest of the answer would be lost.
    EXPECT_TRUE(loop_.run(nearly_done.write("is anybody there?")));
    loop_.run(wait(1s));
    EXPECT_THAT(loop_.run(testing::ask(std::move(nearly_done), "")), StartsWith("HTTP/1.1 200"));

    // Some stay when their window has gone, and nobody else is to wait for them: not even for those that came
    // just before.
    std::vector<async::LineStream> staying;
    // As many as there are places. They don't keep them, so the next one is answered within a
    // second and not after the two minutes of kSurePause.
    for (int i = 0; i < 16; ++i) {
        staying.push_back(connect());
        loop_.run(staying.back().write(get));
    }
    const async::Instant start = async::MonoClock::now();
    EXPECT_EQ(late_status("HEAD /a"), "200 OK");
    EXPECT_LE(async::MonoClock::now() - start, 1s);
}

// It can't be told that the rest is missing either, nor can a program that reads through it.
TEST_F(DavServerTest, SendsTheRestToKdeWhenTheDeviceIsBack) {
    serve();
    std::string film(8 << 20, ' ');
    for (std::size_t i = 0; i < film.size(); ++i) film[i] = static_cast<char>(i / 251 + i);
    const std::string get = "GET /" + std::string(kToken) + "/Yaz/film HTTP/1.1\r\nHost: " + host() + "\r\n" +
                            kAsKde6.substr(1) + "\r\n\r\n";
    std::shared_ptr<testing::MemoryFolder> device;
    int asked = 0;
    // Plays a device that comes on a new link: another folder object, which answers `most`
    // questions and is offline from then on. The former object goes away here unless a request
    // still holds it. The count starts anew after the file was added, and `time` is what the
    // device gives as the time of each file it tells of.
    const auto come = [&](int most, const std::string& name, const std::string& text,
                          std::uint64_t time = 1) {
        device = std::make_shared<testing::MemoryFolder>();
        device->lie = [time](v1::FolderOpResult& result) { result.mutable_attrs()->set_modified_ms(time); };
        device->add("Yaz", name, text);
        device->trouble = [&asked, most] { return ++asked > most ? v1::Offline : v1::None; };
        asked = 0;
        server_->show(device, false);
    };
    // Begins a download that loses its device after five questions, and leaves it waiting. Nobody
    // is called in the first five seconds. A minute later the request still runs but has let go of
    // the folder, so that the test holds the one reference left.
    const auto begin = [&](std::uint64_t time = 1) {
        come(5, "film", film, time);
        auto reading = async::start(testing::ask(connect(), get));
        const int before = missed_;
        loop_.run(wait(5s));
        EXPECT_EQ(missed_, before) << "for it may come back by itself";
        loop_.run(wait(1min));
        EXPECT_TRUE(reading.is_running());
        EXPECT_EQ(device.use_count(), 1) << "for its link is of no use any more";
        return reading;
    };

    auto reading = begin();
    come(5, "film", film);
    loop_.run(wait(1min));
    EXPECT_EQ(missed_, 2) << "once for each time that it was lost";
    come(100, "film", film);
    loop_.run(wait(10s));
    // A running task can be awaited only within a coroutine. This one captures nothing and takes
    // the task by reference, which has to outlive the call.
    const auto finish = [](auto& last) -> Task<std::string> { co_return co_await last; };
    EXPECT_TRUE(loop_.run(finish(reading)).ends_with("\r\n\r\n" + film));

    // Each row is a file that can't be taken for the one that was begun: one byte longer, changed
    // later, under another name, or without a time that could prove it the same. The rest of
    // another file must not be joined to the beginning of this one, so the client goes on waiting,
    // and the device isn't asked again and again.
    for (const auto& [name, text, seen_time, time] : {std::tuple("film"s, film + 'x', 1, 1),
                                                      {"film", film, 1, 2},
                                                      {"another film", film, 1, 1},
                                                      {"film", film, 0, 0}}) {
        reading = begin(seen_time);
        come(100, name, text, time);
        loop_.run(wait(10h));
        EXPECT_TRUE(reading.is_running()) << name << text.size() << time;
        EXPECT_LE(asked, 2);
    }

    // It has come back on another link while the player paused.
    come(9, "film", film);
    async::LineStream paused = connect();
    loop_.run(paused.write(get));
    loop_.run(wait(1min));
    // Keeps the former device alive, so that the request under way still holds a link that exists
    // but fails from the next line but one on. It has to go over to the device shown now at once,
    // without the pause for one that is away.
    const auto left = device;
    come(100, "film", film);
    left->trouble = [] { return v1::Offline; };
    still_.reset();
    const async::Instant start = async::MonoClock::now();
    EXPECT_TRUE(loop_.run(testing::ask(std::move(paused), "")).ends_with("\r\n\r\n" + film));
    EXPECT_LT(async::MonoClock::now() - start, 1s);
    still_.emplace();

    // A phone that has started anew can't read its storage before somebody unlocks it.
    reading = begin();
    come(0, "film", film);
    device->trouble = [&asked] { return ++asked, v1::IoError; };
    loop_.run(wait(10h));
    // Ten hours are 600 minutes, so at most 70 questions means more than eight minutes between
    // them on average. The ten minutes below have to be enough for the next try all the same.
    EXPECT_LE(asked, 70) << "each costs its battery";
    come(100, "film", film);
    loop_.run(wait(10min));
    EXPECT_TRUE(loop_.run(finish(reading)).ends_with("\r\n\r\n" + film));

    reading = begin();
    // Once its client has gone, a waiting download must end by itself: the device that comes back
    // later isn't asked a single question.
    reading.stop();
    loop_.run(wait(0s));
    come(100, "film", film);
    loop_.run(wait(1h));
    EXPECT_EQ(asked, 0) << "for nobody";
}

// Whose disk is slow has much of the file still to read.
TEST_F(DavServerTest, TellsAPieceFromTheWholeAlsoWhenItEnds) {
    serve();
    folder_.add("", "a", std::string(64 << 20, 'x'));
    async::LineStream slow = connect();
    loop_.run(slow.write("GET /" + std::string(kToken) + "/a HTTP/1.1\r\nHost: " + host() + "\r\n" +
                         kAsGvfs.substr(1) + "\r\n\r\n"));
    loop_.run(wait(1s));
    // Drops the server in the middle of the answer, with the client's buffers full. The connection
    // can't wait any more, so UnderWay enlarges the send buffer and puts the mark for a missing
    // rest behind what is queued. Without that, the packed piece would pass for the file.
    serving_.reset();
    const auto taken = testing::download(loop_.run(testing::ask(std::move(slow), "")));
    EXPECT_FALSE(taken) << taken->size();
}

TEST_F(DavServerTest, KeepsTheOldFileUntilTheNewOneIsWhole) {
    for (const std::string& request :
         {std::string("PUT /a"), "COPY /b|Destination: /" + std::string(kToken) + "/a"}) {
        for (const auto error : {v1::NoSpace, v1::AccessDenied}) {
            int stored = 0;
            // `asked` is what the last run needed. If that was 5, the runs with 0 to 4 fail at
            // some question, the one with 5 meets no failure, and then 5 >= 6 ends the loop. So
            // one of the stored files counted below comes from the run in which nothing failed.
            for (int failing = 0, asked = 0; asked >= failing; ++failing) {
                SCOPED_TRACE(request + " fails at " + std::to_string(failing));
                serving_.reset();
                serve();
                // Leaves the root alone, which has no name. With the two files added below there
                // are three nodes, and any more at the end would be a draft left behind.
                std::erase_if(folder_.nodes, [](const auto& node) { return !node.second.name.empty(); });
                folder_.add("", "a", "old");
                folder_.add("", "b", "new");
                // A mode that a new file needn't have by itself: the one that takes the place of
                // the old must have got it from there.
                for (auto& [id, node] : folder_.nodes) node.mode = 0640;
                asked = 0;
                folder_.trouble = [&] { return asked++ == failing ? error : v1::None; };

                const std::string end = status(request, request.starts_with("PUT") ? "new" : "");
                if (end == "204 No Content") ++stored;
                // Either all of the new or all of the old, and the client is told which: nothing
                // but 204 may go with the new text.
                EXPECT_EQ(folder_.text("a"), end == "204 No Content" ? "new" : "old") << end;
                EXPECT_EQ(folder_.nodes.size(), 3);
                for (const auto& [id, node] : folder_.nodes) EXPECT_EQ(node.mode, 0640);
                EXPECT_TRUE(folder_.open_files.empty());
            }
            // What a device refuses, our name or the new file's way to its place, is done without it. How the
            // name was stored need not be known either.
            EXPECT_EQ(stored, error == v1::AccessDenied ? 4 : 2);
        }
    }

    folder_.trouble = nullptr;
    for (auto& [id, node] : folder_.nodes) node.mode = 0440;
    EXPECT_EQ(status("PUT /a", "newer"), "403 Forbidden");
}

TEST_F(DavServerTest, TellsWhyItCannot) {
    serve();
    folder_.add("Yaz", "a", "text");
    // A PUT onto a folder is refused before the client is asked to send its body, so no "100
    // Continue" comes first. A folder made below a missing one gets 409, except for GVfs, which is
    // told 404. A destination at another port or at the root itself is refused and not tried.
    for (const auto& [request, expected] : std::vector<std::pair<std::string, std::string>>{
             {"GET /b", "404 Not Found"},
             {"GET /Yaz", "409 Conflict"},
             {"PUT /Yaz|Expect: 100-continue", "409 Conflict"},
             {"PUT /Yaz/a|Content-Range: bytes 2-3/4", "400 Bad Request"},
             {"PUT /", "403 Forbidden"},
             {"DELETE /", "403 Forbidden"},
             {"DELETE /b", "404 Not Found"},
             {"MKCOL /Yaz", "405 Method Not Allowed"},
             {"MKCOL /b/c", "409 Conflict"},
             {"MKCOL /b/c|User-Agent: gvfs/1.50.3", "404 Not Found"},
             {"MKCOL /a:b", "400 Bad Request"},
             {"PUT /a:b", "400 Bad Request"},
             {"MOVE /Yaz/a|Destination: /" + std::string(kToken) + "/a%5Cb", "400 Bad Request"},
             {"MOVE /Yaz", "400 Bad Request"},
             {"MOVE /Yaz|Destination: http://127.0.0.1:1/" + std::string(kToken) + "/b", "403 Forbidden"},
             {"MOVE /Yaz|Destination: /" + std::string(kToken), "403 Forbidden"},
             {"PROPFIND /|Depth: infinity", "501 Not Implemented"},
             {"LOCK /Yaz/a", "405 Method Not Allowed"},
             {"COPY /Yaz|Destination: /" + std::string(kToken) + "/b", "501 Not Implemented"},
             {"COPY /Yaz/a|Destination: /" + std::string(kToken) + "/Yaz/a", "403 Forbidden"},
         }) {
        EXPECT_EQ(status(request), expected) << request;
    }
    EXPECT_EQ(status("MKCOL /b", "body"), "501 Not Implemented");
    for (const auto& [error, expected] : {std::pair(v1::NoSpace, "507 Insufficient Storage"),
                                          {v1::Busy, "423 Locked"},
                                          {v1::Timeout, "503 Service Unavailable"},
                                          {v1::IoError, "502 Bad Gateway"},
                                          {v1::Cancelled, ""}}) {
        // The device fails at each question, and who asks decides what is said. For a GET, KDE 5
        // gets no answer at all, and neither does GVfs when it asks for a range; for the whole
        // file GVfs gets the status. A DELETE has nothing to store and is answered for KDE 5 too.
        // Cancelled closes the connection on everybody.
        folder_.trouble = [error] { return error; };
        EXPECT_EQ(status("GET /Yaz/a"), expected);
        // It would store any of these as the file.
        EXPECT_EQ(send("GET /Yaz/a" + kAsKde), "");
        EXPECT_EQ(status("GET /Yaz/a" + kAsKde6), expected) << "and this one no answer for an empty file";
        EXPECT_EQ(send("GET /Yaz/a" + kAsGvfs + "\r\nRange: bytes=2-"), "");
        EXPECT_EQ(status("GET /Yaz/a" + kAsGvfs), expected);
        EXPECT_EQ(status("DELETE /Yaz/a" + kAsKde), expected);
    }
}

TEST_F(DavServerTest, TurnsAwayWhatItDoesNotTrust) {
    serve(true);
    folder_.add("", "a", "text");
    const std::string address = "/" + std::string(kToken) + "/a HTTP/1.1\r\n";
    const std::string here = "Host: " + host() + "\r\n";
    const std::string filled = "GET " + address + here + "X: ";
    // With the 4 bytes of the last two line ends this makes 16,384, the longest head that is
    // taken. One x more gives 16,385 and is refused.
    const std::string full = filled + std::string(16'384 - filled.size() - 4, 'x');
    // The token and the host have to be right, and an Origin is refused even with both, since it
    // comes from a page of the web. Announcing 268,435,457 bytes is one more than 256 MiB and too
    // much, though no body follows. OPTIONS is answered without a token.
    const std::vector<std::pair<std::string, std::string>> requests{
        {"GET " + address + here + "\r\n", "200 OK"},
        {"OPTIONS * HTTP/1.0\r\n" + here + "\r\n", "200 OK"},
        {"PROPFIND / HTTP/1.1\r\n" + here + "\r\n", "404 Not Found"},
        {"GET /0/a HTTP/1.1\r\n" + here + "\r\n", "404 Not Found"},
        {"GET " + address + "\r\n", "403 Forbidden"},
        {"GET " + address + "Host: localhost\r\n\r\n", "403 Forbidden"},
        {"GET " + address + here + "Origin: null\r\n\r\n", "403 Forbidden"},
        {"GET " + address + here + "HOST: 127.0.0.1\r\n\r\n", "400 Bad Request"},
        {"DELETE " + address + here + "\r\n", "403 Forbidden"},
        {"PUT " + address + here + "\r\n", "411 Length Required"},
        {"GET " + address + here + "Content-Length: -1\r\n\r\n", "400 Bad Request"},
        {"GET " + address + here + "Content-Length: 268435457\r\n\r\n", "413 Content Too Large"},
        {"GET " + address + here + "Transfer-Encoding: chunked\r\n\r\n", "501 Not Implemented"},
        {"GET " + address + here + "Expect: more\r\n\r\n", "417 Expectation Failed"},
        {"GET /a HTTP/2.0\r\n\r\n", "400 Bad Request"},
        {"GET " + address + here + "no colon\r\n\r\n", "400 Bad Request"},
        {"GET " + address + here + "\n", "400 Bad Request"},
        {"GET " + address + here + "X: \xFF\r\n\r\n", ""},
        {full + "\r\n\r\n", "200 OK"},
        {full + "x\r\n\r\n", "431 Request Header Fields Too Large"},
    };
    for (const auto& [request, expected] : requests)
        EXPECT_EQ(status_of(send_raw(request)), expected) << request.substr(0, 200);
    // Only who may ask has a device woken that is away.
    server_->show({}, true);
    // Of the three that got "200 OK", OPTIONS needs no device. The two GETs do, and each calls for
    // it once; the refused ones, the DELETE in a read-only folder among them, don't.
    for (const auto& [request, expected] : requests) send_raw(request);
    EXPECT_EQ(missed_, 2);
    EXPECT_EQ(send("GET /a" + kAsKde), "");
    EXPECT_EQ(missed_, 3);
    server_->show(shown_, true);
    // Whoever sends everything first still reads why it was refused.
    const std::string piece(8 << 20, 'x');
    EXPECT_EQ(status("PUT /a", piece), "403 Forbidden");
    const std::string latin = "/" + std::string(kToken) + "/caf%E9 HTTP/1.1\r\n";
    for (const auto& [target, expected] : {std::pair(address, "403 Forbidden"), {latin, "404 Not Found"}}) {
        async::LineStream slow = connect();
        // 32 MiB are announced: three pieces of 8 go out in the loop and the fourth with ask().
        // The 9 seconds between them stay below kGap, after which the server would stop reading.
        // The answer is asked for at the very end and must not have been lost by then.
        loop_.run(slow.write("PUT " + target + here + "Content-Length: 33554432\r\n\r\n"));
        for (int i = 0; i < 3; ++i) {
            ASSERT_TRUE(loop_.run(slow.write(piece)));
            loop_.run(wait(9s));
        }
        EXPECT_EQ(status_of(loop_.run(testing::ask(std::move(slow), piece))), expected);
    }
    EXPECT_EQ(folder_.text("a"), "text");
}

TEST_F(DavServerTest, OutlivesItsClients) {
    serve();
    folder_.add("", "a", std::string(64 << 20, 'x'));
    still_.reset();
    EXPECT_EQ(send_raw(""), "");
    // The virtual clock starts at zero and nothing before has let it run, so this is exactly
    // kHeadLimit.
    EXPECT_EQ(async::MonoClock::now() - async::Instant(), 5s);
    still_.emplace();
    const std::string rest =
        " /" + std::string(kToken) + "/a HTTP/1.1\r\nHost: " + host() + "\r\nContent-Length: 10\r\n\r\n12345";
    // A client that reads nothing is left after an hour, one that stops sending its body after two
    // minutes. A second before that the file is still open, at the limit it is closed.
    for (const auto& [method, longest] : {std::pair("GET"s, Duration(1h)), {"PUT"s, 2min}}) {
        async::LineStream stuck = connect();
        loop_.run(stuck.write(method + rest));
        loop_.run(wait(longest - 1s));
        EXPECT_EQ(folder_.open_files.size(), 1);
        loop_.run(wait(1s));
        EXPECT_TRUE(folder_.open_files.empty());
        // An end alone would pass for that of the file.
        const std::string answer = loop_.run(testing::ask(std::move(stuck), ""));
        EXPECT_EQ(answer.substr(0, 15), method == "GET" ? "broken HTTP/1.1" : "");
    }
    {
        async::LineStream vanished = connect();
        loop_.run(vanished.write("PUT" + rest));
    }
    loop_.run(wait(1s));
    EXPECT_TRUE(folder_.open_files.empty());
    // The root and the file: what the vanished client had begun to store is removed, and the old
    // file is whole.
    EXPECT_EQ(folder_.nodes.size(), 2);
    EXPECT_EQ(folder_.text("a")->size(), 64 << 20);
}

TEST_F(DavServerTest, HasTimeForThoseWhoAreSlow) {
    serve();
    folder_.add("", "a", std::string(64 << 20, 'x'));
    const std::string address = "/" + std::string(kToken) + "/a HTTP/1.1\r\nHost: " + host() + "\r\n";
    async::LineStream reader = connect();
    async::LineStream writer = connect();
    loop_.run(reader.write("GET " + address + "\r\n"));
    loop_.run(writer.write("PUT " + address + "Content-Length: 5\r\n\r\n"));
    EXPECT_EQ(status("HEAD /a"), "200 OK");
    for (const std::string_view byte : {"1", "2", "3", "4"}) {
        // A second less than the two minutes that a writer may be silent. Four such pauses make
        // nearly eight minutes, so the limit has to start anew with each byte. The reader gets the
        // old file to its end, although the new one is on its way.
        loop_.run(wait(119s));
        EXPECT_TRUE(loop_.run(writer.write(byte)));
        take(reader, 8 << 20);
    }
    EXPECT_TRUE(loop_.run(testing::ask(std::move(reader), "")).ends_with("xx"));
    EXPECT_EQ(status_of(loop_.run(testing::ask(std::move(writer), "5"))), "204 No Content");
    EXPECT_EQ(folder_.text("a"), "12345");
}

// Sixteen are served at a time.
TEST_F(DavServerTest, LetsFilmsPauseWhileThereIsRoom) {
    serve();
    const std::string film(8 << 20, 'x');
    folder_.add("", "film", film);
    std::vector<async::LineStream> players;
    for (int i = 0; i < 16; ++i) {
        players.push_back(connect());
        loop_.run(players.back().write("GET /" + std::string(kToken) + "/film HTTP/1.1\r\nHost: " + host() +
                                       "\r\n\r\n"));
        loop_.run(wait(1s));
    }
    // Each player began a second after the one before, and this makes 16 seconds. Player 0 gets a
    // new offer now, so that the oldest is that of player 1, made at second 1. It may stay for
    // kSurePause, until second 121, which is 105 seconds from here.
    take(players[0], 1 << 20);  // goes on, so that the next one has paused for longer
    const async::Instant start = async::MonoClock::now();
    EXPECT_EQ(late_status("HEAD /film"), "200 OK");
    EXPECT_EQ(async::MonoClock::now() - start, 105s);
    // The place that became free is free again after one answer, so nobody else has to leave.
    EXPECT_EQ(status("HEAD /film"), "200 OK");
    EXPECT_EQ(async::MonoClock::now() - start, 105s);
    loop_.run(wait(30min));
    for (std::size_t i = 0; i < players.size(); ++i) {
        const std::string rest = loop_.run(testing::ask(std::move(players[i]), ""));
        // The one that was sent away sees a broken connection and not a short film. The others get
        // the rest even after half an hour, as nobody wanted their places.
        EXPECT_EQ(rest.starts_with("broken "), i == 1) << i;
    }
}

// The system drops what it still has for a client some minutes after the connection is closed here.
TEST_F(DavServerTest, StaysUntilAFilmIsTakenToItsEnd) {
    serve();
    const auto descriptors = [] {
        return std::ranges::distance(std::filesystem::directory_iterator("/proc/self/fd"));
    };
    const auto before = descriptors();
    folder_.add("", "film", std::string(200'000, 'x'));
    async::LineStream player = connect();
    loop_.run(player.write("GET /" + std::string(kToken) + "/film HTTP/1.1\r\nHost: " + host() + "\r\n\r\n"));
    // The server has handed everything to the system long ago and could close. It stays as long as
    // the system still holds something for the client, up to an hour.
    loop_.run(wait(30min));
    EXPECT_TRUE(loop_.run(player.write("is anybody there?")));
    loop_.run(wait(1s));
    EXPECT_THAT(loop_.run(testing::ask(std::move(player), "")), StartsWith("HTTP/1.1 200"));

    async::LineStream stopped = connect();
    loop_.run(
        stopped.write("GET /" + std::string(kToken) + "/film HTTP/1.1\r\nHost: " + host() + "\r\n\r\n"));
    loop_.run(wait(2h));
    // After two hours the server has closed its end, and the one descriptor more is that of the
    // client here.
    EXPECT_EQ(descriptors(), before + 1) << "for nobody stays for ever";
}

// As a page of the web can do it.
TEST_F(DavServerTest, KeepsNoPlaceForStrangers) {
    serve();
    const std::string rest = "Content-Length: 300000000\r\n\r\n12345";
    // The first doesn't know the address, the second knows it but comes from a page. Each
    // announces 300,000,000 bytes, sends five and takes all 16 places. The server waits only
    // kSilence for them, so a proper request is served within a second.
    for (const std::string& head :
         {"PUT /a HTTP/1.1\r\nHost: " + host() + "\r\n",
          "PUT /" + std::string(kToken) + "/a HTTP/1.1\r\nOrigin: null\r\nHost: " + host() + "\r\n"}) {
        std::vector<async::LineStream> strangers;
        for (int i = 0; i < 16; ++i) {
            strangers.push_back(connect());
            loop_.run(strangers.back().write(head + rest));
        }
        const async::Instant start = async::MonoClock::now();
        EXPECT_EQ(late_status("PROPFIND /"), "207 Multi-Status");
        EXPECT_LE(async::MonoClock::now() - start, 1s);
    }
}

TEST_F(DavServerTest, SavesBesideThoseWhoReadTheFolder) {
    serve();
    folder_.add("Yaz", "a", "old");
    folder_.time_of_page = 45s;
    const std::string list =
        "PROPFIND /" + std::string(kToken) + "/Yaz HTTP/1.1\r\nHost: " + host() + "\r\nDepth: 1\r\n\r\n";
    const auto time_of = [&](const std::string& request) {
        const async::Instant start = async::MonoClock::now();
        EXPECT_EQ(late_status(request, "new"), "204 No Content");
        return async::MonoClock::now() - start;
    };
    std::vector<async::Running<std::string>> readers;
    for (int i = 0; i < 4; ++i) readers.push_back(async::start(testing::ask(connect(), list)));
    loop_.run(wait(1s));
    // The folder's four readers began a second ago and need 45 for their page. They read side by
    // side, so the upload waits 44 seconds in all and not for one after the other.
    EXPECT_EQ(time_of("PUT /Yaz/a"), 44s);

    const auto ask_later = [](Duration pause, std::uint16_t port, std::string request) -> Task<std::string> {
        co_await async::sleep(pause);
        co_return co_await testing::ask(testing::connect_to(port), std::move(request));
    };
    for (int i = 0; i < 10; ++i) readers.push_back(async::start(ask_later(i * 10s, server_->port(), list)));
    loop_.run(wait(1s));
    // A reader comes every ten seconds, so there would hardly ever be a moment without one. But a
    // waiting upload goes first: the reader from second 0 ends at 45, the draft is begun, the
    // readers that waited go on together until 90, and the file is put into its place. From second
    // 1, that is 89.
    EXPECT_EQ(time_of("PUT /Yaz/a"), 89s) << "since a file is begun and then put into its place";
    loop_.run(wait(10min));
    for (auto& reader : readers) {
        EXPECT_EQ(
            status_of(loop_.run([](auto& last) -> Task<std::string> { co_return co_await last; }(reader))),
            "207 Multi-Status");
    }
    {
        async::LineStream vanished = connect();
        loop_.run(vanished.write(list));
        loop_.run(wait(1s));
    }
    // A reader that has gone must not count for the rest of its 45 seconds.
    EXPECT_EQ(time_of("PUT /Yaz/a"), 0s);
}

TEST_F(DavServerTest, StoresOneFileAfterTheOther) {
    serve();
    const std::string head = "PUT /" + std::string(kToken) + "/a HTTP/1.1\r\nHost: " + host() + "\r\n";
    async::LineStream slow = connect();
    loop_.run(slow.write(head + "Content-Length: 10\r\n\r\n12345"));
    loop_.run(wait(1s));
    auto late = async::start(testing::ask(connect(), head + "Content-Length: 3\r\n\r\nold"));
    loop_.run(wait(60s));
    // Keeps the slow upload from being left for its silence. The second one, which began at second
    // 1, has waited for 121 seconds when it is looked at, and has been told to come again. The
    // third waits for less and is stored after the first.
    loop_.run(slow.write("6"));
    loop_.run(wait(61s));
    EXPECT_EQ(status_of(loop_.run([](auto& last) -> Task<std::string> { co_return co_await last; }(late))),
              "423 Locked");
    auto next = async::start(testing::ask(connect(), head + "Content-Length: 3\r\n\r\nnew"));
    loop_.run(wait(1s));
    EXPECT_EQ(status_of(loop_.run(testing::ask(std::move(slow), "7890"))), "201 Created");
    EXPECT_EQ(status_of(loop_.run([](auto& last) -> Task<std::string> { co_return co_await last; }(next))),
              "204 No Content");
    EXPECT_EQ(folder_.text("a"), "new");
}

TEST_F(DavServerTest, BelievesNoLies) {
    serve();
    for (int i = 0; i < 300; ++i) folder_.add("Yaz", "file " + std::to_string(i), "");
    const std::string all = send("PROPFIND /Yaz|Depth: 1");
    for (int i = 0; i < 300; ++i) EXPECT_THAT(all, HasSubstr("file%20" + std::to_string(i) + "<"));

    // A page that names the same next one each time would be read without end, so the listing
    // fails instead.
    folder_.lie = [](v1::FolderOpResult& result) { result.set_next_cursor("0"); };
    EXPECT_EQ(status("PROPFIND /Yaz|Depth: 1"), "502 Bad Gateway");
    folder_.lie = [](v1::FolderOpResult& result) { result.clear_attrs(); };
    EXPECT_EQ(status("GET /Yaz"), "502 Bad Gateway");
    folder_.lie = [](v1::FolderOpResult& result) {
        for (v1::FolderEntry& entry : *result.mutable_entries()) entry.set_name("..");
    };
    EXPECT_THAT(send("PROPFIND /Yaz|Depth: 1"), Not(HasSubstr("..")));
    // The entry called ".." is left out of listings, but it still counts: a device that removes
    // contents would take it along, and the client couldn't have known.
    folder_.removes_contents = true;
    EXPECT_EQ(status("DELETE /Yaz"), "409 Conflict") << "with what nobody has seen";
}

TEST_F(DavServerTest, ShowsAllThatWouldGoWithItsFolder) {
    serve();
    for (const std::string folder : {"keeps", "removes"}) {
        folder_.removes_contents = folder == "removes";
        // A name that couldn't be given to a new file here, with a colon, a backslash, a tab and a
        // character that XML forbids. The address keeps each byte, in percent signs, and the name
        // to be shown leaves out the last two. It must be listed and can be read, replaced and
        // moved, or else it would vanish unseen with its folder.
        folder_.add(folder, "Screenshot 12:30\\\t\xEF\xBF\xBF.png", "old");
        const std::string address = '/' + folder + "/Screenshot%2012%3A30%5C%09%EF%BF%BF.png";
        EXPECT_THAT(send("PROPFIND /" + folder + "|Depth: 1"),
                    HasSubstr(address + "</D:href><D:propstat><D:prop>"
                                        "<D:displayname>Screenshot 12:30\\.png</D:displayname>"));
        EXPECT_EQ(status("PUT " + address, "new"), "204 No Content");
        EXPECT_THAT(send("GET " + address), EndsWith("\r\n\r\nnew"));
        EXPECT_EQ(
            status("MOVE " + address + "|Destination: /" + std::string(kToken) + '/' + folder + "/usual.png"),
            "201 Created");
        EXPECT_EQ(status("DELETE /" + folder), folder_.removes_contents ? "204 No Content" : "409 Conflict");
    }
}

TEST_F(DavServerTest, HidesItsDraftsAndLeavesNone) {
    serve();
    const std::string head = "PUT /" + std::string(kToken) + "/Yaz/a HTTP/1.1\r\nHost: " + host() + "\r\n";
    folder_.add("Yaz", ".pelisto-this computer-9", "left by a lost link");
    folder_.add("Yaz", ".pelisto-that computer-1", "another device may be at it");
    folder_.removes_contents = true;
    async::LineStream writer = connect();
    loop_.run(writer.write(head + "Content-Length: 3\r\n\r\nne"));
    loop_.run(wait(1s));
    // The root, the folder, the two old drafts and the one under way. Listing the folder removes
    // the one that this device left, hides the one in use and shows that of the other device,
    // which makes 4.
    EXPECT_EQ(folder_.nodes.size(), 5);
    const std::string listed = send("PROPFIND /Yaz|Depth: 1");
    EXPECT_THAT(listed, HasSubstr("that%20computer"));
    EXPECT_THAT(listed, Not(HasSubstr("this%20computer")));
    EXPECT_EQ(folder_.nodes.size(), 4);
    EXPECT_EQ(status("DELETE /Yaz"), "409 Conflict");
    EXPECT_EQ(status_of(loop_.run(testing::ask(std::move(writer), "w"))), "201 Created");
    EXPECT_EQ(folder_.text("a"), "new");

    folder_.removes_contents = false;
    // By itself this device wouldn't remove a folder that has something in it. One with nothing
    // but our own leftover counts as empty, and the leftover goes first.
    folder_.add("Empty", ".pelisto-this computer-9", "left by a lost link");
    EXPECT_EQ(status("DELETE /Empty"), "204 No Content");
}

// And a device may tell of leftovers without end.
TEST_F(DavServerTest, RemovesSoManyLeftoversAtOnce) {
    serve();
    for (int i = 0; i < 1100; ++i) folder_.add("Yaz", ".pelisto-this computer-" + std::to_string(i), "");
    EXPECT_EQ(status("PROPFIND /Yaz|Depth: 1"), "207 Multi-Status");
    // One listing removes 1,024 of them, so that 76 stay, beside the root and the folder. The
    // DELETE then takes care of these.
    EXPECT_EQ(folder_.nodes.size(), 2 + 1100 - 1024);
    EXPECT_EQ(status("DELETE /Yaz"), "204 No Content");
}

// Who moves a folder removes what was in it, one by one. Some devices remove it with all that has come since.
TEST_F(DavServerTest, KeepsWhatArrivesWhileItsFolderIsMovedAway) {
    serve();
    folder_.removes_contents = true;
    for (const std::string request : {"MKCOL /Kamera", "MKCOL /Kamera/2026", "MKCOL /Kamera/2025"}) {
        EXPECT_EQ(status(request), "201 Created");
    }
    for (const std::string name : {"a", "b"}) status("PUT /Kamera/2026/" + name);
    // As a file manager does it: it looks into each folder, then removes the files one by one.
    // What comes after the look is unknown to it.
    const auto begin_to_move = [&](const std::string& program) {
        for (const std::string path : {"/Kamera", "/Kamera/2026", "/Kamera/2025"}) {
            EXPECT_EQ(status("PROPFIND " + path + program + "\r\nDepth: 1"), "207 Multi-Status");
        }
        EXPECT_EQ(status("DELETE /Kamera/2026/a" + program), "204 No Content");
    };

    begin_to_move(kAsKde);
    EXPECT_EQ(status("DELETE /Kamera/2026/b" + kAsKde), "204 No Content");
    // Stored without a program's name, so by somebody else and after the look. The folder is
    // refused once, and so is the one above it.
    status("PUT /Kamera/2026/photo");
    for (const std::string folder : {"/Kamera/2026", "/Kamera"}) {
        EXPECT_EQ(status("DELETE " + folder + kAsKde), "409 Conflict") << folder;
    }
    EXPECT_TRUE(folder_.text("photo"));
    EXPECT_EQ(status("DELETE /Kamera/2026" + kAsKde), "204 No Content") << "who says it again means it";

    EXPECT_EQ(status("MKCOL /Kamera/2026"), "201 Created");
    for (const std::string name : {"a", "b"}) status("PUT /Kamera/2026/" + name);
    begin_to_move(kAsKde);
    EXPECT_EQ(status("PUT /Kamera/2026/own" + kAsKde), "201 Created");
    EXPECT_EQ(status("DELETE /Kamera/2026" + kAsKde), "204 No Content") << "with what it knows of";
    status("PUT /Kamera/2025/photo");
    // Whichever question fails, the client hears that and the photo stays. Nor may a failed try
    // pass for the one refusal: the last run, without a failure, is still refused.
    for (int failing = 0, asked = 0; asked >= failing; ++failing) {
        asked = 0;
        folder_.trouble = [&] { return asked++ == failing ? v1::Timeout : v1::None; };
        EXPECT_EQ(status("DELETE /Kamera" + kAsKde),
                  asked > failing ? "503 Service Unavailable" : "409 Conflict")
            << "where there was nothing to remove";
    }
    EXPECT_TRUE(folder_.text("photo"));
}

// Two windows of a program are one to us: in the second one, the person looks at what the first moves away.
TEST_F(DavServerTest, KeepsWhatOnlyAnotherWindowHasSeen) {
    serve();
    folder_.removes_contents = true;
    const std::string look = "PROPFIND /Kamera" + kAsKde + "\r\nDepth: 1";
    const std::string remove = "DELETE /Kamera" + kAsKde;
    for (const std::string name : {"a", "b"}) folder_.add("Kamera", name, "");
    status(look);
    EXPECT_EQ(status("DELETE /Kamera/a" + kAsKde), "204 No Content");
    folder_.add("Kamera", "photo", "");
    // The second look shows the photo to one window, but the first has begun to remove before it
    // came. The look therefore doesn't count for the program as a whole until the folder has been
    // refused once.
    status(look);
    EXPECT_EQ(status("PUT /Kamera/letter" + kAsKde), "201 Created");
    EXPECT_EQ(status("DELETE /Kamera/b" + kAsKde), "204 No Content");
    EXPECT_EQ(status(remove), "409 Conflict");
    status(look);
    EXPECT_EQ(status(remove), "204 No Content") << "by now everybody has seen it";

    folder_.add("Kamera", "a", "");
    status(look);
    folder_.add("Kamera", "first photo", "");
    status(look);
    EXPECT_EQ(status("DELETE /Kamera/a" + kAsKde), "204 No Content");
    EXPECT_EQ(status(remove), "409 Conflict") << "for one window looked before the photo came";
    status(look);
    EXPECT_EQ(status(remove), "204 No Content");

    EXPECT_EQ(status("MKCOL /Kamera"), "201 Created");
    status(look);
    folder_.add("Kamera", "first photo", "");
    status(look);
    EXPECT_EQ(status(remove), "409 Conflict") << "nor did that window find anything to remove";
    status(look);
    EXPECT_EQ(status(remove), "204 No Content");

    folder_.add("Kamera", "a", "");
    status(look);
    EXPECT_EQ(status("MOVE /Kamera/a" + kAsKde + "\r\nDestination: /" + std::string(kToken) + "/Kamera/b"),
              "201 Created");
    EXPECT_EQ(status(remove), "204 No Content") << "with what only got another name";

    folder_.add("Kamera", "letter", "");
    status(look);
    // Files that the program makes and removes itself, as for a lock, are no sign that it is
    // moving the folder away.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(status("PUT /Kamera/lock" + kAsKde), "201 Created");
        EXPECT_EQ(status("DELETE /Kamera/lock" + kAsKde), "204 No Content");
    }
    EXPECT_EQ(status(remove), "204 No Content") << "with a letter that was only open";

    // This program is one to itself: its latest look is what it knows, even after it has removed
    // something.
    const std::string as_rclone = "|User-Agent: rclone/v1.60.1";
    folder_.add("Kamera", "a", "");
    status("PROPFIND /Kamera" + as_rclone + "\r\nDepth: 1");
    EXPECT_EQ(status("DELETE /Kamera/a" + as_rclone), "204 No Content");
    folder_.add("Kamera", "photo", "");
    status("PROPFIND /Kamera" + as_rclone + "\r\nDepth: 1");
    EXPECT_EQ(status("DELETE /Kamera" + as_rclone), "204 No Content") << "who has just looked means it";
}

// A film takes its time, and folders are removed only after all that was in them.
TEST_F(DavServerTest, KnowsWhoIsStillMovingAFolderAway) {
    serve();
    folder_.removes_contents = true;
    const std::string look = "PROPFIND /Kamera" + kAsKde + "\r\nDepth: 1";
    const std::string remove = "DELETE /Kamera" + kAsKde;
    folder_.add("Kamera", "a", "");
    folder_.add("Filme", "film", "");
    status(look);
    status("PROPFIND /Filme" + kAsKde + "\r\nDepth: 1");
    EXPECT_EQ(status("MOVE /Kamera/a" + kAsKde + "\r\nDestination: /" + std::string(kToken) + "/a"),
              "201 Created");
    folder_.add("Kamera", "photo", "");
    // Nearly two hours pass between the file that left this folder and the request to remove it,
    // with a look at the photo in between. Meanwhile the program is busy in the other folder, so
    // its move isn't over, and the photo is still unknown to it.
    loop_.run(wait(50min));
    status(look);
    EXPECT_EQ(status("DELETE /Filme/film" + kAsKde), "204 No Content");
    loop_.run(wait(50min));
    status(look);
    EXPECT_EQ(status("DELETE /Filme" + kAsKde), "204 No Content");
    loop_.run(wait(1min));
    folder_.time_of_page = 100s;
    EXPECT_EQ(late_status(remove), "409 Conflict") << "however long the device takes to tell what is there";
    folder_.time_of_page = 0s;
    EXPECT_TRUE(folder_.text("photo"));

    status(look);
    EXPECT_EQ(status("DELETE /Kamera/photo" + kAsKde), "204 No Content");
    folder_.add("Kamera", "b", "");
    status(look);
    loop_.run(wait(2min));
    EXPECT_EQ(status(remove), "204 No Content") << "by whoever has filled it again";
}

// It may wait for its device, while the person looks at what has come since.
TEST_F(DavServerTest, KnowsForADayWhereAFilmIsMovedAway) {
    serve();
    folder_.removes_contents = true;
    for (const bool reads : {true, false}) {
        for (const std::string path : {"/Kamera", "/Kamera/2026"}) {
            EXPECT_EQ(status("MKCOL " + path), "201 Created");
            status("PROPFIND " + path + kAsKde + "\r\nDepth: 1");
        }
        EXPECT_EQ(status("PUT /Kamera/2026/film"), "201 Created");
        const std::string look = "PROPFIND /Kamera" + kAsKde + "\r\nDepth: 1";
        status(look);
        // Reading the film is the sign that it is being moved. With it, a photo that came within
        // 20 hours is kept at the first try although the program has listed it; without it, the
        // look is believed. The second DELETE also clears the way for the next round.
        if (reads) EXPECT_EQ(status("GET /Kamera/2026/film" + kAsKde), "200 OK");
        loop_.run(wait(20h));
        folder_.add("Kamera", "photo", "");
        status(look);
        for (const std::string path : {"/Kamera/2026/film", "/Kamera/2026"}) {
            EXPECT_EQ(status("DELETE " + path + kAsKde), "204 No Content");
        }
        const std::string remove = "DELETE /Kamera" + kAsKde;
        EXPECT_EQ(status(remove), reads ? "409 Conflict" : "204 No Content") << reads;
        if (reads) EXPECT_EQ(status(remove), "204 No Content");
    }
}

// Several things are unknown to the program at once: the name that is never listed, and a file
// where a folder was. One refusal has to cover everything below, or the person would have to try
// once for each.
TEST_F(DavServerTest, RefusesOnlyOnceToRemoveAFolder) {
    serve();
    folder_.removes_contents = true;
    folder_.add("2026", "..", "of which no client is told");
    EXPECT_EQ(status("MKCOL /Kamera"), "201 Created");
    EXPECT_EQ(status("MOVE /2026|Destination: /" + std::string(kToken) + "/Kamera/2026"), "201 Created");
    for (const std::string path : {"/Kamera/2025", "/Kamera/2025/May"}) status("MKCOL " + path);
    for (const std::string path : {"/Kamera/2025/May", "/Kamera/2026"}) {
        EXPECT_EQ(status("PROPFIND " + path + kAsKde + "\r\nDepth: 1"), "207 Multi-Status");
    }
    EXPECT_EQ(status("DELETE /Kamera/2025"), "204 No Content");
    EXPECT_EQ(status("PUT /Kamera/2025"), "201 Created") << "a file now";
    EXPECT_EQ(status("DELETE /Kamera" + kAsKde), "409 Conflict");
    EXPECT_EQ(status("DELETE /Kamera" + kAsKde), "204 No Content");
}

// As where two devices share one folder of the network.
TEST_F(DavServerTest, StoresWhatIsSeenElsewhereToo) {
    serve();
    folder_.add("", "a", "old");
    // A second server with the same writer and the same folder. Both know from the writer which
    // drafts are in use; otherwise a listing through one would take the other's upload for a
    // leftover and remove it.
    DavServer other = DavServer::bind(std::string(kToken), writer_).value();
    other.show(shown_, false);
    const auto serving = async::start(other.run());
    const auto head = [](const DavServer& server, const std::string& request) {
        return request + " HTTP/1.1\r\nHost: 127.0.0.1:" + std::to_string(server.port()) + "\r\n";
    };
    const std::string file = "PUT /" + std::string(kToken) + "/a";
    const std::string list = "PROPFIND /" + std::string(kToken);

    async::LineStream slow = connect();
    loop_.run(slow.write(head(*server_, file) + "Content-Length: 6\r\n\r\nslo"));
    loop_.run(wait(1s));
    async::LineStream slower = testing::connect_to(other.port());
    loop_.run(slower.write(head(other, file) + "Content-Length: 6\r\n\r\nslo"));
    loop_.run(wait(1s));
    for (const DavServer* server : {&*server_, &other}) {
        const std::string listed = loop_.run(
            testing::ask(testing::connect_to(server->port()), head(*server, list) + "Depth: 1\r\n\r\n"));
        EXPECT_THAT(listed, Not(HasSubstr("this%20computer")));
    }
    EXPECT_EQ(status_of(loop_.run(testing::ask(std::move(slow), "wer"))), "204 No Content");
    EXPECT_EQ(folder_.text("a"), "slower");
    // The two don't wait for each other, since each server has its own turns. Whoever ends last
    // wins, with a whole file: "slo" and "est", with nothing of "slower" in it.
    EXPECT_EQ(status_of(loop_.run(testing::ask(std::move(slower), "est"))), "204 No Content");
    EXPECT_EQ(folder_.text("a"), "sloest");
    EXPECT_EQ(folder_.nodes.size(), 2);
}

TEST_F(DavServerTest, AsksForNothingTwice) {
    serve();
    folder_.add("Yaz", "a", "text");
    int asked = 0;
    // The hook is called for each question to the device, so one that never fails serves to count
    // them.
    folder_.trouble = [&asked] { return ++asked, v1::None; };
    EXPECT_EQ(status("MOVE /Yaz/a|Destination: /" + std::string(kToken) + "/Yaz/b"), "201 Created");
    EXPECT_EQ(asked, 3) << "for the folder, for what is there, and to rename";
}

TEST_F(DavServerTest, TakesWhatIsNoFolderForAFile) {
    serve();
    folder_.add("", "a", "text");
    // Takes the kind away from files and leaves it to folders, in single answers and in listings.
    // What has no kind must be listed with its size, read, copied and replaced like any file.
    folder_.lie = [](v1::FolderOpResult& result) {
        const auto leave_out = [](v1::FolderAttrs& attributes) {
            if (attributes.kind() == v1::FolderAttrs::File) attributes.clear_kind();
        };
        if (result.has_attrs()) leave_out(*result.mutable_attrs());
        for (v1::FolderEntry& entry : *result.mutable_entries()) leave_out(*entry.mutable_attrs());
    };
    EXPECT_THAT(send("PROPFIND /|Depth: 1"), HasSubstr("<D:getcontentlength>4<"));
    EXPECT_THAT(send("GET /a"), EndsWith("\r\n\r\ntext"));
    EXPECT_EQ(status("COPY /a|Destination: /" + std::string(kToken) + "/b"), "201 Created");
    EXPECT_EQ(status("PUT /b", "new"), "204 No Content");
    EXPECT_EQ(folder_.text("b"), "new");
}

TEST_F(DavServerTest, ReplacesNoFolderThatHasSomething) {
    serve();
    folder_.removes_contents = true;
    folder_.add("Yaz", "a", "new");
    folder_.add("Fotos", "b", "old");
    const std::string move = "MOVE /Yaz|Destination: /" + std::string(kToken) + "/Fotos";
    for (int failing = 0; failing < 5; ++failing) {
        folder_.trouble = [=, asked = 0]() mutable { return asked++ == failing ? v1::Timeout : v1::None; };
        // Three questions are needed to learn that the target isn't empty, and a failure of any is
        // told as such. The fourth is never asked: this device would remove the contents along
        // with the folder.
        EXPECT_EQ(status(move), failing < 3 ? "503 Service Unavailable" : "409 Conflict") << failing;
        EXPECT_EQ(folder_.text("b"), "old");
    }
    folder_.trouble = nullptr;
    for (const std::string overwrite : {"T", "F"}) {
        EXPECT_EQ(
            status("MOVE /Fotos|Destination: /" + std::string(kToken) + "/Fotos\r\nOverwrite: " + overwrite),
            "204 No Content")
            << "as where a folder gets a capital letter";
    }
    EXPECT_EQ(status("DELETE /Fotos/b"), "204 No Content");
    EXPECT_EQ(status(move), "204 No Content");
    EXPECT_EQ(status("HEAD /Fotos/a"), "200 OK");
}

// A KDE program whose question fails goes on as if nothing were there, and would replace the file
// without asking the person. So its next PUT is refused once.
TEST_F(DavServerTest, ReplacesNothingForWhoeverAskedInVain) {
    serve();
    folder_.add("", "a", "old");
    const std::string about = "PROPFIND /a" + kAsKde;
    const std::string change = "PUT /a" + kAsKde;
    for (const std::string& question : {about, "HEAD /a" + kAsKde}) {
        for (const auto error : {v1::Timeout, v1::IoError}) {
            folder_.trouble = [error] { return error; };
            status(question);
            // A PUT that fails itself, while the device is still in trouble, must not use up that
            // refusal.
            status(change);
            folder_.trouble = nullptr;
            EXPECT_EQ(status(change, "new"), "503 Service Unavailable");
            EXPECT_EQ(folder_.text("a"), "old");
            EXPECT_EQ(status(change, "old"), "204 No Content");
        }
    }

    const auto ask_in_vain = [&](const std::string& question) {
        server_->show({}, false);
        EXPECT_EQ(status(question), "503 Service Unavailable");
        server_->show(shown_, false);
    };
    ask_in_vain(about);
    // It would remove the file after a refusal.
    const std::string as_rclone = "|User-Agent: rclone/v1.60.1";
    ask_in_vain("PROPFIND /a" + as_rclone);
    EXPECT_EQ(status("PUT /a" + as_rclone), "204 No Content");
    // Each program has its own account: the PUT of the other one went through and left the refusal
    // for KDE in place.
    EXPECT_EQ(status(change), "503 Service Unavailable");
    ask_in_vain(about);
    // A question that is answered lifts the refusal, since the program now knows of the file. Two
    // hours do the same, and where there is no file nothing needs to be kept.
    EXPECT_EQ(status(about), "207 Multi-Status");
    EXPECT_EQ(status(change), "204 No Content");
    ask_in_vain(about);
    loop_.run(wait(2h));
    EXPECT_EQ(status(change), "204 No Content") << "for another reason by now";
    ask_in_vain("PROPFIND /c" + kAsKde);
    EXPECT_EQ(status("PUT /c" + kAsKde), "201 Created");

    EXPECT_EQ(status("PUT /a|Overwrite: F", "new"), "412 Precondition Failed") << "as GVfs asks";
    EXPECT_EQ(folder_.text("a"), "");
}

TEST_F(DavServerTest, LeavesNoDraftWhereItsNameIsChanged) {
    serve();
    folder_.changes_hidden_names = true;
    folder_.add("Yaz", "a", "old");
    folder_.add("Yaz", ".pelisto-this computer-9", "left by a lost link");
    const std::string head = "PUT /" + std::string(kToken) + "/Yaz/a HTTP/1.1\r\nHost: " + host() +
                             "\r\nContent-Length: 3\r\n\r\nne";
    {
        async::LineStream vanished = connect();
        loop_.run(vanished.write(head));
    }
    loop_.run(wait(1s));
    // The root, the folder, the file and the old leftover. The draft of the client that vanished
    // is gone, although the device stored it under another name than the one asked for.
    EXPECT_EQ(folder_.nodes.size(), 4);

    async::LineStream slow = connect();
    loop_.run(slow.write(head));
    loop_.run(wait(1s));
    // A copy with the draft under way and the old leftover in it, which is put back below to play
    // a program that was killed at this moment.
    const auto nodes = folder_.nodes;
    EXPECT_THAT(send("PROPFIND /Yaz|Depth: 1"), Not(HasSubstr("pelisto-")));
    EXPECT_EQ(folder_.nodes.size(), 4) << "without what was left";
    EXPECT_EQ(status_of(loop_.run(testing::ask(std::move(slow), "w"))), "204 No Content");
    EXPECT_EQ(folder_.text("a"), "new");
    EXPECT_EQ(folder_.nodes.size(), 3);

    // This program was killed just then, and starts anew.
    folder_.nodes = nodes;
    serving_.reset();
    // A new writer knows of no drafts and counts from the present time, so its names don't meet
    // those that were left. Storing has to work beside them, in a folder with leftovers and in one
    // without.
    writer_ = std::make_shared<DavWriter>("this computer");
    serve();
    EXPECT_EQ(status("PUT /b", "new"), "201 Created");
    EXPECT_EQ(status("PUT /Yaz/a", "newer"), "204 No Content");
    EXPECT_EQ(folder_.text("a"), "newer");
}

}  // namespace
}  // namespace pelisto::folders
