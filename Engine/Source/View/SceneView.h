#pragma once

#include "View/LensLayers.h"
#include "View/Light.h"
#include "View/ParticleDraw.h"
#include "View/SceneItems.h"

#include <array>
#include <cstdint>
#include <vector>

namespace Engine {

/// Width and height in pixels; 0 x 0 means: as large as the window.
struct RenderSize {
    std::uint32_t Width = 0, Height = 0;
    bool operator==(const RenderSize&) const = default;
};

/// A picture projected onto the surfaces inside a box.
struct Decal {
    DirectX::XMFLOAT3 Position;
    DirectX::XMFLOAT3 Direction{0, -1, 0}; ///< Of the projection.
    DirectX::XMFLOAT3 Tangent{1, 0, 0};    ///< Where the picture's x axis points, roughly.
    float Width = 1, Height = 1, Depth = 1;
    DirectX::XMFLOAT4 Color{1, 1, 1, 1};
    std::uint32_t Texture = 0xFFFFFFFF, NormalTexture = 0xFFFFFFFF;
    float Emission = 0;                   ///< 0..4.
    float Roughness = 0.9f;               ///< 0..1.
    float NormalStrength = 1;             ///< 0..1.
    float StartAngle = 60, EndAngle = 80; ///< Degrees between surface and projection over which it fades.
};
static_assert(sizeof(Decal) == 92);

/// A box with a static set of light probes for the diffuse light from its surroundings.
struct IrradianceVolume {
    std::uint64_t Id = 0; ///< The same from frame to frame.
    DirectX::XMFLOAT3 Center;
    DirectX::XMFLOAT3 HalfExtents{5, 2, 5};
    float VolumeParam = 0.5f; ///< Metres over which its light blends out at the edge.
    std::int32_t Priority = 0;
};

/// A place whose surroundings are mirrored by the glossy surfaces near it.
struct ReflectionProbe {
    std::uint64_t Id = 0; ///< The same from frame to frame.
    DirectX::XMFLOAT3 Center;
    DirectX::XMFLOAT3 Extents{5, 2, 5}; ///< Half sizes of the box, or the sphere's radius in x.
    std::uint8_t Shape = 0;             ///< 1 sphere, else box.
    float BlendDistance = 1;
    std::int32_t Priority = 0;
    float Intensity = 1;
};

/// A further camera, drawn into a texture of its own at its own rate.
struct CameraFeedView {
    std::uint32_t Feed = 0; ///< From Renderer::CreateCameraFeed.
    DirectX::XMFLOAT4X4 View, Projection;
    DirectX::XMFLOAT3 CameraPosition;
    float Rate = 0;             ///< Pictures a second; 0 takes the settings' rate.
    float Exposure = 0;         ///< Stops.
    bool FixedExposure = false; ///< Ignore the main picture's exposure.
    const LensLayers* Lens = nullptr;
};

/// Everything that the renderer needs to draw one frame. Metres, seconds, radians; row vectors, left-handed, depth 0 at
/// the near plane. The renderer keeps no pointer into it past Renderer::Render.
struct SceneView {
    DirectX::XMFLOAT4X4 View{};       ///< World to view.
    DirectX::XMFLOAT4X4 Projection{}; ///< View to clip.
    DirectX::XMFLOAT3 CameraPosition{0, 3, -8};

    DirectX::XMFLOAT3 SunDirection{0.45f, 0.55f, 0.7f}; ///< Towards the sun, of any length.
    float SunIntensity = 1.6f;
    float SunSizeDegrees = 0.8f;
    DirectX::XMFLOAT3 SunColor{1, 0.92f, 0.8f};
    /// Zenith, horizon, light from above, light from the ground.
    std::array<DirectX::XMFLOAT3, 4> SkyColors{
        {{0.035f, 0.12f, 0.42f}, {0.5f, 0.66f, 0.86f}, {0.3f, 0.38f, 0.52f}, {0.1f, 0.09f, 0.08f}}};
    float NightFactor = 0; ///< 0 by day, 1 in deep night.
    float Daylight = 1;    ///< Strength of the sky's light.
    float FogDensity = 0.012f;
    float AtmosphereA = 0; ///< Wetness of the surfaces, 0..1.
    float AtmosphereB = 0; ///< Cloud cover, 0..1.
    float Snow = 0;        ///< How much of it lies on the ground, 0..1.

    /// How much light comes from everything farther away than a distance in metres, 0..1. Only the eye sees a
    /// difference: what is near stays as it is lit, and the exposure as if nothing were shaded.
    float BackdropLight = 1;
    float BackdropDistance = 0;

    float Time = 0;              ///< Of the running clock.
    float DeltaTime = 1.0f / 60; ///< Since the last frame.
    bool CameraCut = false;      ///< The camera jumped: nothing of the last frame may be reused.

    SceneItems Items;
    std::uint32_t StaticFirst = 0, StaticCount = 0; ///< The run of items that stay as they are ...
    std::uint64_t StaticVersion = 0;                ///< ... until this number changes.

    std::vector<Light> Lights;
    std::vector<ParticleDraw> Particles;
    std::vector<Decal> Decals;
    std::vector<IrradianceVolume> IrradianceVolumes;
    std::vector<ReflectionProbe> ReflectionProbes;
    std::vector<CameraFeedView> CameraFeeds;
    const LensLayers* Lens = nullptr; ///< Of the main camera.
    void* UiContext = nullptr;        ///< Handed to the UI's pass.
};

} // namespace Engine
