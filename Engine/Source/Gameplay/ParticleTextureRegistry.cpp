#include "Gameplay/ParticleTextureRegistry.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Paths.h"

#include <utility>

namespace Engine {

ParticleTextureRegistry& ParticleTextureRegistry::Instance() {
    static ParticleTextureRegistry registry;
    return registry;
}

void ParticleTextureRegistry::SetLoader(Loader loader) {
    const std::lock_guard lock(m_Mutex);
    m_Loader = std::move(loader);
    // Slots belong to the renderer that gave them.
    m_Slots.clear();
    m_Pending.clear();
}

std::int32_t ParticleTextureRegistry::FindSlot(const std::string& name) {
    const std::lock_guard lock(m_Mutex);
    if (!m_Loader) return -1;
    const auto [entry, isNew] = m_Slots.try_emplace(name, -1);
    if (isNew) m_Pending.push_back(name);
    return entry->second;
}

void ParticleTextureRegistry::LoadPending() {
    std::vector<std::string> names;
    Loader loader;
    {
        const std::lock_guard lock(m_Mutex);
        if (m_Pending.empty()) return;
        names.swap(m_Pending);
        loader = m_Loader;
    }
    if (!loader) return;

    for (const std::string& name : names) {
        std::int32_t slot = -1;
        std::string error;
        const std::filesystem::path path = FindAssetPath(FromUtf8("Effects/Textures/" + name));
        if (path.empty()) {
            Log(LogLevel::Warn, LogCategory::Particles,
                "No particle texture '{}' in Assets/Effects/Textures: the emitter keeps its sprite", name);
        } else if (const auto loaded = loader(path, error); !loaded) {
            Log(LogLevel::Warn, LogCategory::Particles,
                "Can't read the particle texture {}: the emitter keeps its sprite ({})", ToUtf8(path), error);
        } else {
            slot = *loaded;
            if (slot != -1) Log(LogLevel::Info, LogCategory::Particles, "Particle texture {} loaded", name);
        }
        const std::lock_guard lock(m_Mutex);
        m_Slots[name] = slot;
    }
}

} // namespace Engine
