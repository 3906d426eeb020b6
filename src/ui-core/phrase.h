#pragma once

#include <initializer_list>
#include <string>
#include <string_view>

namespace pelisto::ui_core {

// A sentence with the words in the places of its "{}": `phrase("{} çevrimdışı", {label})`. Braces within the
// words stay as they are.
std::string phrase(std::string_view sentence, std::initializer_list<std::string_view> words);

}  // namespace pelisto::ui_core
