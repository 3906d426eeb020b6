#pragma once

#include "tests/cloud/small_cloud.h"

namespace pelisto::small_cloud {

// The other devices of somebody who tries Pelisto alone: a phone that runs low and is charged again, a tablet
// that sleeps nearly all day, and a laptop with a mouse and a headset. They have been there for some hours,
// and write what real devices write, as they use the cloud through the same code.
//
// Ends when the last of them has been put out of the account. The cloud has to outlive it.
async::Task<> run_household(SmallCloud& cloud, const Person& person);

}  // namespace pelisto::small_cloud
