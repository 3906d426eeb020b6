#include "accessory-helper/hid_testing.h"

// What a program meets that loads the stand-in for the HID library: a headset.
namespace pelisto::accessory_helper::testing {

[[maybe_unused]] const bool kSet = [] {
    hid_stage().interfaces = {headset("hid#headset#1", 57)};
    return true;
}();

}  // namespace pelisto::accessory_helper::testing
