#pragma once

#include "async/blocking.h"
#include "base/file.h"

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

namespace pelisto::folders {

// The person's bookmarks, which file managers show beside the folders of this machine: a line for each, of an
// address and a name. They belong to other programs; we only add and remove lines of ours.
class Bookmarks {
public:
    // A file that may not be there yet.
    explicit Bookmarks(std::filesystem::path file) : file_(std::move(file)) {}

    // gtk-3.0/bookmarks in the folder of the person's settings. Empty where nobody knows it.
    static std::filesystem::path usual_file();

    // Removes lines of ours that lead nowhere, as a killed daemon leaves them: any user of this machine could
    // take the port, show files of their own there and get what is saved. Waits for the disk.
    void remove_stale();

private:
    friend class NetworkLocation;
    std::filesystem::path file_;
    std::mutex changing_;                        // several of our lines may come and go at once
    std::map<std::string, const void*> owners_;  // of our lines: one can be there again before it has gone
};

// A folder of another device as file managers show it: the bookmark of the server that shows its contents. It
// goes with this object, unless the person has changed it.
class NetworkLocation {
public:
    struct Target {
        std::uint16_t port = 0;
        std::string token;
        std::string share;  // the identifier that the device has given it
        std::string display_name;
    };

    NetworkLocation(std::shared_ptr<Bookmarks> bookmarks, const Target& target);
    NetworkLocation(const NetworkLocation&) = delete;
    NetworkLocation& operator=(const NetworkLocation&) = delete;
    ~NetworkLocation();

    // Takes the place of a line for the same share, which a killed daemon has left.
    auto install() const {
        return async::run_blocking([line = line_] { return line->add(); });
    }

private:
    struct Line {
        FileResult add();
        void remove();

        const std::shared_ptr<Bookmarks> bookmarks;
        const std::string text;
        const std::string share;
        bool is_wanted = true;  // whoever waited for it may go before it is written
    };
    std::shared_ptr<Line> line_;
};

}  // namespace pelisto::folders
