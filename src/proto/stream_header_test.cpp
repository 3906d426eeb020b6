/*
 * Checks the bytes of stream headers and the rules for kind and payload, on the writing and the
 * reading side alike. Headers come from one helper that takes plain numbers, so that values
 * outside the schema's enums can be tried too.
 */
#include "proto/stream_header.h"

#include "proto/equality.h"
#include "proto/testing.h"

#include <gtest/gtest.h>

namespace pelisto::proto {
namespace {

using testing::from_digits;
using Header = v1::FolderFrameHeader;

Header header(int kind, std::uint64_t offset = 0, std::uint32_t payload = 0, std::uint64_t seq = 0,
              int error = 0) {
    Header header;
    header.set_kind(static_cast<Header::Kind>(kind));
    header.set_offset(offset);
    header.set_payload_bytes(payload);
    header.set_seq(seq);
    header.set_error(static_cast<v1::FolderError>(error));
    return header;
}

TEST(StreamHeader, HasItsExactForm) {
    // Fields that are 0 are not written. The last case fills three fields with ten-byte varints: 2
    // bytes for the kind and 3 * 11 for the others make 35, or 23 in hex, so one byte is enough
    // for the length.
    const std::pair<Header, std::string_view> cases[] = {
        {header(Header::EndOfFile), "020805"},
        {header(Header::WriteDone, 300, 0, 1), "07080410ac022001"},
        {header(Header::Failed, 0, 0, 0, v1::NotFound), "0408062803"},
        {header(Header::Failed, ~std::uint64_t{}, 0, ~std::uint64_t{}, -1),
         "23080610ffffffffffffffffff0120ffffffffffffffffff0128ffffffffffffffffff01"},
    };
    for (const auto& [header, hex] : cases) {
        const auto frame = encode_stream_header(header);
        ASSERT_TRUE(frame);
        EXPECT_EQ(to_hex(*frame), hex);
        // decode_stream_header expects the header without its length, which is the first byte
        // here.
        EXPECT_EQ(decode_stream_header(ByteView(*frame).subspan(1)), header);
    }
    // 30 is field 6 as a varint. The field is dropped and not just tolerated: kept, it would be
    // written again and the two would differ.
    EXPECT_EQ(decode_stream_header(from_digits("08053001")), header(Header::EndOfFile)) << "an unknown field";
}

TEST(StreamHeader, KeepsTheRulesOfItsKind) {
    using enum FrameError::Kind;
    // Kinds 1 to 3 need a payload and 4 to 6 forbid one. Kind 0 with a payload of 1 and kind 7
    // with 9 break both rules, and the error has to be about the kind.
    const struct {
        Header header;
        std::optional<FrameError::Kind> error;
        std::uint64_t value = 0;
    } cases[] = {
        {header(1, 0, 0), Payload, 0}, {header(1, 0, 1), {}},
        {header(2, 0, 1 << 20), {}},   {header(3, 0, (1 << 20) + 1), Payload, (1 << 20) + 1},
        {header(4, 0, 1), Payload, 1}, {header(5, 0, 3), Payload, 3},
        {header(6, 0, 0), {}},         {header(0, 0, 1), Type, 0},
        {header(7, 0, 9), Type, 7},    {header(-1), Type, 0xFFFF'FFFF},
    };
    for (const auto& [header, error, value] : cases) {
        SCOPED_TRACE(header.ShortDebugString());
        const auto written = encode_stream_header(header);
        // Serialized directly, past the check in encode_stream_header, so that the decoder gets to
        // see bad headers as well. Both sides must then give the same error.
        const auto read = decode_stream_header(bytes_of(header.SerializeAsString()));
        EXPECT_EQ(written.has_value(), !error);
        EXPECT_EQ(read.has_value(), !error);
        if (!error || written || read) continue;
        EXPECT_EQ(written.error(), read.error());
        EXPECT_EQ(read.error().kind, *error);
        EXPECT_EQ(read.error().value, value);
    }
    // 0d is field 1 as fixed32, the wrong wire type for the kind, so decoding fails before check
    // is reached.
    EXPECT_EQ(decode_stream_header(from_digits("0d05000000")).error().kind, Message);
}

}  // namespace
}  // namespace pelisto::proto
