/*
 * Passes each model through two threads. Request puts a task into the list and its address into
 * the queue; the loader's thread imports the file without holding the lock and marks the task
 * done; UploadPending, called on the main thread, uploads done tasks within a byte budget and
 * removes the finished ones. One mutex guards the list, the queue and the batch's figures.
 */
#include "Assets/AssetLoader.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Profile.h"
#include "Platform/System/Threads.h"

#include <algorithm>
#include <utility>

namespace Engine {

AssetLoader::AssetLoader() : m_Thread([this] { Run(); }) {}

AssetLoader::~AssetLoader() {
    {
        // Set under the lock, so the thread can't miss it between testing its condition and
        // falling asleep.
        const std::scoped_lock lock(m_Mutex);
        m_Stopping = true;
    }
    m_Wake.notify_one();
    m_Thread.join();
}

std::shared_ptr<ModelRequest> AssetLoader::Request(std::filesystem::path path) {
    auto request = std::make_shared<ModelRequest>();
    request->Path = std::move(path);
    {
        const std::scoped_lock lock(m_Mutex);
        // A list never moves its elements, so the address stays valid while other tasks come and
        // go.
        m_Queue.push_back(&m_Tasks.emplace_back(Task{.Request = request}));
        ++m_Batch.Requested;
    }
    m_Wake.notify_one();
    return request;
}

void AssetLoader::Run() {
    Platform::BeginThread("Asset loader");
    Platform::SetThreadPriority(Platform::ThreadPriority::Background);
    for (;;) {
        std::unique_lock lock(m_Mutex);
        m_Wake.wait(lock, [this] { return m_Stopping || !m_Queue.empty(); });
        // Tested before the queue, so an end doesn't wait for the remaining imports.
        if (m_Stopping) return;
        Task& task = *m_Queue.front();
        m_Queue.pop_front();
        // The task can be used unlocked: UploadPending leaves it alone until ImportDone is set,
        // and its shared pointer keeps the request alive even if the caller lets go.
        lock.unlock();

        std::atomic<float>& progress = task.Request->Progress;
        std::optional<ImportedModel> imported =
            ImportModel(task.Request->Path, [&progress](float done) { progress = done; });

        lock.lock();
        progress = 1;
        task.Imported = std::move(imported);
        task.ImportDone = true;
    }
}

void AssetLoader::UploadPending(Renderer& renderer) {
    const ProfileScope zone("Asset uploads");
    const std::scoped_lock lock(m_Mutex);
    if (m_Tasks.empty()) return;
    CountFrame();
    std::uint64_t budget = UploadBudget;
    // The tasks share one budget in the order of the list, so the oldest one that is ready uploads
    // first.
    m_Tasks.remove_if([&](Task& task) { return task.ImportDone && UploadTask(renderer, task, budget); });
    if (!m_Tasks.empty()) return;

    if (m_Batch.Frames > 0)
        Log(LogLevel::Info, LogCategory::Assets,
            "Background loading done: {} model(s) in {:.2f} s over {} frames, longest frame {:.1f} ms",
            m_Batch.Requested, std::chrono::duration<double>(Clock::now() - m_Batch.Start).count(), m_Batch.Frames,
            m_Batch.LongestFrameMs);
    m_Batch = {};
}

void AssetLoader::CountFrame() {
    const Clock::time_point now = Clock::now(), last = std::exchange(m_Batch.LastFrame, now);
    if (UploadBudget == kNoUploadBudget) return;
    // The first frame only starts the clock, as the time before it belongs to no loading: three
    // frames give two durations.
    if (m_Batch.Frames++ == 0)
        m_Batch.Start = now;
    else
        m_Batch.LongestFrameMs =
            std::max(m_Batch.LongestFrameMs, std::chrono::duration<double, std::milli>(now - last).count());
}

bool AssetLoader::UploadTask(Renderer& renderer, Task& task, std::uint64_t& budget) {
    ModelRequest& request = *task.Request;
    if (budget == 0 && (task.Imported || task.Upload)) return false; // a failure costs nothing
    // The exchange empties Imported, so later frames skip this and go on with Upload. A failed
    // import, or a model that doesn't fit, leaves Upload empty and ends as Failed.
    if (std::optional<ImportedModel> imported = std::exchange(task.Imported, std::nullopt))
        if (FitsIntoRenderer(renderer, *imported, request.Path)) task.Upload.emplace(std::move(*imported));
    if (!task.Upload) {
        request.State = ModelRequest::Stage::Failed;
        return true;
    }
    // The min keeps the unsigned budget from wrapping if more was uploaded than was left.
    budget -= std::min(budget, task.Upload->UploadSome(renderer, budget));
    if (!task.Upload->IsDone()) return false;

    const Model& model = request.Model.emplace(task.Upload->Take());
    request.State = ModelRequest::Stage::Loaded;
    Log(LogLevel::Info, LogCategory::Assets,
        "Loaded {} in the background: {} parts, {} triangles ({} solid), {} textures ({:.1f} MB)",
        ToUtf8(request.Path.filename()), model.Parts.size(), model.TriangleCount,
        model.Collision ? model.Collision->Triangles().size() : 0, model.Textures.size(),
        static_cast<double>(model.TextureBytes) / (1 << 20));
    return true;
}

} // namespace Engine
