#include "Checks/TempCheckDirectory.h"

#include <cstdlib>
#include <string>

namespace {

class PrivateFolder {
public:
    PrivateFolder() {
        std::error_code error;
        std::string pattern = (std::filesystem::temp_directory_path(error) / "TarvekChecks-XXXXXX").string();
        if (!error && mkdtemp(pattern.data())) Path = pattern;
    }
    ~PrivateFolder() {
        std::error_code ignored;
        std::filesystem::remove_all(Path, ignored);
    }

    /// When none could be made, a place where none can be: writing fails there, and never lands in the current folder.
    std::filesystem::path Path = "/dev/null/TarvekChecks";
};

} // namespace

const std::filesystem::path& TempCheckDirectory() {
    static const PrivateFolder s_Folder;
    return s_Folder.Path;
}
