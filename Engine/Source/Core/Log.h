#pragma once

#include "Core/Logger.h"

#include <fmt/chrono.h>
#include <fmt/format.h>

#include <utility>

namespace Engine {

/// Logs one line: Log(LogLevel::Info, LogCategory::Game, "{} shells in flight", count). Below the category's threshold
/// this costs one atomic read and formats nothing.
template <typename... Arguments>
void Log(LogLevel level, LogCategory category, fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Logger& logger = Logger::Get();
    if (!logger.Admits(level, category)) return;
    logger.Write(level, category, fmt::format(format, std::forward<Arguments>(arguments)...));
}

/// What most lines are.
template <typename... Arguments>
void LogInfo(LogCategory category, fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    Log(LogLevel::Info, category, format, std::forward<Arguments>(arguments)...);
}

} // namespace Engine
