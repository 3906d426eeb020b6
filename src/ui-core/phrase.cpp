/*
 * Fills the gaps of a sentence from left to right, cutting off the front of the sentence as each
 * gap is used.
 */
#include "ui-core/phrase.h"

namespace pelisto::ui_core {

std::string phrase(std::string_view sentence, std::initializer_list<std::string_view> words) {
    std::string text;
    for (const std::string_view word : words) {
        const std::size_t place = sentence.find("{}");
        // Surplus words are dropped here, while surplus gaps stay in the text as "{}".
        if (place == std::string_view::npos) break;
        text.append(sentence.substr(0, place)).append(word);
        sentence.remove_prefix(place + 2);
    }
    return text.append(sentence);
}

}  // namespace pelisto::ui_core
