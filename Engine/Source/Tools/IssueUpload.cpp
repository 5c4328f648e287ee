/*
 * Runs a program on a report's folder and turns its exit code and log into a result for the
 * player. Start launches it and remembers the folder; Poll, called repeatedly afterwards, gives
 * nothing until there is an exit code, and then reads the log from that folder.
 */
#include "Tools/IssueUpload.h"

#include "Core/Files.h"
#include "Core/Log.h"

#include <algorithm>
#include <fstream>
#include <vector>

namespace Engine {

IssueUpload::Result ReadUploadResult(const std::filesystem::path& log, int exitCode) {
    constexpr std::string_view kAddress = "ISSUE_URL=";
    constexpr std::size_t kLinesShown = 8;
    IssueUpload::Result result;
    std::vector<std::string> lines;
    std::ifstream stream(log, std::ios::binary);
    for (std::string line; std::getline(stream, line);) {
        // Binary mode keeps the '\r' of Windows line ends, which would otherwise become part of
        // the address.
        if (line.ends_with('\r')) line.pop_back();
        if (line.starts_with(kAddress))
            result.Address = line.substr(kAddress.size());
        else if (!line.empty())
            lines.push_back(std::move(line));
    }
    // An exit code of 0 without an address counts as a failure too.
    result.IsCreated = exitCode == 0 && !result.Address.empty();
    if (result.IsCreated) {
        result.Text = "Issue created.";
        Log(LogLevel::Info, LogCategory::UI, "Issue created: {}", result.Address);
        return result;
    }

    std::string output;
    // Of 20 lines this starts at 12; of 3 it starts at 3 - 3 = 0, so the unsigned difference can't
    // wrap.
    for (std::size_t i = lines.size() - std::min(lines.size(), kLinesShown); i < lines.size(); ++i)
        output += lines[i] + "\n";
    if (output.empty()) output = "(no output)\n";
    Log(LogLevel::Warn, LogCategory::UI, "Creating the issue failed (exit code {}). Output: {}", exitCode, output);
    result.Text = fmt::format("Creating the issue failed (exit code {}):\n{}", exitCode, output);
    if (output.find("401") != std::string::npos || output.find("expired") != std::string::npos)
        result.Text += "\nThe Gitea login has expired: run `git fetch` in a terminal to sign in again, then Retry.";
    return result;
}

bool IssueUpload::Start(const std::string& program, const std::filesystem::path& folder) {
    std::error_code ignored;
    // Were it left and the new run wrote no log, Poll would take the old address or output for the
    // new one.
    std::filesystem::remove(folder / "upload.log", ignored); // of an earlier try
    m_Folder = folder;
    m_Start = std::chrono::steady_clock::now();
    return m_Process.Start({program, ToUtf8(folder)});
}

std::optional<IssueUpload::Result> IssueUpload::Poll() {
    const std::optional<int> exitCode = m_Process.TakeExitCode();
    if (!exitCode) return std::nullopt;
    return ReadUploadResult(m_Folder / "upload.log", *exitCode);
}

float IssueUpload::GetSeconds() const {
    return std::chrono::duration<float>(std::chrono::steady_clock::now() - m_Start).count();
}

} // namespace Engine
