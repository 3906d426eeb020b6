/*
 * Ties one sign-in session to this device and makes repositories on top of it, all of which share
 * that session and so follow the same account.
 */
#include "cloud/cloud_services.h"

#include <utility>

namespace pelisto::cloud {

CloudServices::CloudServices(model::DeviceId its_device, FirebaseConfig config,
                             std::shared_ptr<HttpTransport> http, std::shared_ptr<RefreshTokenStore> store,
                             std::shared_ptr<AccountMemory> memory)
    : device(its_device),
      auth(std::make_shared<FirebaseAuthSession>(std::move(config), std::move(http), std::move(store),
                                                 std::move(memory))) {}

// Hands on what create() makes of the user ID, its failure included.
CloudResult<FirestoreFleetRepository> CloudServices::repository_for_user(std::string user_id) const {
    return FirestoreFleetRepository::create(auth, device, std::move(user_id));
}

}  // namespace pelisto::cloud
