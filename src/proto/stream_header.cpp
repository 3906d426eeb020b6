/*
 * Writes and reads the header of a frame on a file's stream. Both ways go through check, before
 * encoding and after decoding, so a header that breaks the rules of its kind neither leaves nor
 * gets in.
 */
#include "proto/stream_header.h"

#include "proto/strict_decoder.h"

namespace pelisto::proto {
namespace {

using Header = v1::FolderFrameHeader;

Result<void, FrameError> check(const Header& header) {
    const auto refuse = [](FrameError::Kind kind, std::string_view text, std::uint32_t value) {
        return std::unexpected(FrameError{.kind = kind, .text = text, .value = value});
    };
    // These three kinds need a payload of 1 to kLargestPayload bytes; the others must have none.
    const bool has_payload =
        header.kind() == Header::Read || header.kind() == Header::ReadData || header.kind() == Header::Write;
    // The kind is checked before the payload, so an unknown kind is reported as such whatever its
    // length says. A kind of -1 appears in the error as 0xFFFFFFFF.
    if (!Header::Kind_IsValid(header.kind()) || header.kind() == Header::NoKind) {
        return refuse(FrameError::Kind::Type, "Unknown kind of frame",
                      static_cast<std::uint32_t>(header.kind()));
    }
    if (has_payload ? header.payload_bytes() == 0 || header.payload_bytes() > kLargestPayload
                    : header.payload_bytes() != 0) {
        return refuse(FrameError::Kind::Payload, "Invalid payload length", header.payload_bytes());
    }
    return {};
}

}  // namespace

Result<Bytes, FrameError> encode_stream_header(const Header& header) {
    if (auto valid = check(header); !valid) return failure(valid);
    // Far below 128 bytes, so that the length is a single one.
    const std::size_t size = header.ByteSizeLong();
    // ByteSizeLong has to run first, as the serializing call relies on the sizes it caches. check
    // has ruled out kind 0, so there is at least one field and frame[1] exists.
    Bytes frame(1 + size);
    frame[0] = static_cast<std::uint8_t>(size);
    header.SerializeWithCachedSizesToArray(&frame[1]);
    return frame;
}

Result<Header, FrameError> decode_stream_header(ByteView bytes) {
    static const StrictDecoder decoder(*Header::descriptor());
    Header header;
    if (!decoder.decode(bytes, header)) {
        return std::unexpected(
            FrameError{.kind = FrameError::Kind::Message, .text = "Malformed frame header"});
    }
    if (auto valid = check(header); !valid) return failure(valid);
    return header;
}

}  // namespace pelisto::proto
