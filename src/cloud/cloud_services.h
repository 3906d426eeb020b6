#pragma once

#include "cloud/firebase_auth_session.h"
#include "cloud/repository.h"
#include "model/ids.h"

#include <memory>
#include <string>

namespace pelisto::cloud {

// The cloud as this device reaches it, for one run of the daemon.
//
//     const auto http = http_client();
//     const auto store = DesktopRefreshTokenStore::for_firebase(config, profile);
//     CloudServices services(device, config, http, *store);
//     const auto user = co_await services.auth->restore();
struct CloudServices {
    CloudServices(model::DeviceId its_device, FirebaseConfig config, std::shared_ptr<HttpTransport> http,
                  std::shared_ptr<RefreshTokenStore> store, std::shared_ptr<AccountMemory> memory = nullptr);

    // The account of whom AuthSession::user() names.
    CloudResult<FirestoreFleetRepository> repository_for_user(std::string user_id) const;

    model::DeviceId device;
    std::shared_ptr<FirebaseAuthSession> auth;  // the one session of the run; repositories share it
};

}  // namespace pelisto::cloud
