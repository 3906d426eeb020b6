/*
 * Builds the whole window as one tree of elements from the desktop state and a moment in time.
 * view() makes a Window, whose constructor turns the model, if there is one, into a ViewState;
 * draw() then picks the page in body() and collects the notices that stand above it. What kind of
 * page comes back decides the layout: a Row gets panes that scroll by themselves, and in a low
 * window the notices scroll with the page. Pending consents stay outside those scrolled areas.
 * Members that read view_ count on it being set, so the check for null has to come first.
 */
#include "desktop/view.h"

#include "desktop/labels.h"
#include "desktop/view_blocks.h"
#include "desktop/view_feature.h"
#include "desktop/view_fleet.h"
#include "desktop/view_map.h"
#include "desktop/view_settings.h"
#include "desktop/view_setup.h"
#include "ui-core/phrase.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

namespace pelisto::desktop {

using ui::Mode;
using ui_core::phrase;
using ui_core::ViewState;

namespace intent = ui_core::intent;
namespace message = ui::message;
namespace page = ui_core::page;

namespace {

// There is no default, so that a compiler that warns of unhandled enumerators points here when a
// kind is added.
std::string_view label(model::AlertKind kind) {
    switch (kind) {
        case model::AlertKind::Low: return "Düşük pil";
        case model::AlertKind::Critical: return "Kritik pil";
        case model::AlertKind::Full: return "Pil dolu";
    }
}

// For how long something has been so.
std::string lasting(Duration time) {
    using namespace std::chrono;
    const auto text = [](auto count, const char* unit) { return std::to_string(count.count()) + unit; };
    // A negative time falls under this first case too. The casts below cut off the rest, so 119
    // minutes read as 1 hour and 47 hours as 1 day.
    if (time < minutes(1)) return "kısa süredir";
    if (time < hours(1)) return text(duration_cast<minutes>(time), " dakikadır");
    if (time < days(1)) return text(duration_cast<hours>(time), " saattir");
    return text(duration_cast<days>(time), " gündür");
}

// The frame around every page, from top to bottom, and the choice of the page itself.
class Window {
public:
    Window(const Desktop& state, Timestamp now) : state_(state), now_(now) {
        // Without a model neither fleet_ nor view_ is set, and body() goes by state_.fleet alone.
        if (const Model* model = state.model()) {
            fleet_ = state.mode == Mode::Popup ? view_with_map(*model, state.window, now)
                                               : model->view(state.window, now);
        }
        if (fleet_ && *fleet_) view_ = &**fleet_;
    }

    Element draw() const {
        // The page is made first, since its outermost node decides how the rest is laid out.
        std::optional<Element> page = body();
        std::vector<Element> above = elements(viewer_error(), privacy_notices(), keyed("header", header()),
                                              failure(), busy(), status(), outage(), alerts());
        const bool has_panes = page && std::holds_alternative<ui::Row>(page->node);  // list and details
        // Panes are tested before a low window, because panes_below() already scrolls the whole
        // when there is too little height. std::exchange leaves the list empty, so the column
        // below doesn't show the notices a second time.
        if (has_panes) {
            page = panes_below(std::exchange(above, {}), std::move(*page));
        } else if (is_low()) {
            page = scrolled_together(std::exchange(above, {}), std::move(page));
        }
        // In the ordinary case the notices are still in the list and stand fixed over the page.
        // Consents are added here in each of the three layouts.
        Element blocks = column(14, consents(), std::move(above), std::move(page));
        blocks.width = blocks.height = ui::kFill;
        const int margin = state_.mode == Mode::Widget ? 12 : 24;
        Element window{ui::Box{.padding = {margin, margin}}, elements(std::move(blocks))};
        window.width = window.height = ui::kFill;
        return window;
    }

private:
    // Null as long as there is no model. The viewer's error and the privacy notices read from here
    // and not from view_, so they are still shown when the view is an error.
    const ipc::DesktopSnapshot* snapshot() const {
        return state_.model() ? &state_.model()->snapshot : nullptr;
    }

    // A low window has no room for a page that is scrolled by itself below all that may stand above it: they
    // are scrolled together. Only what waits for an answer is always seen.
    bool is_low() const { return state_.window.height < 600; }
    // A page that is a scroll already is kept as the outer area, with its key and thus its scroll
    // place. Any other page, or none, is wrapped in a new one.
    static Element scrolled_together(std::vector<Element> above, std::optional<Element> page) {
        const bool scrolls = page && std::holds_alternative<ui::Scroll>(page->node);
        // The column around the page gives the area a child even when there is no page, which
        // front() below needs.
        Element area = scrolls ? std::move(*page) : scroll("none", column(0, std::move(page)));
        Element& content = area.children.front();
        // The old content is moved into the new column before the result is assigned in its place,
        // so using the same element on both sides is in order.
        content = filling(column(14, std::move(above), std::move(content)));
        return area;
    }

    // Panes are scrolled by themselves. Only where too much stands above them, all is scrolled too.
    Element panes_below(std::vector<Element> above, Element panes) const {
        // A window 800 high leaves the panes at least 320. When the notices need more than the
        // rest, the surrounding area scrolls.
        panes.height = ui::at_least(static_cast<int>(state_.window.height * 2 / 5));
        Element all = column(14, std::move(above), std::move(panes));
        all.width = all.height = ui::kFill;
        Element area = scroll("home", std::move(all));
        // Replacing the node changes how the bar is laid out, while the key, size and children set
        // by scroll() stay.
        area.node = ui::Scroll{.gap = 0, .overlay = true};
        return area;
    }

    // Texts and buttons stand below each other, where they would be torn apart.
    bool is_narrow() const { return state_.window.width < 480; }

    // In a wide window the words fill the row and the button follows them; in a narrow one it
    // stands below.
    Element message_panel(std::string words, std::optional<Element> way_on) const {
        return panel(is_narrow() ? column(10, text(std::move(words)), std::move(way_on))
                                 : row(10, filling(text(std::move(words))), std::move(way_on)));
    }

    // ---- What concerns the person before all else ----

    std::optional<Element> consents() const {
        if (!view_ || view_->consent_banner.empty()) return std::nullopt;
        Element requests = filling(column(6));
        for (const ui_core::PendingConsent& each : view_->consent_banner) {
            // Keyed by id rather than by position, so that a request is still known as the same
            // when one before it goes away.
            requests.children.push_back(keyed(each.id, consent(each)));
        }
        Element banner =
            keyed("consents", filling({ui::Scroll{.bar = 6, .gap = 6}, elements(std::move(requests))}));
        // At most two fifths of the height, 400 of 1000, so that many requests scroll inside the
        // banner and leave room for the page.
        banner.height = ui::at_most(static_cast<int>(state_.window.height * 2 / 5));
        return banner;
    }
    Element consent(const ui_core::PendingConsent& asked) const {
        // The model is read without a check: requests come from consents(), which returns early
        // without view_, and view_ is set only where there is a model.
        const bool takes_clicks = state_.model()->takes_clicks(asked.id, now_);
        // The last argument of control() is true for a single permission alone, so neither
        // refusing nor lasting trust is put forward as the main choice.
        const auto answer = [&](std::string label, bool allow, bool remember) {
            Element button = control(std::move(label),
                                     when_ready(state_, intent::AnswerConsent(asked.id, allow, remember)),
                                     allow && !remember);
            // As long as the model takes no clicks for this request, its buttons are marked for
            // the keyboard alone. std::get relies on control() making a ui::Button and would throw
            // otherwise.
            std::get<ui::Button>(button.node).keyboard_only = !takes_clicks;
            return button;
        };
        std::optional<Element> trust;
        if (asked.can_remember) trust = answer("Cihaza güven", true, true);
        return panel(
            column(7, heading(phrase("{} · İzin isteği", {asked.peer_name}), 18), text(asked.subject),
                   wrap(6, answer("Bir kez izin ver", true, false), answer("Reddet", false, false),
                        std::move(trust))),
            ui_core::Tone{
                .tint = ColorRole::TertiaryContainer, .tint_alpha = 0.08F, .accent = ColorRole::Tertiary});
    }

    std::optional<Element> viewer_error() const {
        if (!snapshot() || !snapshot()->viewer || !snapshot()->viewer->error) return std::nullopt;
        return keyed("viewer", panel(text(*snapshot()->viewer->error), kErrorTone));
    }

    std::vector<Element> privacy_notices() const {
        std::vector<Element> notices;
        if (!snapshot()) return notices;
        for (const ipc::PrivacyNotice& notice : snapshot()->privacy) {
            std::optional<Element> stop;
            if (notice.stop) {
                // Before the desktop is ready the button is still drawn, but when_ready() leaves
                // it without a message.
                stop = control(
                    notice.stop->label,
                    when_ready(state_, message::RunAction(*notice.stop, ipc::action_scope::Privacy())));
            }
            notices.push_back(keyed("privacy " + notice.text, message_panel(notice.text, std::move(stop))));
        }
        return notices;
    }

    // ---- Title and ways to other pages ----

    Element header() const {
        Element ways = wrap(7, navigation());
        return is_narrow() ? column(8, title(), std::move(ways)) : row(8, filling(title()), std::move(ways));
    }

    Element title() const {
        if (state_.mode == Mode::Popup) return heading("Sync Manager", 24);
        if (state_.mode == Mode::Widget) return heading("Pil durumu", 24);
        return heading(state_.diagnostics ? "Tanı ve günlükler" : "Pelisto", 32);
    }

    // The modes and the diagnostics come before the test of view_, so there is a way out of them
    // even when the devices can't be shown.
    std::vector<Element> navigation() const {
        if (state_.mode == Mode::Popup) return elements(to_devices());
        if (state_.mode == Mode::Widget) return elements(to_devices(), to_map());
        if (state_.diagnostics) return elements(control("Cihazlarıma dön", message::ToggleDiagnostics()));
        if (!view_) return {};
        std::optional<Element> back;
        // Going back is left out on the default page, and the settings button on the settings page
        // itself.
        if (view_->page != page::Page()) back = control("Geri", when_ready(state_, intent::Back()));
        std::optional<Element> settings;
        if (view_->page != page::Page(page::Settings())) {
            settings = control("Ayarlar", when_ready(state_, intent::OpenPage(page::Settings())));
        }
        return elements(std::move(back), std::move(settings), to_map());
    }
    static Element to_devices() { return control("Cihazlar", message::SwitchMode(Mode::Desktop)); }
    static Element to_map() { return control("Sync Manager", message::SwitchMode(Mode::Popup)); }

    // ---- How things stand ----

    std::optional<Element> failure() const {
        const auto* failure = std::get_if<ipc::HostError>(&state_.fleet);
        if (!failure) return std::nullopt;
        Element way_on = control("Yenile", message::Refresh{.starts_daemon = true});
        // Where signing in can help, it takes the place of refreshing. While something is in
        // progress the button stays but carries no message, so it can't start a second sign-in.
        if (failure->can_sign_in) {
            const auto sign_in = state_.is_busy() ? std::nullopt : std::optional(message::GoogleSignIn());
            way_on = control("Google ile giriş yap", sign_in, true);
        }
        return keyed("failure", message_panel(failure->text(), std::move(way_on)));
    }
    std::optional<Element> busy() const {
        if (!state_.is_busy()) return std::nullopt;
        return keyed("busy", muted("İşlem sürüyor…"));
    }
    std::optional<Element> status() const {
        if (!state_.status) return std::nullopt;
        Element error = keyed("status", panel(text(*state_.status), kErrorTone));
        error.id = kStatus;
        return error;
    }

    // On the home page, since it is the devices' state that may have changed meanwhile.
    std::optional<Element> outage() const {
        const bool is_home = view_ && state_.mode == Mode::Desktop && !state_.diagnostics &&
                             view_->page == ui_core::Page(page::Home());
        // is_home has to be tested first: it includes view_, without which snapshot() may be null.
        if (!is_home || !snapshot()->cloud_away_since) return std::nullopt;
        // An outage that began 130 minutes before now_ is told as "2 saattir".
        return keyed("outage", text(phrase("Buluta {} ulaşılamıyor; son bilinen durum gösteriliyor.",
                                           {lasting(now_ - *snapshot()->cloud_away_since)})));
    }

    // However many there are, the page keeps its place.
    std::optional<Element> alerts() const {
        if (!view_) return std::nullopt;
        Element all = filling(column(is_low() ? 8 : 14));
        for (const ui_core::AlertView& each : view_->alerts) {
            // An alert refers to its source by id. When no accessory and no device battery has
            // that id, there is no name to show and the alert is left out.
            const std::string* name = name_of(each.alert.source_id);
            if (!name) continue;
            std::string line = phrase("{} · {}", {*name, label(each.alert.kind)});
            if (each.alert.level_percent)
                line += phrase(" · %{}", {std::to_string(*each.alert.level_percent)});
            Element alert = panel(text(std::move(line)), each.tone);
            if (is_low()) std::get<ui::Panel>(alert.node).padding.vertical = 8;
            all.children.push_back(
                keyed("alert " + std::string(each.alert.source_id.text()), std::move(alert)));
        }
        if (all.children.empty()) return std::nullopt;
        Element area =
            keyed("alerts", filling({ui::Scroll{.gap = 0, .overlay = true}, elements(std::move(all))}));
        // A third of the height, or a fifth in a low window: 300 of 900, but 100 of 500. What
        // doesn't fit scrolls inside.
        area.height = ui::at_most(static_cast<int>(state_.window.height / (is_low() ? 5 : 3)));
        return area;
    }
    // Accessories are searched first, then devices by the source of their battery. The result
    // points into *view_, which must be set, or is null if nothing matches.
    const std::string* name_of(const model::SourceId& source) const {
        const auto accessory = std::ranges::find(view_->accessories, source, &ui_core::AccessoryView::id);
        if (accessory != view_->accessories.end()) return &accessory->name;
        const auto device = std::ranges::find_if(view_->devices, [&](const ui_core::DeviceView& each) {
            return each.battery && each.battery->source == source;
        });
        return device == view_->devices.end() ? nullptr : &device->name;
    }

    // ---- The page ----

    // Where a page is scrolled as a whole.
    static Element page_scroll(std::string key, Element content) {
        Element area = scroll(std::move(key), std::move(content));
        area.node = ui::Scroll{.bar = 6, .gap = 6};
        return area;
    }

    // Each is known by its key, so that it keeps its own scroll place.
    std::optional<Element> body() const {
        if (std::holds_alternative<Connecting>(state_.fleet))
            return keyed("none", text("Yerel servise bağlanılıyor…"));
        // When signed out, the panel from failure() says enough; other failures also get a line in
        // place of the page.
        if (const auto* failure = std::get_if<ipc::HostError>(&state_.fleet)) {
            if (failure->kind == ipc::HostError::SignedOut) return std::nullopt;  // nothing went wrong
            return keyed("none", text("Cihaz verisi alınamadı."));
        }
        // fleet_ has to be set for its error to be read, so the states handled above must have
        // returned before this line.
        if (!view_) return keyed("none", text(fleet_->error().text()));
        // An open form takes precedence over mode and page. The mode is tested before the
        // diagnostics, as in title() and navigation(), so that heading and page agree.
        if (state_.form) return page_scroll("form", form(state_, *state_.form));
        if (state_.mode == Mode::Popup) return page_scroll("map", map_page(state_, *view_));
        if (state_.mode == Mode::Widget) return page_scroll("batteries", battery_page(state_, *view_, now_));
        if (state_.diagnostics) {
            const std::optional<ipc::FeatureScreen>& screen = snapshot()->diagnostics;
            return scroll("diagnostics", feature_screen(state_, ipc::action_scope::Diagnostics(),
                                                        screen ? &*screen : nullptr));
        }
        // Overload resolution picks the body() for the type of the page, so a new page type needs
        // its own overload to compile.
        return std::visit([this](const auto& shown) { return body(shown); }, view_->page);
    }
    // Not wrapped in a scroll here, because draw() knows list and details by a Row at the very
    // outside.
    Element body(page::Home) const { return fleet_page(state_, *view_, now_); }
    Element body(page::Settings) const { return scroll("settings", settings_page(state_, *view_)); }
    Element body(page::Setup) const { return scroll("setup", setup_page(state_, view_->setup)); }
    Element body(page::Requests) const {
        return scroll("requests", text("Bekleyen onayları üstteki şeritten yanıtlayabilirsiniz."));
    }
    // The title serves as the key too, which gives features with different titles their own scroll
    // places. A feature without a screen in the snapshot still gets its heading, with null passed
    // for the screen.
    Element body(const page::Feature& shown) const {
        const auto& screens = snapshot()->features;
        const auto found = screens.find(shown.feature);
        const std::string title(feature_title(shown.feature));
        return scroll(title,
                      filling(column(12, heading(title, 32),
                                     feature_screen(state_, ipc::action_scope::Feature(shown.feature),
                                                    found == screens.end() ? nullptr : &found->second))));
    }

    // Held by reference, so the state must outlive the Window, as it does in view().
    const Desktop& state_;
    // One moment for the whole picture, so that consents, outage and battery ages are measured
    // against the same time.
    const Timestamp now_;
    std::optional<Result<ViewState, ui_core::UiError>> fleet_;  // none before the first snapshot
    // Points into this object's own fleet_, so a copied Window would still point into the first
    // one.
    const ViewState* view_ = nullptr;                           // null without a fleet that can be shown
};

}  // namespace

// Nothing is kept here between two calls: the Window is gone once the tree is returned.
Element view(const Desktop& state, Timestamp now) {
    return Window(state, now).draw();
}

}  // namespace pelisto::desktop
