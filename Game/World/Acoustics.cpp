/*
 * Gives the sound system a map's walls and echoes, and takes them away again. ShapeAcoustics
 * leaves a callback behind that refers to the world, which ForgetAcoustics removes. Without a
 * sound system both do nothing.
 */
#include "World/Acoustics.h"

#include "Audio/Audio.h"
#include "Physics/VectorMath.h"
#include "Scene/SceneProbes.h"
#include "World/GameWorld.h"

namespace {

using DirectX::XMFLOAT3;
using Engine::operator+;
using Engine::operator-;

constexpr Engine::ReverbParams kOpenCountry{.Decay = 1.5f, .Damping = 0.85f, .Wet = 0.06f, .PreDelay = 0.09f};
constexpr Engine::ReverbParams kBetweenWalls{.Decay = 0.9f, .Damping = 0.55f, .Wet = 0.1f, .PreDelay = 0.025f};
constexpr float kBlend = 12; // metres

} // namespace

void ShapeAcoustics(const GameWorld& world) {
    Engine::SoundSystem* system = Engine::Audio::Get().System.get();
    if (!system) return;
    system->Spatial().IsBlocked = [&world](const XMFLOAT3& from, const XMFLOAT3& to) {
        const XMFLOAT3 line = to - from;
        // The ray ends at the second point, so walls beyond it don't count. Only the world layer
        // muffles, not what is on other layers.
        return world.Collision.RayCast(from, line, Engine::Length(line), {.LayerMask = 1u << Engine::kLayerWorld})
            .has_value();
    };

    system->ForgetTravelling();
    std::vector<Engine::ReverbZone>& zones = system->Spatial().Zones;
    // Twice the half extent covers the map with room to spare: 250 gives a box from -500 to 500.
    const float reach = 2 * world.HalfExtent;
    zones.clear();
    // Where the map names a place whose walls mirror each other, they answer each other, too.
    std::vector<Engine::ReflectionProbe> places;
    Engine::SceneProbes::Gather(world.Scene, places);
    // Extents are half sizes: centre 10 and extent 4 make a zone from 6 to 14.
    for (const Engine::ReflectionProbe& place : places)
        zones.push_back({"walls", place.Center - place.Extents, place.Center + place.Extents, kBetweenWalls, kBlend});
    zones.push_back({"country", {-reach, -reach, -reach}, {reach, reach, reach}, kOpenCountry});
}

void ForgetAcoustics() {
    Engine::SoundSystem* system = Engine::Audio::Get().System.get();
    if (!system) return;
    system->ForgetTravelling();
    system->Spatial().IsBlocked = nullptr;
    system->Spatial().Zones.clear();
}
