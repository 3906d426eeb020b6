/*
 * Builds arrangement states by hand and checks the view, the answers to edits and the cache text.
 * The tests share one sample, two devices at revision 7, and change just what they are about, so
 * an expected cell or text can be traced back to it.
 */
#include "cloud/arrangement_state.h"

#include "model/ids_testing.h"

#include <gmock/gmock.h>

namespace pelisto::cloud {
namespace {

using enum ArrangementSyncStatus;
using model::device_id;
using model::digits;
using model::Place;
using model::Unplace;
using ::testing::ElementsAre;
using ::testing::IsEmpty;

const DeviceId kPhone = device_id(1);
const DeviceId kDesk = device_id(2);
const DeviceId kWatch = device_id(3);

// The phone on (0, 0) and the desk on (1, 0), stored by the desk.
ArrangementState stored(std::uint64_t revision = 7) {
    ArrangementState state;
    state.stored.fields = ArrangementFields{.schema = 1,
                                            .revision = revision,
                                            .updated_at = Timestamp::from_unix(100),
                                            .updated_by = kDesk,
                                            .tiles = {{digits(1), {0, 0}}, {digits(2), {1, 0}}}};
    state.stored.update_time = Timestamp::from_unix(100, 5000);
    return state;
}

// Edits that move the watch along row 9: three of them lead to (0, 9), (1, 9) and (2, 9). They
// apply to the sample one after another, so a batch that is too long fails for its length and not
// for a cell.
std::vector<ArrangementOp> places(int count) {
    std::vector<ArrangementOp> ops(count);
    for (int i = 0; i < count; ++i) ops[i] = Place{kWatch, {i, 9}};
    return ops;
}

TEST(ArrangementState, ShowsWhatIsStoredWithTheEditsThatWait) {
    ArrangementState state = stored();
    state.stored.fields->tiles["no device"] = {5, 5};
    // The first edit puts the watch on (0, 1), the second is out of range and leaves it there, and
    // the third takes the phone away. With the desk revoked, the watch is all that remains.
    state.pending = {Place{kWatch, {0, 1}}, Place{kWatch, {99, 0}}, Unplace{kPhone}};
    state.revoked = {kDesk};
    const ArrangementView view = state.view();
    EXPECT_THAT(view.arrangement.tiles, ElementsAre(std::pair(kWatch, model::Cell{0, 1})));
    EXPECT_EQ(view.pending.size(), 3) << "what doesn't apply now may do so later";
    EXPECT_THAT(view.dropped, ElementsAre(DroppedTile{digits(2), model::TileDropReason::DeviceRemoved},
                                          DroppedTile{"no device", model::TileDropReason::NotADevice}));
    // The desk has lost its tile but is still named as the writer, because that comes from the
    // stored document.
    EXPECT_EQ(view.updated_by, kDesk);
    EXPECT_EQ(view.updated_at, Timestamp::from_unix(100));

    // What was written last stands in for what has not been read since.
    state.pending.clear();
    // Has the same revision as the stored document, so the phone stays on (0, 0) until the
    // revision rises to 8.
    state.landed = DeviceArrangement{.tiles = {{kPhone, {4, 4}}}, .revision = 7};
    EXPECT_EQ(state.view().arrangement.cell_of(kPhone), (model::Cell{0, 0}));
    state.landed->revision = 8;
    EXPECT_EQ(state.view().arrangement.cell_of(kPhone), (model::Cell{4, 4}));
}

TEST(ArrangementState, ShowsTheMostImportantStatus) {
    // Causes are piled up and none is taken back, so each step shows that the new one outranks
    // those before it. Another order of steps would prove less.
    ArrangementState state = stored();
    EXPECT_EQ(state.view().status, Synced);
    state.pending = places(1);
    EXPECT_EQ(state.view().status, Pending);
    state.diverged = true;
    EXPECT_EQ(state.view().status, Diverged);
    state.offline = true;
    EXPECT_EQ(state.view().status, Offline);
    state.stored.fields->schema = 2;
    EXPECT_EQ(state.view().status, ReadOnly);
}

TEST(ArrangementState, QueuesAllEditsOrNone) {
    // Takes the state by value, so the caller's stays as it was. An edit that goes through gives
    // an empty text, which fails the comparison with the expected message.
    const auto refused = [](ArrangementState state, const std::vector<ArrangementOp>& ops) {
        const std::string before = state.cache_text();
        const auto edited = state.edit(ops);
        EXPECT_EQ(state.cache_text(), before);
        return edited ? "" : edited.error().text();
    };
    ArrangementState state = stored();
    state.diverged = true;
    // The first edit would do by itself; the second is out of range and has to take the whole
    // batch down.
    EXPECT_EQ(refused(state, {Place{kWatch, {3, 3}}, Place{kPhone, {32, 0}}}),
              "invalid arrangement change: cell out of range");
    // One more than the 16 that fit into an empty queue.
    EXPECT_EQ(refused(state, places(17)), "too many arrangement changes are waiting for a connection");
    EXPECT_EQ(state.edit({}), state.view().arrangement);
    EXPECT_TRUE(state.diverged);

    EXPECT_EQ(state.edit(places(10)), state.view().arrangement);
    EXPECT_FALSE(state.diverged);
    // 10 wait already, so 7 more would make 17, while the 6 below fill the queue exactly.
    EXPECT_EQ(refused(state, places(7)), "too many arrangement changes are waiting for a connection");
    EXPECT_TRUE(state.edit(places(6)));
    EXPECT_EQ(state.pending.size(), 16);

    state = stored();
    state.stored.fields->schema = 2;
    // Even an empty batch is refused, as the read-only check comes before the one for no edits.
    for (const int count : {0, 1}) {
        EXPECT_EQ(refused(state, places(count)),
                  "the arrangement was saved by a newer client and is read-only");
    }
}

TEST(ArrangementState, IsKeptAsText) {
    EXPECT_EQ(ArrangementState().cache_text(),
              R"({"fields":null,"updatedAt":null,"updateTime":null,"pendingOps":[]})");
    ArrangementState state = stored();
    state.pending = {Place{kPhone, {-1, 2}}, Unplace{kDesk}};
    // The fields' time stands outside them, and 5000 nanoseconds come out as .000005.
    const std::string text =
        R"({"fields":{"schema":1,"revision":7,"updatedBy":")" + digits(2) + R"(","tiles":{")" + digits(1) +
        R"(":{"x":0,"y":0},")" + digits(2) +
        R"(":{"x":1,"y":0}}},"updatedAt":"1970-01-01T00:01:40Z","updateTime":"1970-01-01T00:01:40.000005Z",)"
        R"("pendingOps":[{"op":"PLACE","device":")" +
        digits(1) + R"(","cell":{"x":-1,"y":2}},{"op":"UNPLACE","device":")" + digits(2) + R"("}]})";
    EXPECT_EQ(state.cache_text(), text);
    const auto read = ArrangementState::from_cache_text(text);
    ASSERT_TRUE(read);
    // Compares the fields' time as well, so it would fail if loading didn't put that back.
    EXPECT_EQ(read->stored, state.stored);
    EXPECT_EQ(read->pending, state.pending);

    EXPECT_THAT(ArrangementState::from_cache_text("{}")->pending, IsEmpty());
    EXPECT_EQ(ArrangementState::from_cache_text("5").error().text(),
              "invalid type: integer `5`, expected struct CacheFile");
}

}  // namespace
}  // namespace pelisto::cloud
