/*
 * Represents a page as a variant in which four alternatives carry nothing and the fifth carries
 * the feature page to open, so comparing two pages compares their kind and, for a feature, its
 * value.
 */
#pragma once

#include "base/names.h"
#include "ui-core/feature_page.h"

#include <variant>

// The pages that the interface can show.
namespace pelisto::ui_core {

namespace page {

struct Home {
    bool operator==(const Home&) const = default;
};
struct Settings {
    bool operator==(const Settings&) const = default;
};
struct Setup {
    bool operator==(const Setup&) const = default;
};
struct Requests {
    bool operator==(const Requests&) const = default;
};
struct Feature {
    FeaturePage feature{};

    bool operator==(const Feature&) const = default;
    static const json::Record json_table;
};

using Page = std::variant<Home, Settings, Setup, Requests, Feature>;
// The names stand in the order of the alternatives of `Page`, so a new page needs its name at the
// same place in this list.
constexpr auto json_union(const Page*) {
    return json::tagged("Page", "kind", "home", "settings", "setup", "requests", "feature");
}

}  // namespace page

using page::Page;

}  // namespace pelisto::ui_core
