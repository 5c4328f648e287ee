#pragma once

#include "Platform/Math/Storage.h"

#include <cstdint>
#include <vector>

/// One thing to draw: a mesh under a full transform, with its own colour and surface or with a material. Mech bodies,
/// weapon glows, the cockpit and the scene's models all append the same record to the frame's list.
struct GreyboxPart {
    std::int32_t Mesh = 1;      ///< Engine::MeshHandle: 0 plane, 1 cube, 2 sphere (1 m across), then created meshes.
    DirectX::XMFLOAT4X4 World;  ///< Object to world, row vectors; the scale rows hold the full size. All zero at first.
    std::int32_t Material = -1; ///< In the renderer's material list; -1 takes the values below.
    DirectX::XMFLOAT4 Color{1, 1, 1, 1};
    bool GridPattern = false; ///< Metre lines over the surface.
    std::int32_t Texture = -1;
    float AlphaCutoff = 0; ///< Above 0, texels below it are holes.
    bool DoubleSided = false;
    std::int32_t SecondTexture = -1;
    float Reflectivity = 0;
    float Emission = 0;
    float Ior = 0; ///< Above 0: glass of this refractive index, where rays are traced.
    float Roughness = 0;
    bool IsGround =
        false; ///< Land or what was built on it: dirt, rust, rain and snow show, each where it is rough enough.
    bool CastsShadows = true;
    bool VisibleToCamera = true; ///< False: only its shadow and its mirror image are seen.
    float Shelter = 0;           ///< 1 behind closed walls: no sun, rain or sky gets there. Less with a door ajar.
    bool SceneStatic = true;
    bool StreamingHidden = false; ///< Doesn't ask for finer texture levels.
    float RayCullDistance = 0;    ///< Above 0: rays miss it when the camera is farther away than this, metres.
    bool InRayTracing = true;
};

using GreyboxParts = std::vector<GreyboxPart>;

/// The new part at the end of the list, at its defaults.
inline GreyboxPart& AddGreyboxPart(GreyboxParts& parts) {
    return parts.emplace_back();
}
