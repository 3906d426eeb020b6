/*
 * Checks a message's bytes against a table of its fields before the protobuf runtime may parse
 * them. The constructor builds that table once, by a walk over the descriptor and those it leads
 * to. decode then runs a new Check along it: message reads one key after another, value judges
 * what follows, and the two call each other for nested messages. The flag and the count in Check
 * serve all levels of one call.
 */
#include "proto/strict_decoder.h"

#include "base/text.h"

#include <limits>

#include <google/protobuf/descriptor.h>
#include <google/protobuf/message.h>
#include <google/protobuf/wire_format.h>

namespace pelisto::proto {
namespace {

// Texts, messages and unknown fields. An empty one takes two bytes on the wire and up to two hundred in
// memory: a frame full of them would take more than a gigabyte. Real ones are never so many.
constexpr int kMostParts = 1'000'000;

}  // namespace

// Each function tells whether the bytes are well-formed.
struct StrictDecoder::Check {
    bool has_unknown_fields = false;
    // Shared by all levels, not counted anew in each. The part that finds 0 here is refused:
    // 1,000,000 pass, and one more ends the check.
    int parts_left = kMostParts;

    bool message(ByteView bytes, const Type& type, int levels_left) {
        for (WireReader reader(bytes); !reader.at_end();) {
            const auto key = reader.key();
            if (!key || !value(reader, *key, type, levels_left)) return false;
        }
        return true;
    }

    bool value(WireReader& reader, FieldKey key, const Type& type, int levels_left) {
        if (key.number >= type.fields.size() || !type.fields[key.number]) {
            has_unknown_fields = true;
            return parts_left-- > 0 && reader.skip(key, levels_left);
        }
        const Field& field = *type.fields[key.number];
        // A list of numbers may come in one block, as here, or one by one, each with its own key,
        // as below.
        if (field.may_be_packed && key.type == WireType::Delimited) return packed(reader, field.wire_type);
        if (key.type != field.wire_type) return false;
        if (key.type != WireType::Delimited) return reader.skip(key, levels_left);

        const auto bytes = reader.delimited();
        if (!bytes || parts_left-- == 0) return false;
        if (field.is_text) return is_utf8(text_of(*bytes));
        if (field.message == nullptr) return true;
        return levels_left > 0 && message(*bytes, *field.message, levels_left - 1);
    }

    static bool packed(WireReader& reader, WireType type) {
        const auto bytes = reader.delimited();
        if (!bytes) return false;
        for (WireReader each(*bytes); !each.at_end();) {
            // The number 1 is a mere filler: skip looks at it for groups alone, and those are
            // never packed.
            if (!each.skip({.number = 1, .type = type}, 0)) return false;
        }
        return true;
    }
};

// add fills types_, so root_ has to be declared after it.
StrictDecoder::StrictDecoder(const google::protobuf::Descriptor& type, int levels)
    : levels_(levels),
      root_(add(type)) {}

const StrictDecoder::Type* StrictDecoder::add(const google::protobuf::Descriptor& descriptor) {
    using google::protobuf::FieldDescriptor;
    using google::protobuf::internal::WireFormat;
    // The entry is made before its fields are walked, so a type that contains itself finds it and
    // the recursion ends. A std::map never moves its entries, so pointers to them hold while
    // others are added.
    const auto [entry, is_new] = types_.try_emplace(&descriptor);
    Type& type = entry->second;
    for (int i = 0; is_new && i < descriptor.field_count(); ++i) {
        const FieldDescriptor& field = *descriptor.field(i);
        const auto number = static_cast<std::size_t>(field.number());
        // Numbers that the type doesn't use leave empty slots, which value takes for unknown
        // fields.
        if (type.fields.size() <= number) type.fields.resize(number + 1);
        type.fields[number] = {
            .wire_type = static_cast<WireType>(WireFormat::WireTypeForFieldType(field.type())),
            .may_be_packed = field.is_packable(),
            .is_text = field.type() == FieldDescriptor::TYPE_STRING,
            .message = field.message_type() != nullptr ? add(*field.message_type()) : nullptr,
        };
    }
    return &type;
}

bool StrictDecoder::decode(ByteView bytes, google::protobuf::Message& message) const {
    if (bytes.size() > std::numeric_limits<int>::max()) return false;
    Check check;
    if (!check.message(bytes, *root_, levels_)) return false;
    if (!message.ParsePartialFromArray(bytes.data(), static_cast<int>(bytes.size()))) return false;
    // This reaches into nested messages too, as does the flag.
    if (check.has_unknown_fields) message.DiscardUnknownFields();
    return true;
}

}  // namespace pelisto::proto
