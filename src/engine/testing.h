#pragma once

#include "cloud/testing.h"
#include "engine/account_context.h"
#include "model/ids_testing.h"

#include <string>
#include <vector>

namespace pelisto::engine::testing {

// An account of the small cloud without an engine that works for it: for tests of what gets its context.
struct TestAccount {
    AccountContext context() const;

    std::string user = "ada";
    model::DeviceRecord local{.id = model::device_id(1), .fields = {.name = "Masa", .app_version = "1.0.0"}};
    cloud::testing::TestSession cloud;
    async::Watch<std::vector<model::DeviceRecord>> devices{std::vector{local}};
};

}  // namespace pelisto::engine::testing
