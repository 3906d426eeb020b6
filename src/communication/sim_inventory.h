#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace pelisto::communication {

// The SIM cards of a phone that can send text messages, by the names that it gives them.
struct SmsSimInventory {
    std::vector<std::string> send_sim_labels;
    std::optional<std::string> default_sim_label;  // where a message names none

    // At most eight, all different, and the default one of them.
    bool valid() const;

    // Whether a message may name this one. It always may name none.
    bool allows(std::string_view label) const;

    bool operator==(const SmsSimInventory&) const = default;
};

}  // namespace pelisto::communication
