#pragma once

#include "Core/Log.h"

/// Logs one line in the game's category: LogGame("Ground: {}", name).
template <typename... Arguments>
void LogGame(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Engine::Log(Engine::LogLevel::Info, Engine::LogCategory::Game, format, std::forward<Arguments>(arguments)...);
}

/// The same for what the player should know of.
template <typename... Arguments>
void WarnGame(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Engine::Log(Engine::LogLevel::Warn, Engine::LogCategory::Game, format, std::forward<Arguments>(arguments)...);
}

/// The same for what failed.
template <typename... Arguments>
void ErrorGame(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Engine::Log(Engine::LogLevel::Error, Engine::LogCategory::Game, format, std::forward<Arguments>(arguments)...);
}
