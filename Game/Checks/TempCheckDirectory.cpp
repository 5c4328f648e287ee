#include "Checks/TempCheckDirectory.h"

#include <cstdlib>
#include <string>

namespace {

class PrivateFolder {
public:
    PrivateFolder() {
        std::error_code ignored;
        std::string pattern = (std::filesystem::temp_directory_path(ignored) / "TarvekChecks-XXXXXX").string();
        if (mkdtemp(pattern.data())) Path = pattern;
    }
    ~PrivateFolder() {
        std::error_code ignored;
        if (!Path.empty()) std::filesystem::remove_all(Path, ignored);
    }

    std::filesystem::path Path; ///< Empty when none could be made; writing then fails.
};

} // namespace

const std::filesystem::path& TempCheckDirectory() {
    static const PrivateFolder s_Folder;
    return s_Folder.Path;
}
