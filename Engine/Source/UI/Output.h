#pragma once

#include "UI/DrawList.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

namespace Engine::UI {

/// Keeps the textures of the UI's glyphs. They have one channel, how much of each pixel is covered, and begin empty.
class TextureSink {
public:
    virtual ~TextureSink() = default;

    /// 0 when there is no room.
    virtual std::uint64_t CreateTexture(std::uint32_t width, std::uint32_t height, std::string_view name) = 0;
    /// Rows of the pixels are `pitch` bytes apart.
    virtual void UpdateTexture(std::uint64_t texture, std::uint32_t x, std::uint32_t y, std::uint32_t width,
                               std::uint32_t height, std::span<const std::byte> pixels, std::size_t pitch) = 0;
    virtual void ReleaseTexture(std::uint64_t texture) = 0;
};

/// Where the UI goes: the renderer's UI pass, or a picture (see PicturePainter).
class Output : public TextureSink {
public:
    /// Takes the frame's shapes. The output may swap the list's arrays for its own.
    virtual void Draw(DrawList& list) = 0;
};

} // namespace Engine::UI
