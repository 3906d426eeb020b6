#pragma once

#include "async/watch.h"
#include "cloud/repository_testing.h"
#include "engine/account_context.h"
#include "model/ids_testing.h"

#include <vector>

namespace pelisto::engine::testing {

// Ada's account as one of her devices works for it. What the device knows of the others is up to the test.
struct TestAccount {
    explicit TestAccount(const cloud::testing::TestFleet& fleet, int number = 1)
        : context{.account = "ada",
                  .local = {model::device_id(number), {.name = "Desk", .app_version = "1"}},
                  .repository = fleet.device(number),
                  .devices = devices.subscribe(),
                  .link = nullptr} {}

    async::Watch<std::vector<model::DeviceRecord>> devices{
        {{model::device_id(1), {.name = "Desk"}}, {model::device_id(2), {.name = "Phone"}}}};
    AccountContext context;
};

}  // namespace pelisto::engine::testing
