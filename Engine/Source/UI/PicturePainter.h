#pragma once

#include "UI/Output.h"

#include <cstdint>
#include <filesystem>
#include <unordered_map>
#include <vector>

namespace Engine::UI {

/// Draws the UI into a picture in memory, pixel by pixel as the renderer's pass does, so that screens can be looked at
/// and tested without a renderer.
class PicturePainter : public Output {
public:
    /// Clears the picture to a colour.
    void Begin(int width, int height, const Color& background = {0, 0, 0, 1});

    std::uint64_t CreateTexture(std::uint32_t width, std::uint32_t height, std::string_view name) override;
    void UpdateTexture(std::uint64_t texture, std::uint32_t x, std::uint32_t y, std::uint32_t width,
                       std::uint32_t height, std::span<const std::byte> pixels, std::size_t pitch) override;
    void ReleaseTexture(std::uint64_t texture) override;
    void Draw(DrawList& list) override;

    int GetWidth() const { return m_Width; }
    int GetHeight() const { return m_Height; }
    Color GetPixel(int x, int y) const;
    /// Rows from the top, red in the lowest byte.
    std::span<const std::uint32_t> GetPixels() const { return m_Pixels; }
    bool SavePng(const std::filesystem::path& path) const;

private:
    struct Texture {
        std::uint32_t Width = 0, Height = 0;
        std::vector<std::uint8_t> Coverage;

        float Sample(float u, float v) const;
    };

    void FillTriangle(const DrawCommand& command, const Texture* texture, const DrawVertex& a, const DrawVertex& b,
                      const DrawVertex& c);

    int m_Width = 0, m_Height = 0;
    std::vector<std::uint32_t> m_Pixels;
    std::unordered_map<std::uint64_t, Texture> m_Textures;
    std::uint64_t m_LastTexture = 0;
};

} // namespace Engine::UI
