/*
 * Throws a stored exception again to read its text, after a check for null, which must not be
 * rethrown.
 */
#include "async/select.h"

namespace pelisto::async {

std::string exception_text(const std::exception_ptr& error) {
    if (!error) return {};
    try {
        std::rethrow_exception(error);
    } catch (const std::exception& exception) {
        return exception.what();
    } catch (...) {
        return "unknown exception";
    }
}

}  // namespace pelisto::async
