/*
 * Fits replies and decisions to the program that asks, which is told by the request's program
 * string and, in places, its method and headers. Some functions change a reply that is already
 * filled in, and others only answer a question for the caller. Nothing is kept between calls: the
 * version given to davfs2 is worked out anew from the file's attributes each time, and compared
 * with the one that the request brings back.
 */
#include "folders/file_managers.h"

#include "base/text.h"
#include "folders/dav_listing.h"

#include <algorithm>
#include <string>
#include <string_view>

namespace pelisto::folders {
namespace {

bool is_gvfs(std::string_view program) {
    return program.starts_with("gvfs/");
}

bool is_gvfs(const DavRequest& request) {
    return is_gvfs(request.program());
}

bool is_kio(const DavRequest& request) {
    // The space means that the name has to follow something: a string that begins with KIO/
    // doesn't count.
    return request.program().contains(" KIO/");
}

bool is_kio_5(const DavRequest& request) {
    return request.program().contains(" KIO/5.");
}

bool is_davfs(const DavRequest& request) {
    return request.program().starts_with("davfs2/");
}

bool accepts_gzip(const DavRequest& request) {
    const std::string* encodings = request.header("accept-encoding");
    if (!encodings) return false;
    for (std::string_view rest = *encodings; !rest.empty();) {
        // With "deflate, gzip", the comma is at 7, so 8 characters go and " gzip" is left, which
        // trim() makes match. Without a further comma, both limits keep to the end of the text. An
        // entry with a parameter, such as "gzip;q=0", is no match.
        const std::size_t end = std::min(rest.find(','), rest.size());
        if (trim(rest.substr(0, end)) == "gzip") return true;
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    return false;
}

}  // namespace

void pack_for_gvfs(const DavRequest& request, DavReply& reply) {
    // An empty file has no last byte to name: its size minus one would wrap around to a huge
    // number.
    if (!is_gvfs(request) || !accepts_gzip(request) || !reply.file || reply.file_size == 0) return;
    reply.headers += "Content-Encoding: gzip\r\n";
    reply.gzip.emplace(reply.file_size);
    // A reply with a part of the file has to have its range by now, or it would be told as the
    // whole below.
    if (reply.headers.contains("Content-Range: ")) return;
    // Players learn the file's length from this: the other length is that of the packed form.
    const std::string size = std::to_string(reply.file_size);
    // For 10 bytes, this is "bytes 0-9/10".
    reply.headers += "Content-Range: bytes 0-" + std::to_string(reply.file_size - 1) + '/' + size + "\r\n";
}

void explain_end_to_gvfs(const DavRequest& request, DavReply& reply) {
    if (is_gvfs(request) && reply.status.starts_with("416 ")) reply.body = "The file ends before.";
}

v1::FolderError no_parent(const DavRequest& request) {
    return is_gvfs(request) ? v1::NotFound : v1::Conflict;
}

bool takes_refusal_for_file(const DavRequest& request) {
    if (request.method != "GET") return false;
    return is_kio_5(request) || (is_gvfs(request) && request.header("range"));
}

bool takes_any_end_for_whole(const DavRequest& request) {
    return is_kio(request) && !is_kio_5(request);
}

bool has_windows(const DavRequest& request) {
    return is_kio(request);
}

bool takes_missing_for_stored(std::string_view method, std::string_view program) {
    return method == "HEAD" && is_gvfs(program);
}

std::string version_for_davfs(const DavRequest& request, const v1::FolderAttrs& file) {
    if (!is_davfs(request) || date_of_change(file).empty()) return "";
    // A file of 20 bytes changed at 1500 ms gets "1500-20", quotes included, so two changes within
    // one second still differ.
    return '"' + std::to_string(file.modified_ms()) + '-' + std::to_string(file.size()) + '"';
}

void tell_version_to_davfs(const DavRequest& request, const v1::FolderAttrs& file, DavReply& reply) {
    const std::string version = version_for_davfs(request, file);
    if (version.empty()) return;
    reply.headers += "Last-Modified: " + date_of_change(file) + "\r\nETag: " + version + "\r\n";
    const std::string* known = request.header("if-none-match");
    // Compared as a whole: a list of versions doesn't match, and the status stays as it was.
    if (request.method == "GET" && known && *known == version) reply.status = "304 Not Modified";
}

bool replaces_unseen(const DavRequest& request, const v1::FolderAttrs& file) {
    if (!is_davfs(request)) return false;
    const std::string* seen = request.header("if-match");
    const std::string* none = request.header("if-none-match");
    // A file without a time has an empty version, which no version named in if-match equals. The
    // star demands that there be no file yet, but here is one.
    return (seen && *seen != version_for_davfs(request, file)) || (none && *none == "*");
}

bool takes_failure_for_no(const DavRequest& request) {
    return is_gvfs(request) || is_kio(request);
}

}  // namespace pelisto::folders
