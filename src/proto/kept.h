#pragma once

#include "proto/equality.h"

#include <memory>
#include <utility>

namespace pelisto::proto {

// A message that never changes. Copies share it, so that states which hold many of them are cheap to copy and
// to compare. Whoever only passes it on needs no more than the name of its class.
template <class Message>
class Kept {
public:
    Kept(Message message) : message_(std::make_shared<const Message>(std::move(message))) {}

    const Message& operator*() const { return *message_; }
    const Message* operator->() const { return message_.get(); }

    friend bool operator==(const Kept& one, const Kept& other) {
        return are_equal(*one.message_, *other.message_);
    }

private:
    std::shared_ptr<const Message> message_;
};

}  // namespace pelisto::proto
