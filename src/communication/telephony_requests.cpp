#include "communication/telephony_requests.h"

#include "base/log.h"

#include <utility>

namespace pelisto::communication {

using async::Task;
using engine::EngineResult;

namespace {

constexpr std::string_view kUnknownSim = "UNKNOWN_SIM";

template <class Item, class Items>
void copy(const std::vector<Item>& from, Items& to) {
    to.Assign(from.begin(), from.end());
}

std::optional<std::string> unless_empty(const std::string& text) {
    return text.empty() ? std::nullopt : std::optional(text);
}

// ---- Text messages ----

Task<SmsSimInventory> known_cards(SmsSource& sms) {
    auto cards = co_await sms.inventory();
    if (cards && cards->valid()) co_return *std::move(cards);
    log::warn("pelisto_engine::communication::protocol", "SMS SIM inventory unavailable");
    co_return SmsSimInventory();
}

Task<EngineResult<v1::SmsThreads>> ask_for_threads(std::shared_ptr<SmsSource> sms,
                                                   v1::SmsThreadsRequest request) {
    const auto messages = co_await sms->threads(request.thread_limit(), request.messages_per_thread());
    if (!messages) co_return std::unexpected(messages.error());
    if (messages->size() > std::size_t{request.thread_limit()} * request.messages_per_thread())
        co_return refuse(kInvalid);
    const SmsSimInventory cards = co_await known_cards(*sms);
    v1::SmsThreads threads;
    copy(*messages, *threads.mutable_latest());
    copy(cards.send_sim_labels, *threads.mutable_send_sim_labels());
    threads.set_default_sim_label(cards.default_sim_label.value_or(""));
    co_return threads;
}

// Gives the code of what went wrong; empty if the message is on its way.
Task<EngineResult<std::string_view>> hand_over(std::shared_ptr<SmsSource> sms, v1::SmsSend request) {
    if (!request.sim_label().empty()) {
        const auto cards = co_await sms->inventory();
        if (!cards) co_return std::unexpected(cards.error());
        if (!cards->valid()) co_return "PLATFORM";
        if (!cards->allows(request.sim_label())) co_return kUnknownSim;
    }
    const auto sent =
        co_await sms->send(request.address(), request.body(), unless_empty(request.sim_label()));
    if (!sent) co_return std::unexpected(sent.error());
    co_return "";
}

// ---- Contacts and calls, page by page ----

Task<EngineResult<ContactPage>> own_contact(std::shared_ptr<ContactsSource> contacts) {
    auto own = co_await contacts->single_contact();
    if (!own) co_return failure(own);
    ContactPage page;
    if (*own) page.items.push_back(**std::move(own));
    co_return page;
}

template <class Answer, class Item, class Items>
Answer answer_of(const EngineResult<Page<Item>>& page, std::uint32_t limit, Items* (Answer::*items)()) {
    Answer answer;
    if (!page) {
        answer.set_error(std::string(error_code(page.error())));
    } else if (page->items.size() > limit || !is_within(page->next_page_token, kLongestPageToken)) {
        answer.set_error(std::string(error_code(kInvalid)));
    } else {
        copy(page->items, *(answer.*items)());
        answer.set_next_page_token(page->next_page_token);
    }
    return answer;
}

}  // namespace

Task<v1::SmsThreads> read_threads(std::shared_ptr<SmsSource> sms, v1::SmsThreadsRequest request) {
    const auto read = co_await bounded(ask_for_threads(std::move(sms), request));
    v1::SmsThreads answer = read.value_or(v1::SmsThreads());
    answer.set_request_id(request.request_id());
    if (!read) answer.set_error(std::string(error_code(read.error())));
    co_return answer;
}

Task<v1::SmsSendResult> send_sms(std::shared_ptr<SmsSource> sms, v1::SmsSend request) {
    const auto sent = co_await bounded(hand_over(std::move(sms), request));
    v1::SmsSendResult answer;
    answer.set_request_id(request.request_id());
    answer.set_error(std::string(sent ? *sent : error_code(sent.error())));
    answer.set_sent(answer.error().empty());
    co_return answer;
}

Task<v1::ContactsList> read_contacts(std::shared_ptr<ContactsSource> contacts,
                                     v1::ContactsSearchRequest request) {
    const bool is_own = request.has_own_contact();
    const auto page =
        co_await bounded(is_own ? own_contact(contacts)
                                : contacts->search(request.query(), request.limit(), request.page_token()));
    auto answer = answer_of(page, is_own ? 1 : request.limit(), &v1::ContactsList::mutable_contacts);
    answer.set_request_id(request.request_id());
    co_return answer;
}

Task<v1::CallHistoryList> read_history(std::shared_ptr<CallLogSource> log, v1::CallHistoryRequest request) {
    const auto page = co_await bounded(log->page(request.limit(), request.page_token()));
    auto answer = answer_of(page, request.limit(), &v1::CallHistoryList::mutable_entries);
    answer.set_request_id(request.request_id());
    co_return answer;
}

std::string_view error_code(const engine::EngineError& error) {
    if (error == kInvalid) return "INVALID_MESSAGE";
    if (error == kTimedOut) return "TIMEOUT";
    if (error == kDenied) return "FORBIDDEN";
    return "PLATFORM";
}

std::optional<SmsSimInventory> sim_inventory(const v1::SmsThreads& threads) {
    const auto& labels = threads.send_sim_labels();
    SmsSimInventory cards{.send_sim_labels = {labels.begin(), labels.end()},
                          .default_sim_label = unless_empty(threads.default_sim_label())};
    const bool is_empty = labels.empty() && threads.latest().empty();
    if (!cards.valid() || (!threads.error().empty() && !is_empty)) return std::nullopt;
    return cards;
}

}  // namespace pelisto::communication
