// Wire messages: what our own rules cost on top of the bare runtime, which stands beside each figure.

#include "proto/envelope.h"

#include <string>

#include <benchmark/benchmark.h>
#include <pelisto/v1/envelope.pb.h>

namespace pelisto::proto {
namespace {

// The large message, beside the small ping: 40 notifications with three conversation messages
// each, 120 in all. Its values are fixed, so each call gives the same message.
v1::NotificationSnapshot forty_notifications() {
    v1::NotificationSnapshot snapshot;
    for (int i = 0; i < 40; ++i) {
        v1::NotificationPosted& posted = *snapshot.add_notifications();
        // 30 characters and two digits, 10 to 49, make 40 different keys of 32 characters.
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

// The number and the time are fixed, so two envelopes differ only by their body.
Envelope envelope_of(Body body) {
    return {.seq = 1000, .sent_at_ms = 1'760'000'000'000, .body = std::move(body)};
}

// The envelope without the length in front.
std::string encoded(const Envelope& envelope) {
    const Bytes frame = *encode_envelope(envelope);
    // Whatever the frame has beyond encoded_size is the length in front: a frame of 104 bytes for
    // an envelope of 100 would lose its first 4. The result is a string of its own, as the frame
    // ends with this function.
    return std::string(text_of(frame).substr(frame.size() - encoded_size(envelope)));
}

// The message is a function given as a template argument, so each one gets a benchmark of its own.
// It is called and encoded once, before the timed loop.
template <auto message>
void ProtoDecode(benchmark::State& state) {
    const std::string bytes = encoded(envelope_of(message()));
    for (auto _ : state) benchmark::DoNotOptimize(decode_control(bytes_of(bytes)));
}

template <auto message>
void ProtobufDecode(benchmark::State& state) {
    const std::string bytes = encoded(envelope_of(message()));
    for (auto _ : state) {
        // A new envelope for each pass, so that its allocations and their release are timed, as
        // they are for the result of decode_control.
        v1::Envelope envelope;
        benchmark::DoNotOptimize(envelope.ParseFromString(bytes));
    }
}

template <auto message>
void ProtoEncode(benchmark::State& state) {
    const Envelope envelope = envelope_of(message());
    // This makes the whole frame with its length, which SerializeAsString does not write.
    for (auto _ : state) benchmark::DoNotOptimize(encode_envelope(envelope));
}

template <auto message>
void ProtobufEncode(benchmark::State& state) {
    v1::Envelope envelope;
    // Filled from our own encoding, so that both sides write the same content.
    envelope.ParseFromString(encoded(envelope_of(message())));
    for (auto _ : state) benchmark::DoNotOptimize(envelope.SerializeAsString());
}

// With the making of the message, as for each one that is sent.
void ProtoEncodeNewPing(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(encode_envelope(envelope_of(ping())));
}

BENCHMARK(ProtoDecode<forty_notifications>);
BENCHMARK(ProtobufDecode<forty_notifications>);
BENCHMARK(ProtoEncode<forty_notifications>);
BENCHMARK(ProtobufEncode<forty_notifications>);
BENCHMARK(ProtoDecode<ping>);
BENCHMARK(ProtobufDecode<ping>);
// Here the ping and its envelope are made within the timed loop, while ProtobufEncode<ping> writes
// one made beforehand. The gap between the two figures is therefore more than the cost of
// encoding.
BENCHMARK(ProtoEncodeNewPing);
BENCHMARK(ProtobufEncode<ping>);

}  // namespace
}  // namespace pelisto::proto
