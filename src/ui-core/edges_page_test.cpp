/*
 * Checks the page from the desk to its final text: one test compares the complete JSON, one covers
 * when the prompt is offered, one the wording of the settings and one their reading and writing.
 * The helper page() runs the real EdgePlan, so these tests also depend on how sides get their
 * status.
 */
#include "ui-core/edges_page.h"

#include "base/json_testing.h"
#include "ui-core/desk_testing.h"

#include <gtest/gtest.h>

namespace pelisto::ui_core {
namespace {

// Takes the switch from the same desk as the plan, so the two cannot disagree.
EdgesPageView page(const Desk& desk, const EdgePairs& pairs = {}) {
    return EdgesPageView::build(EdgePlan::from_inputs(desk.inputs()), desk.edges_enabled, pairs);
}

TEST(EdgesPage, ShowsEachEdge) {
    Desk desk;
    // Off, so that the tablet's side is Disabled and the page carries the prompt as well.
    desk.edges_enabled = false;
    // Set to false, which is not the same as unset: the JSON below must contain a "Ters kaydırma"
    // line.
    const EdgePairs pairs{{desk.tablet, {.invert_scroll = false}}};
    // Compares the text as a whole, so the order of fields, the nulls and the name "switch" are
    // all held fixed.
    EXPECT_EQ(
        *json::write_text(page(desk, pairs)),
        R"({"title":"Ekran kenarları","switch":{"enabled":false,"title":"Bu cihazda kenar geçişi",)"
        R"("subtitle":"Açınca masaüstü, imleci kenarda yakalamak için bir kez izin isteyebilir. Haritaya )"
        R"(yerleştirmek izin sayılmaz."},"placed":true,"notice_tr":null,"rows":[)"
        R"({"edge":"LEFT","title":"Sol kenar","peer":null,"peer_name":null,"route":null,"status":null,)"
        R"("reason_tr":"Bu kenarda bitişik cihaz yok","pair":null},)"
        R"({"edge":"RIGHT","title":"Sağ kenar","peer":"00000000000000000000000000000002",)"
        R"("peer_name":"Tablet","route":"desktop","status":"disabled",)"
        R"("reason_tr":"Bu cihazda kenar geçişi kapalı","pair":{"title":"Çift ayarları","read_only":true,)"
        R"("note_tr":"Bu sürümde yalnız görüntülenir.",)"
        R"("lines":[{"label":"Ters kaydırma","value_tr":"Kapalı"}]}},)"
        R"({"edge":"TOP","title":"Üst kenar","peer":null,"peer_name":null,"route":null,"status":null,)"
        R"("reason_tr":"Bu kenarda bitişik cihaz yok","pair":null},)"
        R"({"edge":"BOTTOM","title":"Alt kenar","peer":null,"peer_name":null,"route":null,"status":null,)"
        R"("reason_tr":"Bu kenarda bitişik cihaz yok","pair":null}],)"
        R"("prompt_tr":"Haritaya göre imleç sağ kenardan Tablet cihazına geçecek. Bu cihazda kenar geçişi )"
        R"(açılsın mı?","edit_on_map":"Haritada düzenle"})");
}

TEST(EdgesPage, OffersOnlyWhatWouldHelp) {
    Desk desk;
    // Nothing to offer while crossing is already on.
    EXPECT_EQ(page(desk).prompt_tr, std::nullopt);

    // Now the switch is off but the peer is offline, and switching on would not bring the pointer
    // across, so there is still no prompt.
    desk.edges_enabled = false;
    desk.online.clear();
    EXPECT_EQ(page(desk).prompt_tr, std::nullopt);

    // Takes this device off the map. The four rows stay, without a reason, and the notice speaks
    // for them.
    desk.arrangement.tiles.erase(desk.masa);
    const EdgesPageView unplaced = page(desk);
    EXPECT_FALSE(unplaced.placed);
    EXPECT_EQ(unplaced.notice_tr, "Bu cihaz haritada yerleştirilmedi");
    ASSERT_EQ(unplaced.rows.size(), 4);
    EXPECT_EQ(unplaced.rows[0].reason_tr, std::nullopt);
}

TEST(EdgesPage, WordsTheSettingsOfAPair) {
    // Joins the lines into one text. A missing view gives an empty one; the conditional makes a
    // copy of the list, which lives as long as the loop.
    const auto words = [](const EdgePairSettings& settings) {
        std::string text;
        const auto view = EdgePairView::build(settings);
        for (const auto& [label, value] : view ? view->lines : std::vector<EdgeSettingLine>()) {
            text.append(label).append(": ").append(value).append("\n");
        }
        return text;
    };
    // Filled by position, in the order the members are declared. The different numbers would show
    // two swapped settings; 105 checks the zero after the comma.
    EXPECT_EQ(words({30, 1, 2, 3, 105, 4, true, false, true}),
              "Kenar direnci: Hafif (30 px)\nBekleme: 1 ms\nZaman aşımı: 2 ms\nGeri dönüş mesafesi: 3 px\n"
              "İmleç hızı: 1,05×\nÇift basış penceresi: 4 ms\nKarşıdan itince dönüş: Açık\n"
              "Jest iletimi: Kapalı\nTers kaydırma: Açık\n");
    // A stored 0 is worded, not skipped, and a speed below 100 keeps its leading zero.
    EXPECT_EQ(words({.resistance_px = 0, .pointer_speed_pct = 50}),
              "Kenar direnci: Kapalı\nİmleç hızı: 0,50×\n");
    EXPECT_EQ(words({.resistance_px = 31}), "Kenar direnci: 31 px\n");
    EXPECT_EQ(words({}), "");
}

TEST(EdgesPage, SettingsReadAndWrite) {
    // The unknown "other" disappears on writing, while the null stays.
    json::text<EdgePairSettings>(
        R"({"resistance_px":1,"dwell_ms":2,"timeout_ms":3,"back_px":4,"pointer_speed_pct":5,"return_tap_ms":6,)"
        R"("push_back_return":true,"forward_gestures":false,"invert_scroll":null,"other":7})",
        R"({"resistance_px":1,"dwell_ms":2,"timeout_ms":3,"back_px":4,"pointer_speed_pct":5,"return_tap_ms":6,)"
        R"("push_back_return":true,"forward_gestures":false,"invert_scroll":null})");
    // One more than 32 bits can hold: it must be refused, not wrapped round to 0.
    json::text<EdgePairSettings>(
        R"({"dwell_ms":4294967296})",
        "invalid value: integer `4294967296`, expected an integer from 0 to 4294967295");
}

}  // namespace
}  // namespace pelisto::ui_core
