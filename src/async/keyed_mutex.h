#pragma once

#include "async/sync.h"
#include "async/task.h"

#include <map>
#include <memory>
#include <utility>

namespace pelisto::async {

// One mutex for each key, which is there only while somebody holds it or waits for it.
template <class Key>
class KeyedMutex {
public:
    class [[nodiscard]] Guard {
    public:
        Guard(std::shared_ptr<Mutex> mutex, Mutex::Guard guard)
            : mutex_(std::move(mutex)),
              guard_(std::move(guard)) {}

    private:
        std::shared_ptr<Mutex> mutex_;
        Mutex::Guard guard_;
    };

    Task<Guard> lock(Key key) {
        std::erase_if(mutexes_, [](const auto& each) { return each.second.expired(); });
        std::weak_ptr<Mutex>& known = mutexes_[std::move(key)];
        std::shared_ptr<Mutex> mutex = known.lock();
        if (!mutex) known = mutex = std::make_shared<Mutex>();
        Mutex::Guard guard = co_await mutex->lock();
        co_return Guard(std::move(mutex), std::move(guard));
    }

private:
    std::map<Key, std::weak_ptr<Mutex>> mutexes_;
};

}  // namespace pelisto::async
