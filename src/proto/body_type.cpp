/*
 * Derives the kinds of body from the envelope's schema, so a new field in its oneof needs no
 * change here. The table is built once, indexed by field number, and serves both find and
 * number_of. Each entry decodes into a fresh message of its type, and knows whether zeros with a
 * minus sign can occur in it at all.
 */
#include "proto/body_type.h"

#include <algorithm>
#include <set>
#include <stdexcept>
#include <vector>

#include <google/protobuf/message.h>
#include <pelisto/v1/envelope.pb.h>

namespace pelisto::proto {
namespace {

using google::protobuf::Descriptor;
using google::protobuf::FieldDescriptor;
using google::protobuf::Message;
using google::protobuf::MessageFactory;

// By their numbers, with gaps.
using BodyTypes = std::vector<std::unique_ptr<const BodyType>>;

// Built on first use, which C++ makes safe between threads, and unchanged afterwards, so the
// pointers that find gives out stay valid.
const BodyTypes& body_types() {
    static const BodyTypes types = [] {
        BodyTypes found;
        const auto& bodies = *v1::Envelope::descriptor()->FindOneofByName("body");
        for (int i = 0; i < bodies.field_count(); ++i) {
            const auto number = static_cast<std::size_t>(bodies.field(i)->number());
            // Fields 10 and 12 alone would give 13 places, with null in 0 to 9 and in 11.
            if (found.size() <= number) found.resize(number + 1);
            found[number] = std::make_unique<BodyType>(*bodies.field(i)->message_type());
        }
        return found;
    }();
    return types;
}

// Plain means that a zero is not written.
bool is_plain_float(const FieldDescriptor& field) {
    // Fields with presence and repeated ones are written even when zero, so their zeros carry
    // meaning and must stay.
    return field.type() == FieldDescriptor::TYPE_FLOAT && !field.has_presence() && !field.is_repeated();
}

bool has_plain_floats(const Descriptor& type, std::set<const Descriptor*>& seen) {
    // Types may contain themselves, and the search would not end without this. False is right for
    // a type met before: had it held a plain float, the search would already have stopped with
    // true.
    if (!seen.insert(&type).second) return false;
    for (int i = 0; i < type.field_count(); ++i) {
        const FieldDescriptor& field = *type.field(i);
        if (is_plain_float(field)) return true;
        if (field.message_type() != nullptr && has_plain_floats(*field.message_type(), seen)) return true;
    }
    return false;
}

void clear_zero_floats(Message& message) {
    const auto& reflection = *message.GetReflection();
    // The list is taken before anything is cleared. It holds the fields that are set; -0.0 counts
    // as set, because the runtime looks at its bits.
    std::vector<const FieldDescriptor*> fields;
    reflection.ListFields(message, &fields);
    for (const FieldDescriptor* field : fields) {
        if (is_plain_float(*field)) {
            // -0.0 == 0 holds, so this catches the negative zero, and a cleared field is not
            // written.
            if (reflection.GetFloat(message, field) == 0) reflection.ClearField(&message, field);
        } else if (field->message_type() == nullptr) {
            continue;
        } else if (field->is_repeated()) {
            for (int i = 0; i < reflection.FieldSize(message, field); ++i) {
                clear_zero_floats(*reflection.MutableRepeatedMessage(&message, field, i));
            }
        } else {
            clear_zero_floats(*reflection.MutableMessage(&message, field));
        }
    }
}

}  // namespace

const BodyType* BodyType::find(std::uint32_t number) {
    // The number may come straight from the wire. One past the table and one in a gap both give
    // null.
    const BodyTypes& types = body_types();
    return number < types.size() ? types[number].get() : nullptr;
}

std::uint32_t BodyType::number_of(const Descriptor& type) {
    const BodyTypes& types = body_types();
    // Gaps are skipped before the descriptor is compared. Comparing addresses is enough, as a
    // generated type has a single descriptor.
    const auto found = std::ranges::find_if(
        types, [&type](const auto& body) { return body && &body->descriptor_ == &type; });
    if (found == types.end()) throw std::logic_error(type.full_name() + " is only a part of messages");
    return static_cast<std::uint32_t>(found - types.begin());
}

// The prototype belongs to the factory and is kept by reference. The decoder gets one level less,
// since a body already lies inside an envelope.
BodyType::BodyType(const Descriptor& type)
    : descriptor_(type),
      empty_(*MessageFactory::generated_factory()->GetPrototype(&type)),
      decoder_(type, kDeepestMessage - 1) {
    std::set<const Descriptor*> seen;
    has_plain_floats_ = has_plain_floats(type, seen);
}

std::unique_ptr<Message> BodyType::decode(ByteView bytes) const {
    std::unique_ptr<Message> message(empty_.New());
    // A message that was filled in part is dropped when decoding fails.
    return decoder_.decode(bytes, *message) ? std::move(message) : nullptr;
}

// The flag, worked out once per type, spares the walk through messages that have no plain float.
void BodyType::clear_negative_zeros(Message& message) const {
    if (has_plain_floats_) clear_zero_floats(message);
}

}  // namespace pelisto::proto
