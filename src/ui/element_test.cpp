/*
 * Checks on one small page how elements are found by name and written out by dump(), and how a
 * field's message takes the typed text.
 */
#include "ui/element.h"

#include <gtest/gtest.h>

namespace pelisto::ui {
namespace {

TEST(Element, IsFoundByWhatAScreenReaderSays) {
    const Element page{Column(),
                       {{Text{"Telefon"}},
                        {Button{message::Refresh()}, {{Column(), {{Text{"Telefon"}}, {Text{"%40"}}}}}},
                        {Toggle{"Pil bildirimi", true}},
                        {Field{.name = "Parola", .text = "gizli", .secret = true}}}};
    EXPECT_EQ(by_name(page, "Telefon, %40"), &page.children[1]);
    EXPECT_EQ(by_name(page, "Pil bildirimi"), &page.children[2]);
    // The plain text of that name isn't found, and neither is the button, whose name is both of
    // its texts joined.
    EXPECT_EQ(by_name(page, "Telefon"), nullptr);
    // The typed "gizli" stays out of the dump, as the field is secret.
    EXPECT_EQ(dump(page),
              "column\n"
              "  text \"Telefon\" 16\n"
              "  button \"Telefon, %40\"\n"
              "    column\n"
              "      text \"Telefon\" 16\n"
              "      text \"%40\" 16\n"
              "  toggle \"Pil bildirimi\" on disabled\n"
              "  field \"Parola\" secret disabled\n");
}

TEST(Element, FieldsCompleteTheirMessage) {
    // The input "host" stays as it was, just the text is replaced.
    EXPECT_EQ(with_text(message::SetField{"host", ""}, "ev"), Message(message::SetField{"host", "ev"}));
    EXPECT_EQ(with_text(message::EditDeviceName(), "Işıl"), Message(message::EditDeviceName{"Işıl"}));
}

}  // namespace
}  // namespace pelisto::ui
