#pragma once

#include <deque>
#include <functional>
#include <map>

namespace pelisto::quic {

struct StreamState;

// Whose data is sent next: the highest priority first, equals in turn. So a file on its way never holds up a
// message.
class Turns {
public:
    void add(StreamState& stream);  // once, behind its equals
    void remove(StreamState& stream);
    void clear() { waiting_.clear(); }

    // None if nobody waits.
    StreamState* first() const;

    // Its equals come first now.
    void pass(StreamState& stream);

private:
    std::map<int, std::deque<StreamState*>, std::greater<>> waiting_;
};

}  // namespace pelisto::quic
