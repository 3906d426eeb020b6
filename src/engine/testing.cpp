/*
 * Puts together an account context from the test account's parts, with a fresh subscription to the
 * devices and no link.
 */
#include "engine/testing.h"

namespace pelisto::engine::testing {

AccountContext TestAccount::context() const {
    return {.account = user,
            .local = local,
            .repository = cloud::FirestoreFleetRepository::create(cloud.session, local.id, user).value(),
            .devices = devices.subscribe(),
            .link = nullptr};
}

}  // namespace pelisto::engine::testing
