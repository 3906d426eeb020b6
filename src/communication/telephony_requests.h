#pragma once

#include "async/async.h"
#include "communication/ports.h"
#include "communication/refusal.h"

#include <chrono>
#include <memory>
#include <optional>
#include <string_view>

// What this device answers when a peer wants to read or write on its telephone. There always is an answer,
// after half a minute at the latest: what was asked for, or why not. What the machine gives beyond the limits
// of the request is passed on to nobody.
namespace pelisto::communication {

async::Task<v1::SmsThreads> read_threads(std::shared_ptr<SmsSource> sms, v1::SmsThreadsRequest request);
async::Task<v1::SmsSendResult> send_sms(std::shared_ptr<SmsSource> sms, v1::SmsSend request);
async::Task<v1::ContactsList> read_contacts(std::shared_ptr<ContactsSource> contacts,
                                            v1::ContactsSearchRequest request);
async::Task<v1::CallHistoryList> read_history(std::shared_ptr<CallLogSource> log,
                                              v1::CallHistoryRequest request);

// INVALID_MESSAGE, TIMEOUT, FORBIDDEN or PLATFORM: all that peers learn of a failure.
std::string_view error_code(const engine::EngineError& error);

// What the machine gives within half a minute.
template <class T>
async::Task<engine::EngineResult<T>> bounded(async::Task<engine::EngineResult<T>> asked) {
    auto answer = co_await async::with_timeout(std::chrono::seconds(30), std::move(asked));
    if (!answer) co_return refuse(kTimedOut);
    co_return *std::move(answer);
}

// The SIM cards that a peer's answer tells of; none where it contradicts itself.
std::optional<SmsSimInventory> sim_inventory(const v1::SmsThreads& threads);

}  // namespace pelisto::communication
