#include "Media/JpegStill.h"

#include "Media/FailedStep.h"

#include "Platform/Pictures/Picture.h"
#include "Platform/System/Files.h"

#include <algorithm>

namespace Engine {

bool WriteJpegStill(const std::filesystem::path& path, std::uint32_t width, std::uint32_t height,
                    const std::uint8_t* pixels, std::uint32_t pitch, float quality, std::string* error) {
    const auto fail = [&](std::string text) {
        if (error) *error = std::move(text);
        return false;
    };
    std::string reason;
    const std::optional<std::string> file =
        Platform::EncodeJpeg({width, height, pixels, pitch}, std::clamp(quality, 0.0f, 1.0f), &reason);
    if (!file) return fail("WritePixels failed: " + reason);

    std::error_code ignored; // the file tells what is wrong with the place
    if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path(), ignored);
    const auto check = [&](std::string_view step, int result) {
        return result == 0 || fail(FailedStep(step, Platform::VideoResult::From(-result)));
    };
    Platform::ExclusiveFile output;
    if (!check("InitializeFromFilename", output.Create(path))) return false;
    if (check("IWICBitmapEncoder::Commit", output.Write(*file))) return true;
    output.Discard();
    return false;
}

} // namespace Engine
