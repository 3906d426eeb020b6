#include "daemon/consent.h"

#include "model/ids_testing.h"

#include <gtest/gtest.h>

namespace pelisto::daemon {
namespace {

using namespace std::chrono_literals;
using async::Task;
using engine::ConsentAnswer;
using model::device_id;

void play(Task<> test) {
    async::Loop(async::Loop::Time::Virtual).run(std::move(test));
}

// Peers that ask at the same time, each on its own.
struct Asking {
    Task<> ask(int device, std::string feature) {
        tasks.spawn(consent.ask(device_id(device), "Masa", std::move(feature), "Terminal aç"));
        co_await async::yield();
    }
    Task<ConsentAnswer> next() { co_return (co_await tasks.next()).value.value(); }
    std::vector<std::uint64_t> ids() const {
        std::vector<std::uint64_t> ids;
        for (const auto& each : questions.get()) ids.push_back(each.id);
        return ids;
    }

    DesktopConsent consent;
    async::WatchReader<std::vector<ipc::PendingQuestion>> questions = consent.questions();
    async::TaskSet<ConsentAnswer> tasks;
};
using Ids = std::vector<std::uint64_t>;

Task<> answer_questions() {
    Asking test;
    co_await test.ask(1, "terminal");
    EXPECT_TRUE(co_await test.questions.changed());
    EXPECT_EQ(test.questions.get(),
              (std::vector<ipc::PendingQuestion>{
                  {1, device_id(1), "Masa", "terminal", "Terminal aç", async::utc_now() + 30s}}));

    co_await async::sleep(29s);
    EXPECT_TRUE(test.consent.answer(1, ConsentAnswer::Allow));
    EXPECT_TRUE(test.questions.has_changed());
    EXPECT_FALSE(test.consent.answer(1, ConsentAnswer::Allow));
    EXPECT_EQ(co_await test.next(), ConsentAnswer::Allow);

    co_await test.ask(1, "terminal");
    EXPECT_TRUE(test.consent.answer(2, ConsentAnswer::Deny));
    EXPECT_EQ(co_await test.next(), ConsentAnswer::Deny);

    // Nobody is asked the same again at once.
    co_await async::sleep(59s);
    co_await test.ask(1, "terminal");
    EXPECT_EQ(co_await test.next(), ConsentAnswer::Deny);
    co_await test.ask(1, "folder");
    co_await test.ask(2, "terminal");
    EXPECT_EQ(test.ids(), (Ids{3, 4}));
    co_await async::sleep(1s);
    co_await test.ask(1, "terminal");
    EXPECT_EQ(test.ids(), (Ids{3, 4, 5}));
}

TEST(DesktopConsent, BringsTheAnswerToWhoeverAsks) {
    play(answer_questions());
}

Task<> let_questions_expire() {
    for (const auto& [feature, time] : {std::pair<std::string, Duration>{"terminal", 30s},
                                        {"folder", 30s},
                                        {"folder-read", 30s},
                                        {"folder-write", 30s},
                                        {"system", 45s},
                                        {"terminal.v1", 90s}}) {
        Asking test;
        async::Sleep until_then = async::sleep(time);
        co_await test.ask(1, feature);
        co_await until_then;
        EXPECT_FALSE(test.consent.answer(1, ConsentAnswer::Allow)) << "the person's answer comes too late";
        EXPECT_EQ(co_await test.next(), ConsentAnswer::Deny);
        EXPECT_EQ(test.ids(), Ids());
        co_await test.ask(1, feature);
        EXPECT_EQ(test.ids(), Ids{2}) << "who asks again may find somebody";
    }
}

TEST(DesktopConsent, RefusesWhatNobodyAnswers) {
    play(let_questions_expire());
}

Task<> ask_too_much() {
    Asking test;
    for (int device = 1; device <= 7; ++device) co_await test.ask(device, "terminal");
    test.questions.get_and_mark();
    co_await test.ask(1, "terminal");
    EXPECT_EQ(co_await test.next(), ConsentAnswer::Deny) << "it has one open already";
    EXPECT_FALSE(test.questions.has_changed());

    co_await test.ask(1, "folder");
    test.questions.get_and_mark();
    co_await test.ask(8, "terminal");
    EXPECT_EQ(co_await test.next(), ConsentAnswer::Deny);
    EXPECT_FALSE(test.questions.has_changed());
    EXPECT_EQ(test.ids(), (Ids{1, 2, 3, 4, 5, 6, 7, 8}));
}

TEST(DesktopConsent, HasRoomForEightQuestionsAndOneOfAKind) {
    play(ask_too_much());
}

Task<> withdraw_questions() {
    Asking test;
    co_await test.ask(1, "terminal");
    co_await test.ask(2, "terminal");
    co_await test.ask(1, "folder");
    test.questions.get_and_mark();
    test.consent.withdraw_peer(device_id(3));
    EXPECT_FALSE(test.questions.has_changed());
    test.consent.withdraw_peer(device_id(1));
    EXPECT_TRUE(test.questions.has_changed());
    EXPECT_EQ(test.ids(), Ids{2});
    EXPECT_EQ(co_await test.next(), ConsentAnswer::Deny);
    EXPECT_EQ(co_await test.next(), ConsentAnswer::Deny);
    test.consent.clear();
    EXPECT_EQ(test.ids(), Ids());
    EXPECT_EQ(co_await test.next(), ConsentAnswer::Deny);
}

TEST(DesktopConsent, RefusesWhatIsWithdrawn) {
    play(withdraw_questions());
}

TEST(DesktopConsent, ShowsNamesInOneLineAndDirection) {
    DesktopConsent consent;
    async::Loop loop(async::Loop::Time::Virtual);
    auto asking = consent.ask(device_id(1), "\u2067Ma\r\nsa\u2028 \u202Eİş 👩\u200D💻", "terminal", "");
    loop.run_turns(asking, 1);
    EXPECT_EQ(consent.questions().get().at(0).peer_name, "Masa İş 👩\u200D💻");
}

TEST(DesktopConsent, ForgetsWhoeverNoLongerAsks) {
    DesktopConsent consent;
    auto questions = consent.questions();
    async::Loop loop(async::Loop::Time::Virtual);
    auto asking = consent.ask(device_id(1), "Masa", "terminal", "");
    loop.run_turns(asking, 1);
    EXPECT_EQ(questions.get().size(), 1);
    questions.get_and_mark();
    asking.reset();
    EXPECT_TRUE(questions.get().empty());
    EXPECT_TRUE(questions.has_changed());
}

}  // namespace
}  // namespace pelisto::daemon
