#pragma once

#include "async/sync.h"
#include "async/watch.h"
#include "cloud/auth_session.h"
#include "cloud/http.h"
#include "cloud/installed_client.h"

#include <functional>
#include <memory>
#include <string>

namespace pelisto::cloud {

// Signs in with the browser that the person uses anyway: Pelisto never sees a password. The provider's own
// refresh token is kept, too.
class DesktopGoogleSignIn {
public:
    DesktopGoogleSignIn(InstalledGoogleClient client, std::shared_ptr<RefreshTokenStore> store,
                        std::shared_ptr<AuthSession> session, std::shared_ptr<HttpTransport> http);

    // Takes until the person is done in the browser, at most some three minutes after they were shown the
    // page. Whoever asks meanwhile, to sign in or out, waits for its turn.
    async::Task<CloudResult<SignedInUser>> sign_in();

    // Opens the same page anew, for a person who may have closed it. False while none is awaited.
    bool show_again();

    // Shows the person the page to which an address leads. May end at once or with the browser; a failure
    // ends the sign-in.
    using Opener = std::function<async::Task<CloudResult<void>>(std::string address)>;
    async::Task<CloudResult<SignedInUser>> sign_in_with_browser(Opener open);

    // Of the provider first, then of the session. After a failure the person is still signed in.
    async::Task<CloudResult<void>> sign_out();

private:
    const InstalledGoogleClient client_;
    const std::shared_ptr<RefreshTokenStore> store_;
    const std::shared_ptr<AuthSession> session_;
    const std::shared_ptr<HttpTransport> http_;
    async::Mutex lock_;
    async::Watch<async::Unit> wanted_again_;  // read while a page is awaited
};

}  // namespace pelisto::cloud
