#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

namespace Engine {

/// Turns the texture names of emitters into the renderer's texture slots. A name is answered at once, with -1 until its
/// file has been loaded between two frames.
class ParticleTextureRegistry {
public:
    /// Imports a picture and gives the renderer's slot for it (-1 when the renderer refuses it), or nothing when the
    /// file can't be read; `error` then says why.
    using Loader = std::function<std::optional<std::int32_t>(const std::filesystem::path& file, std::string& error)>;

    static ParticleTextureRegistry& Instance();

    /// Called by the application when its renderer is there, and with an empty loader before it goes.
    void SetLoader(Loader loader);

    /// From any thread.
    std::int32_t FindSlot(const std::string& name);
    /// Loads what was asked for since the last call. Once a frame, on the main thread.
    void LoadPending();

private:
    std::mutex m_Mutex;
    Loader m_Loader;
    std::unordered_map<std::string, std::int32_t> m_Slots;
    std::vector<std::string> m_Pending;
};

} // namespace Engine
