#include "cloud/cloud_services.h"

#include <utility>

namespace pelisto::cloud {

CloudServices::CloudServices(model::DeviceId its_device, FirebaseConfig config,
                             std::shared_ptr<HttpTransport> http, std::shared_ptr<RefreshTokenStore> store)
    : device(its_device),
      auth(std::make_shared<FirebaseAuthSession>(std::move(config), std::move(http), std::move(store))) {}

}  // namespace pelisto::cloud
