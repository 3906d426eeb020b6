/*
 * Checks layout() as a whole by exact rectangles. lay_out() measures with EvenLetters, so
 * letters(n) is 8 * n wide and 10 high while it fits on one line, and the expected numbers can be
 * worked out by hand. Rectangles are relative to their parent, so a grandchild's place in the
 * window takes a sum.
 */
#include "ui/layout.h"

#include "ui/testing.h"

#include <gtest/gtest.h>

namespace pelisto::ui {
namespace {

Placed lay_out(const Element& page, Size window = {400, 300}) {
    EvenLetters letters;
    return layout(page, window, letters);
}

Element letters(int count) {
    return {Text{std::string(static_cast<std::size_t>(count), 'x'), 10}};
}
Element filling(Element element) {
    element.width = element.height = kFill;
    return element;
}
// A length of {} leaves that direction to the content.
Element sized(Element element, Length width, Length height) {
    element.width = width;
    element.height = height;
    return element;
}

TEST(Layout, GivesWhatIsLeftToThoseThatFill) {
    const Placed row =
        lay_out({Row{10}, {letters(5), filling({Space()}), letters(5), filling({Space()}), letters(5)}});
    ASSERT_EQ(row.children.size(), 5);
    EXPECT_EQ(row.rect, (Rect{0, 0, 400, 300}));
    // Four gaps take 40 and the three texts 120. The 240 left make 120 for each Space, the first
    // of them at 40 + 10.
    EXPECT_EQ(row.children[1].rect, (Rect{50, 0, 120, 300}));
    EXPECT_EQ(row.children[4].rect, (Rect{360, 0, 40, 10}));

    const Placed column = lay_out({Column{5}, {letters(1), {Panel(), {filling(letters(2))}}}});
    EXPECT_EQ(column.children[1].rect, (Rect{0, 15, 400, 285}));
    // The panel's padding of 20 on each side leaves 360 by 245 of its 400 by 285.
    EXPECT_EQ(column.children[1].children[0].rect, (Rect{20, 20, 360, 245}));
}

TEST(Layout, KeepsToTheRoomThatThereIs) {
    // A long text takes all; nothing gets less than nothing.
    const Placed row = lay_out({Row{300}, {letters(60), letters(1), letters(1)}});
    // The two gaps of 300 alone use up the 400, so each text is offered 0.
    for (const Placed& child : row.children) EXPECT_EQ(child.rect.width, 0);

    const Placed limited = lay_out({Column(),
                                    {sized(letters(9), at_most(40), {}), sized(letters(2), at_most(40), {}),
                                     sized(letters(2), pixels(40), pixels(20))}});
    // Nine letters are 72 wide, which makes two lines of 40. Two letters need just 16, and the
    // limit doesn't widen them.
    EXPECT_EQ(limited.children[0].rect, (Rect{0, 0, 40, 20}));
    EXPECT_EQ(limited.children[1].rect, (Rect{0, 20, 16, 10}));
    EXPECT_EQ(limited.children[2].rect, (Rect{0, 30, 40, 20}));
}

TEST(Layout, CentersInTheFinalSize) {
    const Placed badge = lay_out(sized({Box{{}, true}, {letters(2)}}, pixels(78), pixels(78)));
    EXPECT_EQ(badge.children[0].rect, (Rect{31, 34, 16, 10}));

    const Placed row = lay_out(sized({Row{0, true}, {letters(2)}}, {}, pixels(35)));
    EXPECT_EQ(row.children[0].rect.y, 12);

    const Placed column = lay_out(sized({Column{0, true}, {letters(2)}}, pixels(120), {}));
    EXPECT_EQ(column.children[0].rect.x, 52);
}

TEST(Layout, WrapsLines) {
    const Placed wrap =
        lay_out({Wrap{8, true}, {letters(20), letters(20), sized(letters(20), {}, pixels(30))}});
    // 160 + 8 + 160 is 328. The third would end at 496, beyond the 400, so it starts a line at 10
    // + 8 = 18.
    EXPECT_EQ(wrap.rect, (Rect{0, 0, 328, 48}));
    EXPECT_EQ(wrap.children[1].rect, (Rect{168, 0, 160, 10}));
    EXPECT_EQ(wrap.children[2].rect, (Rect{0, 18, 160, 30}));
}

TEST(Layout, ScrollsWhatIsLarger) {
    const Element content{Column(), {sized({Space()}, pixels(500), pixels(900)), filling(letters(3))}};
    const Placed down = lay_out(filling({Scroll(), {content}}));
    EXPECT_EQ(down.rect, (Rect{0, 0, 400, 300}));
    // Bar and gap take 9 of the 400, which cuts even the fixed 500 to 391. Downwards there is no
    // end, so the filling text adds just its 10.
    EXPECT_EQ(down.children[0].rect, (Rect{0, 0, 391, 910}));

    const Placed both = lay_out(filling({Scroll{4, 0, true, true}, {content}}));
    EXPECT_EQ(both.children[0].rect, (Rect{0, 0, 500, 910}));
}

// What is scrolled by itself in it has all the room that is left, or else the least that it can be used with.
TEST(Layout, FillsAScrolledPage) {
    // The first content needs 220 of 300, so it is placed again and the 80 to spare go to the part
    // that fills. The second needs 370 and keeps its least of 120.
    for (const auto& [above, height, all] : {std::tuple(100, 200, 300), std::tuple(250, 120, 370)}) {
        const Element content{
            Column(), {sized({Space()}, pixels(1), pixels(above)), sized({Space()}, kFill, at_least(120))}};
        const Placed page = lay_out(filling({Scroll(), {filling(content)}})).children[0];
        EXPECT_EQ(page.rect.height, all);
        EXPECT_EQ(page.children[1].rect, (Rect{0, above, 391, height}));
    }
}

TEST(Layout, MakesCardsBesideEachOtherEquallyHigh) {
    const Element low = filling({Panel{{5, 5}}, {letters(1)}});
    const Element high = filling({Panel{{5, 5}}, {sized(letters(1), {}, pixels(70))}});
    const Placed list = lay_out({Scroll(), {{Row(), {low, high}}}});
    // On its own the low card would be 5 + 10 + 5 = 20 high, and it is stretched to the other's
    // 80. Of the 391 across it gets 195, the other 196.
    EXPECT_EQ(list.children[0].rect.height, 80);
    EXPECT_EQ(list.children[0].children[0].rect, (Rect{0, 0, 195, 80}));
}

TEST(Layout, PinsOntoAPicture) {
    const Element map = sized({Drawing()}, pixels(900), pixels(600));
    const Placed stack =
        lay_out({Scroll{4, 0, true, true}, {{Stack(), {map, {Pin{700, 80}, {letters(3)}}}}}});
    const Placed& children = stack.children[0];
    EXPECT_EQ(children.rect, (Rect{0, 0, 900, 600}));
    // The pin itself lies at 0, 0 in the stack, and its offset shows in its child.
    EXPECT_EQ(children.children[1].children[0].rect, (Rect{700, 80, 24, 10}));
}

}  // namespace
}  // namespace pelisto::ui
