#pragma once

#include "View/TextureData.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <future>
#include <mutex>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

namespace Engine {

/// Turns the texture names of emitters into the renderer's texture slots. A name is answered at once, with -1 until its
/// file has been read beside the game.
class ParticleTextureRegistry {
public:
    /// Imports a picture, on a thread of its own; nothing, and the reason, when the file can't be read.
    using Reader = std::function<std::optional<TextureData>(const std::filesystem::path& file, std::string& error)>;
    /// Gives the renderer's slot for a picture, -1 when the renderer refuses it.
    using Uploader = std::function<std::int32_t(TextureData&& texture, const std::string& name)>;

    static ParticleTextureRegistry& Instance();

    /// Called by the application when its renderer is there, and with empty functions before it goes.
    void SetLoader(Reader read, Uploader upload);

    /// From any thread.
    std::int32_t FindSlot(const std::string& name);
    /// Uploads what has been read, and has what was asked for since read next. Once a frame, on the main thread. With
    /// `wait` it all happens now, for runs that must show the same pictures each time.
    void LoadPending(bool wait);

private:
    struct Picture {
        std::string Name;
        std::filesystem::path File;
        std::optional<TextureData> Texture;
        std::string Error;
    };

    void ReadPending();

    std::mutex m_Mutex; ///< Guards the slots and the names that wait.
    std::unordered_map<std::string, std::int32_t> m_Slots;
    std::vector<std::string> m_Pending;
    bool m_HasLoader = false;

    Reader m_Read;
    Uploader m_Upload;
    std::future<std::vector<Picture>> m_Reading;
};

} // namespace Engine
