/*
 * Gives a test a directory of its own on disk, made in the constructor and removed with its
 * contents in the destructor. Write fills it, and TextOf reads any file back whole, so that a test
 * can compare it as a string.
 */
#pragma once

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <string_view>

/// An empty folder that goes with the test.
class TemporaryFolder {
public:
    TemporaryFolder() {
        std::string path = (std::filesystem::temp_directory_path() / "tarvek-folder-XXXXXX").string();
        // mkdtemp writes the unique name over the X's, hence the mutable string and the copy to
        // m_Path afterwards.
        EXPECT_NE(mkdtemp(path.data()), nullptr);
        m_Path = path;
    }
    ~TemporaryFolder() {
        // With an error code remove_all reports a failure instead of throwing out of the
        // destructor.
        std::error_code ignored;
        std::filesystem::remove_all(m_Path, ignored);
    }
    // Two copies would both remove the same folder, the first while the other is still in use.
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    std::filesystem::path operator/(const std::filesystem::path& name) const { return m_Path / name; }
    operator const std::filesystem::path&() const { return m_Path; }
    const std::filesystem::path& Path() const { return m_Path; }

    /// Writes a file, with its folders, and returns its path.
    std::filesystem::path Write(const std::filesystem::path& name, std::string_view text) const {
        std::filesystem::create_directories((m_Path / name).parent_path());
        // The temporary stream closes at the end of this statement, so the text is in the file
        // before the path is returned.
        std::ofstream(m_Path / name, std::ios::binary) << text;
        return m_Path / name;
    }

private:
    std::filesystem::path m_Path;
};

inline std::string TextOf(const std::filesystem::path& file) {
    // A file that can't be opened reads as an empty string.
    std::ifstream stream(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), {}};
}
