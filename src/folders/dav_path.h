#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// How addresses name what is in a folder: "/TOKEN/Photos/a%20b.jpg". Only who knows the token gets in.
namespace pelisto::folders {

// The names on the way from the top folder down; empty: the top folder itself.
using DavPath = std::vector<std::string>;

// Nothing where the address isn't one of this folder, or has a name that is_usable_name() refuses.
std::optional<DavPath> parse_dav_path(std::string_view target, std::string_view token);

// Without a slash at the end.
std::string dav_address(std::string_view token, const DavPath& path);

std::string encode_name(std::string_view name);

// Whether a file may be called so. No name leads out of its folder or hides what it is.
bool is_usable_name(std::string_view name);

}  // namespace pelisto::folders
