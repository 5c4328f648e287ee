/*
 * Answers texture names with renderer slots and reads the pictures behind them in the background.
 * FindSlot queues a new name; LoadPending hands the queued names to another thread as one batch
 * and, once that is done, uploads the pictures on the calling thread and fills in their slots. One
 * batch is at work at a time, held by the future. The mutex doesn't cover the future or the two
 * loader functions, so SetLoader and LoadPending must not overlap.
 */
#include "Gameplay/ParticleTextureRegistry.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Platform/System/Threads.h"

#include <chrono>
#include <utility>

namespace Engine {

ParticleTextureRegistry& ParticleTextureRegistry::Instance() {
    static ParticleTextureRegistry registry;
    return registry;
}

void ParticleTextureRegistry::SetLoader(Reader read, Uploader upload) {
    m_Reading = {}; // waits for the pictures at work
    m_Read = std::move(read);
    m_Upload = std::move(upload);
    const std::lock_guard lock(m_Mutex);
    m_HasLoader = m_Read && m_Upload;
    // Slots belong to the renderer that gave them.
    m_Slots.clear();
    m_Pending.clear();
}

std::int32_t ParticleTextureRegistry::FindSlot(const std::string& name) {
    const std::lock_guard lock(m_Mutex);
    if (!m_HasLoader) return -1;
    // The entry stays after a failed read or a refused upload, so that name keeps -1 and isn't
    // queued again until SetLoader clears the slots.
    const auto [entry, isNew] = m_Slots.try_emplace(name, -1);
    if (isNew) m_Pending.push_back(name);
    return entry->second;
}

void ParticleTextureRegistry::LoadPending(bool wait) {
    if (!m_Reading.valid()) ReadPending();
    if (!m_Reading.valid()) return;
    if (!wait && m_Reading.wait_for(std::chrono::seconds(0)) != std::future_status::ready) return;

    // Taking the result leaves the future invalid, which lets the next call start another batch.
    for (Picture& picture : m_Reading.get()) {
        if (!picture.Texture) {
            const std::string file = ToUtf8(picture.File);
            Log(LogLevel::Warn, LogCategory::Particles,
                "Can't read the particle texture {}: the emitter keeps its sprite", file);
            Log(LogLevel::Info, LogCategory::Particles, "{}: {}", file, picture.Error);
            continue;
        }
        // Uploaded before the lock is taken, so FindSlot on other threads needn't wait for the
        // renderer.
        const std::int32_t slot = m_Upload(std::move(*picture.Texture), picture.Name);
        if (slot != -1) Log(LogLevel::Info, LogCategory::Particles, "Particle texture {} loaded", picture.Name);
        const std::lock_guard lock(m_Mutex);
        m_Slots[picture.Name] = slot;
    }
}

void ParticleTextureRegistry::ReadPending() {
    std::vector<std::string> names;
    {
        const std::lock_guard lock(m_Mutex);
        names.swap(m_Pending);
    }
    std::vector<Picture> pictures;
    for (const std::string& name : names) {
        if (std::filesystem::path file = FindAssetPath(FromUtf8("Effects/Textures/" + name)); !file.empty())
            pictures.push_back({name, std::move(file), {}, {}});
        else
            Log(LogLevel::Warn, LogCategory::Particles,
                "No particle texture '{}' in Assets/Effects/Textures: the emitter keeps its sprite", name);
    }
    if (pictures.empty()) return;
    // The thread owns its reader and its list, so it needs no lock.
    m_Reading = std::async(std::launch::async, [read = m_Read, pictures = std::move(pictures)]() mutable {
        Platform::BeginThread("Particle images");
        Platform::SetThreadPriority(Platform::ThreadPriority::Background);
        for (Picture& picture : pictures) picture.Texture = read(picture.File, picture.Error);
        // A captured variable isn't moved out on return unless told to.
        return std::move(pictures);
    });
}

} // namespace Engine
