#include "Core/Paths.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

/// For the leak sanitizer: Fontconfig never frees what it sets up once.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libfontconfig";
}

// Every test program writes into a user folder of its own, which goes when it ends.
int main(int argc, char** argv) {
    ::testing::InitGoogleTest(&argc, argv);

    std::string folder = (std::filesystem::temp_directory_path() / "tarvek-test-XXXXXX").string();
    if (!mkdtemp(folder.data())) return 1;
    Engine::SetEngineFolder("Engine");
    Engine::SetUserRoot(folder);
    const int result = RUN_ALL_TESTS();
    std::filesystem::remove_all(folder);
    return result;
}
