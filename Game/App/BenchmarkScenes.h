#pragma once

#include "Benchmarking/BenchmarkPlan.h"
#include "Settings/RenderOptions.h"

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

/// The game's stress tests: fights that play themselves by the demo's script, in fixed steps, so that every machine and
/// every run sees the same.
class BenchmarkScenes : public Engine::BenchmarkSource {
public:
    /// What the game does for a scene.
    struct Stage {
        /// `demoTime` is the second of the demo's script at which the scene begins.
        std::function<void(std::string_view map, int enemies, float demoTime)> Load;
        std::function<void(int steps)> Play; ///< Of the demo.
        std::function<void()> Leave;         ///< Back to the main menu.
        std::function<std::string()> DescribePreset;
        const Engine::RenderOptions& Options; ///< The player's.
    };
    explicit BenchmarkScenes(Stage stage) : m_Stage(std::move(stage)) {}

    std::vector<Engine::BenchmarkTest> ListTests() override;
    void Begin(double) override {}
    void LoadTest(const Engine::BenchmarkTest& test, int step) override;
    void UpdateTest(const Engine::BenchmarkTest& test, int step, float time, float frameTime) override;
    void End(bool quits) override;
    std::string DescribeSettings() override;

    /// How the current scene is drawn. The ladder begins with the bare picture and adds a feature with each step.
    const Engine::RenderOptions& GetOptions() const { return m_Options ? *m_Options : m_Stage.Options; }

private:
    const Stage m_Stage;
    std::optional<Engine::RenderOptions> m_Options; ///< None between the tests.
    int m_StepsPlayed = 0;
};
