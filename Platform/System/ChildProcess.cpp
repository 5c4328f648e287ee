/*
 * Starts a program found through the PATH, with this process's environment, and polls for its end.
 * The stored id is both the sign that it runs and what waitpid asks for, so an object follows one
 * child at a time.
 */
#include "Platform/System/ChildProcess.h"

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace Platform {

bool ChildProcess::Start(const std::vector<std::string>& arguments) {
    if (arguments.empty() || IsRunning()) return false;
    std::vector<char*> pointers;
    for (const std::string& argument : arguments) pointers.push_back(const_cast<char*>(argument.c_str()));
    pointers.push_back(nullptr);
    pid_t id = 0;
    if (posix_spawnp(&id, pointers[0], nullptr, nullptr, pointers.data(), environ) != 0) return false;
    m_Id = id;
    return true;
}

std::optional<int> ChildProcess::TakeExitCode() {
    if (!IsRunning()) return std::nullopt;
    int status = 0;
    const pid_t ended = waitpid(m_Id, &status, WNOHANG);
    // 0 means that the child still runs, so the id stays for the next call.
    if (ended == 0) return std::nullopt;
    m_Id = 0;
    // Where SIGCHLD is ignored, the system keeps no exit codes.
    return ended > 0 && WIFEXITED(status) ? WEXITSTATUS(status) : 1;
}

} // namespace Platform
