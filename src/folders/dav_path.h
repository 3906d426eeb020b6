#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// How addresses name what is in a folder: "/TOKEN/Photos/a%20b.jpg". Only who knows the token gets in.
namespace pelisto::folders {

// The names on the way from the top folder down; empty: the top folder itself.
using DavPath = std::vector<std::string>;

// Nothing where the address isn't one of this folder, or has a name that nothing can have.
std::optional<DavPath> parse_dav_path(std::string_view target, std::string_view token);

// Without a slash at the end.
std::string dav_address(std::string_view token, const DavPath& path);

std::string encode_name(std::string_view name);

// Whether something in the folder can be called so. All other names lead elsewhere.
bool is_possible_name(std::string_view name);

// Whether we give it such a name. There are more: phones call pictures after the time, with colons, but what
// is made here can be copied to any device.
bool is_portable_name(std::string_view name);

}  // namespace pelisto::folders
