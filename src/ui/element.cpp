/*
 * Reads a page's tree without any widgets: what an element is called, which control has a given
 * name, what a click sends, and the whole tree as text. name carries much of this, as both by_name
 * and dump build on it. with_text stands apart and completes the message of a text field.
 */
#include "ui/element.h"

#include <array>

namespace pelisto::ui {
namespace {

// Looked up by the variant's index, so the order must be that of Node. One name too many doesn't
// compile, but a swapped or forgotten one does.
constexpr std::array<std::string_view, std::variant_size_v<Node>> kKinds{
    "column", "row",     "wrap",   "box",    "stack", "pin",    "space", "panel",
    "text",   "drawing", "button", "toggle", "field", "scroll", "board"};

bool is_control(const Node& node) {
    return std::holds_alternative<Button>(node) || std::holds_alternative<Toggle>(node) ||
           std::holds_alternative<Field>(node);
}

// A field goes by typed alone; entered has no say.
bool is_disabled(const Node& node) {
    if (const auto* button = std::get_if<Button>(&node)) return !button->press;
    if (const auto* toggle = std::get_if<Toggle>(&node)) return !toggle->press;
    if (const auto* field = std::get_if<Field>(&node)) return !field->typed;
    return false;
}

// Writes the element, then its children two spaces further in. A locked toggle one level down
// becomes: toggle "Share" off disabled, after two spaces.
void dump(const Element& element, std::size_t depth, std::string& lines) {
    const Node& node = element.node;
    lines.append(2 * depth, ' ').append(kKinds[node.index()]);
    if (!element.key.empty()) lines += " [" + element.key + "]";
    if (!element.id.empty()) lines += " #" + element.id;
    // For a button without a name of its own this gathers the texts in it, which then appear again
    // on the lines of its children.
    if (is_control(node) || std::holds_alternative<Text>(node)) lines += " \"" + name(element) + "\"";
    if (const auto* text = std::get_if<Text>(&node)) lines += " " + std::to_string(text->size);
    if (const auto* toggle = std::get_if<Toggle>(&node)) lines += toggle->on ? " on" : " off";
    if (const auto* field = std::get_if<Field>(&node))
        lines += field->secret ? " secret" : " \"" + field->text + "\"";
    if (is_disabled(node)) lines += " disabled";
    lines += "\n";
    for (const Element& child : element.children) dump(child, depth + 1, lines);
}

}  // namespace

Message with_text(Message message, std::string text) {
    std::visit(
        [&text](auto& kind) {
            // The requires only asks whether this kind has a text that can be set and moves
            // nothing itself. Kinds without one stay as they are.
            if constexpr (requires { kind.text = std::move(text); }) kind.text = std::move(text);
        },
        message);
    return message;
}

std::string name(const Element& element) {
    if (const auto* text = std::get_if<Text>(&element.node)) return text->text;
    if (const auto* toggle = std::get_if<Toggle>(&element.node)) return toggle->label;
    if (const auto* field = std::get_if<Field>(&element.node)) return field->name;
    // A button without a name goes on to the loop and is called by what it contains.
    if (const auto* button = std::get_if<Button>(&element.node); button && !button->name.empty())
        return button->name;
    std::string all;
    for (const Element& child : element.children) {
        const std::string part = name(child);
        // Skipped so that no stray comma is left: "A", an empty part and "B" give "A, B".
        if (part.empty()) continue;
        if (!all.empty()) all += ", ";
        all += part;
    }
    return all;
}

const Element* by_name(const Element& page, std::string_view wanted) {
    // The search ends at a control, whether it matches or not, so nothing inside a button is
    // found. Of several with the same name the first in page order wins.
    if (is_control(page.node)) return name(page) == wanted ? &page : nullptr;
    for (const Element& child : page.children) {
        if (const Element* found = by_name(child, wanted)) return found;
    }
    return nullptr;
}

// Looks at this element only, not at its children. The place matters just for a board; a disabled
// control gives nothing, and a field gives its message before any text is put in.
std::optional<Message> sent_by(const Element& element, Point at) {
    if (const auto* button = std::get_if<Button>(&element.node)) return button->press;
    if (const auto* toggle = std::get_if<Toggle>(&element.node)) return toggle->press;
    if (const auto* field = std::get_if<Field>(&element.node)) return field->typed;
    const auto* board = std::get_if<Board>(&element.node);
    const Board::Piece* piece = board ? piece_at(*board, at) : nullptr;
    return piece ? piece->press : std::nullopt;
}

std::string dump(const Element& element) {
    std::string lines;
    dump(element, 0, lines);
    return lines;
}

}  // namespace pelisto::ui
