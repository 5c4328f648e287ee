/*
 * Turns a result of the codec libraries into the Windows code for the same failure, with the
 * library's own words as the reason.
 */
#include "Platform/Video/VideoResult.h"

extern "C" {
#include <libavutil/error.h>
}

namespace Platform {

VideoResult VideoResult::From(int result) {
    constexpr std::uint32_t kPathNotFound = 0x80070003, kAccessDenied = 0x80070005;
    constexpr std::uint32_t kOutOfMemory = 0x8007000E, kDiskFull = 0x80070070;
    if (result >= 0) return {};

    char reason[AV_ERROR_MAX_STRING_SIZE] = "";
    av_strerror(result, reason, sizeof reason);
    // AVUNERROR gives back the positive errno; the libraries' own error tags match no case and end
    // as kFail.
    switch (AVUNERROR(result)) {
    case ENOENT:
    case ENOTDIR:
        return {kPathNotFound, reason};
    case EACCES:
    case EPERM:
    case EROFS:
        return {kAccessDenied, reason};
    case ENOMEM:
        return {kOutOfMemory, reason};
    case ENOSPC:
    case EDQUOT:
        return {kDiskFull, reason};
    default:
        return {kFail, reason};
    }
}

} // namespace Platform
