#include "folders/unanswered_questions.h"

#include <algorithm>
#include <utility>

namespace pelisto::folders {
namespace {

using async::Task;

constexpr std::size_t kMostQuestions = 1000;

// Whether a program that was told so knows if there is something.
bool is_answer(const FolderResult<DavReply>& reply) {
    if (reply) return true;
    switch (reply.error()) {
        case v1::Offline:
        case v1::Timeout:
        case v1::Busy:
        case v1::Cancelled:
        case v1::ProtocolError:
        case v1::IoError: return false;
        default: return true;
    }
}

Task<FolderResult<DavReply>> ask(RemoteFolder* folder, const DavSite& site, DavTurns& turns,
                                 const DavRequest& request, async::LineStream& client) {
    if (folder == nullptr) co_return std::unexpected(v1::Offline);
    co_return co_await operate(*folder, site, turns, request, client);
}

}  // namespace

Task<FolderResult<DavReply>> UnansweredQuestions::operate(RemoteFolder* folder, const DavSite& site,
                                                          DavTurns& turns, const DavRequest& request,
                                                          async::LineStream& client) {
    const std::string* program = request.header("user-agent");
    const Question question{program ? *program : "", request.path};
    // GVfs says if the person wants to replace something.
    const std::string* overwrite = request.header("overwrite");
    const bool may_be_misled = request.method == "PUT" && (!overwrite || *overwrite != "T");
    if (may_be_misled && std::ranges::count(questions_, question) > 0) {
        const DavRequest again{.method = "PROPFIND", .path = request.path};
        const auto found = co_await ask(folder, site, turns, again, client);
        if (!is_answer(found)) co_return std::unexpected(found.error());
        std::erase(questions_, question);
        if (found) co_return std::unexpected(v1::Offline);
    }

    auto reply = co_await ask(folder, site, turns, request, client);
    if (request.method == "PROPFIND" || request.method == "HEAD") {
        std::erase(questions_, question);
        if (!is_answer(reply)) questions_.push_back(question);
        if (questions_.size() > kMostQuestions) questions_.pop_front();
    }
    co_return reply;
}

}  // namespace pelisto::folders
