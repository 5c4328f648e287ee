#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace SoftwareDevice {

/// The threads that draw. They sleep while there is nothing to do.
class WorkerPool {
public:
    /// Threads that may work at the same time, 0: as many as the machine has. Two of them aren't started here: the
    /// caller of Run works as well, and one place is a guest's. While the program makes its next picture it needs a
    /// core for itself, or it would hold up some worker, and with him all who wait for his share.
    explicit WorkerPool(unsigned threads);
    ~WorkerPool();

    /// How many they are; workers are numbered below this.
    unsigned GetWorkerCount() const { return unsigned(m_Bands.size()); }

    /// Lets the calling thread work as the guest until the condition holds. Returns early when nothing has come for a
    /// while, or when there is a guest already.
    void HelpUntil(const std::function<bool()>& condition);

    /// Has something done beside the jobs, by a worker who leaves them to the others meanwhile. A thread of its own
    /// would push one of them off his core, and with him all who wait for his share. Done at once, by the caller, when
    /// no worker is free to begin it.
    void RunAside(std::function<void()> work);

    /// Calls work(index, worker) once for every index below the count and returns when all are done. Each worker begins
    /// with a band of its own, several indices at a time when the grain is above 1, and then helps where most is left:
    /// what a part of the picture needs next is mostly still in the cache of the core that drew it.
    template <typename Work>
    void Run(std::uint32_t count, std::uint32_t grain, const Work& work) {
        RunErased(count, grain, &work, [](const void* context, std::uint32_t index, unsigned worker) {
            (*static_cast<const Work*>(context))(index, worker);
        });
    }

private:
    using Function = void (*)(const void* context, std::uint32_t index, unsigned worker);

    /// A run of a job's indices. The job's number and how many are taken share a word, so that a late worker can't take
    /// from the wrong job.
    struct alignas(64) Band {
        std::atomic<std::uint64_t> Taken = 0;
    };
    std::uint32_t BeginOf(unsigned band, std::uint32_t count) const {
        return std::uint32_t(std::uint64_t(count) * band / m_Bands.size());
    }
    std::uint32_t SizeOf(unsigned band, std::uint32_t count) const {
        return BeginOf(band + 1, count) - BeginOf(band, count);
    }

    void RunErased(std::uint32_t count, std::uint32_t grain, const void* context, Function function);
    void ThreadMain(unsigned worker);

    /// Takes and does shares of the job with this number until none is left.
    void Help(std::uint32_t job, unsigned worker);
    std::uint32_t CountLeft(unsigned band, std::uint32_t job) const;
    /// Takes a band's last free indices, the ground being more work than the sky, and tells how many there were.
    std::uint32_t DoShare(unsigned band, std::uint32_t job, unsigned worker);

    /// Does what was given to be done beside the jobs, if nobody has begun it.
    void DoAside();

    std::mutex m_Caller; ///< one job at a time
    std::mutex m_Guest;

    std::vector<Band> m_Bands; ///< the job's, one for each worker
    std::atomic<std::uint32_t> m_Count = 0, m_Grain = 1;
    std::atomic<const void*> m_Context = nullptr;
    std::atomic<Function> m_Function = nullptr;
    alignas(64) std::atomic<std::uint32_t> m_Done = 0;

    std::mutex m_AsideMutex;
    std::function<void()> m_Aside;
    std::atomic<bool> m_HasAside = false; ///< quicker to ask than the above

    alignas(64) std::atomic<std::uint32_t> m_Job = 0; ///< counts up with every job; workers wait for it to change
    std::atomic<bool> m_Stop = false;
    std::vector<std::thread> m_Threads;
};

/// Makes this thread treat denormal numbers as zero, as shaders expect.
void FlushDenormals();

} // namespace SoftwareDevice
