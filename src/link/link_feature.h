#pragma once

#include "model/capability.h"

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace pelisto::link {

// What a link carries besides its own words. Each feature has messages, told by their numbers in the
// envelope; some have streams too, told by their names: "term_7" is one of Terminal.
enum class LinkFeature : std::uint8_t {
    Phone,
    Everyday,
    Unlock,
    Screen,
    Input,
    Camera,
    Terminal,
    System,
    Audio,
    Settings,
    Folder,
    FileSet
};

// None for the link's own messages and for those of later versions.
std::optional<LinkFeature> feature_of_message(std::uint32_t number);

// None where no feature has such streams.
std::optional<LinkFeature> feature_of_stream(std::string_view name);

// Whether a device with these capabilities takes the feature's streams.
bool takes_streams(LinkFeature feature, const model::CapabilitySet& capabilities);

// Terminals and folders answer on the same stream.
bool has_two_way_streams(LinkFeature feature);

// Screen, camera and sound come before files. The link's own messages come before all of them.
int send_priority(LinkFeature feature);
inline constexpr int kControlPriority = 2;

}  // namespace pelisto::link
