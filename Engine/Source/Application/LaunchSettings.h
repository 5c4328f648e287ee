#pragma once

#include "Input/Gamepads.h"

#include <string>

namespace Engine {

/// What the launcher was told and later parts of the engine read.
struct LaunchSettings {
    GamepadBackend Gamepads = GamepadBackend::Auto;
    std::string SupportPage;    ///< Where the problem reporter sends the player; may be empty.
    std::string ReportUploader; ///< The program that makes issues of problem reports; may be empty.
};
LaunchSettings& GetLaunchSettings();

} // namespace Engine
