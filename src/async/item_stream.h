#pragma once

#include "async/task.h"

#include <functional>
#include <optional>
#include <utility>

namespace pelisto::async {

// An asynchronous generator: items that come one after another, made only while somebody asks:
//
//     while (auto item = co_await stream.next()) ...
//
// Whoever drops a `next()` unanswered loses nothing: the work towards the item stays with the stream, rests
// and goes on with the next `next()`. So it may stand in a select, round after round.
template <class Item>
class ItemStream {
public:
    // Works towards the next item; nothing ends the stream. The function holds what the work needs, and hands
    // it on by value.
    using Step = std::function<Task<std::optional<Item>>()>;

    explicit ItemStream(Step step) : step_(std::move(step)) {}

    class [[nodiscard]] Next {
    public:
        explicit Next(ItemStream& stream) : stream_(&stream) {}
        Next(Next&& other) noexcept : stream_(std::exchange(other.stream_, nullptr)) {}
        ~Next() { leave(); }

        bool poll(Node& node) {
            if (!stream_->step_) return true;
            if (!stream_->work_) stream_->work_ = stream_->step_();
            return stream_->work_.poll(node);
        }
        std::optional<Item> take() {
            if (!stream_->step_) return std::nullopt;
            std::optional<Item> item = stream_->work_.take();
            if (!item) stream_->step_ = nullptr;
            return item;
        }
        void leave() noexcept {
            if (stream_) stream_->work_.leave();
        }

    private:
        ItemStream* stream_;
    };
    Next next() { return Next(*this); }

private:
    Step step_;  // empty once the stream has ended
    Task<std::optional<Item>> work_;
};

}  // namespace pelisto::async
