#include "Core/JobSystem.h"

#include "Core/Profile.h"
#include "Platform/System/Processor.h"
#include "Platform/System/Threads.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <memory>
#include <thread>

namespace Engine {

namespace {

constexpr std::int64_t kRingSize = 4096;
constexpr int kSpinRounds = 64;
constexpr ProfileClock::duration kSpinTime = std::chrono::microseconds(200);
constexpr ProfileClock::duration kTinyJob = std::chrono::nanoseconds(200);
constexpr int kTinyJobPauses = 256;
constexpr std::uint64_t kHasContinuations = 1ull << 32; ///< In a counter's word.

/// One thread's jobs. The owner adds and takes at the bottom, thieves take at the top.
class JobQueue {
public:
    bool HasWork() const { return m_Top.load() < m_Bottom.load(); }

    bool Push(const Job& job) {
        const std::int64_t bottom = m_Bottom.load(std::memory_order_relaxed);
        // Thieves keep the top busy, so it is looked up again only when the queue seems full.
        if (bottom - m_KnownTop >= kRingSize) {
            m_KnownTop = m_Top.load(std::memory_order_acquire);
            if (bottom - m_KnownTop >= kRingSize) return false;
        }
        m_Slots[bottom % kRingSize].Store(job);
        m_Bottom.store(bottom + 1, std::memory_order_release);
        return true;
    }

    bool Pop(Job& job) {
        const std::int64_t bottom = m_Bottom.load(std::memory_order_relaxed) - 1;
        m_Bottom.store(bottom);
        std::int64_t top = m_Top.load();
        if (bottom < top) {
            m_Bottom.store(bottom + 1, std::memory_order_relaxed);
            return false;
        }
        job = m_Slots[bottom % kRingSize].Load();
        if (bottom > top) return true;

        // The last job may go to a thief at this moment.
        const bool isOurs = m_Top.compare_exchange_strong(top, top + 1);
        m_Bottom.store(bottom + 1, std::memory_order_relaxed);
        return isOurs;
    }

    bool Steal(Job& job) {
        std::int64_t top = m_Top.load();
        if (top >= m_Bottom.load()) return false;
        job = m_Slots[top % kRingSize].Load();
        return m_Top.compare_exchange_strong(top, top + 1);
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
    std::int64_t m_KnownTop = 0; ///< The owner's last look at the top.
    alignas(64) std::array<Slot, kRingSize> m_Slots;
};

struct alignas(64) ThreadTotals {
    std::atomic<std::int64_t> Nanoseconds = 0;
    std::atomic<std::int32_t> Jobs = 0;

    JobThreadStatistics Read() const {
        return {Nanoseconds.load(std::memory_order_relaxed), Jobs.load(std::memory_order_relaxed)};
    }
    void Add(std::int64_t nanoseconds, bool isAlone) {
        constexpr auto kOrder = std::memory_order_relaxed;
        if (isAlone) {
            Nanoseconds.store(Nanoseconds.load(kOrder) + nanoseconds, kOrder);
            Jobs.store(Jobs.load(kOrder) + 1, kOrder);
        } else {
            Nanoseconds.fetch_add(nanoseconds, kOrder);
            Jobs.fetch_add(1, kOrder);
        }
    }
};

struct System {
    std::atomic<int> Threads = 0; ///< Workers and the starting thread; 0 without workers.
    std::unique_ptr<JobQueue[]> Queues;
    std::unique_ptr<ThreadTotals[]> Totals;
    std::vector<std::thread> Workers;

    alignas(64) std::atomic<int> Sleeping = 0;
    std::atomic<int> WakeCounter = 0; ///< What sleeping workers wait on.
    std::atomic<bool> Stop = false;
    std::atomic<bool> NeedsBarriers = false; ///< The system can't flush the writes of all threads.

    ~System() { JobSystem::Stop(); }
};

System s_System;
thread_local int t_Thread = -1;
thread_local int t_LastVictim = 0;
thread_local bool t_StoleTinyJob = false;

bool AnyWork() {
    return std::any_of(s_System.Queues.get(), s_System.Queues.get() + s_System.Threads,
                       [](const JobQueue& queue) { return queue.HasWork(); });
}

bool FindJob(int thread, Job& job, bool& isStolen) {
    const int threads = s_System.Threads;
    if (thread >= 0 && thread < threads && s_System.Queues[thread].Pop(job)) return true;
    for (int i = 0; i < threads; ++i) {
        const int victim = (i + t_LastVictim) % threads;
        if (victim == thread || !s_System.Queues[victim].Steal(job)) continue;
        t_LastVictim = victim;
        return isStolen = true;
    }
    return false;
}

// The function may change the payload.
ProfileClock::duration Run(Job& job) {
    const ProfileClock::time_point start = ProfileClock::now();
    job.Function(job.Payload);
    const ProfileClock::time_point end = ProfileClock::now();

    // A thread of the job system is alone with its totals; all others share one more.
    if (const int threads = s_System.Threads; threads > 0) {
        ThreadTotals& totals = s_System.Totals[t_Thread >= 0 && t_Thread < threads ? t_Thread : threads];
        totals.Add((end - start).count(), t_Thread >= 0);
    }
    if (IsRecordingTrace()) RecordTraceEvent(job.Name ? job.Name : "Job", start, end);
    if (job.Counter) job.Counter->Decrement();
    return end - start;
}

// Called after submitting.
bool AnySleeping() {
    if (s_System.NeedsBarriers.load(std::memory_order_relaxed)) return s_System.Sleeping.fetch_add(0) > 0;
    std::atomic_signal_fence(std::memory_order_seq_cst);
    return s_System.Sleeping.load(std::memory_order_relaxed) > 0;
}

// Spins for a while, then sleeps until someone submits a job. False when the system stops.
bool WaitForWork() {
    const ProfileClock::time_point start = ProfileClock::now();
    do {
        for (int i = 0; i < kSpinRounds; ++i) Platform::PauseProcessor();
        if (AnyWork()) return true;
        // Where pictures are drawn on the processor, somebody else has better use for this core.
        std::this_thread::yield();
    } while (ProfileClock::now() - start < kSpinTime);
    if (s_System.Stop) return false;

    // Whoever submits a job after the last look finds this worker counted as sleeping and changes the counter.
    // Submitting has no barrier between the two, for it must be quick: the one here serves all threads.
    ++s_System.Sleeping;
    if (!s_System.NeedsBarriers) Platform::FlushProcessWriteBuffers();
    const int counter = s_System.WakeCounter;
    if (!AnyWork() && !s_System.Stop) s_System.WakeCounter.wait(counter);
    --s_System.Sleeping;
    return true;
}

void RunWorker(int thread) {
    t_Thread = t_LastVictim = thread;
    Platform::BeginThread(fmt::format("Job worker {}", thread));
    do {
        while (JobSystem::RunOneJob(thread)) {
            // A job that takes less time than its theft is done sooner by its owner, whom every thief delays.
            for (int i = 0; t_StoleTinyJob && i < kTinyJobPauses; ++i) Platform::PauseProcessor();
        }
    } while (WaitForWork());
}

} // namespace

void Job::RunInline() const {
    Job job = *this;
    Run(job);
}

JobCounter::~JobCounter() {
    if (!IsDone()) Wait();
}

void JobCounter::Decrement() {
    // Without continuations the counter may be gone from this moment on.
    if (m_Word.fetch_sub(1, std::memory_order_acq_rel) != kHasContinuations + 1) return;

    // The bit keeps a waiter from destroying the counter until it is cleared.
    std::vector<Job> continuations;
    {
        const std::scoped_lock lock(m_Mutex);
        continuations.swap(m_Continuations);
    }
    m_Word.fetch_sub(kHasContinuations, std::memory_order_release);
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
        const std::uint64_t before = m_Word.fetch_or(kHasContinuations, std::memory_order_acq_rel);
        if (before % kHasContinuations != 0) {
            m_Continuations.push_back(job);
            return;
        }
        // The batch is done already. A bit that was set belongs to the thread that finished it.
        if (before == 0) m_Word.fetch_sub(kHasContinuations, std::memory_order_release);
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
    s_System.Totals = std::make_unique<ThreadTotals[]>(static_cast<std::size_t>(workers) + 2);
    s_System.NeedsBarriers = !Platform::FlushProcessWriteBuffers();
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
    if (wake && AnySleeping()) {
        ++s_System.WakeCounter;
        s_System.WakeCounter.notify_one();
    }
}

void JobSystem::WakeAll() {
    if (!AnySleeping()) return;
    ++s_System.WakeCounter;
    s_System.WakeCounter.notify_all();
}

bool JobSystem::RunOneJob(int thread) {
    Job job;
    bool isStolen = false;
    if (!FindJob(thread, job, isStolen)) return false;
    t_StoleTinyJob = Run(job) < kTinyJob && isStolen;
    return true;
}

int JobSystem::ThreadCount() {
    return s_System.Threads;
}

int JobSystem::CurrentThread() {
    return t_Thread;
}

JobThreadStatistics JobSystem::Statistics(int thread) {
    if (thread < 0 || thread >= s_System.Threads) return {};
    JobThreadStatistics statistics = s_System.Totals[thread].Read();
    if (thread == 0) {
        // Jobs on threads outside the job system count here.
        const JobThreadStatistics others = s_System.Totals[s_System.Threads].Read();
        statistics.Nanoseconds += others.Nanoseconds;
        statistics.Jobs += others.Jobs;
    }
    return statistics;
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
