#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <type_traits>
#include <vector>

namespace Engine {

class JobCounter;

/// A function with a few arguments inside, copied bitwise into a worker's queue.
struct Job {
    static constexpr std::size_t kPayloadBytes = 48;

    void (*Function)(void* payload) = nullptr;
    const char* Name = nullptr; ///< Static text for traces.
    JobCounter* Counter = nullptr;
    alignas(8) std::byte Payload[kPayloadBytes] = {};

    /// Wraps a small callable whose captures may be copied bitwise.
    template <typename Callable>
    static Job Make(const char* name, JobCounter* counter, Callable callable) {
        static_assert(sizeof(Callable) <= kPayloadBytes && alignof(Callable) <= 8);
        static_assert(std::is_trivially_copyable_v<Callable> && std::is_trivially_destructible_v<Callable>);
        Job job;
        job.Function = [](void* payload) { (*static_cast<Callable*>(payload))(); };
        job.Name = name;
        job.Counter = counter;
        std::memcpy(job.Payload, &callable, sizeof callable);
        return job;
    }

    /// Runs on the calling thread, with its time and its counter kept.
    void RunInline() const;
};

/// Counts the unfinished jobs of a batch and submits further jobs when none is left.
class JobCounter {
public:
    explicit JobCounter(int pending = 0) : m_Word(static_cast<std::uint64_t>(pending)) {}
    ~JobCounter();
    JobCounter(const JobCounter&) = delete;
    JobCounter& operator=(const JobCounter&) = delete;

    void Add(int jobs) { m_Word.fetch_add(static_cast<std::uint64_t>(jobs), std::memory_order_relaxed); }
    void Decrement();
    bool IsDone() const { return m_Word.load(std::memory_order_acquire) == 0; }
    /// Returns when every job has finished, running jobs meanwhile. The counter may be destroyed right after.
    void Wait();
    /// Submitted once, after the last job of the batch.
    void AddContinuation(const Job& job);

private:
    std::atomic<std::uint64_t> m_Word; ///< The unfinished jobs, and a high bit while continuations wait for the last.
    std::mutex m_Mutex;
    std::vector<Job> m_Continuations;
};

/// Time spent in jobs by one thread since the start.
struct JobThreadStatistics {
    std::int64_t Nanoseconds = 0;
    std::int32_t Jobs = 0;
};

/// Small jobs on one worker a core. The starting thread takes part as thread 0.
class JobSystem {
public:
    /// -1: one worker for every further core. 0: no workers, every job runs at once on its submitter.
    static void Start(int workers);
    /// Ends the workers, at the end of a run. They can be started again.
    static void Stop();

    /// Never blocks: a full queue, or a thread outside the job system, runs the job at once.
    static void Submit(const Job& job, bool wake = true);
    static void WakeAll();
    static bool RunOneJob(int thread);

    /// Workers plus the starting thread; 0 when there are no workers.
    static int ThreadCount();
    /// 0 for the starting thread, from 1 for workers, -1 for others.
    static int CurrentThread();
    static JobThreadStatistics Statistics(int thread);
};

int DefaultWorkerCount();

} // namespace Engine
