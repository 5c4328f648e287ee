/*
 * Passes the UI's texture calls and draw lists on to the renderer's UIRenderer, whose queues hold
 * them until its next Record.
 */
#include "Renderer/UiOutput.h"

#include "Renderer/UIRenderer.h"

namespace Engine {

std::uint64_t UiOutput::CreateTexture(std::uint32_t width, std::uint32_t height, std::string_view name) {
    // Textures made here have one byte per pixel and start at zero, since no pixels are given;
    // UpdateTexture fills them in.
    return m_Renderer.GetUi().CreateTexture(width, height, UiTextureFormat::Coverage8, {}, name);
}

void UiOutput::UpdateTexture(std::uint64_t texture, std::uint32_t x, std::uint32_t y, std::uint32_t width,
                             std::uint32_t height, std::span<const std::byte> pixels, std::size_t pitch) {
    m_Renderer.GetUi().UpdateTexture(texture, x, y, width, height, pixels, pitch);
}

void UiOutput::ReleaseTexture(std::uint64_t texture) {
    m_Renderer.GetUi().ReleaseTexture(texture);
}

void UiOutput::Draw(UI::DrawList& list) {
    m_Renderer.GetUi().Append(list.Vertices, list.Indices, list.Commands);
}

} // namespace Engine
