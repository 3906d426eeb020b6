#include "folders/unanswered_questions.h"

#include "folders/file_managers.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace pelisto::folders {
namespace {

using async::Task;

constexpr std::size_t kMostQuestions = 1000;
constexpr Duration kLongestSave = std::chrono::hours(1);  // from the question until the file comes

// Whether who was told so knows if there is something.
bool is_answer(const FolderResult<DavReply>& reply) {
    return reply || reply.error() == v1::NotFound;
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
    if (!takes_failure_for_no(request)) co_return co_await ask(folder, site, turns, request, client);
    const Question question{request.program(), request.path};
    const auto is_same = [&](const Question& other) { return question.is_same(other); };
    std::erase_if(questions_, [&](const Question& old) { return question.time - old.time > kLongestSave; });
    // GVfs says if the person wants to replace something.
    const std::string* overwrite = request.header("overwrite");
    const bool may_be_misled = request.method == "PUT" && (!overwrite || *overwrite != "T");
    if (may_be_misled && std::ranges::any_of(questions_, is_same)) {
        const DavRequest again{.method = "PROPFIND", .path = request.path};
        const auto found = co_await ask(folder, site, turns, again, client);
        if (!is_answer(found)) co_return std::unexpected(found.error());
        std::erase_if(questions_, is_same);
        if (found) co_return std::unexpected(v1::Offline);
    }

    auto reply = co_await ask(folder, site, turns, request, client);
    if (request.method == "PROPFIND" || request.method == "HEAD") {
        std::erase_if(questions_, is_same);
        if (!is_answer(reply)) questions_.push_back(question);
        if (questions_.size() > kMostQuestions) questions_.pop_front();
    }
    co_return reply;
}

}  // namespace pelisto::folders
