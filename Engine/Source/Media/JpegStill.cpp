/*
 * Encodes a picture to JPEG in memory and then writes the bytes to a file. Encoding comes first,
 * so a picture that can't be encoded creates no folder and touches no file. Both stages report
 * through one local check, which logs the detailed reason and gives the caller the short step and
 * code.
 */
#include "Media/JpegStill.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "Media/FailedStep.h"

#include "Platform/Pictures/Picture.h"
#include "Platform/System/Files.h"

#include <algorithm>

namespace Engine {

bool WriteJpegStill(const std::filesystem::path& path, std::uint32_t width, std::uint32_t height,
                    const std::uint8_t* pixels, std::uint32_t pitch, float quality, std::string* error) {
    const auto check = [&](std::string_view step, const Platform::VideoResult& result) {
        if (!result.Failed()) return true;
        Log(LogLevel::Warn, LogCategory::General, "Picture {}: {}", ToUtf8(path), result.Reason);
        if (error) *error = FailedStep(step, result);
        return false;
    };
    Platform::VideoResult encoded;
    const std::optional<std::string> file =
        Platform::EncodeJpeg({width, height, pixels, pitch}, std::clamp(quality, 0.0f, 1.0f), &encoded.Reason);
    // The encoder hands back a reason but no code, so a missing result is given the general
    // failure code for the check to see.
    if (!file) encoded.Code = Platform::VideoResult::kFail;
    if (!check("WritePixels", encoded)) return false;

    std::error_code ignored; // the file tells what is wrong with the place
    if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path(), ignored);
    Platform::ExclusiveFile output;
    if (!check("InitializeFromFilename", Platform::VideoResult::From(-output.Create(path)))) return false;
    if (check("IWICBitmapEncoder::Commit", Platform::VideoResult::From(-output.Write(*file)))) return true;
    // Reached only after a successful Create and a failed Write; the output is given up instead of
    // being kept half written.
    output.Discard();
    return false;
}

} // namespace Engine
