/*
 * Decides which feature owns a message or a stream, and how that feature's streams are treated.
 * Nearly all of it is read from one table, kRows, which is searched by message number, searched by
 * stream prefix, or indexed by the feature itself. Streams of FileSet are the exception: they
 * share a prefix with Everyday and are told apart by the shape of the rest of the name. Nothing
 * here keeps state, so calls may come in any order.
 */
#include "link/link_feature.h"

#include "base/text.h"

#include <algorithm>
#include <array>
#include <span>

namespace pelisto::link {
namespace {

using model::KnownCapability;

constexpr std::array kEveryday{KnownCapability("files.receive")};
constexpr std::array kScreen{KnownCapability("screen.sink.v1")};
constexpr std::array kCamera{KnownCapability("camera.sink.view.v1"),
                             KnownCapability("camera.sink.pipewire.v1"),
                             KnownCapability("camera.sink.v4l2.v1")};
constexpr std::array kTerminal{KnownCapability("terminal.client.v1"), KnownCapability("terminal.host.v1")};
constexpr std::array kAudio{KnownCapability("audio.playback.v1")};
constexpr std::array kFolder{KnownCapability("folder.host.v1"), KnownCapability("folder.client.saf.v1"),
                             KnownCapability("folder.client.fuse.v1"),
                             KnownCapability("folder.client.winfsp.v1"),
                             KnownCapability("folder.client.cloudfiles.v1")};
constexpr std::array kFileSet{KnownCapability("files.set.v1"), KnownCapability("clipboard.files.receive.v1")};

// One feature's entry. The defaults describe a feature that has messages but no streams.
struct Row {
    LinkFeature feature;
    std::uint32_t first_message;
    std::string_view stream_prefix{};
    int priority = 0;
    std::span<const KnownCapability> receivers{};  // any of them lets its streams in
};

// In the order of the enumeration. The messages of a feature end where those of the next one begin.
constexpr std::uint32_t kAfterLastMessage = 180;
// Two orders must hold at once: a row's position equals the value of its feature, for row_of, and
// first_message rises, for the binary search in feature_of_message. A new feature goes at the end
// of both the enumeration and this table, and kAfterLastMessage moves up with it.
constexpr std::array<Row, 12> kRows{{
    {LinkFeature::Phone, 20},
    {LinkFeature::Everyday, 50, "file", -1, kEveryday},
    {LinkFeature::Unlock, 80},
    {LinkFeature::Screen, 90, "screen", 1, kScreen},
    {LinkFeature::Input, 100},
    {LinkFeature::Camera, 110, "camera", 1, kCamera},
    {LinkFeature::Terminal, 120, "term", 0, kTerminal},
    {LinkFeature::System, 130},
    {LinkFeature::Audio, 140, "audio", 1, kAudio},
    {LinkFeature::Settings, 150},
    {LinkFeature::Folder, 160, "folder", -1, kFolder},
    {LinkFeature::FileSet, 170, {}, -1, kFileSet},
}};

const Row& row_of(LinkFeature feature) {
    return kRows[static_cast<std::size_t>(feature)];
}

// "<32 digits>_<8 digits>"
bool is_file_of_a_set(std::string_view rest) {
    // 32 digits, the underscore and 8 digits make 41. The length is tested first, so the index and
    // both substr calls stay in range.
    return rest.size() == 41 && rest[32] == '_' && lower_hex(rest.substr(0, 32), 32) &&
           lower_hex(rest.substr(33), 8);
}

}  // namespace

std::optional<LinkFeature> feature_of_message(std::uint32_t number) {
    // Below the first row upper_bound would return the beginning, and std::prev would step outside
    // the table.
    if (number < kRows.front().first_message || number >= kAfterLastMessage) return std::nullopt;
    // Finds the first row that starts after the number, then goes one back: 79 finds Unlock at 80
    // and so belongs to Everyday.
    return std::prev(std::ranges::upper_bound(kRows, number, {}, &Row::first_message))->feature;
}

std::optional<LinkFeature> feature_of_stream(std::string_view name) {
    const std::size_t end = name.find('_');
    // An empty prefix must be refused here. Rows without streams have an empty one too, so "_1"
    // would otherwise match Phone.
    if (end == std::string_view::npos || end == 0 || end + 1 == name.size()) return std::nullopt;
    const auto row = std::ranges::find(kRows, name.substr(0, end), &Row::stream_prefix);
    if (row == kRows.end()) return std::nullopt;
    // FileSet has no prefix in the table, so a stream reaches it by way of the Everyday row. A
    // "file" name of another shape stays with Everyday.
    if (row->feature == LinkFeature::Everyday && is_file_of_a_set(name.substr(end + 1)))
        return LinkFeature::FileSet;
    return row->feature;
}

bool takes_streams(LinkFeature feature, const model::CapabilitySet& capabilities) {
    // One matching capability is enough. A feature with no receivers gives false, whatever the
    // device can do.
    return std::ranges::any_of(row_of(feature).receivers,
                               [&](KnownCapability one) { return capabilities.contains(one); });
}

bool has_two_way_streams(LinkFeature feature) {
    return feature == LinkFeature::Terminal || feature == LinkFeature::Folder;
}

int send_priority(LinkFeature feature) {
    return row_of(feature).priority;
}

}  // namespace pelisto::link
