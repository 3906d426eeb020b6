/*
 * Exercises the three channels on a virtual clock, which makes the order of events and the moments
 * of time limits exact. Each test follows values from one end to the other and then takes one end
 * away, since the remaining side must learn of that instead of waiting for ever.
 */
#include "async/channel.h"

#include "async/async.h"

#include <gtest/gtest.h>

namespace pelisto::async {
namespace {

using namespace std::chrono_literals;

Task<> one_shots() {
    auto [reply, answer] = one_shot<int>();
    EXPECT_TRUE(reply.wanted());
    EXPECT_TRUE(reply.send(5));
    EXPECT_FALSE(reply.send(6));
    const std::optional<int> value = co_await answer;
    EXPECT_EQ(value, 5);

    auto gone = one_shot<int>();
    {
        // Takes over the state and is destroyed at the closing brace, which marks the reply as
        // gone without a value.
        const Reply<int> dropped = std::move(gone.first);
    }
    const std::optional<int> nothing = co_await gone.second;
    EXPECT_EQ(nothing, std::nullopt);

    auto unread = one_shot<int>();
    // The answer is a parameter, not a capture, so it lives in the coroutine's own frame after the
    // lambda is gone. It dies with the task at 1s, and that wakes unwanted().
    auto both = start([](Answer<int> its_answer) -> Task<> {
        co_await with_timeout(1s, its_answer);
    }(std::move(unread.second)));
    co_await unread.first.unwanted();
    EXPECT_FALSE(unread.first.send(1));
    EXPECT_EQ(MonoClock::now().time_since_epoch(), 1s);
}

TEST(OneShot, EachSideSeesWhenTheOtherIsGone) {
    Loop loop(Loop::Time::Virtual);
    loop.run(one_shots());
}

Task<> send_all(Sender<std::string> sender, std::string name) {
    for (int i = 0; i < 3; ++i) {
        const bool sent = co_await sender.send(name + std::to_string(i));
        EXPECT_TRUE(sent);
    }
}

Task<std::string> receive_slowly() {
    auto [sender, receiver] = queue<std::string>(1);
    TaskSet<> senders;
    senders.spawn(send_all(sender, "a"));
    // The last sender is moved, not copied: one left in this function would keep the count above
    // zero, and the receiver would never see the end.
    senders.spawn(send_all(std::move(sender), "b"));
    // By now a0 has the only place, a1 waits, and b0 waits behind it. Each receive moves the
    // longest-waiting item in, and its sender queues its next one at the back: hence a2 after b0.
    co_await sleep(1s);
    std::string received;
    for (;;) {
        // The branch before it wins each second time; nothing may be lost by that.
        const auto item = co_await select_fair(sleep(0s), receiver.recv());
        // The sleep won. An item leaves the queue only in take(), which the losing receive never
        // reached.
        if (item.index() == 0) continue;
        if (!std::get<1>(item)) break;
        received += *std::get<1>(item) + " ";
        // Six items of three characters each, such as "a0 ", make 18, so all have arrived.
        if (received.size() == 18) senders.clear();
    }
    co_return received;
}

TEST(Queue, KeepsTheOrderOfArrivalWhenFull) {
    Loop loop(Loop::Time::Virtual);
    EXPECT_EQ(loop.run(receive_slowly()), "a0 a1 b0 a2 b1 b2 ");
}

Task<> use_queue() {
    auto ends = queue<std::unique_ptr<int>>(1);
    Sender<std::unique_ptr<int>> sender = ends.first;
    auto item = std::make_unique<int>(1);
    EXPECT_TRUE(sender.try_send(item));
    item = std::make_unique<int>(2);
    EXPECT_FALSE(sender.try_send(item));
    EXPECT_EQ(*item, 2);
    const auto late = co_await with_timeout(1s, sender.send(std::make_unique<int>(3)));
    EXPECT_EQ(late, std::nullopt);
    EXPECT_EQ(**ends.second.try_recv(), 1);
    EXPECT_EQ(ends.second.try_recv(), std::nullopt);  // the abandoned one never arrives
    const auto blocked = start([](Sender<std::unique_ptr<int>> its_sender) -> Task<bool> {
        co_await its_sender.send(std::make_unique<int>(4));
        co_return co_await its_sender.send(std::make_unique<int>(5));
    }(sender));
    // Gives the task its turn: 4 fills the queue and 5 has to wait. Closing the receiver then
    // discards 4 and wakes the sender of 5.
    co_await yield();
    {
        const auto closed = std::move(ends.second);
    }
    EXPECT_FALSE(sender.has_receiver());
    EXPECT_FALSE(sender.try_send(item));
    const bool sent = co_await sender.send(std::move(item));
    EXPECT_FALSE(sent);
}

TEST(Queue, TellsSendersWhatBecameOfTheirItem) {
    Loop loop(Loop::Time::Virtual);
    loop.run(use_queue());
}

Task<std::string> hear(BroadcastReader<int> reader) {
    std::string heard;
    for (;;) {
        const Heard<int> next = co_await reader.recv();
        // Has to come before the test for the end, because a report of missed values carries no
        // value either.
        if (next.missed > 0) {
            heard += "missed " + std::to_string(next.missed) + " ";
        } else if (next.value) {
            heard += std::to_string(*next.value) + " ";
        } else {
            co_return heard;
        }
    }
}

Task<> speak() {
    std::optional<Broadcast<int>> broadcast(std::in_place, 3);
    broadcast->send(0);
    auto quick = start(hear(broadcast->subscribe()));
    // Starts at number 1, as 0 was sent before. After five more values only 3, 4 and 5 are kept,
    // so it has missed 3 - 1 = 2.
    const BroadcastReader<int> slow = broadcast->subscribe();
    for (int i = 1; i <= 5; ++i) {
        broadcast->send(i);
        // Lets the quick reader take each value before the next; five sends without a pause would
        // overrun the limit of 3.
        co_await sleep(1s);
    }
    auto late = start(hear(slow));
    // Closing keeps the stored values: a reader is told of the end only after it has read them.
    broadcast.reset();
    const std::string heard = co_await quick;
    EXPECT_EQ(heard, "1 2 3 4 5 ");
    const std::string heard_late = co_await late;
    EXPECT_EQ(heard_late, "missed 2 3 4 5 ");
}

TEST(Broadcast, TellsSlowReadersWhatTheyMissed) {
    Loop loop(Loop::Time::Virtual);
    loop.run(speak());
}

}  // namespace
}  // namespace pelisto::async
