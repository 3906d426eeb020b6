// Wire messages: what our own rules cost on top of the bare runtime, which stands beside each figure.

#include "proto/envelope.h"

#include <string>

#include <benchmark/benchmark.h>
#include <pelisto/v1/envelope.pb.h>

namespace pelisto::proto {
namespace {

v1::NotificationSnapshot forty_notifications() {
    v1::NotificationSnapshot snapshot;
    for (int i = 0; i < 40; ++i) {
        v1::NotificationPosted& posted = *snapshot.add_notifications();
        posted.set_key("0123456789abcdef0123456789abcd" + std::to_string(10 + i));
        posted.set_package_name("org.example.messages");
        posted.set_app_name("Mesajlar");
        posted.set_app_icon_id(std::string(64, 'c'));
        posted.set_title("Ayşe Yılmaz");
        posted.set_text("Yarın öğleden sonra görüşebilir miyiz? Üçten sonra her zaman uygunum.");
        posted.set_category("msg");
        posted.set_posted_at_ms(1'760'000'000'000 + static_cast<std::uint64_t>(i));
        posted.set_alerting(i % 2 == 0);
        for (int message = 0; message < 3; ++message) {
            v1::ConversationMessage& said = *posted.add_conversation();
            said.set_sender("Ayşe Yılmaz");
            said.set_text("Toplantı notlarını akşama kadar gönderirim.");
            said.set_at_ms(1'760'000'000'000);
        }
        v1::NotificationAction& reply = *posted.add_actions();
        reply.set_id("reply");
        reply.set_title("Yanıtla");
        reply.set_accepts_reply(true);
    }
    return snapshot;
}

v1::Ping ping() {
    v1::Ping message;
    message.set_nonce(0x0123'4567'89AB'CDEF);
    return message;
}

Envelope envelope_of(Body body) {
    return {.seq = 1000, .sent_at_ms = 1'760'000'000'000, .body = std::move(body)};
}

// The envelope without the length in front.
std::string encoded(const Envelope& envelope) {
    const Bytes frame = *encode_envelope(envelope);
    return std::string(text_of(frame).substr(frame.size() - encoded_size(envelope)));
}

void decode(benchmark::State& state, const Body& body) {
    const std::string bytes = encoded(envelope_of(body));
    for (auto _ : state) benchmark::DoNotOptimize(decode_control(bytes_of(bytes)));
    state.SetBytesProcessed(static_cast<std::int64_t>(bytes.size() * state.iterations()));
}

void decode_bare(benchmark::State& state, const Body& body) {
    const std::string bytes = encoded(envelope_of(body));
    for (auto _ : state) {
        v1::Envelope envelope;
        benchmark::DoNotOptimize(envelope.ParseFromString(bytes));
    }
    state.SetBytesProcessed(static_cast<std::int64_t>(bytes.size() * state.iterations()));
}

void encode(benchmark::State& state, const Body& body) {
    const Envelope envelope = envelope_of(body);
    for (auto _ : state) benchmark::DoNotOptimize(encode_envelope(envelope));
}

void encode_bare(benchmark::State& state, const Body& body) {
    v1::Envelope envelope;
    envelope.ParseFromString(encoded(envelope_of(body)));
    for (auto _ : state) benchmark::DoNotOptimize(envelope.SerializeAsString());
}

// With the message that becomes a body, as for each one that is sent.
void encode_new_ping(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(encode_envelope(envelope_of(ping())));
}

BENCHMARK_CAPTURE(decode, snapshot, forty_notifications());
BENCHMARK_CAPTURE(decode_bare, snapshot, forty_notifications());
BENCHMARK_CAPTURE(encode, snapshot, forty_notifications());
BENCHMARK_CAPTURE(encode_bare, snapshot, forty_notifications());
BENCHMARK_CAPTURE(decode, ping, ping());
BENCHMARK_CAPTURE(decode_bare, ping, ping());
BENCHMARK(encode_new_ping);
BENCHMARK_CAPTURE(encode_bare, ping, ping());

}  // namespace
}  // namespace pelisto::proto
