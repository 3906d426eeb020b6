#pragma once

#include "async/loop.h"
#include "folders/dav_operations.h"

#include <deque>
#include <string>

namespace pelisto::folders {

// Some file managers ask whether a name is taken before they store a file there, and take any failure for a
// no. So those that asked in vain are refused once, soon after, where the file would replace something: they
// then tell the person. Nobody else is: rclone removes a file that it couldn't replace.
class UnansweredQuestions {
public:
    // Does in the folder what a request asks for, as operate() does. Null: the device is away.
    async::Task<FolderResult<DavReply>> operate(RemoteFolder* folder, const DavSite& site, DavTurns& turns,
                                                const DavRequest& request, async::LineStream& client);

private:
    struct Question {
        std::string program;
        DavPath path;
        async::Instant time = async::MonoClock::now();

        bool is_same(const Question& other) const { return program == other.program && path == other.path; }
    };

    std::deque<Question> questions_;  // the latest ones, in their order
};

}  // namespace pelisto::folders
