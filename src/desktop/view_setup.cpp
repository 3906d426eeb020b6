/*
 * Builds the setup page: a card for one step that is still to be done, and below it the list of
 * steps with their state. The steps come from the snapshot's list for this desktop if there is
 * one, else from the guide, and both ways meet in the same card. For the desktop the chosen step
 * is kept in the state and the neighbours are worked out here, while the guide brings its own
 * position and neighbours.
 */
#include "desktop/view_setup.h"

#include "ui-core/phrase.h"

#include <algorithm>
#include <array>
#include <cstddef>

namespace pelisto::desktop {

using ipc::DesktopSetupStep;
using ui_core::phrase;
using ui_core::SetupStepView;

namespace intent = ui_core::intent;
namespace message = ui::message;

namespace {

// Plain pointers are enough, as the texts are literals that last as long as the program.
struct StepTexts {
    const char* title;
    const char* detail;
    const char* action_label;
};
// Looked up by the number of the step, so the rows must stand in the order of DesktopSetupStep.
constexpr std::array<StepTexts, 6> kDesktopSteps = {{
    {"Oturum açılışında başlat", "Oturum açıldığında cihaz eşitlemesinin arka planda başlamasını sağlar.",
     "Başlangıca ekle"},
    {"Dosya yöneticisi yer imleri", "Paylaşılan klasörleri dosya yöneticisinin kenar çubuğuna ekler.",
     "Yer imlerini kur"},
    {"SSH yapılandırması",
     "Eşleşmiş cihazlara terminalden bağlanmak için Pelisto SSH yapılandırmasını kurar.",
     "SSH erişimini kur"},
    {"Hyprland ekran paylaşımı", "Ekran ve pencere seçicisini xdph.conf üzerinden yapılandırır.",
     "Ekran seçicisini kur"},
    {"Bluetooth erişimi", "Yakınlık kilidi ve Bluetooth giriş paylaşımı için gereken erişimi hazırlar.",
     "Bluetooth’u aç"},
    {"Yakınlık kilidi için PAM",
     "Güvenilen saatle Linux oturum kilidini açabilmek için sistem hizmetini yapılandırır.",
     "PAM kurulumunu aç"},
}};
// Stops the build when a step has no texts or a text no step. It compares only the counts, so two
// rows in the wrong order would pass.
static_assert(kDesktopSteps.size() == json_names(DesktopSetupStep()).size());

const StepTexts& texts_of(DesktopSetupStep step) {
    return kDesktopSteps[static_cast<std::size_t>(step)];
}

// One step, with the ways to its neighbours. What has no message is disabled.
struct Card {
    // Both are finished texts, with the position counted from 1, so that the card needn't know
    // where its numbers come from.
    std::string position;
    std::string total;
    std::string title;
    std::string detail;
    std::string action_label;
    std::optional<ui::Message> previous;
    std::optional<ui::Message> run;
    std::optional<ui::Message> next;
};
// Takes the card by value and moves the longer texts and the messages out of it.
Element draw(Card card, float radius_scale) {
    return panel(column(12, muted(phrase("Adım {} / {}", {card.position, card.total})),
                        heading(std::move(card.title), 24), text(std::move(card.detail)),
                        wrap(8, control("Önceki", std::move(card.previous)),
                             control(std::move(card.action_label), std::move(card.run), true),
                             control("Sonraki", std::move(card.next)))),
                 radius_scale);
}
Element nothing_pending() {
    return panel(text("Masaüstü için bekleyen kurulum adımı yok."));
}
Element list_entry(std::string_view title, bool done) {
    return text(phrase("{} · {}", {title, done ? "Tamamlandı" : "Bekliyor"}));
}

// ---- The parts of this desktop ----

std::vector<Element> desktop_steps(const Desktop& state) {
    // Asked of the model and not read from the snapshot, because the model leaves out steps that
    // the chosen modules don't need.
    const auto steps = state.model()->desktop_setup();
    std::vector<DesktopSetupStep> pending;
    for (const auto& [step, done] : steps) {
        if (!done) pending.push_back(step);
    }
    std::vector<Element> all;
    if (pending.empty()) {
        all.push_back(nothing_pending());
    } else {
        // The chosen step may have been done in the meantime or never have been pending; then the
        // first pending one is shown. With SSH, Bluetooth and PAM pending and Bluetooth chosen
        // this gives 2 / 3; once Bluetooth is done, SSH comes up as 1 / 2.
        const auto chosen = std::ranges::find(pending, state.setup_step);
        const std::size_t at = chosen == pending.end() ? 0 : chosen - pending.begin();
        const StepTexts& texts = texts_of(pending[at]);
        Card card{.position = std::to_string(at + 1),
                  .total = std::to_string(pending.size()),
                  .title = texts.title,
                  .detail = texts.detail,
                  .action_label = texts.action_label,
                  .run = when_ready(state, message::RunSetupStep(pending[at]))};
        // Looking at a neighbour starts nothing, so unlike the action it stays possible while a
        // command runs. The first step has none before it, the last none after it.
        if (at > 0) card.previous = message::ShowSetupStep(pending[at - 1]);
        if (at + 1 < pending.size()) card.next = message::ShowSetupStep(pending[at + 1]);
        all.push_back(draw(std::move(card), state.transition.radius_scale()));
    }
    // Here the finished ones are listed too, though the card counts only the pending.
    for (const auto& [step, done] : steps) all.push_back(list_entry(texts_of(step).title, done));
    all.push_back(control("Yeniden denetle", when_ready(state, message::Refresh())));
    return all;
}

// ---- The general guide ----

// The daemon's own texts hold over those of the guide.
SetupStepView with_own_texts(const Desktop& state, SetupStepView step) {
    // Only the texts are replaced. The id and whether the step is done stay those of the guide.
    const auto& own = state.model()->snapshot.setup_details;
    const auto found = own.find(step.id);
    if (found == own.end()) return step;
    return {step.id, found->second.title, found->second.detail, found->second.action_label, step.done};
}

std::vector<Element> guide_steps(const Desktop& state, const ui_core::SetupView& guide) {
    // Without a current step there is only the note, and no list below it.
    const auto current = std::ranges::find(guide.steps, guide.current, &SetupStepView::id);
    if (current == guide.steps.end()) return elements(nothing_pending());

    const SetupStepView shown = with_own_texts(state, *current);
    // The guide's neighbours are intents, so they wait for a running command just as the action
    // does. A missing position is shown as 1.
    std::vector<Element> all = elements(draw(
        {
            .position = std::to_string(guide.position.value_or(1)),
            .total = std::to_string(guide.pending),
            .title = shown.title,
            .detail = shown.detail,
            .action_label = shown.action_label,
            .previous = guide.previous ? when_ready(state, intent::SetupPrevious()) : std::nullopt,
            .run = when_ready(state, intent::StartSetupStep(shown.id)),
            .next = guide.next ? when_ready(state, intent::SetupNext()) : std::nullopt,
        },
        state.transition.radius_scale()));
    for (const SetupStepView& step : guide.steps) {
        all.push_back(list_entry(with_own_texts(state, step).title, step.done));
    }
    return all;
}

}  // namespace

Element setup_page(const Desktop& state, const std::optional<ui_core::SetupView>& guide) {
    std::vector<Element> steps;
    // Asks whether there is a list, not whether something is in it: an empty one still keeps the
    // guide away and says that nothing is pending.
    if (state.model()->snapshot.desktop_setup) {
        steps = desktop_steps(state);
    } else if (guide) {
        steps = guide_steps(state, *guide);
    } else {
        steps = elements(text("Yerel servis kurulum durumunu henüz bildirmedi."));
    }
    return filling(column(15, heading("Masaüstü kurulumu", 32), std::move(steps)));
}

}  // namespace pelisto::desktop
