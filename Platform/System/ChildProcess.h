#pragma once

#include <optional>
#include <string>
#include <vector>

namespace Platform {

/// Another program that this one started. It runs on when nobody asks for it any more.
class ChildProcess {
public:
    /// The first text names the program; the others reach it as they stand, never through a shell. False when it can't
    /// be started.
    bool Start(const std::vector<std::string>& arguments);
    /// The exit code once the program has ended, without waiting for it; 1 when it was killed.
    std::optional<int> TakeExitCode();
    bool IsRunning() const { return m_Id > 0; }

private:
    int m_Id = 0;
};

} // namespace Platform
