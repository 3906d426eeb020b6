#pragma once

#include "async/blocking.h"
#include "cloud/failure.h"

#include <filesystem>
#include <optional>
#include <string>

namespace pelisto::cloud {

// Keeps one text for each key in a folder, so that it outlives the daemon. Texts are read and written in the
// order of the calls, also when a caller has gone meanwhile. Copies share that order: make one cache for a
// folder and hand out copies. Whatever goes wrong with the disk is CredentialStorage.
class FileCache {
public:
    explicit FileCache(std::filesystem::path folder);

    // Nothing where there is no such file.
    async::Task<CloudResult<std::optional<std::string>>> read(const std::string& key) const;

    // After a failure the old text is still there.
    async::Task<CloudResult<void>> write(const std::string& key, std::string text) const;

private:
    std::filesystem::path file_of(const std::string& key) const { return folder_ / (key + ".json"); }

    std::filesystem::path folder_;
    async::BlockingOrder order_;
};

}  // namespace pelisto::cloud
