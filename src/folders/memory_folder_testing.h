#pragma once

#include "base/time.h"
#include "folders/remote_folder.h"

#include <functional>
#include <map>
#include <optional>
#include <string>
#include <string_view>

namespace pelisto::folders::testing {

// A folder in memory, which does what the device that shares one has to do.
//
//     MemoryFolder folder;
//     folder.add("Notes", "a b.txt", "text");  // Notes is made where it is missing
class MemoryFolder final : public RemoteFolder {
public:
    MemoryFolder();

    void add(std::string_view folder, std::string name, std::string_view text);  // folder "": the top one
    std::optional<std::string> text(std::string_view name) const;                // wherever the file is

    const std::string& root() const override { return root_; }
    async::Task<FolderResult<v1::FolderOpResult>> request(v1::FolderOpRequest operation) override;
    async::Task<FolderResult<OpenFile>> open(std::string node, v1::FolderOpenRequest::Mode mode) override;
    async::Task<FolderResult<OpenFile>> create(std::string parent, std::string name,
                                               std::uint32_t mode) override;
    void discard(std::string parent, std::string name) override;

    // For whoever shares it: opens a file until its handle is taken out of `open_files`, and gives what such
    // a handle stands for.
    std::string open_handle(const std::string& node, v1::FolderOpenRequest::Mode mode);
    std::unique_ptr<RemoteFile> contents(const std::string& handle);

    v1::FolderAttrs attributes(const std::string& node) const;

    struct Node {
        std::string parent;
        std::string name;
        std::optional<std::string> text{};  // of a file
        std::uint32_t mode = 0;
    };
    std::map<std::string, Node> nodes;
    std::map<std::string, std::string> open_files;             // their nodes, by handle
    std::function<void(v1::FolderOpResult& result)> lie = {};  // told in place of the truth
    std::function<v1::FolderError()> trouble = {};             // asked before anything is done
    Duration time_of_page{};                                   // that a piece of a list takes
    bool removes_contents = false;      // a folder goes with all that is in it, as on some devices
    bool changes_hidden_names = false;  // ".a" becomes "_.a", as on some phones

private:
    std::string new_id() const;
    std::string stored_name(std::string name) const;
    std::string make(std::string parent, std::string name, std::optional<std::string> text,
                     std::uint32_t mode = 0);
    std::string child(std::string_view parent, std::string_view name) const;  // empty if there is none
    v1::FolderError remove(const std::string& node);
    v1::FolderError carry_out(const v1::FolderOpRequest& operation, v1::FolderOpResult& result);
    std::unique_ptr<RemoteFile> open_contents(const std::string& handle, std::function<void()> closed);
    FolderResult<OpenFile> open_file(const std::string& node, v1::FolderOpenRequest::Mode mode);
    v1::FolderError trouble_now() const { return trouble ? trouble() : v1::None; }
    void list(const v1::FolderOpRequest::Readdir& page, v1::FolderOpResult& result) const;

    const std::string root_ = new_id();
};

}  // namespace pelisto::folders::testing
