#pragma once

#include "Platform/System/ChildProcess.h"

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>

namespace Engine {

/// Turns a saved report into an issue, by a program of the developers' own. It gets the report's folder and writes what
/// it does into "upload.log" there, with a line "ISSUE_URL=..." for the issue that it made.
class IssueUpload {
public:
    struct Result {
        bool IsCreated = false;
        std::string Text;    ///< For the player.
        std::string Address; ///< Of the issue.
    };

    bool Start(const std::string& program, const std::filesystem::path& folder);
    /// The result, once, when the program has ended.
    std::optional<Result> Poll();
    float GetSeconds() const;

private:
    Platform::ChildProcess m_Process;
    std::filesystem::path m_Folder;
    std::chrono::steady_clock::time_point m_Start;
};

/// What a run of the program came to.
IssueUpload::Result ReadUploadResult(const std::filesystem::path& log, int exitCode);

} // namespace Engine
