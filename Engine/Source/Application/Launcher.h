#pragma once

#include "Input/Gamepads.h"

#include <filesystem>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

namespace Engine {

class Application;

/// How a program wants to be started.
struct LaunchDesc {
    std::filesystem::path EngineFolder = "Engine";  ///< The engine's data, beside the program's own.
    std::span<const std::string_view> KnownOptions; ///< The program's own command-line options.
    std::string ProductName;                        ///< Names the user's folders.
    std::string SupportPage;                        ///< Where the problem reporter sends the player; may be empty.
    std::string ReportUploader;                     ///< Makes issues of problem reports, for developers; may be empty.
    std::filesystem::path UserRoot;                 ///< Empty: the system's place.
    bool ShowFatalErrorDialog = true;
    GamepadBackend GamepadMode = GamepadBackend::Auto;
    std::function<int()> Headless; ///< Runs instead of the application, without window or renderer.
};

/// All that `main` does: prepares the process, runs the application that the factory makes and returns the exit code.
/// An exception that leaves the application is logged, shown, and offered for a report by the next start.
int RunApplication(std::string_view name, const std::function<std::unique_ptr<Application>()>& factory,
                   const LaunchDesc& desc);

} // namespace Engine
