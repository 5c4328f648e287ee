#include "Core/Paths.h"
#include "Core/Session.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

/// For the leak sanitizer: Fontconfig never frees what it sets up once.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libfontconfig";
}

namespace {

/// Every test finds an empty user folder and a program that has just started, whatever ran before it.
class FreshStart : public testing::EmptyTestEventListener {
public:
    explicit FreshStart(std::filesystem::path folder) : m_Folder(std::move(folder)) {}

private:
    void OnTestStart(const testing::TestInfo&) override {
        for (const auto& entry : std::filesystem::directory_iterator(m_Folder)) std::filesystem::remove_all(entry);
        Engine::GetSessionState() = {};
    }

    const std::filesystem::path m_Folder;
};

} // namespace

// Every test program writes into a user folder of its own, which goes when it ends.
int main(int argc, char** argv) {
    ::testing::InitGoogleTest(&argc, argv);

    std::string folder = (std::filesystem::temp_directory_path() / "tarvek-test-XXXXXX").string();
    if (!mkdtemp(folder.data())) return 1;
    Engine::SetEngineFolder("Engine");
    Engine::SetUserRoot(folder);
    testing::UnitTest::GetInstance()->listeners().Append(new FreshStart(folder));
    const int result = RUN_ALL_TESTS();
    std::filesystem::remove_all(folder);
    return result;
}
