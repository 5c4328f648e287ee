#pragma once

#include "Core/Logger.h"

#include <atomic>
#include <string_view>

namespace Engine {

using LogWatcher = void (*)(LogLevel level, std::string_view text);

/// Sees every line that is logged, on the thread that logs it. Null while nobody wants to know.
inline std::atomic<LogWatcher> g_LogWatcher = nullptr;

} // namespace Engine
