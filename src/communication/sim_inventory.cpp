#include "communication/sim_inventory.h"

#include "communication/protocol.h"

#include <algorithm>
#include <set>

namespace pelisto::communication {

bool SmsSimInventory::valid() const {
    constexpr std::size_t kMostCards = 8;
    const std::set<std::string_view> different(send_sim_labels.begin(), send_sim_labels.end());
    return send_sim_labels.size() <= kMostCards && different.size() == send_sim_labels.size() &&
           std::ranges::all_of(different, [](auto label) { return required(label, kLongestId); }) &&
           (!default_sim_label || different.contains(*default_sim_label));
}

bool SmsSimInventory::allows(std::string_view label) const {
    return label.empty() || std::ranges::find(send_sim_labels, label) != send_sim_labels.end();
}

}  // namespace pelisto::communication
