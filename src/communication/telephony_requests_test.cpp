#include "communication/telephony_requests.h"

#include "base/testing.h"
#include "communication/testing.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace pelisto::communication {
namespace {

using namespace std::chrono_literals;
using async::Loop;
using async::Task;
using ::testing::ElementsAre;
using ::testing::IsEmpty;
using testing::PlayedPhone;

v1::SmsThreadsRequest threads_request() {
    v1::SmsThreadsRequest request;
    request.set_request_id("7");
    request.set_thread_limit(2);
    request.set_messages_per_thread(3);
    return request;
}

v1::SmsSend message(std::string_view sim_label) {
    v1::SmsSend request;
    request.set_request_id("7");
    request.set_address("112");
    request.set_body("Merhaba");
    request.set_sim_label(std::string(sim_label));
    return request;
}

Task<> read_messages() {
    const auto phone = std::make_shared<PlayedPhone>();
    phone->messages.resize(6);
    phone->cards = {{"Ev", "İş"}, "Ev"};
    auto read = co_await read_threads(phone, threads_request());
    EXPECT_EQ(read.request_id(), "7");
    EXPECT_EQ(read.latest_size(), 6);
    EXPECT_EQ(sim_inventory(read), phone->cards);

    // SIM cards that contradict themselves are left out.
    for (const SmsSimInventory& bad :
         {SmsSimInventory{{"Ev", "Ev"}, {}}, SmsSimInventory{{" "}, {}}, SmsSimInventory{{"Ev"}, "İş"},
          SmsSimInventory{{"1", "2", "3", "4", "5", "6", "7", "8", "9"}, {}}}) {
        const base::testing::LogCapture log;
        phone->cards = bad;
        read = co_await read_threads(phone, threads_request());
        EXPECT_EQ(read.latest_size(), 6);
        EXPECT_EQ(sim_inventory(read), SmsSimInventory());
        EXPECT_TRUE(log.contains("SMS SIM inventory unavailable"));
    }
    phone->messages.resize(7);
    read = co_await read_threads(phone, threads_request());
    EXPECT_EQ(read.error(), "INVALID_MESSAGE");
    EXPECT_EQ(read.latest_size(), 0);
    EXPECT_TRUE(sim_inventory(read));
    read.add_send_sim_labels("Ev");
    EXPECT_FALSE(sim_inventory(read)) << "a failure tells of no cards";
}

TEST(TelephonyRequests, ReadMessagesAndCards) {
    Loop(Loop::Time::Virtual).run(read_messages());
}

Task<> send() {
    const auto phone = std::make_shared<PlayedPhone>();
    auto sent = co_await send_sms(phone, message(""));
    EXPECT_TRUE(sent.sent());
    EXPECT_THAT(phone->asked, ElementsAre("send 112 Merhaba -")) << "no card needs to be looked up";

    phone->asked.clear();
    phone->cards = {{"Ev"}, {}};
    sent = co_await send_sms(phone, message("İş"));
    EXPECT_EQ(sent.error(), "UNKNOWN_SIM");
    phone->cards = {{"Ev", "Ev"}, {}};
    sent = co_await send_sms(phone, message("Ev"));
    EXPECT_EQ(sent.error(), "PLATFORM");
    EXPECT_THAT(phone->asked, ElementsAre("inventory", "inventory"));

    phone->failure = kDenied;
    sent = co_await send_sms(phone, message(""));
    EXPECT_EQ(sent.error(), "FORBIDDEN");
    EXPECT_FALSE(sent.sent());
}

TEST(TelephonyRequests, SendFromTheCardThatWasNamed) {
    Loop(Loop::Time::Virtual).run(send());
}

Task<> read_pages() {
    const auto phone = std::make_shared<PlayedPhone>();
    v1::ContactsSearchRequest search;
    search.set_query("Ada");
    search.set_limit(5);
    phone->found_contacts = {std::vector<v1::ContactsList::Contact>(5), std::string(1024, 'x')};
    auto contacts = co_await read_contacts(phone, search);
    EXPECT_EQ(contacts.contacts_size(), 5);
    EXPECT_FALSE(contacts.has_error());
    phone->found_contacts.next_page_token += 'x';
    contacts = co_await read_contacts(phone, search);
    EXPECT_EQ(contacts.error(), "INVALID_MESSAGE");
    EXPECT_THAT(contacts.next_page_token(), IsEmpty());
    search.set_own_contact(true);
    contacts = co_await read_contacts(phone, search);
    EXPECT_FALSE(contacts.has_error() || contacts.contacts_size() > 0);

    v1::CallHistoryRequest history;
    history.set_limit(5);
    phone->calls_before.items.resize(6);
    const auto calls = co_await read_history(phone, history);
    EXPECT_EQ(calls.error(), "INVALID_MESSAGE");
    EXPECT_EQ(calls.entries_size(), 0);
}

TEST(TelephonyRequests, PassOnNoMoreThanWasAskedFor) {
    Loop(Loop::Time::Virtual).run(read_pages());
}

Task<> wait_in_vain() {
    const auto phone = std::make_shared<PlayedPhone>();
    phone->takes = 24h;
    const auto [threads, sent, contacts, calls] =
        co_await async::join(read_threads(phone, threads_request()), send_sms(phone, message("Ev")),
                             read_contacts(phone, {}), read_history(phone, {}));
    EXPECT_EQ(async::MonoClock::now().time_since_epoch(), 30s);
    EXPECT_THAT((std::array{threads.error(), sent.error(), contacts.error(), calls.error()}),
                ::testing::Each("TIMEOUT"));
}

TEST(TelephonyRequests, AnswerThoughTheMachineStaysSilent) {
    Loop(Loop::Time::Virtual).run(wait_in_vain());
}

}  // namespace
}  // namespace pelisto::communication
