#pragma once

#include "Characters/FootPlacement.h"

#include "Scene/Scene.h"
#include "View/GreyboxPart.h"

#include <map>
#include <memory>

namespace Engine {

class Renderer;

/// The people of a map: an entity whose mesh component names a character file stands there as that character and moves
/// as its animator says. A "character" behaviour directs it; its params are
///
///     "route": [[4, 0], [4, 9]]     points (x, z) that it walks to, one after the other, round and round
///     "speed": 1.4                  how fast it walks there, in m/s
///     "wave": true                  any other name sets the animator's parameter
///
/// An animator that declares "speed" and "turn" (degrees a second, + to the right) hears what the character does.
class SceneCharacters {
public:
    /// Takes the place of the people so far. Those whose file can't be read are left out, with lines in the log.
    void Load(const Scene& scene);
    void Update(const Scene& scene, float seconds, const GroundFunction& ground);
    /// Poses the visible ones for the next frame and appends them.
    void AppendDraws(const Scene& scene, GreyboxParts& draws) const;

    /// A mesh of the asset, and the renderer's copy for one person.
    struct Surface {
        const BakedMesh* Mesh;
        MeshHandle Handle;
    };
    struct Person {
        Person(Entity owner, const CharacterAsset& asset) : Owner(owner), Asset(asset), Animator(asset), Feet(asset) {}

        Entity Owner;
        const CharacterAsset& Asset;
        CharacterAnimator Animator;
        FootPlacement Feet;
        SkeletonPose Pose; ///< With the feet on the ground.

        DirectX::XMFLOAT3 Position;
        float Heading = 0; ///< Radians; 0 faces +z.
        float Scale = 1;
        std::vector<DirectX::XMFLOAT2> Route;
        std::size_t NextPoint = 0;
        float WalkSpeed = 1.4f;
        float TurnRate = 0; ///< Radians a second that it keeps turning by itself.
        bool IsTurning = false;
        DirectX::XMFLOAT4 Tint{1, 1, 1, 1};
        std::vector<Surface> Surfaces; ///< None without a renderer.
    };
    const std::vector<std::unique_ptr<Person>>& People() const { return m_People; }

    std::vector<DirectX::XMFLOAT3> Footsteps; ///< Where somebody stepped in the last update.

    Engine::Renderer* Renderer = nullptr; ///< Set before people are loaded; without one they move unseen.

private:
    const CharacterAsset* FindAsset(const std::string& name);
    void Direct(Person& person, const JsonValue& params) const;

    std::map<std::string, std::unique_ptr<const CharacterAsset>> m_Assets; ///< Null for files that can't be read.
    std::vector<std::unique_ptr<Person>> m_People;
};

} // namespace Engine
