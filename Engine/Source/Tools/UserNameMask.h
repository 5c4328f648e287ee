#pragma once

#include <filesystem>
#include <string>

namespace Engine {

/// Hides the player's name where it stands in paths, for files that leave the machine: "/home/*****/Tarvek". Lengths
/// stay the same, so that binary files stay whole.
class UserNameMask {
public:
    /// Hides the name of the user who runs this program.
    UserNameMask();
    explicit UserNameMask(std::string name) : m_Name(std::move(name)) {}

    std::string Apply(std::string text) const;
    /// Copies a file with its time. A copy that fails leaves nothing behind.
    bool CopyFile(const std::filesystem::path& from, const std::filesystem::path& to) const;

private:
    /// A name that the text's end may cut is left for the next part, unless this is the last one.
    void Hide(std::string& text, bool isLast) const;

    std::string m_Name;
};

} // namespace Engine
