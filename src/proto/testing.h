#pragma once

#include "proto/envelope.h"

#include <iosfwd>
#include <string>

namespace pelisto::proto {

// So that a failed comparison shows what differs.
void PrintTo(const Body& body, std::ostream* stream);
void PrintTo(const Envelope& envelope, std::ostream* stream);
void PrintTo(const FrameError& error, std::ostream* stream);

namespace testing {

// Hexadecimal digits, with spaces where they help the reader.
Bytes from_digits(std::string_view digits);

// What is wrong with the way these bytes are read, as a control frame or as a header; nothing if all is well.
// Whatever they are, they must do no harm, and what can be read must come out the same when it is written and
// read again.
std::string decoding_fault(ByteView bytes);

}  // namespace testing
}  // namespace pelisto::proto
