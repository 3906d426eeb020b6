/*
 * Plays sign-in attempts against a pretended browser and a test device, in virtual time. Scene
 * joins the two to a SignIn whose run() is already started. The tests make requests, let time pass
 * and compare the status, the text for people and how often the browser was opened. One follows a
 * person who succeeds, the other goes through failures and tries again after each.
 */
#include "daemon/sign_in.h"

#include "daemon/testing.h"

#include <stdexcept>

#include <gmock/gmock.h>

namespace pelisto::daemon {
namespace {

using namespace std::chrono_literals;
using async::Task;
using cloud::CloudFailure;

// A person who signs in with their browser, within a second, or does not.
struct Browser {
    // is_awaited is true for just the second of the sleep, which is when show_again has a page to
    // show. It is reset before any outcome, also before the throw. A fault goes before a set
    // failure, and with neither the device's cloud signs in.
    static Task<cloud::CloudResult<cloud::SignedInUser>> sign_in(Browser& browser) {
        ++browser.opened;
        browser.is_awaited = true;
        co_await async::sleep(1s);
        browser.is_awaited = false;
        if (browser.faulty) throw std::runtime_error("a fault");
        if (browser.failure) co_return std::unexpected(*browser.failure);
        co_return co_await browser.device.cloud.sign_in();
    }
    testing::Device& device;
    std::optional<CloudFailure> failure{};
    bool faulty = false;
    int opened = 0;
    int shown_again = 0;
    bool is_awaited = false;
};

// The callbacks keep this, so a Scene has to stay where it was made. The task is the last member
// and is therefore destroyed before the objects that run() uses.
struct Scene {
    Task<SignIn::Status> status_after_a_while() {
        // Longer than the browser's one second, so an attempt begun just before has ended by then.
        co_await async::sleep(2s);
        co_return sign_in.status().get();
    }

    testing::Device device;
    pelisto::testing::LogCapture log;
    Browser browser{device};
    SignIn sign_in{{.restore = [this] { return device.offline->restore_now(device.cloud.session); },
                    .sign_in = [this] { return Browser::sign_in(browser); },
                    .show_again =
                        [this] {
                            if (browser.is_awaited) ++browser.shown_again;
                            return browser.is_awaited;
                        },
                    .sign_out = [this] { return device.cloud.session->sign_out(); }},
                   device.cloud.session,
                   device.offline};
    async::Running<void> task = async::start(sign_in.run());
};

void play(Task<> test) {
    async::Loop(async::Loop::Time::Virtual).run(std::move(test));
}

Task<> sign_in() {
    Scene scene;
    EXPECT_TRUE(scene.sign_in.request());
    EXPECT_EQ(scene.sign_in.status().get(), SignIn::Status(SignIn::Running()));
    // run() has not come to the browser yet, so there is no page to show again and the second
    // request is refused.
    EXPECT_EQ(scene.sign_in.request().error(), "Google oturum açma işlemi zaten sürüyor.");
    // Half of the browser's second has passed: the page is awaited, and the same request now
    // succeeds by showing it again.
    co_await async::sleep(500ms);
    EXPECT_TRUE(scene.sign_in.request()) << "who has closed the page can have it again";
    EXPECT_EQ(scene.browser.shown_again, 1);
    EXPECT_EQ(scene.sign_in.status().get(), SignIn::Status(SignIn::Running{.in_browser = true}));
    EXPECT_EQ(co_await scene.status_after_a_while(), SignIn::Status(SignIn::Idle()));
    // Still one after two accepted requests, as the second only showed the page again.
    EXPECT_EQ(scene.browser.opened, 1);
    EXPECT_TRUE(scene.device.offline->recorded().get());
    EXPECT_EQ(scene.sign_in.request().error(), "Bir Pelisto oturumu zaten açık.");

    // Signed in otherwise before the task gets to it.
    co_await scene.device.cloud.session->sign_out();
    // Stopped while it waits for a request, so the next one stays unanswered until the task is
    // started again. By then the cloud has a user, and the attempt ends at its first check with
    // the browser count still at one.
    scene.task.stop();
    EXPECT_TRUE(scene.sign_in.request());
    co_await scene.device.cloud.sign_in();
    scene.task = async::start(scene.sign_in.run());
    EXPECT_EQ(co_await scene.status_after_a_while(), SignIn::Status(SignIn::Idle()));
    EXPECT_EQ(scene.browser.opened, 1);
}

TEST(SignIn, OpensTheBrowserOnceForOnePerson) {
    play(sign_in());
}

Task<> fail_to_sign_in() {
    Scene scene;
    // With the store broken, the restore finds the keyring closed and the attempt fails before the
    // browser.
    scene.device.cloud.store->broken = true;
    EXPECT_TRUE(scene.sign_in.request());
    EXPECT_EQ(co_await scene.status_after_a_while(), SignIn::Status(SignIn::Failed(SignIn::kKeyringClosed)));
    EXPECT_EQ(scene.browser.opened, 0) << "for nothing";
    scene.device.cloud.store->broken = false;

    const std::pair<CloudFailure, std::string> cases[] = {
        {CloudFailure::NetworkUnavailable, "Google oturumu için ağ bağlantısı kurulamadı."},
        {CloudFailure::CredentialStorage, "Sistem kimlik bilgisi deposuna erişilemedi."},
        {CloudFailure::BrowserUnavailable, "Google oturumu için tarayıcı açılamadı."},
        {CloudFailure::SignInCancelled, "Google oturumu açılmadı veya işlem iptal edildi."},
        {CloudFailure::InvalidData, "Google oturumu açılamadı. Buluttan anlaşılmayan bir yanıt geldi."}};
    // A Failed status doesn't hinder request(), so the cases follow one another in a single scene.
    // InvalidData has no sentence of its own and shows the general one with words_for added.
    for (const auto& [failure, text] : cases) {
        scene.browser.failure = failure;
        EXPECT_TRUE(scene.sign_in.request());
        EXPECT_EQ(co_await scene.status_after_a_while(), SignIn::Status(SignIn::Failed(text)));
    }
    // The exception leaves run() as well as the attempt. The status still becomes the unexpected
    // failure, set as the attempt is destroyed, but nothing answers requests until the task is
    // started again below.
    scene.browser.faulty = true;
    EXPECT_TRUE(scene.sign_in.request());
    EXPECT_EQ(
        co_await scene.status_after_a_while(),
        SignIn::Status(SignIn::Failed("Google oturumu açılamadı. Bulutta beklenmeyen bir sorun oluştu.")));
    scene.task = async::start(scene.sign_in.run());

    // The person is signed in, even if nothing can be kept for a time without network.
    scene.browser.faulty = false;
    scene.browser.failure.reset();
    // The offline record can't be written now. That must give only a warning in the log, while the
    // status goes to Idle as after any success.
    const pelisto::testing::UnwritableFolder unwritable(scene.device.folder.path());
    EXPECT_TRUE(scene.sign_in.request());
    EXPECT_EQ(co_await scene.status_after_a_while(), SignIn::Status(SignIn::Idle()));
    EXPECT_EQ(scene.log.lines().back(),
              "WARN pelisto_desktop_platform::daemon::offline: Could not save desktop offline account "
              "error=\"Credential storage failed\"");
}

TEST(SignIn, CanBeTriedAgainAfterAnyFailure) {
    play(fail_to_sign_in());
}

}  // namespace
}  // namespace pelisto::daemon
