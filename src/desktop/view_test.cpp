/*
 * Checks the whole window as a person meets it: the frame with its notices, the list of devices,
 * their details, and the settings, diagnostics and setup pages. Most tests change the model of an
 * open household directly, press something by its shown name or send a message, and compare the
 * text that read() makes of the new page. In that text square brackets stand for what can be
 * pressed, round ones for what is disabled, and braces for a field to type in. Sizes are checked
 * through a layout with letters of even width.
 */
#include "desktop/view.h"

#include "desktop/testing.h"
#include "desktop/view_blocks.h"
#include "ui/testing.h"

namespace pelisto::desktop {
namespace {

using ui_core::ReleaseProfile;

namespace intent = ui_core::intent;
namespace message = ui::message;
namespace page = ui_core::page;

// Cuts off everything up to the end of the first place where the mark stands. The mark has to be
// in the text.
std::string after(std::string_view mark, const std::string& text) {
    return text.substr(text.find(mark) + mark.size());
}

// ---- The frame ----

TEST(View, TellsWhatTheDaemonIsDoing) {
    using enum ipc::HostError::Kind;
    // Gives the states one type, so that they can stand together in the list of the loop below.
    struct Case {
        KnownFleet fleet;
        const char* read;
    };
    // The three states without a model: still connecting, failed with a way to try again, and
    // signed out with a way to sign in.
    for (const auto& [fleet, shown] : {
             Case{Connecting(), "Pelisto\nYerel servise bağlanılıyor…\n"},
             Case{ipc::HostError(Service, "Gitti."), "Pelisto\nGitti.\n[Yenile]\nCihaz verisi alınamadı.\n"},
             Case{ipc::HostError(SignedOut, "Açın.", true), "Pelisto\nAçın.\n[Google ile giriş yap]\n"},
         }) {
        // A new household for each case, so that none sees what the one before left.
        OpenHousehold home;
        home.desktop.fleet = fleet;
        EXPECT_EQ(read(home.page()), shown);
    }
}

TEST(View, PutsWhatConcernsThePersonFirst) {
    OpenHousehold home{ReleaseProfile::Full};
    Desktop& desktop = home.desktop;
    ipc::DesktopSnapshot& snapshot = desktop.model()->snapshot;
    // Brings the third answer, to trust the device. The other two are there without it.
    snapshot.host.pending_consents.front().can_remember = true;
    snapshot.viewer = {.error = "Görüntü alınamadı."};
    // One notice with an action and one without, which must not get an empty button.
    snapshot.privacy = {{"Dizüstü kabuğu kullanıyor.", ipc::FeatureAction{.id = "stop", .label = "Durdur"}},
                        {"Telefon ekranı izliyor.", {}}};
    // Both still have an hour to go. The first names no kind and is shown as a low battery with
    // its level, the second as a full one without.
    snapshot.fleet.alerts = {
        {.source_id = home.mouse, .level_percent = 15, .expire_at = home.now + std::chrono::hours(1)},
        {.source_id = home.own_battery,
         .kind = model::AlertKind::Full,
         .expire_at = home.now + std::chrono::hours(1)}};
    desktop.status = "Olmadı.";
    // Everything that would start something is now disabled, while the way to the other page still
    // works.
    desktop.command = Executing();
    EXPECT_TRUE(read(home.page())
                    .starts_with("Dizüstü · İzin isteği\n"
                                 "kabuk\n"
                                 "(Bir kez izin ver)\n"
                                 "(Reddet)\n"
                                 "(Cihaza güven)\n"
                                 "Görüntü alınamadı.\n"
                                 "Dizüstü kabuğu kullanıyor.\n"
                                 "(Durdur)\n"
                                 "Telefon ekranı izliyor.\n"
                                 "Pelisto\n"
                                 "(Ayarlar)\n"
                                 "[Sync Manager]\n"
                                 "İşlem sürüyor…\n"
                                 "Olmadı.\n"
                                 "Fare · Düşük pil · %15\n"
                                 "Dizüstü · Pil dolu\n"
                                 "Cihazlar\n"))
        << read(home.page());
    // The same button again, now that it can be pressed.
    desktop.command = Idle();
    EXPECT_EQ(effect_of(home.press("Cihaza güven")),
              ipc::DesktopEffect(ui_core::effect::AnswerConsent("7", true, true)));
}

TEST(View, SaysWhatMayBeOutOfDateWithoutTheCloud) {
    using namespace std::chrono_literals;
    OpenHousehold home;
    // A reference into the snapshot, so that setting it changes the next page.
    std::optional<Timestamp>& since = home.desktop.model()->snapshot.cloud_away_since;
    // Draws the page anew each time it is asked.
    const auto says = [&](const std::string& words) { return read(home.page()).contains(words); };
    EXPECT_FALSE(says("Buluta"));
    // Up to a minute it is only a short while, and so is a time that lies ahead, as with -30s when
    // clocks differ. Longer times are cut to whole units: 50 hours are 2 days.
    for (const auto& [time, words] : {std::pair<Duration, std::string>{-30s, "kısa süredir"},
                                      {59s, "kısa süredir"},
                                      {59min, "59 dakikadır"},
                                      {23h, "23 saattir"},
                                      {50h, "2 gündür"}}) {
        since = home.now - time;
        EXPECT_TRUE(says("Buluta " + words + " ulaşılamıyor; son bilinen durum gösteriliyor.\n")) << words;
    }
    // The cloud has still been away for 50 hours here, so the phone's battery counts as unknown
    // rather than as not reported.
    home.press("Telefon, Çevrimiçi");
    EXPECT_TRUE(says("Pil durumu bilinmiyor."));
    home.press("Masa, Bu bilgisayar · Çevrimiçi");
    EXPECT_TRUE(says("Bu cihaz pil bilgisi bildirmiyor.")) << "nobody knows it better";
    // The settings show nothing that could be out of date in this way, so the notice is left out.
    home.press("Ayarlar");
    EXPECT_FALSE(says("Buluta"));
}

// Whatever comes above it, the page is still the same one, with its focus and scroll place.
TEST(View, KnowsItsPageAgain) {
    OpenHousehold home;
    // The last block of the window is the page itself; whatever comes above it is put before it.
    const auto body = [&] { return home.page().children.front().children.back().key; };
    const std::string before = body();
    // Adds a line above the page, which moves it down but must not change its key.
    home.desktop.status = "Olmadı.";
    EXPECT_EQ(body(), before);
    home.press("Ayarlar");
    EXPECT_NE(body(), before);
}

TEST(View, KeepsRoomForThePageHoweverManyBatteriesAreLow) {
    OpenHousehold home;
    // Far more alerts than the window could show at their full height.
    for (int i = 0; i < 10; ++i) {
        home.desktop.model()->snapshot.fleet.alerts.push_back(
            {.source_id = home.mouse, .expire_at = home.now + std::chrono::hours(1)});
    }
    home.desktop.model()->snapshot.privacy = {{"Telefon ekranı izliyor.", {}}};
    // The same size goes to the desktop and to the layout, since the page is built for the one and
    // measured by the other.
    const auto blocks = [&](int width, int height) {
        home.send(message::WindowResized(width, height));
        ui::EvenLetters letters;
        return ui::layout(home.page(), {width, height}, letters).children.front();
    };
    EXPECT_GT(blocks(620, 640).children.back().rect.height, 150);
    // The smallest window: all of it is scrolled together.
    const ui::Placed window = blocks(340, 380);
    // Makes 332, the window without 24 pixels at the top and at the bottom. The blocks stay inside
    // it, and the page within the scrolled part still keeps more than 300 of its own.
    EXPECT_EQ(window.rect.height, 380 - 2 * 24);
    EXPECT_GT(window.children.back().children.front().children.back().rect.height, 300);
}

TEST(View, LeadsFromPageToPage) {
    OpenHousehold home;
    // Without a screen for them, the settings would have no button that leads to the diagnostics.
    home.desktop.model()->snapshot.diagnostics.emplace();
    const auto title_and_ways = [&] {
        // Kept in a variable because find() points into it.
        const ui::Element page = home.page();
        return read(*find(page, "header"));
    };
    EXPECT_EQ(title_and_ways(), "Pelisto\n[Ayarlar]\n[Sync Manager]\n");
    home.press("Ayarlar");
    EXPECT_EQ(title_and_ways(), "Pelisto\n[Geri]\n[Sync Manager]\n");
    home.press("Tanı ve günlükler");
    // The diagnostics take the whole window, with a title and a way back of their own in place of
    // the usual header.
    EXPECT_EQ(read(home.page()), "Tanı ve günlükler\n[Cihazlarıma dön]\nGösterilecek kayıt yok.\n");
    home.press("Cihazlarıma dön");
    home.press("Sync Manager");
    EXPECT_EQ(title_and_ways(), "Sync Manager\n[Cihazlar]\n");
    home.send(message::SwitchMode(ui::Mode::Widget));
    EXPECT_EQ(title_and_ways(), "Pil durumu\n[Cihazlar]\n[Sync Manager]\n");
    // The settings were never closed, so this comes back to them, and only the next press leads on
    // to the devices.
    home.press("Cihazlar");
    home.press("Geri");
    EXPECT_EQ(title_and_ways(), "Pelisto\n[Ayarlar]\n[Sync Manager]\n");
}

// ---- The fleet ----

TEST(FleetPage, ListsDevicesAndAccessories) {
    OpenHousehold home{ReleaseProfile::Full};
    // Leaves out the pending request, which would otherwise stand above the page.
    home.host = {};
    // Makes the watch offline. The model has to be made again afterwards, because it was built
    // from the household as it was before.
    home.fleet.devices[3].fields.last_seen_at = home.now - std::chrono::hours(1);
    home.desktop.fleet = Model::make(snapshot_of(home), ReleaseProfile::Full);
    // Too narrow for two columns, so the details take the place of the list and bring a way back.
    // From 720 on, below, they stand beside it and need none.
    home.send(message::WindowResized(700, 900));
    EXPECT_EQ(read(home.page()),
              "Pelisto\n[Ayarlar]\n[Sync Manager]\n"
              "Cihazlar\n"
              "[Masa, Bu bilgisayar · Çevrimiçi]\n"
              "[Dizüstü, Çevrimiçi, Ölçüm · Az önce, %40]\n"
              "[Telefon, Çevrimiçi]\n"
              "[Saat, Çevrimdışı]\n"
              "Aksesuarlar\n"
              "[Fare, Dizüstü, Ölçüm · Az önce, %40]\n");
    home.press("Telefon, Çevrimiçi");
    EXPECT_TRUE(read(home.page()).contains("[Sync Manager]\n[← Cihazlarıma dön]\nTelefon\n"))
        << "in place of it";
    home.send(message::WindowResized(720, 900));
    EXPECT_TRUE(read(home.page()).contains("%40]\nTelefon\n")) << "beside it";

    // Takes the phone away while its details are open: the page falls back to the hint to select a
    // device.
    home.desktop.model()->snapshot.fleet = {};
    EXPECT_EQ(read(home.page()),
              "Pelisto\n[Ayarlar]\n[Sync Manager]\nCihazlar\nKayıtlı cihaz bulunamadı.\n"
              "Cihaz ayrıntıları\nAyrıntılarını görmek için bir cihaz seçin.\n");
}

TEST(FleetPage, RemindsOfTheSetUp) {
    using enum ipc::DesktopSetupStep;
    OpenHousehold home;
    // Empty at first, so the reminder comes from the general guide.
    auto& steps = home.desktop.model()->snapshot.desktop_setup;
    const auto reminds = [&] { return read(home.page()).contains("[Kurulumu tamamla · 1 adım]"); };
    EXPECT_TRUE(reminds()) << "of the guide";
    // A list with only a step that doesn't count brings no reminder, and the guide doesn't step in
    // for it either.
    steps = {{Pam, false}};
    EXPECT_FALSE(reminds()) << "this edition doesn't need it";
    steps = {{Autostart, false}};
    EXPECT_TRUE(reminds());
}

// ---- Details ----

TEST(DetailsPage, ShowsAllAboutADevice) {
    OpenHousehold home{ReleaseProfile::Full};
    home.send(message::WindowResized(700, 900));
    // Takes the module out, so that "Modül ekle" has something to offer. It is the last line of
    // the expected text.
    home.send(intent::SetModule(model::SyncFeatureModule::AdvancedTools, false));
    // Idle by hand, so that the presses below find their buttons enabled.
    home.desktop.command = Idle();
    home.desktop.model()->ui.preferences.modules.erase(model::SyncFeatureModule::AdvancedTools);
    home.send(intent::ShowDetail(home.laptop));
    home.press("Modül ekle");
    EXPECT_EQ(after("[← Cihazlarıma dön]\n", read(home.page())),
              "Dizüstü\nLinux\n[Adı düzenle]\n[Kaldır]\n"
              "Pil durumu\nÖlçüm · Az önce\n%40\nAna pil\nPil geçmişi yükleniyor…\n"
              "off: Güvenilen cihaz\n"
              "Cihaz yetenekleri\n"
              "Pil\non: Pil durumu\n"
              "Ekran ve giriş\non: Klavye ve fare paylaşımı\non: Uzaktan kontrol\n"
              "Sistem\non: Uzak terminal paylaşımı\n"
              "Modüller\n"
              "Terminal\n[× Terminal]\n[Terminal aç]\nBu cihazda güvenli bir kabuk oturumu başlatın\n"
              "[Modül ekle]\n[Gelişmiş Araçlar]\n");

    // Only what takes a question back or opens a list works while a command runs.
    home.send(message::AskRemove(home.laptop));
    // From here on whatever would start a second command must be disabled.
    home.desktop.command = Executing();
    const std::string locked = read(home.page());
    std::string enabled;
    // Collects each text from its opening bracket to the end of its line. What is disabled begins
    // with a round bracket and is passed over.
    for (std::size_t at = locked.find('['); at != std::string::npos; at = locked.find('[', at + 1)) {
        enabled += locked.substr(at, locked.find('\n', at) - at);
    }
    EXPECT_EQ(enabled, "[Sync Manager][İptal][Modül ekle]");
    // Switches and fields have no square bracket, so the loop above can't find them. An enabled
    // one would show as one of these marks.
    EXPECT_FALSE(locked.contains("\non: ") || locked.contains("\noff: ") || locked.contains("{")) << locked;
}

TEST(DetailsPage, SwitchesACapabilityTheOtherWay) {
    OpenHousehold home{ReleaseProfile::Full};
    home.send(intent::ShowDetail(home.laptop));
    // Presses the same name each time, so only the stored preference can make the difference.
    const auto pressed = [&] {
        home.desktop.command = Idle();
        return effect_of(home.press("Uzak terminal paylaşımı"));
    };
    const auto switched = [&](bool on) {
        return ipc::DesktopEffect(
            ui_core::effect::CapabilityPreferenceChanged(home.laptop, ui_core::kTerminal, on));
    };
    // Nothing is set yet and the capability counts as on, so the press asks for off.
    EXPECT_EQ(pressed(), switched(false));
    // With the terminal stored as off for the laptop, the same press asks for on.
    home.desktop.model()->ui.preferences.toggles.off = {{home.laptop, {ui_core::kTerminal}}};
    EXPECT_EQ(pressed(), switched(true));
}

TEST(DetailsPage, AsksBeforeItRemoves) {
    // Serves only for its ids, which must be the same as in the households opened below.
    const ui_core::Household household;
    // This computer, another device and an accessory each lose something else, so each has a
    // warning of its own.
    for (const auto& [node, name, consequence] :
         {std::tuple(model::GraphNodeId(household.desk), "Masa", "Bu kurulumun Pelisto erişimi kalıcı"),
          std::tuple(model::GraphNodeId(household.phone), "Telefon",
                     "Bu cihazın hesaba erişimi kalıcı olarak iptal"),
          std::tuple(model::GraphNodeId(household.mouse), "Fare", "Aksesuarın kaydı kaldırılacak.")}) {
        OpenHousehold home;
        home.send(intent::ShowDetail(node));
        home.press("Kaldır");
        EXPECT_TRUE(read(home.page()).contains(std::string(name) + " kaldırılsın mı?\n" + consequence));
        // Only the confirmation starts the work. The first press merely asks.
        EXPECT_TRUE(home.press("Kaldırmayı onayla").job);
    }
}

// Most aren't what their records say.
TEST(DetailsPage, CallsAnotherComputerJustThat) {
    OpenHousehold home;
    // The second device is the laptop. Its record now names a system, but the page must show only
    // the general word.
    home.desktop.model()->snapshot.fleet.devices[1].fields.platform = model::Platform::Windows;
    home.send(intent::ShowDetail(home.laptop));
    EXPECT_TRUE(read(home.page()).contains("\nDizüstü\nBilgisayar\n"));
}

TEST(DetailsPage, EditsTheNameOfWhatIsShown) {
    OpenHousehold home;
    home.send(intent::ShowDetail(home.phone));
    home.press("Adı düzenle");
    // Held in a variable, as the field below is a reference into it.
    const ui::Element page = home.page();
    const auto& field = std::get<ui::Field>(ui::by_name(page, "Cihaz adı")->node);
    // Starts with the present name, and the enter key does the same as the save button.
    EXPECT_EQ(field.text, "Telefon");
    EXPECT_EQ(field.entered, ui::Message(message::SaveName()));
    // Puts the new text into the message that the field sends while someone types, so no real keys
    // are needed.
    home.send(ui::with_text(*field.typed, "Işıl"));
    EXPECT_TRUE(read(home.page()).contains("{Cihaz adı: Işıl}\n[Kaydet]\n[Varsayılana sıfırla]\n[İptal]\n"));

    // Shows another device while the edit is still open. What was typed for the phone must not
    // appear as the name of the laptop.
    home.desktop.model()->ui.detail_node = home.laptop;
    EXPECT_FALSE(read(home.page()).contains("Işıl"));
}

// ---- Other pages ----

TEST(SettingsPage, OffersTheLookAndWhatTheDaemonHas) {
    OpenHousehold home{ReleaseProfile::Full};
    // Again without the pending request, and with the model made from the changed household.
    home.host = {};
    home.desktop.fleet = Model::make(snapshot_of(home), ReleaseProfile::Full);
    home.desktop.appearance = {.color = ui::ColorMode::Dark, .surface = ui::SurfaceMode::Glass};
    home.press("Ayarlar");
    // What is there in any case. The page must first end with it, and later go on after it.
    const std::string look =
        "Ayarlar\nGörünüm\nTema\n[Sistem]\n[Açık]\n[Koyu]\nYüzey\n[Material 3]\n[Glass]\n";
    EXPECT_TRUE(read(home.page()).ends_with(look));
    const ui::Element page = home.page();
    // In each group the choice that is in use is marked, and the other isn't.
    for (const auto& [name, selected] : {std::pair("Sistem", false), std::pair("Koyu", true),
                                         std::pair("Material 3", false), std::pair("Glass", true)}) {
        EXPECT_EQ(std::get<ui::Button>(ui::by_name(page, name)->node).selected, selected) << name;
    }

    ipc::DesktopSnapshot& snapshot = home.desktop.model()->snapshot;
    // An empty list is enough for the button to the setup, and an empty screen for the one to the
    // diagnostics.
    snapshot.desktop_setup.emplace();
    snapshot.diagnostics.emplace();
    snapshot.settings = {.sections = {{.title = "Hesap"}}};
    // Setup is now disabled, while the diagnostics can still be opened.
    home.desktop.command = Executing();
    EXPECT_TRUE(read(home.page()).ends_with(look + "(Masaüstü kurulumu)\n[Tanı ve günlükler]\nHesap\n"));
}

TEST(FeatureScreen, DrawsWhatTheDaemonDescribes) {
    OpenHousehold home;
    Desktop& desktop = home.desktop;
    // Opens the screen directly, without the way through the settings.
    desktop.diagnostics = true;
    const auto shown = [&] { return after("dön]\n", read(home.page())); };
    // The optional itself and not its content, since the first case needs it empty.
    std::optional<ipc::FeatureScreen>& screen = desktop.model()->snapshot.diagnostics;
    // No screen at all and a screen without content are told apart: the one says that nothing was
    // reported, the other that there is nothing to show. A status alone is already content.
    EXPECT_EQ(shown(), "Yerel servis bu ekran için veri bildirmedi.\n");
    screen.emplace();
    EXPECT_EQ(shown(), "Gösterilecek kayıt yok.\n");
    screen->status = "Hazır";
    EXPECT_EQ(shown(), "Hazır\n");
    // One required input, so the action can't be applied before something is typed. As it is
    // secret, it reads as the same stars whether empty or filled.
    const ipc::FeatureAction remove{
        .id = "delete-account",
        .label = "Hesabı sil",
        .inputs = {{.id = "word", .label = "Onay", .secret = true, .required = true}}};
    screen->sections = {{.title = "Hesap",
                         .rows = {{.title = "Günlük", .detail = "3 satır", .actions = {{.label = "Aç"}}}},
                         .actions = {remove}}};
    // The button of a row also carries the row's title, so that two rows with the same action can
    // be told apart. The button of the section carries only its label.
    EXPECT_EQ(shown(), "Hazır\nHesap\nGünlük\n3 satır\n[Aç, Günlük]\n[Hesabı sil]\n");

    // The form takes the place of the sections until it is applied or given up.
    home.press("Hesabı sil");
    const std::string warning =
        "Hesabı sil\nPelisto hesabı ve filo verileri kalıcı olarak silinecek. Diğer uygulamalar oturumunuzu "
        "kullanıyorsa ortak girişiniz korunur.\nOnay\n";
    EXPECT_EQ(shown(), warning + "{Onay: ***}\n(Uygula)\n[Vazgeç]\n");
    // Goes by the id of the input, not by its label.
    home.send(message::SetField("word", "sil"));
    EXPECT_EQ(shown(), warning + "{Onay: ***}\n[Uygula]\n[Vazgeç]\n");
    // Now the field is locked as well, but giving up still works.
    desktop.command = Executing();
    EXPECT_EQ(shown(), "İşlem sürüyor…\n" + warning + "(Onay: ***)\n(Uygula)\n[Vazgeç]\n");
}

// Also in the settings, from where another device can be removed too.
TEST(FeatureScreen, SaysThatARemovalIsForGood) {
    OpenHousehold home;
    home.desktop.diagnostics = true;
    // Neither the label nor the input says that this is for good. The sentence expected below is
    // added by the page itself.
    const ipc::FeatureAction revoke{.id = "revoke-peer:1", .label = "İptal et", .inputs = {{.id = "word"}}};
    home.desktop.model()->snapshot.diagnostics =
        ipc::FeatureScreen{.sections = {{.title = "Cihazlar", .actions = {revoke}}}};
    home.press("İptal et");
    EXPECT_TRUE(read(home.page()).contains("erişimi kalıcı olarak iptal edilecek"));
}

TEST(SetupPage, GoesFromStepToStep) {
    using enum ipc::DesktopSetupStep;
    OpenHousehold home;
    const auto shown = [&] { return after("Masaüstü kurulumu\n", read(home.page())); };
    home.send(intent::OpenPage(page::Setup()));
    // Texts from the daemon go before those of the guide, for this step only.
    home.desktop.model()->snapshot.setup_details[ui_core::SetupStep::Bluetooth] = {"Bluetooth", "Açın.",
                                                                                   "Aç"};
    // With a single step both neighbours are disabled.
    EXPECT_EQ(shown(), "Adım 1 / 1\nBluetooth\nAçın.\n(Önceki)\n[Aç]\n(Sonraki)\nBluetooth · Bekliyor\n");

    auto& steps = home.desktop.model()->snapshot.desktop_setup;
    // The only pending step isn't needed with these modules, so it is missing from the card and
    // from the list. The guide from above doesn't come back.
    steps = {{Autostart, true}, {Pam, false}};
    EXPECT_EQ(shown(),
              "Masaüstü için bekleyen kurulum adımı yok.\nOturum açılışında başlat · Tamamlandı\n"
              "[Yeniden denetle]\n");

    // With all modules PAM counts too. Pending are then SSH, Bluetooth and PAM, and one press on
    // "Sonraki" leads from the first to the second of 3.
    home.desktop.model()->ui.preferences.modules = model::modules(model::SyncModulePreset::Full);
    steps = {{Autostart, true}, {SshConfiguration, false}, {Bluetooth, false}, {Pam, false}};
    home.press("Sonraki");
    EXPECT_TRUE(shown().starts_with("Adım 2 / 3\nBluetooth erişimi\n")) << shown();
    // Only the action waits for the command. The person can go on looking at the other steps.
    home.desktop.command = Executing();
    EXPECT_TRUE(shown().contains("[Önceki]\n(Bluetooth’u aç)\n[Sonraki]\n"));
    // The chosen step is done now, so the card goes back to the first of the two that are left.
    steps->at(Bluetooth) = true;
    EXPECT_TRUE(shown().starts_with("Adım 1 / 2\nSSH yapılandırması\n"));
}

TEST(ComingSoon, StandsInPairs) {
    // With nothing that is still to come there is no block at all, not an empty one.
    EXPECT_FALSE(coming_soon({{.title = "Kamera", .coming_soon = false}}));
    // "Ses" is already there and left out. The others are grouped under the second text.
    const Element shown =
        coming_soon({{"Kamera", "Medya"}, {"Ses", "Medya", false}, {"Not", "Paylaşım"}, {"Ağ", "Ağ"}})
            .value();
    const Element& list = shown.children.front();
    EXPECT_EQ(read(list), "Yakında\nMedya\nKamera\nPaylaşım\nNot\nAğ\nAğ\n");
    // The title, then "Medya" and "Paylaşım" side by side, then "Ağ" alone: three groups make two
    // rows.
    EXPECT_EQ(list.children.size(), 3);
}

}  // namespace
}  // namespace pelisto::desktop
