#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include <pelisto/v1/folder.pb.h>

namespace pelisto::folders {

// When it was changed, as WebDAV has it: "Thu, 01 Jan 1970 00:00:01 GMT". Empty if nobody knows.
std::string date_of_change(const v1::FolderAttrs& attributes);

// What WebDAV tells of files and folders, as one document.
class DavListing {
public:
    // The address is encoded and has no slash at its end. The version has quotes, or is empty.
    void add(std::string_view address, std::string_view name, const v1::FolderAttrs& attributes,
             std::string_view version);

    std::size_t size() const { return document_.size(); }
    std::string finish() &&;

private:
    std::string document_ = R"(<?xml version="1.0" encoding="utf-8"?><D:multistatus xmlns:D="DAV:">)";
};

}  // namespace pelisto::folders
