#include "Platform/Direct3D12/WorkerPool.h"

#include "Platform/System/Processor.h"
#include "Platform/System/Threads.h"

#include <algorithm>
#include <chrono>
#include <immintrin.h>
#include <utility>

namespace SoftwareDevice {

namespace {

/// How long a thread looks for the next job before it goes to sleep, from which it may take as long to wake: jobs of
/// one frame follow each other closely. After a while it lets others have the core in between.
constexpr auto kSpinTime = std::chrono::microseconds(400), kGreedyTime = std::chrono::microseconds(40);

template <typename Condition>
bool SpinUntil(const Condition& condition) {
    const auto start = std::chrono::steady_clock::now();
    for (auto spent = start - start; spent < kSpinTime; spent = std::chrono::steady_clock::now() - start) {
        if (spent > kGreedyTime) std::this_thread::yield();
        for (int i = 0; i < 64; ++i) {
            if (condition()) return true;
            Platform::PauseProcessor();
        }
    }
    return false;
}

} // namespace

void FlushDenormals() {
    _mm_setcsr(_mm_getcsr() | 0x8040);
}

WorkerPool::WorkerPool(unsigned threads) {
    if (threads == 0) threads = unsigned(Platform::LogicalProcessorCount());
    m_Bands = std::vector<Band>(threads);
    for (unsigned i = 1; i + 1 < threads; ++i) m_Threads.emplace_back([this, i] { ThreadMain(i); });
}

WorkerPool::~WorkerPool() {
    m_Stop = true;
    ++m_Job;
    m_Job.notify_all();
    for (std::thread& thread : m_Threads) thread.join();
}

void WorkerPool::RunErased(std::uint32_t count, std::uint32_t grain, const void* context, Function function) {
    if (count == 0) return;
    if (count <= grain || m_Bands.size() == 1) {
        for (std::uint32_t i = 0; i < count; ++i) function(context, i, 0);
        return;
    }

    std::lock_guard lock(m_Caller);
    const std::uint32_t job = m_Job.load(std::memory_order_relaxed) + 1;
    // A worker that is late in the last job may not take the new count for its own: its share is gone first.
    for (Band& band : m_Bands) band.Taken.store(std::uint64_t(job) << 32 | 0xFFFFFFFF, std::memory_order_release);
    m_Done.store(0, std::memory_order_relaxed);
    m_Count.store(count, std::memory_order_release);
    m_Grain.store(grain, std::memory_order_relaxed);
    m_Context.store(context, std::memory_order_relaxed);
    m_Function.store(function, std::memory_order_relaxed);
    for (Band& band : m_Bands) band.Taken.store(std::uint64_t(job) << 32, std::memory_order_release);
    // Not a plain release: notify_all looks for sleepers, and must not do so before the new number can be seen.
    m_Job.store(job, std::memory_order_seq_cst);
    m_Job.notify_all();

    Help(job, 0);
    const auto finished = [&] { return m_Done.load(std::memory_order_acquire) == count; };
    while (!SpinUntil(finished)) {
        const std::uint32_t done = m_Done.load(std::memory_order_acquire);
        if (done != count) m_Done.wait(done, std::memory_order_acquire);
    }
}

void WorkerPool::HelpUntil(const std::function<bool()>& condition) {
    const std::unique_lock guest(m_Guest, std::try_to_lock);
    if (!guest || m_Bands.size() == 1) return;
    const unsigned control = _mm_getcsr();
    FlushDenormals();
    std::uint32_t seen = m_Job.load(std::memory_order_relaxed) - 1; // it may have just begun
    const auto isCalled = [&] { return condition() || m_Job.load(std::memory_order_acquire) != seen; };
    while (SpinUntil(isCalled) && !condition()) {
        seen = m_Job.load(std::memory_order_acquire);
        Help(seen, GetWorkerCount() - 1);
    }
    _mm_setcsr(control);
}

void WorkerPool::RunAside(std::function<void()> work) {
    {
        // The job of another caller may wait for this very work.
        const std::unique_lock caller(m_Caller, std::try_to_lock);
        std::lock_guard lock(m_AsideMutex);
        if (caller && !m_Threads.empty() && !m_HasAside) {
            m_Aside = std::exchange(work, {});
            m_HasAside = true;
            // A job without shares calls the workers. They look here before they take any of the next.
            m_Job.store(m_Job.load(std::memory_order_relaxed) + 1, std::memory_order_seq_cst);
        }
    }
    m_Job.notify_all();
    if (work) work();
}

void WorkerPool::DoAside() {
    std::unique_lock lock(m_AsideMutex);
    if (!m_HasAside.exchange(false)) return;
    const auto work = std::exchange(m_Aside, {});
    lock.unlock();
    work();
}

void WorkerPool::Help(std::uint32_t job, unsigned worker) {
    std::uint32_t done = 0;
    while (const std::uint32_t size = DoShare(worker, job, worker)) done += size;
    while (true) {
        unsigned fullest = 0;
        std::uint32_t most = 0;
        for (unsigned band = 0; band < m_Bands.size(); ++band)
            if (const std::uint32_t left = CountLeft(band, job); left > most) fullest = band, most = left;
        if (most == 0) break;
        done += DoShare(fullest, job, worker);
    }
    if (done == 0) return;
    // All workers want this word: each says once what it has done. Until then the job can't end.
    const std::uint32_t count = m_Count.load(std::memory_order_relaxed);
    if (m_Done.fetch_add(done, std::memory_order_acq_rel) + done == count) m_Done.notify_all();
}

std::uint32_t WorkerPool::CountLeft(unsigned band, std::uint32_t job) const {
    const std::uint64_t taken = m_Bands[band].Taken.load(std::memory_order_acquire);
    const std::uint32_t size = SizeOf(band, m_Count.load(std::memory_order_relaxed));
    return std::uint32_t(taken >> 32) == job ? size - std::min(std::uint32_t(taken), size) : 0;
}

std::uint32_t WorkerPool::DoShare(unsigned band, std::uint32_t job, unsigned worker) {
    std::uint64_t taken = m_Bands[band].Taken.load(std::memory_order_acquire);
    std::uint32_t count, grain, left;
    do {
        count = m_Count.load(std::memory_order_acquire);
        grain = m_Grain.load(std::memory_order_relaxed);
        const std::uint32_t size = SizeOf(band, count);
        if (std::uint32_t(taken >> 32) != job || std::uint32_t(taken) >= size) return 0;
        left = size - std::uint32_t(taken);
    } while (!m_Bands[band].Taken.compare_exchange_weak(taken, taken + grain, std::memory_order_acq_rel));

    // The job can't end before this share is counted, so its other members are stable from here on.
    const Function function = m_Function.load(std::memory_order_relaxed);
    const void* context = m_Context.load(std::memory_order_relaxed);
    const std::uint32_t end = BeginOf(band, count) + left, size = std::min(grain, left);
    for (std::uint32_t i = end - size; i < end; ++i) function(context, i, worker);
    return size;
}

void WorkerPool::ThreadMain(unsigned worker) {
    Platform::BeginThread("Draw " + std::to_string(worker));
    FlushDenormals();
    std::uint32_t seen = 0;
    while (true) {
        const auto changed = [&] { return m_Job.load(std::memory_order_acquire) != seen; };
        if (!SpinUntil(changed)) m_Job.wait(seen, std::memory_order_acquire);
        if (m_Stop) return;
        seen = m_Job.load(std::memory_order_acquire);
        if (m_HasAside) DoAside();
        Help(seen, worker);
    }
}

} // namespace SoftwareDevice
