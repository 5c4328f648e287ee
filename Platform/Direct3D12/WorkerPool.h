#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <thread>
#include <vector>

namespace SoftwareDevice {

/// The threads that draw. They sleep while there is nothing to do.
class WorkerPool {
public:
    /// The caller of Run works as well, so one thread fewer is started. 0: as many as the machine has.
    explicit WorkerPool(unsigned threads);
    ~WorkerPool();

    /// Threads that may work at the same time, the caller among them; workers are numbered below this.
    unsigned GetWorkerCount() const { return unsigned(m_Threads.size()) + 1; }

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

    std::mutex m_Caller; ///< one job at a time

    std::vector<Band> m_Bands; ///< the job's, one for each worker
    std::atomic<std::uint32_t> m_Count = 0, m_Grain = 1;
    std::atomic<const void*> m_Context = nullptr;
    std::atomic<Function> m_Function = nullptr;
    alignas(64) std::atomic<std::uint32_t> m_Done = 0;

    alignas(64) std::atomic<std::uint32_t> m_Job = 0; ///< counts up with every job; workers wait for it to change
    std::atomic<bool> m_Stop = false;
    std::vector<std::thread> m_Threads;
};

/// Makes this thread treat denormal numbers as zero, as shaders expect.
void FlushDenormals();

} // namespace SoftwareDevice
