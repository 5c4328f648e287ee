#pragma once

#include "Core/JobSystem.h"

#include <algorithm>
#include <exception>

namespace Engine {

/// Calls body(first, end) over [0, count) in pieces of `grain`, on all workers and the calling thread, and returns when
/// every piece is done. The pieces are the same for any number of workers, so a body that writes only to its own range
/// gives the same result on every machine. What a piece throws reaches the caller once the others are done.
template <typename Body>
void ParallelFor(const char* name, int count, int grain, const Body& body) {
    grain = std::max(grain, 1);
    const int pieces = (count + grain - 1) / grain;
    const int threads = std::min(JobSystem::ThreadCount(), pieces);
    if (threads <= 1) {
        for (int first = 0; first < count; first += grain) body(first, std::min(first + grain, count));
        return;
    }

    struct Shared {
        const Body& Function;
        std::atomic<int> Next;
        int Count, Grain;
        std::atomic<bool> HasFailed = false;
        std::exception_ptr Error = nullptr; ///< The first.

        void Run() {
            for (int first; (first = Next.fetch_add(Grain, std::memory_order_relaxed)) < Count;) {
                try {
                    Function(first, std::min(first + Grain, Count));
                } catch (...) {
                    if (!HasFailed.exchange(true)) Error = std::current_exception();
                }
            }
        }
    } shared{body, 0, count, grain};

    JobCounter counter(threads - 1);
    for (int i = 1; i < threads; ++i) JobSystem::Submit(Job::Make(name, &counter, [s = &shared] { s->Run(); }), false);
    JobSystem::WakeAll();
    shared.Run();
    counter.Wait();
    if (shared.Error) std::rethrow_exception(shared.Error);
}

} // namespace Engine
