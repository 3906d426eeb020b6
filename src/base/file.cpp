/*
 * Writes a file under a temporary name, brings it to the disk and then renames it to its target,
 * so that the target changes in one step. The writing functions differ just in the flags, the mode
 * and the temporary name that they hand to put_in_place(). File and TemporaryFile clean up in
 * their destructors, so an early return leaves neither a descriptor nor a temporary file of its
 * own behind. Reading, making folders and removing old temporary files stand beside that path.
 */
#include "base/file.h"

#include "base/random.h"

#include <cerrno>
#include <cstdio>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace pelisto::inline base {
namespace {

// To be called right after the failed call. In a return statement it runs before the destructors,
// whose close and unlink could change errno.
std::error_code last_error() {
    return {errno, std::generic_category()};
}

constexpr mode_t kOwnerOnly = 0600;
constexpr mode_t kProgram = 0700;

class File {
public:
    File(const std::filesystem::path& path, int flags, mode_t mode = kOwnerOnly)
        : descriptor_(::open(path.c_str(), flags | O_CLOEXEC, mode)) {}
    // A copy would close the same descriptor a second time.
    File(const File&) = delete;
    File& operator=(const File&) = delete;
    ~File() {
        if (is_open()) ::close(descriptor_);
    }

    bool is_open() const { return descriptor_ >= 0; }
    int descriptor() const { return descriptor_; }

    bool write(std::string_view contents) const {
        // One call may take just a part of the contents, so the loop goes on with the rest. EINTR
        // means that nothing was written yet.
        while (!contents.empty()) {
            const ssize_t written = ::write(descriptor_, contents.data(), contents.size());
            if (written < 0 && errno == EINTR) continue;
            if (written < 0) return false;
            contents.remove_prefix(static_cast<std::size_t>(written));
        }
        return true;
    }

private:
    int descriptor_;
};

constexpr std::string_view kTemporaryStart = ".tmp";
constexpr std::size_t kTemporaryRest = 6;
// There are 32 characters, which divides 256, so each of them is equally likely for a random byte.
constexpr std::string_view kTemporaryCharacters = "abcdefghijklmnopqrstuvwxyz012345";

bool is_temporary_name(std::string_view name) {
    return name.size() == kTemporaryStart.size() + kTemporaryRest && name.starts_with(kTemporaryStart) &&
           name.find_first_not_of(kTemporaryCharacters, kTemporaryStart.size()) == std::string_view::npos;
}

// A name beside the file that nobody uses yet.
Result<std::filesystem::path, std::error_code> temporary_name(const std::filesystem::path& path) {
    const auto bytes = random_bytes<kTemporaryRest>();
    if (!bytes) return std::unexpected(std::make_error_code(std::errc::io_error));
    std::string name(kTemporaryStart);
    for (const std::uint8_t byte : *bytes) name += kTemporaryCharacters[byte % kTemporaryCharacters.size()];
    // The same folder means the same file system as a rule, and a rename can't cross from one to
    // another.
    return path.parent_path() / name;
}

// Removes the file at its end, unless it has been moved into its place.
class TemporaryFile {
public:
    explicit TemporaryFile(std::filesystem::path path) : path_(std::move(path)) {}
    TemporaryFile(const TemporaryFile&) = delete;
    TemporaryFile& operator=(const TemporaryFile&) = delete;
    ~TemporaryFile() {
        if (!moved_) ::unlink(path_.c_str());
    }

    bool move(const std::filesystem::path& target, unsigned flags) {
        // After the way over link() moved_ stays false on purpose: the destructor then removes the
        // temporary name, and the file lives on under the target's name.
        moved_ = ::renameat2(AT_FDCWD, path_.c_str(), AT_FDCWD, target.c_str(), flags) == 0;
        // Some file systems, network ones above all, know no flags. A second name doesn't replace one either.
        return moved_ || (flags != 0 && errno == EINVAL && ::link(path_.c_str(), target.c_str()) == 0);
    }

private:
    std::filesystem::path path_;
    bool moved_ = false;
};

FileResult put_in_place(const std::filesystem::path& path, std::string_view contents, unsigned flags,
                        const std::filesystem::path& name, mode_t mode = kOwnerOnly) {
    // O_EXCL makes a taken name an error instead of writing into a file that belongs to somebody
    // else.
    const File file(name, O_WRONLY | O_CREAT | O_EXCL, mode);
    if (!file.is_open()) return std::unexpected(last_error());
    // Made only after the file was created here. Any earlier, a taken name would get the other
    // file unlinked.
    TemporaryFile temporary(name);
    // The contents must be on the disk before the rename, or a power cut could leave the new name
    // with missing text.
    if (!file.write(contents) || ::fsync(file.descriptor()) != 0) return std::unexpected(last_error());
    if (!temporary.move(path, flags)) return std::unexpected(last_error());
    // The name itself is on the disk once its folder is. The new file stands either way, so this may fail.
    const File entry(path.has_parent_path() ? path.parent_path() : ".", O_RDONLY | O_DIRECTORY);
    if (entry.is_open()) ::fsync(entry.descriptor());
    return {};
}

FileResult put_in_place(const std::filesystem::path& path, std::string_view contents, unsigned flags,
                        mode_t mode = kOwnerOnly) {
    auto name = temporary_name(path);
    if (!name) return failure(name);
    return put_in_place(path, contents, flags, *name, mode);
}

}  // namespace

FileResult replace_file(const std::filesystem::path& path, std::string_view contents) {
    return put_in_place(path, contents, 0);
}

FileResult replace_file(const std::filesystem::path& path, std::string_view contents,
                        const std::filesystem::path& temporary) {
    return put_in_place(path, contents, 0, temporary);
}

FileResult replace_program(const std::filesystem::path& path, std::string_view contents) {
    return put_in_place(path, contents, 0, kProgram);
}

FileResult create_file(const std::filesystem::path& path, std::string_view contents) {
    return put_in_place(path, contents, RENAME_NOREPLACE);
}

void remove_leftovers(const std::filesystem::path& folder, Timestamp now) {
    constexpr std::int64_t kSeconds = 60;
    std::error_code error;
    // Symbolic links to folders are not followed by default, so the walk stays below the folder.
    // The first error ends it without a report, also where the folder is missing.
    for (std::filesystem::recursive_directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        // With lstat() and S_ISREG a link or a folder that happens to have such a name is left
        // alone.
        struct stat status{};
        if (is_temporary_name(entry->path().filename().native()) &&
            ::lstat(entry->path().c_str(), &status) == 0 && S_ISREG(status.st_mode) &&
            now.unix_seconds() - status.st_mtime >= kSeconds) {
            ::unlink(entry->path().c_str());
        }
    }
}

Result<std::string, std::error_code> read_file(const std::filesystem::path& path, std::size_t limit) {
    const File file(path, O_RDONLY);
    if (!file.is_open()) return std::unexpected(last_error());
    std::string contents;
    char piece[16384];
    for (;;) {
        const ssize_t count = ::read(file.descriptor(), piece, sizeof piece);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return std::unexpected(last_error());
        if (count == 0) return contents;
        // The size never exceeds the limit, so the subtraction can't wrap. With a limit of 2, a
        // piece of 3 bytes is refused since 3 > 2 - 0.
        if (static_cast<std::size_t>(count) > limit - contents.size()) {
            return std::unexpected(std::make_error_code(std::errc::file_too_large));
        }
        contents.append(piece, static_cast<std::size_t>(count));
    }
}

FileResult make_folder(const std::filesystem::path& path) {
    std::error_code error;
    if (path.empty() || std::filesystem::is_directory(path, error)) return {};
    // Goes up until a folder exists or the path is used up, then makes the missing ones from the
    // top down.
    if (path.has_parent_path() && path.parent_path() != path) {
        if (auto above = make_folder(path.parent_path()); !above) return above;
    }
    // A path that ends in a slash has no file name, and its folder was made as the parent. EEXIST
    // may mean a folder that another process has just made, or a file; the check below tells them
    // apart.
    if (path.has_filename() && ::mkdir(path.c_str(), 0700) != 0 && errno != EEXIST) {
        return std::unexpected(last_error());
    }
    if (!std::filesystem::is_directory(path, error)) {
        return std::unexpected(std::make_error_code(std::errc::not_a_directory));
    }
    return {};
}

}  // namespace pelisto::inline base
