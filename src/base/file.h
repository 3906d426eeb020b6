#pragma once

#include "base/result.h"
#include "base/time.h"

#include <filesystem>
#include <string>
#include <string_view>
#include <system_error>

namespace pelisto::inline base {

// Files of ours are for their owner's eyes only (mode 0600, folders 0700) and change in one step: whoever
// reads one sees the old text or the new one, whole, also after a power cut. On a failure the old file stays
// and nothing is left beside it. These calls wait for the disk: not on the thread of the loop.

using FileResult = Result<void, std::error_code>;

FileResult replace_file(const std::filesystem::path& path, std::string_view contents);

// The same, with the new text first under a name that the caller chooses, in the same folder. Fails with
// std::errc::file_exists where that name is taken.
FileResult replace_file(const std::filesystem::path& path, std::string_view contents,
                        const std::filesystem::path& temporary);

// The same for a program: its owner may run it. Copies that run keep the old one until they end.
FileResult replace_program(const std::filesystem::path& path, std::string_view contents);

// Fails with std::errc::file_exists where there is one already, and leaves it alone.
FileResult create_file(const std::filesystem::path& path, std::string_view contents);

// Removes what these calls have left in the folder, and in those below it, when their process was killed.
// What is not a minute old yet may still be written.
void remove_leftovers(const std::filesystem::path& folder, Timestamp now);

// Fails with std::errc::file_too_large above the limit, in bytes, without reading more than that.
Result<std::string, std::error_code> read_file(const std::filesystem::path& path, std::size_t limit);

// With all the folders above it. One that is there already is left as it is.
FileResult make_folder(const std::filesystem::path& path);

}  // namespace pelisto::inline base
