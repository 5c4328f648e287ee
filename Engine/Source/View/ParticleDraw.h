#pragma once

#include "Platform/Math/Storage.h"

#include <cstdint>

namespace Engine {

/// One camera-facing sprite of one frame.
struct ParticleDraw {
    DirectX::XMFLOAT3 Position;
    float Size = 0; ///< Metres across.
    DirectX::XMFLOAT3 Color{1, 1, 1};
    float Alpha = 1;
    DirectX::XMFLOAT3 Velocity;
    float Rotation = 0;      ///< Radians.
    float Emission = 0;      ///< Light of its own, in multiples of the colour.
    float Stretch = 0;       ///< Seconds of velocity that the sprite is drawn out over.
    float Random = 0;        ///< 0..1, the same for the particle's whole life.
    std::int32_t Sprite = 0; ///< ParticleSprite.
    std::int32_t Blend = 0;  ///< ParticleBlend.
    std::int32_t TextureSlot = -1;
    std::uint16_t FlipbookColumns = 1, FlipbookRows = 1;
    std::uint16_t Frame = 0, NextFrame = 0;
    float FrameBlend = 0; ///< Weight of NextFrame.
};

} // namespace Engine
