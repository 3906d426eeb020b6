#include "folders/folder_client.h"

#include "async/async.h"
#include "base/random.h"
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
constexpr std::size_t kMostOpenFiles = 64;  // that are remembered, whatever the other device says

}  // namespace

// ---- Requests and their answers ----

// None once the link or the route has ended.
Task<std::optional<proto::Body>> FolderClient::next_message() {
    for (;;) {
        auto event = co_await route_.next();
        if (!event || !*event || std::holds_alternative<link::RouteOverflow>(**event)) co_return std::nullopt;
        const auto* envelope = std::get_if<proto::Envelope>(&**event);
        if (!envelope) continue;

        // A file is open there also when its answer comes too late for whoever asked.
        const auto* opened = envelope->body.as<v1::FolderOpenResult>();
        const auto* created = envelope->body.as<v1::FolderOpResult>();
        const std::string handle = opened ? opened->handle_id() : created ? created->handle_id() : "";
        if (is_opaque_id(handle) && open_.size() < kMostOpenFiles) open_.insert(handle);
        co_return envelope->body;
    }
}

template <class Answer, class Matches>
Task<FolderResult<Answer>> FolderClient::next_matching(Matches matches) {
    for (;;) {
        const auto message = co_await next_message();
        if (!message) co_return std::unexpected(v1::Offline);
        const Answer* answer = message->template as<Answer>();
        if (answer && matches(*answer)) co_return *answer;
    }
}

template <class Answer, class Matches>
Task<FolderResult<Answer>> FolderClient::ask(proto::Body request, Matches matches) {
    const auto sent = co_await link_->send(std::move(request));
    if (!sent) co_return std::unexpected(v1::Offline);
    auto answer = co_await async::with_timeout(kPatience, next_matching<Answer>(std::move(matches)));
    if (!answer) co_return std::unexpected(v1::Timeout);
    if (!*answer) co_return *std::move(answer);
    const auto checked = engine::files::checked((*answer)->error());
    if (!checked) co_return std::unexpected(checked.error());
    co_return *std::move(answer);
}

// ---- The folder ----

Task<FolderResult<std::vector<v1::FolderShare>>> FolderClient::shares() {
    const auto random = random_bytes<8>();
    if (!random) co_return std::unexpected(v1::IoError);
    std::uint64_t number = 0;
    for (const std::uint8_t byte : *random) number = number << 8 | byte;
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
            return each.session_id() == *session && each.state() != v1::FolderMountState::Pending;
        });
    if (!state) co_return std::unexpected(state.error());
    if (state->state() != v1::FolderMountState::Mounted || state->read_only() != read_only ||
        !is_opaque_id(state->root_node_id())) {
        co_return std::unexpected(v1::ProtocolError);
    }
    session_ = *session;
    root_ = state->root_node_id();
    co_return FolderResult<void>();
}

Task<FolderResult<v1::FolderOpResult>> FolderClient::request(v1::FolderOpRequest operation) {
    if (last_number_ == std::numeric_limits<std::uint64_t>::max())
        co_return std::unexpected(v1::ProtocolError);
    const std::uint64_t number = ++last_number_;
    operation.set_session_id(session_);
    operation.set_op_id(number);
    co_return co_await ask<v1::FolderOpResult>(
        std::move(operation), [this, number](const v1::FolderOpResult& each) {
            return each.op_id() == number && each.session_id() == session_;
        });
}

// ---- Its files ----

Task<FolderResult<RemoteFolder::OpenFile>> FolderClient::open(std::string node,
                                                              v1::FolderOpenRequest::Mode mode) {
    if (last_number_ == std::numeric_limits<std::uint64_t>::max())
        co_return std::unexpected(v1::ProtocolError);
    const std::uint64_t number = ++last_number_;
    v1::FolderOpenRequest request;
    request.set_session_id(session_);
    request.set_op_id(number);
    request.set_node_id(std::move(node));
    request.set_mode(mode);
    request.set_truncate(mode == v1::FolderOpenRequest::Write);
    const auto opened = co_await ask<v1::FolderOpenResult>(
        std::move(request), [this, number](const v1::FolderOpenResult& each) {
            return each.op_id() == number && each.session_id() == session_;
        });
    if (!opened) co_return std::unexpected(opened.error());
    if (!opened->has_attrs()) co_return std::unexpected(v1::ProtocolError);
    auto contents = co_await attach(opened->handle_id());
    if (!contents) co_return failure(contents);
    co_return OpenFile{opened->attrs(), opened->handle_id(), *std::move(contents)};
}

Task<FolderResult<std::unique_ptr<RemoteFile>>> FolderClient::attach(std::string handle) {
    if (!is_opaque_id(handle)) co_return std::unexpected(v1::ProtocolError);
    auto stream = co_await link_->open_stream("folder_" + session_ + '_' + handle);
    if (!stream) co_return std::unexpected(v1::Offline);
    co_return std::make_unique<FileStream>(*std::move(stream));
}

Task<FolderResult<void>> FolderClient::close_files() {
    while (!open_.empty()) {
        const auto stopped = co_await stop(std::move(open_.extract(open_.begin()).value()));
        if (!stopped) co_return stopped;
    }
    co_return FolderResult<void>();
}

Task<FolderResult<void>> FolderClient::unmount() {
    return stop("");
}

Task<FolderResult<void>> FolderClient::stop(std::string handle) {
    v1::FolderStop request;
    request.set_session_id(session_);
    request.set_handle_id(std::move(handle));
    const auto sent = co_await link_->send(std::move(request));
    if (!sent) co_return std::unexpected(v1::Offline);
    co_return FolderResult<void>();
}

Task<> FolderClient::gone() {
    std::optional<proto::Body> message;
    do {
        message = co_await next_message();
    } while (message);
}

}  // namespace pelisto::folders
