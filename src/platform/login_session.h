#pragma once

#include <functional>
#include <optional>
#include <string>

#include <sys/types.h>

namespace pelisto::platform {

// What tells a process of which log-in of the person it is. Much of it may be missing.
struct LoginSession {
    std::string manager;  // that of the desktop, with the number of its process
    std::string id;       // from the system. GNOME keeps it from its programs
    std::string bus;      // today the same in all sessions of a person
    bool has_screen = false;
};

// From the variables of the process. One that isn't there is empty.
LoginSession login_session(const std::function<std::string(const std::string& variable)>& value_of);

// That of this process, and of another one: nothing if we may not see that.
LoginSession own_login_session();
std::optional<LoginSession> login_session_of(pid_t process);

// Programs of one session needn't know the same of it: a terminal that a service has opened may lack what the
// desktop's own programs have.
bool is_same(const LoginSession& one, const LoginSession& other);

}  // namespace pelisto::platform
