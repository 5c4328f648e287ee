/*
 * Plays one particle effect in several places at once from a ring of slots that Init makes. Spawn
 * sets a slot's age to 0, Update ages it and idles it once past Lifetime, and AppendDraws hands on
 * those still running. Without a loaded effect these three do nothing.
 */
#include "Mech/HitEffectPool.h"

#include "Gameplay/EffectLibrary.h"

#include <algorithm>

bool HitEffectPool::Init(std::string_view effectName, int count, float lifetime) {
    Effect = Engine::LoadEffect(effectName);
    Lifetime = lifetime;
    Next = 0;
    Slots.clear();
    for (int slot = 0; slot < count; ++slot) Slots.emplace_back().Instance.Seed = static_cast<std::uint32_t>(slot + 1);
    return Effect.has_value();
}

void HitEffectPool::Clear() {
    for (Slot& slot : Slots) slot.Age = -1;
}

void HitEffectPool::Spawn(const DirectX::XMFLOAT3& position) {
    if (!Effect || Slots.empty()) return;
    Slot& slot = Slots[Next];
    // With 3 slots Next runs 0, 1, 2, 0, so a fourth spawn takes over the first slot even if it
    // still plays.
    Next = (Next + 1) % Slots.size();
    slot.Instance.Reset();
    slot.Position = position;
    slot.Age = 0;
}

void HitEffectPool::Update(float dt) {
    if (!Effect) return;
    for (Slot& slot : Slots) {
        if (slot.Age < 0) continue;
        slot.Age += dt;
        if (slot.Age > Lifetime)
            slot.Age = -1;
        else
            slot.Instance.Update(*Effect, slot.Position, dt);
    }
}

void HitEffectPool::AppendDraws(std::vector<Engine::ParticleDraw>& particles,
                                std::vector<Engine::Light>& lights) const {
    if (!Effect) return;
    for (const Slot& slot : Slots)
        if (slot.Age >= 0) slot.Instance.AppendDraws(*Effect, particles, lights);
}
