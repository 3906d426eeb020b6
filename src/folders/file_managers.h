#pragma once

#include "folders/dav_operations.h"
#include "folders/dav_request.h"
#include "folders/remote_folder.h"

#include <string>
#include <string_view>

// What single file managers need. Nobody else may get it: rclone took what tells GVfs that the rest of a file
// is missing for the file's own bytes, and removed the original. For all others, these functions change
// nothing. What people still have to know of each program stands in packaging/folders.
namespace pelisto::folders {

// GVfs, by which the programs of GNOME reach folders, takes a file that ends too early for the whole one,
// whatever length it was told and however the connection ends, and removes the original of one that is moved.
// Only what it can't unpack is a failure to it. So it gets files packed, and what it asks for of a file, too.
void pack_for_gvfs(const DavRequest& request, DavReply& reply);

// Programs that read an archive go to its end first. GVfs then asks for what is past it, and fails where that
// is refused without a word.
void explain_end_to_gvfs(const DavRequest& request, DavReply& reply);

// How a client learns that it has to make the folder around a new one first: by 409, as the standard has it,
// but GVfs knows only 404.
v1::FolderError no_parent(const DavRequest& request);

// Who takes an answer that refuses a file for an empty file, or for one with what the answer says: KIO 5, by
// which the programs of KDE reach folders, and GVfs where it goes on within a file. Both remove the original
// then, if it is to be moved. To them, only a connection that ends without an answer is a failure.
bool takes_refusal_for_file(const DavRequest& request);

// Who takes any end of the connection for that of the file, and then removes the original, too: KIO since its
// version 6. Only an answer that refuses the file is a failure to it. Once a part of the file is there,
// nothing is: it has to wait until the person gives up.
bool takes_any_end_for_whole(const DavRequest& request);

// Who tells a program that its file is stored before anything is sent, unless it hears that there is
// something else already: GVfs, where somebody uses the path of the folder. `mv` then removes a file that
// can't be stored. Only a connection that ends without an answer tells so: programs that hear of another file
// try the next name, some of them for ever.
bool takes_missing_for_stored(std::string_view method, std::string_view program);

// davfs2 keeps a copy of what it has read, and puts aside what a person saves if there is a newer file here
// by then. By dates alone, which are whole seconds, it takes one file for another, and a piece that it got
// before the device was lost for all of it. So each version has a name for it: empty to all others, and where
// the device tells no time.
std::string version_for_davfs(const DavRequest& request, const v1::FolderAttrs& file);

// With the date, which people see.
void tell_version_to_davfs(const DavRequest& request, const v1::FolderAttrs& file, DavReply& reply);

// Whether the request would replace a version that davfs2 hasn't seen.
bool replaces_unseen(const DavRequest& request, const v1::FolderAttrs& file);

// Who asks whether a name is taken before it stores a file there, and takes any failure for a no: GVfs and
// KIO.
bool takes_failure_for_no(const DavRequest& request);

// Whose windows all have one name, and remove a folder without another look into it: KIO.
bool has_windows(const DavRequest& request);

}  // namespace pelisto::folders
