#pragma once

#include "Renderer/Renderer.h"
#include "UI/Output.h"

namespace Engine {

/// Shows the game's UI over the renderer's picture. The renderer must outlive it.
class UiOutput : public UI::Output {
public:
    explicit UiOutput(Renderer& renderer) : m_Renderer(renderer) {}

    std::uint64_t CreateTexture(std::uint32_t width, std::uint32_t height, std::string_view name) override;
    void UpdateTexture(std::uint64_t texture, std::uint32_t x, std::uint32_t y, std::uint32_t width,
                       std::uint32_t height, std::span<const std::byte> pixels, std::size_t pitch) override;
    void ReleaseTexture(std::uint64_t texture) override;
    void Draw(UI::DrawList& list) override;

private:
    Renderer& m_Renderer;
};

} // namespace Engine
