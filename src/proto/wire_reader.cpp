/*
 * Passes over one value by its wire type, and over a group by calling itself for each field until
 * the end key with the group's own number.
 */
#include "proto/wire_reader.h"

namespace pelisto::proto {

bool WireReader::skip(FieldKey key, int levels_left) {
    switch (key.type) {
        case WireType::Varint: return varint().has_value();
        case WireType::Fixed64: return bytes(8).has_value();
        case WireType::Delimited: return delimited().has_value();
        case WireType::Fixed32: return bytes(4).has_value();
        case WireType::GroupEnd: return false;
        case WireType::GroupStart: break;
    }
    // Only groups cost a level: with 0 left, other values still pass.
    if (levels_left == 0) return false;
    for (;;) {
        const auto inner = this->key();
        if (!inner) return false;
        if (inner->type == WireType::GroupEnd) return inner->number == key.number;
        if (!skip(*inner, levels_left - 1)) return false;
    }
}

}  // namespace pelisto::proto
