#pragma once

#include "Physics/CollisionWorld.h"
#include "Scene/Scene.h"

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace Engine {

/// One running particle effect, as the particle system plays it.
class SceneEffectInstance {
public:
    virtual ~SceneEffectInstance() = default;

    /// Starts from the beginning, without particles.
    virtual void Reset() = 0;
    /// Runs as a job beside those of other instances. Particles collide with the world's colliders in the mask.
    virtual void Update(const DirectX::XMFLOAT3& position, float seconds, const CollisionWorld* world,
                        std::uint32_t collisionMask) = 0;
    virtual std::size_t ParticleCount() const = 0;
    /// Grows at every start and every new cycle.
    virtual std::int32_t CycleCount() const = 0;
    /// Grows with every burst of the emitter.
    virtual std::int32_t SpawnCount(std::size_t emitter) const = 0;
};

/// What a scene needs to know of an effect.
struct SceneEffect {
    std::string Sound;                      ///< For each cycle.
    std::vector<std::string> EmitterSounds; ///< For each burst, by emitter; empty for none.
    std::function<std::shared_ptr<SceneEffectInstance>(std::uint32_t seed)> MakeInstance;
};

/// Runs the particle effects of a scene near the camera, and their sounds. The application fills in where effects and
/// sounds come from.
class SceneEffects {
public:
    /// Call after Scene::UpdateTransforms.
    void Update(Scene& scene, float seconds, const DirectX::XMFLOAT3& camera);
    /// Asks once more for the effects that there were none of. False when none is missing.
    bool RetryMissing() { return !std::exchange(m_Missing, {}).empty(); }
    /// For a scene that stands still. With the next update its loops are heard again.
    static void StopSounds(Scene& scene);

    /// Warns when there is none: an unknown name is asked for once.
    std::function<std::optional<SceneEffect>(const std::string& name)> LoadEffect;
    /// Whether a sound of the bank loops; nothing when the bank lacks it. May be empty.
    std::function<std::optional<bool>(const std::string& sound)> IsLoopingSound;
    enum class SoundStart {
        Once,
        Loop,
        LoopAgain, ///< After it lost its voice. It takes none from others, or they would take turns for ever.
    };
    /// May be empty: then effects are silent. Whoever lets go of a loop ends it.
    std::function<std::shared_ptr<SceneSound>(const std::string& sound, const DirectX::XMFLOAT3& position,
                                              SoundStart start)>
        PlaySound;

    const CollisionWorld* World = nullptr; ///< Where particles collide. Not owned.
    std::uint32_t CollisionMask = 0xFFFFFFFF;

private:
    struct WorkItem {
        EffectComponent* Component;
        DirectX::XMFLOAT3 Position;
        bool JustActivated;
    };

    const SceneEffect* FindEffect(const std::string& name);
    /// True when the effect runs in this frame; `activated` when it started now.
    bool UpdateActivity(EffectComponent& component, bool isVisible, float distance, bool& activated) const;
    void Step(const WorkItem& item, float seconds) const;
    void UpdateSounds(const WorkItem& item, float seconds) const;
    void KeepLoop(EffectComponent& component, const std::string& sound, const DirectX::XMFLOAT3& position,
                  float seconds) const;

    std::vector<WorkItem> m_Work;
    std::map<std::string, SceneEffect> m_Effects;
    std::set<std::string> m_Missing;
};

} // namespace Engine
