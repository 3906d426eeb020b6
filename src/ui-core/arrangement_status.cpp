#include "ui-core/arrangement_status.h"

#include "base/json.h"

#include <array>

namespace pelisto::ui_core {

using json::field;

constinit const json::Record arrangement_sync::Pending::json_table{"Pending", {field<&Pending::ops>("ops")}};
constinit const json::Record arrangement_sync::Offline::json_table{"Offline", {field<&Offline::ops>("ops")}};

constinit const json::Record ArrangementNotice::json_table{"ArrangementNotice",
                                                           {
                                                               field<&ArrangementNotice::kind>("kind"),
                                                               field<&ArrangementNotice::text_tr>("text_tr"),
                                                               field<&ArrangementNotice::undo>("undo"),
                                                           }};

constinit const json::Record LastArrangementChange::json_table{
    "LastArrangementChange",
    {
        field<&LastArrangementChange::by>("by"),
        field<&LastArrangementChange::by_name>("by_name"),
        field<&LastArrangementChange::at>("at"),
    }};

std::string_view sync_text(const ArrangementSyncState& state) {
    static constexpr std::array<std::string_view, std::variant_size_v<ArrangementSyncState>> kTexts{
        "Eşitlendi",
        "Kaydediliyor…",
        "Çevrimdışı, değişiklik sırada",
        "Bu harita daha yeni bir sürümle düzenlendi; güncelleyin",
        "Harita başka bir cihazda değişti",
    };
    return kTexts[state.index()];
}

}  // namespace pelisto::ui_core
