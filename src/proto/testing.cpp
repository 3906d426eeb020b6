/*
 * Prints frames for failed comparisons, and puts any bytes through the decoders to find faults in
 * them. decoding_fault tries the same bytes as an envelope and as a stream header, while a
 * RuntimeLog catches what protobuf logs meanwhile. Bytes that are refused are no fault; an empty
 * text means that none was found.
 */
#include "proto/testing.h"

#include "proto/equality.h"
#include "proto/stream_header.h"

#include <ostream>

#include <google/protobuf/message.h>
#include <google/protobuf/stubs/logging.h>

namespace pelisto::proto {

// GoogleTest finds PrintTo by the namespace of its argument's type, so it can't move into testing
// below.
void PrintTo(const Body& body, std::ostream* stream) {
    *stream << "body " << body.number();
    if (body.message()) {
        *stream << ", " << body.message()->GetDescriptor()->name() << " { "
                << body.message()->ShortDebugString() << " }";
    }
}

void PrintTo(const Envelope& envelope, std::ostream* stream) {
    *stream << "seq " << envelope.seq << ", sent_at_ms " << envelope.sent_at_ms << ", ";
    PrintTo(envelope.body, stream);
}

void PrintTo(const FrameError& error, std::ostream* stream) {
    *stream << error.text << ", value " << error.value << ", limit " << error.limit << ", "
            << error.cause.message();
}

namespace testing {
namespace {

// What the runtime would have written to standard error while this lives.
class RuntimeLog {
public:
    RuntimeLog() : previous_(google::protobuf::SetLogHandler(&note)) { text.clear(); }
    RuntimeLog(const RuntimeLog&) = delete;
    RuntimeLog& operator=(const RuntimeLog&) = delete;
    ~RuntimeLog() { google::protobuf::SetLogHandler(previous_); }

    // Static, because the runtime takes a plain function as its handler, with no object to go with
    // it. Two logs at once would share this text.
    static inline std::string text;

private:
    static void note(google::protobuf::LogLevel, const char*, int, const std::string& message) {
        text += message;
    }

    google::protobuf::LogHandler* previous_;
};

std::string envelope_fault(ByteView bytes) {
    const auto any = decode_envelope(bytes);
    const auto envelope = decode_control(bytes);
    if (!envelope) return {};
    // Whatever decode_control takes, decode_envelope must take as well.
    if (!any) return "is a control frame and yet no envelope";
    if (!envelope->body.message()) return {};
    const auto frame = encode_envelope(*envelope);
    if (!frame) return "can't be written again";
    // The frame has something in front of the envelope, so only its last bytes are read again.
    const auto again = decode_control(ByteView(*frame).last(encoded_size(*envelope)));
    // If the second reading is refused, again is empty and differs from envelope, so that counts
    // as a change too.
    return again == envelope ? "" : "changes when it is written and read again";
}

std::string header_fault(ByteView bytes) {
    const auto header = decode_stream_header(bytes);
    if (!header) return {};
    const auto again = decode_stream_header(ByteView(*encode_stream_header(*header)).subspan(1));
    return again == header ? "" : "header changes when it is written and read again";
}

}  // namespace

Bytes from_digits(std::string_view digits) {
    std::string pairs(digits);
    std::erase(pairs, ' ');
    // value throws if from_hex gave nothing, so a slip in a test's digits can't pass for an empty
    // message.
    return from_hex(pairs).value();
}

std::string decoding_fault(ByteView bytes) {
    const RuntimeLog log;
    if (std::string fault = envelope_fault(bytes); !fault.empty()) return fault;
    if (std::string fault = header_fault(bytes); !fault.empty()) return fault;
    // Read last, when both decoders have run: a line in the log is a fault even if the results
    // were right.
    return log.text;
}

}  // namespace testing
}  // namespace pelisto::proto
