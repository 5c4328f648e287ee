#pragma once

#include "Assets/Model.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <limits>
#include <list>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

namespace Engine {

/// A model on its way. The main thread sees it finished after an upload.
struct ModelRequest {
    enum class Stage { Waiting, Loaded, Failed };

    std::filesystem::path Path;
    Stage State = Stage::Waiting;
    std::atomic<float> Progress = 0;    ///< Of the import, from 0 to 1; for any thread.
    std::optional<Engine::Model> Model; ///< Once it is loaded.
};

/// Loads models while the game goes on: a thread of its own imports them one after the other, and each frame takes a
/// part of what is ready to the renderer.
///
///     const std::shared_ptr<ModelRequest> door = loader.Request(path);
///     loader.UploadPending(renderer); // once a frame
///     if (door->State == ModelRequest::Stage::Loaded) ...
class AssetLoader {
public:
    AssetLoader();
    /// Waits for the import at work; what is left in the queue stays unfinished.
    ~AssetLoader();
    AssetLoader(const AssetLoader&) = delete;
    AssetLoader& operator=(const AssetLoader&) = delete;

    std::shared_ptr<ModelRequest> Request(std::filesystem::path path);
    /// Once a frame, on the main thread.
    void UploadPending(Renderer& renderer);

    /// Bytes that a frame uploads before it leaves the rest to the next.
    std::uint64_t UploadBudget = 32 << 20;
    /// Everything at once, when nobody watches the frames: they aren't counted either.
    static constexpr std::uint64_t kNoUploadBudget = std::numeric_limits<std::uint64_t>::max();

private:
    using Clock = std::chrono::steady_clock;

    /// A request with what lies between its file and its model.
    struct Task {
        std::shared_ptr<ModelRequest> Request;
        bool ImportDone = false;
        std::optional<ImportedModel> Imported;
        std::optional<PendingModelUpload> Upload;
    };
    /// Everything from the first request until nothing is left.
    struct Batch {
        std::uint32_t Requested = 0, Frames = 0;
        Clock::time_point Start, LastFrame;
        double LongestFrameMs = 0;
    };

    void Run();
    /// Goes on with a task while the frame has bytes left; true when it is finished.
    static bool UploadTask(Renderer& renderer, Task& task, std::uint64_t& budget);
    void CountFrame();

    std::mutex m_Mutex;             ///< Guards everything below but the thread.
    std::condition_variable m_Wake; ///< There is work, or an end.
    std::deque<Task*> m_Queue;      ///< Not yet imported.
    std::list<Task> m_Tasks;        ///< All unfinished ones, in the order in which they came.
    Batch m_Batch;
    bool m_Stopping = false;
    std::thread m_Thread;
};

} // namespace Engine
