/*
 * Plays the device that shares a folder, with a MemoryFolder as its disk. share() spawns serve()
 * for the peers that come by the folder feature; serve() has control messages answered by answer()
 * and gives data streams to serve_file(). A file has to be opened by a message first, which puts
 * its handle into `folder.open_files`: the stream for its bytes then names this handle. The flags
 * and the lies are looked up anew for the requests they concern, so a test may change them while
 * the host runs.
 */
#include "folders/folder_host_testing.h"

#include "folders/file_stream.h"
#include "proto/stream_header.h"

#include <algorithm>

namespace pelisto::folders::testing {

using async::Task;
using Header = v1::FolderFrameHeader;

// `sharing_` is the last member, so the folder, the lies and `streams_` exist before the task
// starts, and outlast it.
FolderHost::FolderHost(std::shared_ptr<link::LinkSession> session)
    : sharing_(async::start(share(std::move(session)))) {}

Task<> FolderHost::share(std::shared_ptr<link::LinkSession> session) {
    auto links = session->claim_feature(link::LinkFeature::Folder, true);
    while (auto peer = co_await links->next()) {
        if (!*peer) co_return;
        streams_.spawn(serve(**std::move(peer)));
    }
}

Task<> FolderHost::serve(link::FeatureLink peer) {
    for (;;) {
        auto event = co_await peer.route.next();
        if (!event || !*event) co_return;
        // A stream gets a task of its own, so a long read doesn't hold up the messages. Those are
        // answered one after the other, in the order in which they came.
        if (auto* stream = std::get_if<link::DataStream>(&**event)) {
            streams_.spawn(serve_file(std::move(*stream)));
        } else if (auto* envelope = std::get_if<proto::Envelope>(&**event); envelope && !is_silent) {
            const auto answers = co_await answer(envelope->body);
            for (const proto::Body& each : answers) co_await peer.link->send(each);
        }
    }
}

Task<std::vector<proto::Body>> FolderHost::answer(proto::Body message) {
    std::vector<proto::Body> answers;
    if (const auto* shares = message.as<v1::FolderSharesRequest>()) {
        v1::FolderShares answer;
        // With request id 7, an answer for 8 goes out first and holds no shares; the true one
        // follows. Whoever doesn't compare the ids finds an empty list.
        answer.set_request_id(shares->request_id() + 1);  // somebody else's
        answers.emplace_back(answer);
        answer.set_request_id(shares->request_id());
        v1::FolderShare& share = *answer.add_shares();
        share.set_share_id(std::string(kShare));
        share.set_display_name("Fotoğraflar");
        share.set_read_only(read_only);
        answers.emplace_back(answer);
    } else if (const auto* mount = message.as<v1::FolderMountRequest>()) {
        v1::FolderMountState answer;
        answer.set_session_id(mount->session_id());
        // Two answers go out, and whoever waits for the mount has to read on past the pending one.
        // The lie below touches the second alone.
        answer.set_state(v1::FolderMountState::Pending);
        answers.emplace_back(answer);
        answer.set_state(v1::FolderMountState::Mounted);
        answer.set_root_node_id(folder.root());
        answer.set_read_only(mount->access() == v1::FolderMountRequest::Read);
        if (lie_of_mount) lie_of_mount(answer);
        answers.emplace_back(answer);
        sessions.push_back(mount->session_id());
    } else if (const auto* open = message.as<v1::FolderOpenRequest>()) {
        v1::FolderOpenResult answer;
        answer.set_session_id(open->session_id());
        answer.set_op_id(open->op_id());
        if (folder.nodes.contains(open->node_id())) {
            // Opening for writing empties the file, so the attributes taken after it tell a size
            // of 0.
            answer.set_handle_id(folder.open_handle(open->node_id(), open->mode()));
            *answer.mutable_attrs() = folder.attributes(open->node_id());
        } else {
            answer.set_error(v1::NotFound);
        }
        if (lie_of_open) lie_of_open(answer);
        answers.emplace_back(answer);
    } else if (const auto* operation = message.as<v1::FolderOpRequest>()) {
        auto result = co_await folder.request(*operation);
        v1::FolderOpResult answer = result.value_or(v1::FolderOpResult());
        if (!result) answer.set_error(result.error());
        // Set after request() has applied the folder's own lie, so that one can't change the ids,
        // and failures carry them too.
        answer.set_session_id(operation->session_id());
        answer.set_op_id(operation->op_id());
        answers.emplace_back(answer);
    } else if (const auto* stop = message.as<v1::FolderStop>()) {
        if (stop->handle_id().empty()) std::erase(sessions, stop->session_id());
        folder.open_files.erase(stop->handle_id());
    }
    co_return answers;
}

Task<> FolderHost::serve_file(link::DataStream stream) {
    // The handle is the last 32 characters of the name, whatever stands before them. It must still
    // be in `open_files` here; contents() keeps the node, so taking the handle out later doesn't
    // stop this stream.
    const std::string handle = stream.name().substr(stream.name().size() - 32);
    const auto file = folder.contents(handle);
    FrameBytes bytes{stream.bytes()};
    for (;;) {
        const auto request = co_await proto::read_stream_header(bytes);
        if (!request) co_return;
        // Nobody can cancel this new token, so the request stays read but unanswered.
        if (is_silent) co_await async::CancelToken().cancelled();
        Header answer;
        answer.set_offset(request->offset());
        answer.set_seq(request->seq());
        // What is to be written follows its header, and must be taken off the stream even if the
        // write then fails: the next round expects a header there.
        Bytes payload(request->kind() == Header::Write ? request->payload_bytes() : 0);
        if (request->kind() == Header::Write) {
            co_await quic::read_all(stream.bytes(), payload);
            const auto written = co_await file->write(request->offset(), payload);
            // What is left in the payload is sent behind the answer, and a write has nothing to
            // send back.
            payload.clear();
            answer.set_kind(written ? Header::WriteDone : Header::Failed);
            if (!written) answer.set_error(written.error());
        } else {
            auto read = co_await file->read(request->offset(), request->payload_bytes());
            if (!read) answer.set_error(read.error());
            payload = std::move(read).value_or(Bytes());
            // The error comes first, since a failed read leaves an empty payload too. Of a file of
            // 5 bytes, a read at 3 gives 2 bytes, and one at 5 gives EndOfFile.
            answer.set_kind(answer.error() != v1::None ? Header::Failed
                            : payload.empty()          ? Header::EndOfFile
                                                       : Header::ReadData);
            answer.set_payload_bytes(static_cast<std::uint32_t>(payload.size()));
        }
        // The payload is settled by now, so a lie about its length makes header and bytes
        // disagree.
        if (lie_of_frame) lie_of_frame(answer);
        Bytes frame = proto::encode_stream_header(answer).value();
        frame.insert(frame.end(), payload.begin(), payload.end());
        co_await quic::write_all(stream.bytes(), std::move(frame));
    }
}

}  // namespace pelisto::folders::testing
