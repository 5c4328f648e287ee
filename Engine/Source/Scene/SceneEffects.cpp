/*
 * Runs the particle effects near the camera once per frame. Update looks up each component's
 * effect by name, decides by visibility and distance whether it runs, steps the running ones in
 * parallel and then handles their sounds one after another. Definitions are cached by name, and so
 * are failed lookups. What belongs to one entity, such as its instance, its loop and the counts
 * last heard, lives in the component, so the worker jobs write to separate instances.
 */
#include "Scene/SceneEffects.h"

#include "Core/Log.h"
#include "Core/ParallelFor.h"
#include "Core/Profile.h"
#include "Physics/VectorMath.h"

#include <algorithm>
#include <utility>

namespace Engine {

void SceneEffects::Update(Scene& scene, float seconds, const XMFLOAT3& camera) {
    const TraceScope trace("Particles");
    m_Work.clear();
    auto& components = scene.All<EffectComponent>();
    for (std::size_t i = 0; i < components.Size(); ++i) {
        EffectComponent& component = components[i];
        const SceneEffect* effect = FindEffect(component.Effect);
        if (!effect) continue;
        // The instance is made even for an effect out of range, since the code from here on uses
        // it without a null check.
        if (!component.Instance) component.Instance = effect->MakeInstance(component.Seed);

        const Entity owner = components.Owner(i);
        const DirectX::XMFLOAT4X4& world = scene.GetWorldMatrix(owner);
        const XMFLOAT3 position{world(3, 0), world(3, 1), world(3, 2)};
        bool activated = false;
        // Work items point into the component storage, so no effect component may be added or
        // removed before the sounds are done.
        if (UpdateActivity(component, scene.Get(owner).VisibleInHierarchy, Length(position - camera), activated))
            m_Work.push_back({&component, position, activated});
    }

    // The largest first, so that no worker starts one when the others are done.
    std::stable_sort(m_Work.begin(), m_Work.end(), [](const WorkItem& a, const WorkItem& b) {
        return a.Component->Instance->ParticleCount() > b.Component->Instance->ParticleCount();
    });
    ParallelFor("Particle effects", static_cast<int>(m_Work.size()), 1, [&](int first, int end) {
        for (int i = first; i < end; ++i) Step(m_Work[i], seconds);
    });
    // Sounds come after the steps because they compare the cycle and spawn counts that the steps
    // have just changed.
    for (const WorkItem& item : m_Work) UpdateSounds(item, seconds);
}

void SceneEffects::StopSounds(Scene& scene) {
    auto& components = scene.All<EffectComponent>();
    for (std::size_t i = 0; i < components.Size(); ++i)
        if (const auto sound = std::exchange(components[i].Sound, nullptr)) {
            // Zero makes the next start count as a first one. A loop that had already lost its
            // voice keeps its waiting time instead.
            if (sound->IsPlaying()) components[i].SoundRetry = 0;
            sound->Stop(0.2f);
        }
}

const SceneEffect* SceneEffects::FindEffect(const std::string& name) {
    // Map nodes don't move, so a returned pointer stays valid while further effects are loaded.
    if (const auto found = m_Effects.find(name); found != m_Effects.end()) return &found->second;
    if (m_Missing.contains(name)) return nullptr;
    // Without a loader each name counts as missing. It's then warned about once and not asked for
    // again until RetryMissing clears the set.
    if (std::optional<SceneEffect> effect = LoadEffect ? LoadEffect(name) : std::nullopt)
        return &m_Effects.emplace(name, std::move(*effect)).first->second;
    Log(LogLevel::Warn, LogCategory::Particles, "Scene: no effect named '{}'", name);
    m_Missing.insert(name);
    return nullptr;
}

bool SceneEffects::UpdateActivity(EffectComponent& component, bool isVisible, float distance, bool& activated) const {
    if (!component.Active) {
        // Start and stop distances differ so that a camera at the edge doesn't switch the effect
        // on and off: with a range of 10 it starts below 10 and stops beyond 12.
        component.Active = activated = isVisible && distance < component.ActiveRange;
    } else if (!isVisible || distance > 1.2f * component.ActiveRange) {
        component.Active = false;
        component.Instance->Reset();
        if (component.Sound) component.Sound->Stop(0.5f);
        component.Sound = nullptr;
        component.SoundRetry = 0;
    }
    return component.Active;
}

void SceneEffects::Step(const WorkItem& item, float seconds) const {
    SceneEffectInstance& instance = *item.Component->Instance;
    if (item.JustActivated) {
        // Smoke that comes into range has been there for a while.
        constexpr float kWarmUpSeconds = 2.5f, kWarmUpStep = 0.06666667f;
        instance.Reset();
        // Small steps instead of one long one: 38 of them, about 2.53 seconds, before the normal
        // step of this frame.
        for (float time = 0; time < kWarmUpSeconds; time += kWarmUpStep)
            instance.Update(item.Position, kWarmUpStep, World, CollisionMask);
    }
    instance.Update(item.Position, seconds, World, CollisionMask);
}

void SceneEffects::KeepLoop(EffectComponent& component, const std::string& sound, const XMFLOAT3& position,
                            float seconds) const {
    constexpr float kRetrySeconds = 1.5f;
    if (!component.Sound || !component.Sound->IsPlaying()) {
        // Zero means that no start was tried since activation, so the loop begins at once. Later
        // the value is 1.5 and counts down only while nothing plays: with frames of 0.5 seconds
        // the third silent frame tries again, as LoopAgain.
        const bool isFirst = component.SoundRetry == 0;
        component.SoundRetry -= seconds;
        if (component.SoundRetry > 0) return;
        component.Sound = PlaySound(sound, position, isFirst ? SoundStart::Loop : SoundStart::LoopAgain);
        component.SoundRetry = kRetrySeconds;
    }
    if (component.Sound) component.Sound->SetPosition(position);
}

void SceneEffects::UpdateSounds(const WorkItem& item, float seconds) const {
    EffectComponent& component = *item.Component;
    const SceneEffectInstance& instance = *component.Instance;
    // The lookup can't fail, as each work item passed FindEffect earlier in the same update.
    const SceneEffect& effect = m_Effects.at(component.Effect);
    const bool restarted = item.JustActivated || instance.CycleCount() != component.CycleCount;
    component.CycleCount = instance.CycleCount();

    if (!effect.Sound.empty() && PlaySound) {
        // A sound whose looping is unknown is played once per cycle. The cycle that begins with
        // activation stays silent, because the warm-up pretends that it began earlier.
        const bool loops = IsLoopingSound && IsLoopingSound(effect.Sound).value_or(false);
        if (loops)
            KeepLoop(component, effect.Sound, item.Position, seconds);
        else if (restarted && !item.JustActivated)
            PlaySound(effect.Sound, item.Position, SoundStart::Once);
    }

    component.SpawnCounts.resize(effect.EmitterSounds.size());
    for (std::size_t i = 0; i < effect.EmitterSounds.size(); ++i) {
        const std::int32_t count = instance.SpawnCount(i);
        // Several bursts within one frame give one sound. The count is stored even when nothing is
        // played, so bursts of the warm-up aren't heard a frame later.
        if (count > component.SpawnCounts[i] && !item.JustActivated && !effect.EmitterSounds[i].empty() && PlaySound)
            PlaySound(effect.EmitterSounds[i], item.Position, SoundStart::Once);
        component.SpawnCounts[i] = count;
    }
}

} // namespace Engine
