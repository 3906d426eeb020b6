#pragma once

#include "async/async.h"
#include "communication/communication_engine.h"
#include "communication/ports.h"

#include <memory>
#include <string>
#include <vector>

// A phone for tests of what others do with it.
namespace pelisto::communication::testing {

// Things that happen on a machine, one after the other.
template <class T>
class Told {
public:
    void operator()(T item) { queue_.first.try_send(item); }
    Coming<T> items() {
        return async::ItemStream<engine::EngineResult<T>>([this] { return next(queue_.second); });
    }

private:
    static async::Task<std::optional<engine::EngineResult<T>>> next(async::Receiver<T>& queue) {
        auto item = co_await queue.recv();
        if (!item) co_return std::nullopt;
        co_return *std::move(item);
    }

    std::pair<async::Sender<T>, async::Receiver<T>> queue_ = async::queue<T>(64);
};

// Has all ports. A test changes what it tells, and reads what it was asked to do.
class PlayedPhone final : public PresenceSource,
                          public NotificationSource,
                          public NotificationSink,
                          public NotificationSaltStore,
                          public TelephonySource,
                          public SmsSource,
                          public ContactsSource,
                          public CallLogSource {
public:
    static CommunicationPorts ports(const std::shared_ptr<PlayedPhone>& phone) {
        return {phone, phone, phone, phone, phone, phone, phone, phone};
    }

    // What it tells.
    async::Watch<std::optional<model::PresenceReport>> in_use;
    async::Watch<std::set<std::string>> excluded_packages;
    async::Watch<ScreenPrivacy> screen{ScreenPrivacy{.is_locked = false}};
    async::Watch<std::vector<v1::NotificationPosted>> own_notifications;
    async::Watch<std::vector<v1::CallState>> own_calls;
    async::Watch<std::optional<v1::PhoneStatus>> network;
    Told<NotificationEvent> notify;
    Told<ReceivedSms> receive_sms;

    // What it has.
    std::optional<Bytes> icon_png;
    std::vector<v1::SmsMessage> messages;
    SmsSimInventory cards;
    ContactPage found_contacts;
    std::optional<v1::ContactsList::Contact> owner;
    CallLogPage calls_before;

    // How it answers: after this time, and with a failure if there is one.
    Duration takes{};
    std::optional<engine::EngineError> failure;
    std::vector<std::string> asked;  // "send 112 Merhaba"

    Changing<std::optional<model::PresenceReport>> presence() override { return in_use.subscribe(); }
    Coming<NotificationEvent> events() override { return notify.items(); }
    Changing<std::set<std::string>> excluded() override { return excluded_packages.subscribe(); }
    Asked<void> dismiss(std::string source_key) override { return carry_out("dismiss " + source_key); }
    Asked<void> act(std::string source_key, std::string action_id,
                    std::optional<std::string> reply) override {
        return carry_out("act " + source_key + " " + action_id + " " + reply.value_or("-"));
    }
    Asked<std::optional<Bytes>> icon(std::string /*id*/) override { return answer("icon", icon_png); }
    Changing<ScreenPrivacy> privacy() override { return screen.subscribe(); }
    Changing<std::vector<v1::NotificationPosted>> shown() override { return own_notifications.subscribe(); }
    Asked<NotificationSalt> salt() override { return answer("salt", NotificationSalt{1}); }
    Changing<std::vector<v1::CallState>> calls() override { return own_calls.subscribe(); }
    Changing<std::optional<v1::PhoneStatus>> status() override { return network.subscribe(); }
    Asked<void> command(v1::CallCommand command) override {
        return carry_out("command " + command.call_id());
    }
    Asked<void> dial(std::string number, std::optional<std::string> sim_label) override {
        return carry_out("dial " + number + " " + sim_label.value_or("-"));
    }
    Coming<ReceivedSms> incoming() override { return receive_sms.items(); }
    Asked<std::vector<v1::SmsMessage>> threads(std::uint32_t /*threads*/, std::uint32_t /*each*/) override {
        return answer("threads", messages);
    }
    Asked<SmsSimInventory> inventory() override { return answer("inventory", cards); }
    Asked<void> send(std::string address, std::string body, std::optional<std::string> sim_label) override {
        return carry_out("send " + address + " " + body + " " + sim_label.value_or("-"));
    }
    Asked<ContactPage> search(std::string query, std::uint32_t /*limit*/, std::string /*page*/) override {
        return answer("search " + query, found_contacts);
    }
    Asked<std::optional<v1::ContactsList::Contact>> single_contact() override {
        return answer("owner", owner);
    }
    Asked<CallLogPage> page(std::uint32_t /*limit*/, std::string /*page*/) override {
        return answer("calls", calls_before);
    }

private:
    template <class T>
    Asked<T> answer(std::string what, T with) {
        const auto done = co_await carry_out(std::move(what));
        if (!done) co_return std::unexpected(done.error());
        co_return with;
    }
    Asked<void> carry_out(std::string what) {
        asked.push_back(std::move(what));
        co_await async::sleep(takes);
        if (failure) co_return std::unexpected(*failure);
        co_return engine::EngineResult<void>();
    }
};

}  // namespace pelisto::communication::testing
