/*
 * Asks another device over one link for its shares, mounts one of them and works with the files in
 * it. Questions go out one at a time through ask(), while a task that runs all along reads what
 * arrives and hands the fitting answer back. Messages that need no answer go through the
 * farewells, which a second task sends; each question waits until they are out. mount() has to
 * succeed before anything that names a session, since it sets the session that requests carry and
 * answers are compared with.
 */
#include "folders/folder_client.h"

#include "engine/files_error.h"
#include "folders/file_stream.h"

#include <algorithm>
#include <chrono>
#include <limits>

namespace pelisto::folders {
namespace {

using namespace std::chrono_literals;
using async::Task;

constexpr Duration kPatience = 30s;

// The handle that an answer of this session tells, if it does.
std::string handle_in(const proto::Body& message, std::string_view session) {
    // Both kinds have to be looked at: open() gets its handle in the first, create() in the
    // second.
    const auto* opened = message.as<v1::FolderOpenResult>();
    if (opened && opened->session_id() == session) return opened->handle_id();
    const auto* done = message.as<v1::FolderOpResult>();
    if (done && done->session_id() == session) return done->handle_id();
    return "";
}

}  // namespace

// Starts both tasks. The farewells get the member link_, since the parameter has been moved from
// by then.
FolderClient::FolderClient(std::shared_ptr<link::PeerLink> link, link::LinkRoute route)
    : link_(std::move(link)),
      saying_farewell_(async::start(farewells_->say(link_))),
      reader_(async::start(read_messages(std::move(route)))) {}

// ---- Questions and answers ----

Task<> FolderClient::read_messages(link::LinkRoute route) {
    for (;;) {
        const auto event = co_await route.next();
        // After an overflow, messages may be missing, the awaited answer among them, so it ends
        // the session like a lost link.
        if (!event || !*event || std::holds_alternative<link::RouteOverflow>(**event)) break;
        const auto* envelope = std::get_if<proto::Envelope>(&**event);
        if (!envelope) continue;
        const proto::Body& message = envelope->body;
        // The question stays in place after its asker has left, so a late answer still fits it,
        // but send() then fails and the handle is looked after below.
        if (question_ && question_->is_answer(message) && question_->reply.send(message)) continue;

        // What was opened for somebody who has gone meanwhile is open all the same.
        std::string handle = handle_in(message, session_);
        // The check also drops the empty text of messages without a handle. A stop with an empty
        // handle would end the whole session.
        if (is_opaque_id(handle)) farewells_->add(stop(std::move(handle)));
    }
    // Dropping the question wakes whoever waits for its answer, with Offline instead of the full
    // 30 seconds. Cancelling then turns away those who ask later.
    question_.reset();
    gone_.cancel();
}

// Sends a request and waits for the first message of the wanted type that is_answer accepts. There
// is room for one question only, so the lock is held until the answer, a failure or the timeout.
template <class Answer>
Task<FolderResult<Answer>> FolderClient::ask(proto::Body request,
                                             std::function<bool(const Answer&)> is_answer) {
    const async::Mutex::Guard turn = co_await asking_.lock();
    // Checked under the lock, as the link may have gone while others had their turn. No reader
    // would be left to bring an answer.
    if (gone_.is_cancelled()) co_return std::unexpected(v1::Offline);
    auto [reply, answer] = async::one_shot<proto::Body>();
    // Set before sending, or a quick answer could arrive while nobody is registered for it.
    question_.emplace(
        [is_answer = std::move(is_answer)](const proto::Body& message) {
            const Answer* candidate = message.as<Answer>();
            return candidate && is_answer(*candidate);
        },
        std::move(reply));
    co_await farewells_->said();  // not everywhere can a file be renamed while it is open
    const auto sent = co_await link_->send(std::move(request));
    if (!sent) co_return std::unexpected(v1::Offline);
    // The time runs from the end of sending, so waiting for a turn or for the farewells doesn't
    // count.
    const auto message = co_await async::with_timeout(kPatience, std::move(answer));
    if (!message) co_return std::unexpected(v1::Timeout);
    if (!*message) co_return std::unexpected(v1::Offline);
    // The type is certain here, because the reader passes on only what the question accepted.
    const Answer& result = *(*message)->template as<Answer>();
    const auto checked = engine::files::checked(result.error());
    if (!checked) co_return std::unexpected(checked.error());
    co_return result;
}

template <class Answer, class Request>
Task<FolderResult<Answer>> FolderClient::ask_in_session(Request request) {
    // Refuses to go on rather than wrap around to numbers that were already used, by which an old
    // answer could fit a new question.
    if (last_number_ == std::numeric_limits<std::uint64_t>::max())
        co_return std::unexpected(v1::ProtocolError);
    const std::uint64_t number = ++last_number_;
    request.set_session_id(session_);
    request.set_op_id(number);
    // The number alone isn't enough: it is compared together with the session, so an answer from
    // another session doesn't fit.
    co_return co_await ask<Answer>(std::move(request), [this, number](const Answer& each) {
        return each.op_id() == number && each.session_id() == session_;
    });
}

// ---- The folder ----

Task<FolderResult<std::vector<v1::FolderShare>>> FolderClient::shares() {
    const auto random = random_bytes<8>();
    if (!random) co_return std::unexpected(v1::IoError);
    std::uint64_t number = 0;
    // Joins the 8 bytes, the first one highest: six zeros, then 1 and 2, give 258.
    for (const std::uint8_t byte : *random) number = number << 8 | byte;
    // Zero is what an answer without a number reads as, so it is never asked with.
    number = std::max<std::uint64_t>(number, 1);

    v1::FolderSharesRequest request;
    request.set_request_id(number);
    const auto answer = co_await ask<v1::FolderShares>(
        std::move(request), [number](const v1::FolderShares& each) { return each.request_id() == number; });
    if (!answer) co_return std::unexpected(answer.error());
    co_return std::vector<v1::FolderShare>(answer->shares().begin(), answer->shares().end());
}

Task<FolderResult<void>> FolderClient::mount(std::string share, bool read_only) {
    const auto session = engine::files::random_id();
    if (!session) co_return std::unexpected(v1::IoError);
    v1::FolderMountRequest request;
    request.set_session_id(*session);
    request.set_share_id(std::move(share));
    request.set_access(read_only ? v1::FolderMountRequest::Read : v1::FolderMountRequest::ReadAndWrite);
    const auto state =
        co_await ask<v1::FolderMountState>(std::move(request), [session](const v1::FolderMountState& each) {
            // Pending isn't taken as the answer, so ask() waits on for the final state, within the
            // same 30 seconds. The new identifier is compared here because session_ isn't set yet.
            return each.session_id() == *session && each.state() != v1::FolderMountState::Pending;
        });
    if (!state) co_return std::unexpected(state.error());
    // Access other than what was asked for is refused in both directions, as is a root without a
    // usable identifier.
    if (state->state() != v1::FolderMountState::Mounted || state->read_only() != read_only ||
        !is_opaque_id(state->root_node_id())) {
        co_return std::unexpected(v1::ProtocolError);
    }
    // Set only now, so a failed attempt leaves the former session and root as they were.
    session_ = *session;
    root_ = state->root_node_id();
    co_return FolderResult<void>();
}

Task<FolderResult<void>> FolderClient::unmount() {
    // What was queued for files goes out before the session they belong to is ended. The stop
    // itself is sent directly, so that the caller hears if it couldn't be sent, but no answer is
    // awaited.
    co_await farewells_->said();
    const auto sent = co_await link_->send(stop(""));
    if (!sent) co_return std::unexpected(v1::Offline);
    co_return FolderResult<void>();
}

Task<FolderResult<v1::FolderOpResult>> FolderClient::request(v1::FolderOpRequest operation) {
    return ask_in_session<v1::FolderOpResult>(std::move(operation));
}

// ---- Its files ----

Task<FolderResult<RemoteFolder::OpenFile>> FolderClient::open(std::string node,
                                                              v1::FolderOpenRequest::Mode mode) {
    v1::FolderOpenRequest request;
    request.set_node_id(std::move(node));
    request.set_mode(mode);
    // Only the Write mode asks for the file to be emptied; with other modes its contents are to
    // stay.
    request.set_truncate(mode == v1::FolderOpenRequest::Write);
    const auto opened = co_await ask_in_session<v1::FolderOpenResult>(std::move(request));
    if (!opened) co_return std::unexpected(opened.error());
    if (!opened->has_attrs()) co_return std::unexpected(v1::ProtocolError);
    co_return co_await attach(opened->handle_id(), opened->attrs());
}

Task<FolderResult<RemoteFolder::OpenFile>> FolderClient::create(std::string parent, std::string name,
                                                                std::uint32_t mode) {
    v1::FolderOpRequest request;
    v1::FolderOpRequest::Create& create = *request.mutable_create();
    create.set_parent_node_id(std::move(parent));
    create.set_name(std::move(name));
    create.set_mode(mode);
    // Asks for a new file only, not for one that already has this name.
    create.set_exclusive(true);
    const auto created = co_await ask_in_session<v1::FolderOpResult>(std::move(request));
    if (!created) co_return std::unexpected(created.error());
    co_return co_await attach(created->handle_id(), created->attrs());
}

// Turns a handle into a file that can be read and written, for both open() and create().
Task<FolderResult<RemoteFolder::OpenFile>> FolderClient::attach(std::string handle,
                                                                v1::FolderAttrs attributes) {
    if (!is_opaque_id(handle)) co_return std::unexpected(v1::ProtocolError);
    // Made before the stream is opened: if that fails or the task is dropped, its end queues the
    // stop for the handle. Otherwise it moves into the file and does so when the file goes.
    OpenHandle open(farewells_, stop(handle));
    // Session "s1" and handle "h7" give the name "folder_s1_h7".
    auto stream = co_await link_->open_stream("folder_" + session_ + '_' + handle);
    if (!stream) co_return std::unexpected(v1::Offline);
    co_return OpenFile{std::move(attributes), std::move(handle),
                       std::make_unique<FileStream>(std::move(open), *std::move(stream))};
}

// Removes a file without waiting: the caller learns nothing of the result. Being queued, it goes
// out after the stops that were added before it, and before the next question.
void FolderClient::discard(std::string parent, std::string name) {
    v1::FolderOpRequest request;
    request.set_session_id(session_);
    request.set_op_id(++last_number_);
    request.mutable_remove()->set_parent_node_id(std::move(parent));
    request.mutable_remove()->set_name(std::move(name));
    farewells_->add(std::move(request));
}

// Of a file, or of the whole session if no handle is named.
v1::FolderStop FolderClient::stop(std::string handle) const {
    v1::FolderStop request;
    request.set_session_id(session_);
    request.set_handle_id(std::move(handle));
    return request;
}

}  // namespace pelisto::folders
