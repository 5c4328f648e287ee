#pragma once

#include <cstdint>
#include <string>

namespace Platform {

/// What a step of the video layer came to: 0, or the code by which Windows knows the failure, and the reason in words.
struct VideoResult {
    static constexpr std::uint32_t kFail = 0x80004005; ///< For everything without a code of its own.

    std::uint32_t Code = 0;
    std::string Reason;

    bool Failed() const { return Code != 0; }
    /// From a result of the codec libraries, whose failures are negative.
    static VideoResult From(int result);
};

} // namespace Platform
