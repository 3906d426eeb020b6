// Looking for a one-time code in what anybody may send: at the longest that is looked at, and at its worst.

#include "communication/one_time_codes.h"

#include <string>

#include <benchmark/benchmark.h>

namespace pelisto::communication {
namespace {

constexpr std::size_t kLongest = 32'768;

// Adds whole pieces only, so the text never grows past kLongest but may end short of it: 3640
// pieces of nine bytes make 32'760, and one more would not fit. The piece must not be empty, or
// the loop would not end.
std::string filled_with(std::string start, std::string_view piece) {
    while (start.size() + piece.size() <= kLongest) start += piece;
    return start;
}

void look_for_code(benchmark::State& state, const std::string& text) {
    for (auto _ : state) benchmark::DoNotOptimize(OneTimeCodeExtractor::extract(text));
}

// Stands above the registrations because they use it while the program starts, and the variables
// of a file are initialized from top to bottom.
const std::string kGap(14, ' ');

// An ordinary short message, to compare the long ones with.
BENCHMARK_CAPTURE(look_for_code, message, std::string("Doğrulama kodunuz: 482913. Kimseyle paylaşmayın."));
BENCHMARK_CAPTURE(look_for_code, words, filled_with("kod 4821 ", "a "));
BENCHMARK_CAPTURE(look_for_code, keywords, filled_with("", "kod 4821 "));
BENCHMARK_CAPTURE(look_for_code, labels, filled_with("", "kod kart" + kGap + "x kart 4821 "));
BENCHMARK_CAPTURE(look_for_code, label_starts, filled_with("", "kod kart kart kart kart kart no no: 4821 "));
BENCHMARK_CAPTURE(look_for_code, digits, filled_with("kod ", "1"));
BENCHMARK_CAPTURE(look_for_code, digits_and_space, filled_with("kod 123456789", "\t"));
// Eight digits and eight tabs in turn, 16 bytes a piece.
BENCHMARK_CAPTURE(look_for_code, numbers_and_space, filled_with("kod ", "12345678\t\t\t\t\t\t\t\t"));
BENCHMARK_CAPTURE(look_for_code, money_and_space, filled_with("kod $", " "));
BENCHMARK_CAPTURE(look_for_code, dashes, filled_with("kod 1", "-"));
BENCHMARK_CAPTURE(look_for_code, many_dashes, filled_with("kod ", "1--------"));
BENCHMARK_CAPTURE(look_for_code, dates, filled_with("kod ", "1.1/"));

}  // namespace
}  // namespace pelisto::communication
