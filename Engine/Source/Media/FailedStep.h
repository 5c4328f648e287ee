#pragma once

#include "Platform/Video/VideoResult.h"

#include <fmt/format.h>

#include <string>
#include <string_view>

namespace Engine {

/// The line by which a failed call of the platform's media is known.
inline std::string FailedStep(std::string_view step, const Platform::VideoResult& result) {
    return fmt::format("{} failed (0x{:08X})", step, result.Code);
}

} // namespace Engine
