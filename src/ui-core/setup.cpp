/*
 * Turns the steps that a host reports into the set-up guide that a person sees. A constant table
 * holds the texts of each step and the modules that call for it. `SetupView::build` walks the
 * reported steps, drops those that the enabled modules do not need or that wait for a watch, and
 * collects the open ones in a second list. The stored cursor is then looked up in that list to
 * find the current step and its neighbours.
 */
#include "ui-core/setup.h"

#include "base/json.h"
#include "ui-core/preferences.h"

#include <algorithm>
#include <functional>
#include <initializer_list>
#include <iterator>

namespace pelisto::ui_core {

using json::field;
using model::SyncFeatureModule;

namespace {

// One row of the table, constant for the life of the program; `build` copies the texts into the
// strings of a view.
struct StepTexts {
    SetupStep step;
    std::initializer_list<SyncFeatureModule> needed_by;  // any of them; every device needs a step without
    const char* title;
    const char* detail;
    const char* action_label;
};

using enum SetupStep;
using enum SyncFeatureModule;
// The rows stand in the order of the enumerators, because `build` takes the value of a step as its
// index.
constexpr StepTexts kSteps[] = {
    {RestrictedSettings,
     {Communication, ScreenControl},
     "Kısıtlı ayarları aç",
     "Uygulama bilgilerinden kısıtlı ayarlara izin verin. Ardından bildirim erişimini veya erişilebilirlik "
     "servisini açın.",
     "Uygulama bilgisi"},
    {NotificationListener,
     {Communication},
     "Bildirim erişimi",
     "OTP ve bildirim aktarımı için bildirim dinleyicisini etkinleştirin.",
     "Ayarları aç"},
    {CompanionWatch,
     {Communication},
     "Saat eşlikçi rolü",
     "Doğrulama kodları ve çağrı durumunu kesintisiz senkronize etmek için eşlikçi rolünü bağlayın.",
     "Eşleştir"},
    {LocalNetwork,
     {},
     "Yerel ağ izni",
     "Cihazlarınızı aynı ağda bulmak ve uyandırmak için gerekli.",
     "İzin ver"},
    {Bluetooth, {}, "Bluetooth izni", "Saat eşleştirme ve yakındaki cihazlar için gerekli.", "İzin ver"},
    {PostNotifications,
     {},
     "Bildirim izni",
     "Gelen dosya, çağrı ve pil uyarılarını görmek için bildirim izni verin.",
     "İzin ver"},
    {PhonePermissions,
     {Communication},
     "Telefon ve çağrı izinleri",
     "Gelen çağrıları ve arayan bilgisini diğer cihazlarınızda görmek için izin verin.",
     "İzin ver"},
    {SmsPermissions,
     {Communication},
     "SMS izinleri",
     "Mesajları diğer cihazlarınızdan okuyup yanıtlamak için izin verin.",
     "İzin ver"},
    {Location,
     {EverydaySharing},
     "Konum izni",
     "Cihazımı Bul özelliğinde telefonun son konumunu görebilmek için izin verin.",
     "İzin ver"},
    {DoNotDisturb,
     {Communication},
     "Rahatsız Etmeyin erişimi",
     "Çağrı sırasında ses kısma ve Rahatsız Etmeyin eşitlemesi için izin verin.",
     "Ayarları aç"},
    {Accessibility,
     {ScreenControl},
     "Uzaktan dokunma ve kontrol",
     "Bu cihazı uzaktan kontrol edebilmek için erişilebilirlik servisini açın.",
     "Erişilebilirliği aç"},
    {PersistentConnection,
     {},
     "Kalıcı bağlantı",
     "Arka planda bağlantıyı sürdürebilmek için cihazınızın güç ve başlatma ayarlarını kontrol edin.",
     "Bağlantı ayarları"},
    {ScreenComponents,
     {ScreenControl},
     "Ekran bileşenleri",
     "Ekran paylaşımı ve ikinci ekran için gereken sistem bileşenlerini kurun.",
     "Kurulumu aç"},
    {FolderComponents,
     {SharedFolder},
     "Dosya yöneticisi bileşenleri",
     "Paylaşılan klasörlerin dosya yöneticisinde açılması için sistem bileşenlerini kurun.",
     "Kurulumu aç"},
    {CameraComponents,
     {Camera},
     "Kamera bileşenleri",
     "Kablosuz kameranın web kamerası olarak görünmesi için sistem bileşenlerini kurun.",
     "Kurulumu aç"},
    {AudioComponents,
     {Audio},
     "Ses bileşenleri",
     "Ses yönlendirme için gerekli sistem bileşenlerini kurun.",
     "Kurulumu aç"},
    {LockService,
     {ProximityHid},
     "Yakınlık kilidi hizmeti",
     "Saat yakınken kilit açabilmek için sistem hizmetini kurun.",
     "Kurulumu aç"},
    {BluetoothHidService,
     {ProximityHid},
     "Bluetooth klavye ve fare hizmeti",
     "Bu cihazın Bluetooth üzerinden klavye ve fare olarak bağlanması için sistem hizmetini kurun.",
     "Kurulumu aç"},
    {AdvancedComponents,
     {AdvancedTools},
     "Gelişmiş araç bileşenleri",
     "Bu cihazda gereken gelişmiş araçları kurun.",
     "Kurulumu aç"},
};
// `less_equal` makes equal neighbours count as unsorted, so the steps must rise strictly. Together
// with the size, 19 rows for 19 names, this puts each step at the index of its value; a row left
// out, doubled or misplaced stops the build.
static_assert(std::ranges::is_sorted(kSteps, std::ranges::less_equal(), &StepTexts::step) &&
              std::size(kSteps) == json_names(SetupStep()).size());

// A watch that is paired as a companion brings the permissions for calls and messages with it.
bool waits_for_watch(SetupStep step, const SetupSteps& steps) {
    // Just these two steps can wait. They are needed by the same module as the watch step, so
    // whenever they are held back the watch step is there to be done.
    if (step != PhonePermissions && step != SmsPermissions) return false;
    const auto watch = steps.find(CompanionWatch);
    // A host that does not report the watch step has no watch to wait for, so absence must not
    // count as "not done".
    return watch != steps.end() && !watch->second;
}

// One enabled module out of the list is enough: restricted settings appear with communication or
// with screen control. An empty list has to be tested separately, because `any_of` over nothing is
// false.
bool is_needed(const StepTexts& texts, const SetupSteps& steps, const model::ModuleSet& enabled) {
    const auto is_enabled = [&](SyncFeatureModule module) { return enabled.contains(module); };
    const bool wanted = texts.needed_by.size() == 0 || std::ranges::any_of(texts.needed_by, is_enabled);
    return wanted && !waits_for_watch(texts.step, steps);
}

}  // namespace

constinit const json::Record SetupStepView::json_table{
    "SetupStepView",
    {
        field<&SetupStepView::id>("id"),
        field<&SetupStepView::title>("title"),
        field<&SetupStepView::detail>("detail"),
        field<&SetupStepView::action_label>("action_label"),
        field<&SetupStepView::done>("done"),
    }};

// The optional fields are written as null when the guide has no place, not left out.
constinit const json::Record SetupView::json_table{
    "SetupView",
    {
        field<&SetupView::steps>("steps"),
        field<&SetupView::pending>("pending"),
        field<&SetupView::current>("current"),
        field<&SetupView::position>("position"),
        field<&SetupView::previous>("previous"),
        field<&SetupView::next>("next"),
        field<&SetupView::previously_completed>("previously_completed"),
    }};

// Works on the steps given, so a step that the host does not report never appears, even if a
// module needs it or the cursor names it.
SetupView SetupView::build(const SetupSteps& steps, const Preferences& preferences) {
    SetupView view;
    std::vector<SetupStep> pending;
    // The map is sorted by step, so the order of the enumerators is also the order of the guide.
    for (const auto& [step, done] : steps) {
        const StepTexts& texts = kSteps[static_cast<std::size_t>(step)];
        // Skipped before anything is recorded, so such a step counts neither as pending nor as
        // previously completed.
        if (!is_needed(texts, steps, preferences.modules)) continue;
        view.steps.emplace_back(step, texts.title, texts.detail, texts.action_label, done);
        if (!done) pending.push_back(step);
        // Independent of `done`: a step that was completed once and is open again appears both
        // here and among the pending ones.
        if (preferences.setup_completed.contains(step)) view.previously_completed.insert(step);
    }
    view.pending = pending.size();
    // Without pending steps the place and its neighbours stay empty, and the code below may rely
    // on a first element.
    if (pending.empty()) return view;

    // With LocalNetwork, PostNotifications and PersistentConnection pending and the cursor on
    // PostNotifications, the index is 1. That gives position 2, with LocalNetwork before and
    // PersistentConnection after.
    auto current =
        preferences.setup_cursor ? std::ranges::find(pending, *preferences.setup_cursor) : pending.begin();
    // A cursor on a step that is done, hidden or unknown to the host is not found. This has to
    // come before the iterator is read.
    if (current == pending.end()) current = pending.begin();
    view.current = *current;
    view.position = current - pending.begin() + 1;
    // At either end of the list the neighbour stays empty; the checks also keep the iterators
    // within the list.
    if (current != pending.begin()) view.previous = *std::prev(current);
    if (std::next(current) != pending.end()) view.next = *std::next(current);
    return view;
}

}  // namespace pelisto::ui_core
