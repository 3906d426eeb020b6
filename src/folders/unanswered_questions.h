#pragma once

#include "folders/dav_operations.h"

#include <deque>
#include <string>

namespace pelisto::folders {

// File managers ask whether a name is taken before they store a file there, and take any failure for a no. So
// whoever asked in vain is refused once where the file would replace something: it then tells the person.
// What another program has asked changes nothing for those that know better.
class UnansweredQuestions {
public:
    // Does in the folder what a request asks for, as operate() does. Null: the device is away.
    async::Task<FolderResult<DavReply>> operate(RemoteFolder* folder, const DavSite& site, DavTurns& turns,
                                                const DavRequest& request, async::LineStream& client);

private:
    struct Question {
        std::string program;
        DavPath path;
        bool operator==(const Question&) const = default;
    };

    std::deque<Question> questions_;  // the latest ones, in their order
};

}  // namespace pelisto::folders
