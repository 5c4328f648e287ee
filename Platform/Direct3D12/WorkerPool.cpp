#include "Platform/Direct3D12/WorkerPool.h"

#include "Platform/System/Processor.h"
#include "Platform/System/Threads.h"

#include <algorithm>
#include <chrono>
#include <immintrin.h>

namespace SoftwareDevice {

namespace {

/// How long a thread looks for the next job before it goes to sleep: jobs of one frame follow each other closely.
constexpr auto kSpinTime = std::chrono::microseconds(40);

template <typename Condition>
bool SpinUntil(const Condition& condition) {
    const auto end = std::chrono::steady_clock::now() + kSpinTime;
    do {
        for (int i = 0; i < 64; ++i) {
            if (condition()) return true;
            Platform::PauseProcessor();
        }
    } while (std::chrono::steady_clock::now() < end);
    return false;
}

} // namespace

void FlushDenormals() {
    _mm_setcsr(_mm_getcsr() | 0x8040);
}

WorkerPool::WorkerPool(unsigned threads) {
    if (threads == 0) threads = unsigned(Platform::LogicalProcessorCount());
    m_Bands = std::vector<Band>(threads);
    for (unsigned i = 1; i < threads; ++i) m_Threads.emplace_back([this, i] { ThreadMain(i); });
}

WorkerPool::~WorkerPool() {
    m_Stop = true;
    ++m_Job;
    m_Job.notify_all();
    for (std::thread& thread : m_Threads) thread.join();
}

void WorkerPool::RunErased(std::uint32_t count, std::uint32_t grain, const void* context, Function function) {
    if (count == 0) return;
    if (count <= grain || m_Threads.empty()) {
        for (std::uint32_t i = 0; i < count; ++i) function(context, i, 0);
        return;
    }

    std::lock_guard lock(m_Caller);
    const std::uint32_t job = m_Job.load(std::memory_order_relaxed) + 1;
    // A worker that is late in the last job may not take the new count for its own: its share is gone first.
    for (Band& band : m_Bands) band.Next.store(std::uint64_t(job) << 32 | 0xFFFFFFFF, std::memory_order_release);
    m_Done.store(0, std::memory_order_relaxed);
    m_Count.store(count, std::memory_order_release);
    m_Grain.store(grain, std::memory_order_relaxed);
    m_Context.store(context, std::memory_order_relaxed);
    m_Function.store(function, std::memory_order_relaxed);
    for (unsigned i = 0; i < m_Bands.size(); ++i)
        m_Bands[i].Next.store(std::uint64_t(job) << 32 | BeginOf(i, count), std::memory_order_release);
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

void WorkerPool::Help(std::uint32_t job, unsigned worker) {
    const auto bands = unsigned(m_Bands.size());
    for (unsigned i = 0; i < bands; ++i) TakeFrom((worker + i) % bands, job, worker);
}

void WorkerPool::TakeFrom(unsigned band, std::uint32_t job, unsigned worker) {
    std::atomic<std::uint64_t>& free = m_Bands[band].Next;
    std::uint64_t next = free.load(std::memory_order_acquire);
    while (true) {
        const std::uint32_t last = BeginOf(band + 1, m_Count.load(std::memory_order_acquire));
        const std::uint32_t grain = m_Grain.load(std::memory_order_relaxed);
        const std::uint32_t first = std::uint32_t(next);
        if (std::uint32_t(next >> 32) != job || first >= last) return;
        if (!free.compare_exchange_weak(next, next + grain, std::memory_order_acq_rel)) continue;

        // The job can't end before this share is done, so its other members are stable from here on.
        const Function function = m_Function.load(std::memory_order_relaxed);
        const void* context = m_Context.load(std::memory_order_relaxed);
        const std::uint32_t end = std::min(first + grain, last), count = m_Count.load(std::memory_order_relaxed);
        for (std::uint32_t i = first; i < end; ++i) function(context, i, worker);
        if (m_Done.fetch_add(end - first, std::memory_order_acq_rel) + (end - first) == count) m_Done.notify_all();
        next = free.load(std::memory_order_acquire);
    }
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
        Help(seen, worker);
    }
}

} // namespace SoftwareDevice
