#include "Core/JobSystem.h"

#include "Core/Profile.h"
#include "Platform/System/Crash.h"
#include "Platform/System/Processor.h"
#include "Platform/System/Threads.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <memory>
#include <optional>
#include <thread>

namespace Engine {

namespace {

constexpr std::int64_t kRingSize = 4096;
constexpr int kSpinRounds = 4000;
constexpr std::uint64_t kOneRunning = 1ull << 32; ///< One decrement in progress, in a counter's word.

/// One thread's jobs. The owner adds and takes at the bottom, thieves take at the top.
class JobQueue {
public:
    bool HasWork() const { return m_Top.load() < m_Bottom.load(); }

    bool Push(const Job& job) {
        const std::int64_t bottom = m_Bottom.load(std::memory_order_relaxed);
        if (bottom - m_Top.load(std::memory_order_acquire) >= kRingSize) return false;
        m_Slots[bottom % kRingSize].Store(job);
        m_Bottom.store(bottom + 1);
        return true;
    }

    std::optional<Job> Pop() {
        const std::int64_t bottom = m_Bottom.load(std::memory_order_relaxed) - 1;
        m_Bottom.store(bottom);
        std::int64_t top = m_Top.load();
        if (bottom < top) {
            m_Bottom.store(bottom + 1, std::memory_order_relaxed);
            return std::nullopt;
        }
        const Job job = m_Slots[bottom % kRingSize].Load();
        if (bottom > top) return job;

        // The last job may go to a thief at this moment.
        const bool isOurs = m_Top.compare_exchange_strong(top, top + 1);
        m_Bottom.store(bottom + 1, std::memory_order_relaxed);
        return isOurs ? std::optional(job) : std::nullopt;
    }

    std::optional<Job> Steal() {
        std::int64_t top = m_Top.load();
        if (top >= m_Bottom.load()) return std::nullopt;
        const Job job = m_Slots[top % kRingSize].Load();
        return m_Top.compare_exchange_strong(top, top + 1) ? std::optional(job) : std::nullopt;
    }

private:
    /// A job that may be overwritten while a thief copies it: he drops such a copy.
    class Slot {
    public:
        void Store(const Job& job) {
            std::uint64_t words[kWords];
            std::memcpy(words, &job, sizeof job);
            for (std::size_t i = 0; i < kWords; ++i) m_Words[i].store(words[i], std::memory_order_relaxed);
        }
        Job Load() const {
            std::uint64_t words[kWords];
            for (std::size_t i = 0; i < kWords; ++i) words[i] = m_Words[i].load(std::memory_order_relaxed);
            Job job;
            std::memcpy(&job, words, sizeof job);
            return job;
        }

    private:
        static constexpr std::size_t kWords = sizeof(Job) / 8;
        std::array<std::atomic<std::uint64_t>, kWords> m_Words{};
    };

    alignas(64) std::atomic<std::int64_t> m_Top = 0;
    alignas(64) std::atomic<std::int64_t> m_Bottom = 0;
    alignas(64) std::array<Slot, kRingSize> m_Slots;
};

struct alignas(64) ThreadTotals {
    std::atomic<std::int64_t> Nanoseconds = 0;
    std::atomic<std::int32_t> Jobs = 0;
};

struct System {
    std::atomic<int> Threads = 0; ///< Workers and the starting thread; 0 without workers.
    std::unique_ptr<JobQueue[]> Queues;
    std::unique_ptr<ThreadTotals[]> Totals;
    std::vector<std::thread> Workers;

    alignas(64) std::atomic<int> Sleeping = 0;
    std::atomic<int> WakeCounter = 0; ///< What sleeping workers wait on.
    std::atomic<bool> Stop = false;

    ~System() { JobSystem::Stop(); }
};

System s_System;
thread_local int t_Thread = -1;
thread_local int t_LastVictim = 0;

bool AnyWork() {
    return std::any_of(s_System.Queues.get(), s_System.Queues.get() + s_System.Threads,
                       [](const JobQueue& queue) { return queue.HasWork(); });
}

std::optional<Job> FindJob(int thread) {
    if (thread >= 0 && thread < s_System.Threads)
        if (std::optional<Job> job = s_System.Queues[thread].Pop()) return job;
    for (int i = 0; i < s_System.Threads; ++i) {
        const int victim = (i + t_LastVictim) % s_System.Threads;
        if (victim == thread) continue;
        if (std::optional<Job> job = s_System.Queues[victim].Steal()) {
            t_LastVictim = victim;
            return job;
        }
    }
    return std::nullopt;
}

// Spins for a while, then sleeps until someone submits a job. False when the system stops.
bool WaitForWork() {
    for (int round = 1; round <= kSpinRounds; ++round) {
        Platform::PauseProcessor();
        if (round % 64 == 0 && AnyWork()) return true;
    }
    if (s_System.Stop) return false;

    // A job submitted after the last look finds this worker counted as sleeping and changes the counter.
    ++s_System.Sleeping;
    const int counter = s_System.WakeCounter;
    if (!AnyWork() && !s_System.Stop) s_System.WakeCounter.wait(counter);
    --s_System.Sleeping;
    return true;
}

void RunWorker(int thread) {
    t_Thread = t_LastVictim = thread;
    Platform::SetThreadName(fmt::format("Job worker {}", thread));
    Platform::GuardThreadStack();
    do {
        while (JobSystem::RunOneJob(thread)) {
        }
    } while (WaitForWork());
}

} // namespace

void Job::RunInline() const {
    Job job = *this; // The function may change its payload.
    const ProfileClock::time_point start = ProfileClock::now();
    job.Function(job.Payload);
    const ProfileClock::time_point end = ProfileClock::now();

    if (s_System.Threads > 0) {
        ThreadTotals& totals = s_System.Totals[std::max(t_Thread, 0)];
        totals.Nanoseconds.fetch_add((end - start).count(), std::memory_order_relaxed);
        totals.Jobs.fetch_add(1, std::memory_order_relaxed);
    }
    if (IsRecordingTrace()) RecordTraceEvent(job.Name ? job.Name : "Job", start, end);
    if (job.Counter) job.Counter->Decrement();
}

JobCounter::~JobCounter() {
    if (!IsDone()) Wait();
}

void JobCounter::Decrement() {
    // One job less, and a decrement in progress, which keeps a waiter from destroying the counter under us.
    const std::uint64_t before = m_Word.fetch_add(kOneRunning - 1, std::memory_order_acq_rel);
    std::vector<Job> continuations;
    if (static_cast<std::uint32_t>(before) == 1) {
        const std::scoped_lock lock(m_Mutex);
        continuations.swap(m_Continuations);
    }
    m_Word.fetch_sub(kOneRunning, std::memory_order_release);
    for (const Job& job : continuations) JobSystem::Submit(job);
}

void JobCounter::Wait() {
    for (int failures = 0; !IsDone();) {
        if (JobSystem::RunOneJob(t_Thread)) {
            failures = 0;
        } else if (++failures < 256) {
            Platform::PauseProcessor();
        } else {
            std::this_thread::yield();
        }
    }
}

void JobCounter::AddContinuation(const Job& job) {
    {
        const std::scoped_lock lock(m_Mutex);
        if (static_cast<std::uint32_t>(m_Word.load(std::memory_order_acquire)) != 0) {
            m_Continuations.push_back(job);
            return;
        }
    }
    JobSystem::Submit(job);
}

void JobSystem::Start(int workers) {
    if (s_System.Threads > 0) return;
    if (workers < 0) workers = DefaultWorkerCount();
    t_Thread = t_LastVictim = 0;
    s_System.Stop = false;
    if (workers == 0) return;

    s_System.Queues = std::make_unique<JobQueue[]>(static_cast<std::size_t>(workers) + 1);
    s_System.Totals = std::make_unique<ThreadTotals[]>(static_cast<std::size_t>(workers) + 1);
    s_System.Threads = workers + 1;
    for (int thread = 1; thread <= workers; ++thread) s_System.Workers.emplace_back(RunWorker, thread);
}

void JobSystem::Stop() {
    s_System.Stop = true;
    ++s_System.WakeCounter;
    s_System.WakeCounter.notify_all();
    for (std::thread& worker : s_System.Workers) {
        // A job that ends the program can't wait for itself.
        if (worker.get_id() == std::this_thread::get_id())
            worker.detach();
        else
            worker.join();
    }
    s_System.Workers.clear();
    s_System.Threads = 0;
}

void JobSystem::Submit(const Job& job, bool wake) {
    const bool hasQueue = t_Thread >= 0 && t_Thread < s_System.Threads;
    if (!hasQueue || !s_System.Queues[t_Thread].Push(job)) {
        job.RunInline();
        return;
    }
    if (wake && s_System.Sleeping > 0) {
        ++s_System.WakeCounter;
        s_System.WakeCounter.notify_one();
    }
}

void JobSystem::WakeAll() {
    if (s_System.Sleeping == 0) return;
    ++s_System.WakeCounter;
    s_System.WakeCounter.notify_all();
}

bool JobSystem::RunOneJob(int thread) {
    const std::optional<Job> job = FindJob(thread);
    if (job) job->RunInline();
    return job.has_value();
}

int JobSystem::ThreadCount() {
    return s_System.Threads;
}

int JobSystem::CurrentThread() {
    return t_Thread;
}

JobThreadStatistics JobSystem::Statistics(int thread) {
    if (thread < 0 || thread >= s_System.Threads) return {};
    const ThreadTotals& totals = s_System.Totals[thread];
    return {totals.Nanoseconds.load(std::memory_order_relaxed), totals.Jobs.load(std::memory_order_relaxed)};
}

int DefaultWorkerCount() {
    // Only the fastest kind of core: a frame waits for its slowest job.
    int best = 0, threads = 0;
    for (const Platform::ProcessorCore& core : Platform::ListProcessorCores()) {
        if (threads == 0 || core.EfficiencyClass > best) {
            best = core.EfficiencyClass;
            threads = 0;
        }
        if (core.EfficiencyClass == best) threads += core.Threads;
    }
    return (threads > 0 ? threads : Platform::LogicalProcessorCount()) - 1;
}

} // namespace Engine
