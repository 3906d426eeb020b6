#include "daemon/consent.h"

#include "base/text.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <utility>

namespace pelisto::daemon {

using namespace std::chrono_literals;
using engine::ConsentAnswer;

namespace {

constexpr std::size_t kMostQuestions = 8;
constexpr Duration kRefusalLasts = 1min;

// How long a person has for their answer.
Duration time_to_answer(std::string_view feature) {
    constexpr std::pair<std::string_view, Duration> kTimes[] = {
        {"terminal", 30s}, {"folder", 30s}, {"folder-read", 30s}, {"folder-write", 30s}, {"system", 45s}};
    const auto* found = std::ranges::find(kTimes, feature, &std::pair<std::string_view, Duration>::first);
    return found == std::end(kTimes) ? 90s : found->second;
}

}  // namespace

std::string in_one_line(std::string_view name) {
    constexpr std::pair<char32_t, char32_t> kLeftOut[] = {
        {0x061C, 0x061C}, {0x200E, 0x200F}, {0x2028, 0x202E}, {0x2066, 0x2069}};
    std::string line;
    while (!name.empty()) {
        const Character character = first_character(name);
        name.remove_prefix(character.size);
        const auto has_it = [code = character.code](const auto& range) {
            return range.first <= code && code <= range.second;
        };
        if (!is_control(character.code) && std::ranges::none_of(kLeftOut, has_it))
            append_utf8(line, character.code);
    }
    return line;
}

// A question never outlives whoever asks it.
struct DesktopConsent::Withdrawal {
    Withdrawal(DesktopConsent& its_broker, std::uint64_t its_id) : broker(its_broker), id(its_id) {}
    Withdrawal(const Withdrawal&) = delete;
    Withdrawal& operator=(const Withdrawal&) = delete;
    ~Withdrawal() {
        if (broker.pending_.erase(id) > 0) broker.publish();
    }
    DesktopConsent& broker;
    std::uint64_t id;
};

async::Task<ConsentAnswer> DesktopConsent::ask(model::DeviceId peer, std::string peer_name,
                                               std::string feature, std::string subject) {
    if (is_one_too_many(peer, feature) || was_just_refused(peer, feature)) co_return ConsentAnswer::Deny;
    const Duration time = time_to_answer(feature);
    const std::uint64_t id = ++last_id_;
    auto [reply, answer] = async::one_shot<ConsentAnswer>();
    const Withdrawal withdrawal(*this, id);
    pending_.emplace(id, Pending{.shown = {.id = id,
                                           .peer = peer,
                                           .peer_name = in_one_line(peer_name),
                                           .feature = std::move(feature),
                                           .subject = std::move(subject),
                                           .expires_at = async::utc_now() + time},
                                 .deadline = async::later(async::MonoClock::now(), time),
                                 .reply = std::move(reply)});
    publish();
    const auto given = co_await async::with_timeout(time, answer);
    co_return given ? given->value_or(ConsentAnswer::Deny) : ConsentAnswer::Deny;
}

bool DesktopConsent::is_one_too_many(const model::DeviceId& peer, const std::string& feature) const {
    return pending_.size() >= kMostQuestions || std::ranges::any_of(pending_, [&](const auto& entry) {
               const ipc::PendingQuestion& question = entry.second.shown;
               return question.peer == peer && question.feature == feature;
           });
}

// Whoever is told no could ask again at once, until the person gives in.
bool DesktopConsent::was_just_refused(const model::DeviceId& peer, const std::string& feature) {
    std::erase_if(refused_, [](const auto& entry) { return entry.second <= async::MonoClock::now(); });
    return refused_.contains({peer, feature});
}

bool DesktopConsent::answer(std::uint64_t id, ConsentAnswer answer) {
    auto entry = pending_.extract(id);
    if (!entry) return false;
    if (answer == ConsentAnswer::Deny) {
        const ipc::PendingQuestion& question = entry.mapped().shown;
        refused_[{question.peer, question.feature}] = async::later(async::MonoClock::now(), kRefusalLasts);
    }
    publish();
    return entry.mapped().deadline > async::MonoClock::now() && entry.mapped().reply.send(answer);
}

void DesktopConsent::withdraw_peer(const model::DeviceId& peer) {
    const auto removed =
        std::erase_if(pending_, [&](const auto& entry) { return entry.second.shown.peer == peer; });
    if (removed > 0) publish();
}

void DesktopConsent::clear() {
    pending_.clear();
    publish();
}

void DesktopConsent::publish() {
    std::vector<ipc::PendingQuestion> shown;
    for (const auto& [id, pending] : pending_) shown.push_back(pending.shown);
    shown_.set(std::move(shown));
}

}  // namespace pelisto::daemon
