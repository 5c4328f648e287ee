#include "Core/LogWatcher.h"
#include "Core/Paths.h"
#include "Core/Session.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

/// For the leak sanitizer: what these libraries set up once they never free. SDL2 keeps the last error, and a line to
/// the desktop.
extern "C" const char* __lsan_default_suppressions() {
    return "leak:libfontconfig\nleak:libSDL2\nleak:libdbus";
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

/// The device's debug layer knows more than a picture shows: what it says about a test's drawing fails the test.
void HeedDebugLayer() {
    setenv("MIREVAULT_DEBUG_LAYER", "1", true);
    Engine::g_LogWatcher = [](Engine::LogLevel level, std::string_view text) {
        if (level >= Engine::LogLevel::Warn && text.starts_with("D3D12: ")) ADD_FAILURE() << text;
    };
}

} // namespace

// Every test program writes into a user folder of its own, which goes when it ends, and shows nothing on a desktop.
int main(int argc, char** argv) {
    ::testing::InitGoogleTest(&argc, argv);

    std::string folder = (std::filesystem::temp_directory_path() / "tarvek-test-XXXXXX").string();
    if (!mkdtemp(folder.data())) return 1;
    for (const char* desktop : {"DISPLAY", "WAYLAND_DISPLAY"}) unsetenv(desktop);
    Engine::SetEngineFolder("Engine");
    Engine::SetUserRoot(folder);
    HeedDebugLayer();
    testing::UnitTest::GetInstance()->listeners().Append(new FreshStart(folder));
    const int result = RUN_ALL_TESTS();
    Engine::g_LogWatcher = nullptr;
    std::filesystem::remove_all(folder);
    return result;
}
