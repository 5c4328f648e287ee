#pragma once

#include "Core/JobSystem.h"
#include "Platform/System/Threads.h"

#include <algorithm>
#include <array>
#include <thread>

namespace Engine {

/// Calls of RunInSteps that don't ask for help, after one had to wait too long for it.
inline std::atomic<int> s_StepsWithoutHelp = 0;

inline constexpr int kMaxStepShares = 32; ///< With more, the caller works alone.

/// For work in many short steps, each of which needs what the step before it left. Calls body(step, share) for every
/// share of a step, on several threads at once, and begins the next step when all are done. A share mostly stays on one
/// thread, also from call to call, so what it works on stays in that core's cache. A thread that is late or busy
/// elsewhere costs nothing but its help. When the system takes threads away in the middle of their work, for it has
/// more of them than cores, the caller goes on alone for a while.
template <typename Body>
void RunInSteps(const char* name, int steps, int shares, const Body& body) {
    constexpr int kPatience = 100;   // Looks at a share before its owner's work is done for him,
    constexpr int kTooLong = 60'000; // and before the owner seems to be gone: a millisecond or two.
    constexpr int kCallsWithoutHelp = 100;
    const int leader = JobSystem::CurrentThread(), threads = JobSystem::ThreadCount();
    bool hasHelp = leader >= 0 && threads > 1;
    if (hasHelp && s_StepsWithoutHelp > 0) {
        --s_StepsWithoutHelp;
        hasHelp = false;
    }
    if (shares <= 1 || shares > kMaxStepShares || !hasHelp) {
        for (int step = 0; step < steps; ++step)
            for (int i = 0; i < shares; ++i) body(step, i);
        return;
    }

    struct alignas(64) Share {
        std::atomic<int> Taken = 0, Done = 0; ///< Steps.
        std::atomic<bool> HasOwner = false;

        bool Take(int step) { return Taken.compare_exchange_strong(step, step + 1, std::memory_order_relaxed); }
    };
    std::array<Share, kMaxStepShares> all;
    alignas(64) std::atomic<int> current = 0;
    std::atomic<bool> isAlone = false;
    const auto wait = [](int& looks) {
        if (++looks % 1024 == 0)
            std::this_thread::yield();
        else
            Platform::PauseProcessor();
    };

    const auto follow = [&] {
        if (JobSystem::CurrentThread() == leader) return; // He does what is left over anyway.
        int own = (JobSystem::CurrentThread() - leader + threads) % threads;
        if (own == 0 || own >= shares) own = 1;
        while (all[own].HasOwner.exchange(true)) own = own % (shares - 1) + 1;
        for (int step; (step = current.load(std::memory_order_acquire)) < steps && !isAlone;) {
            if (all[own].Take(step)) {
                body(step, own);
                all[own].Done.store(step + 1, std::memory_order_release);
            }
            for (int looks = 0; current.load(std::memory_order_relaxed) == step;) wait(looks);
        }
    };
    JobCounter counter(shares - 1);
    for (int i = 1; i < shares; ++i) JobSystem::Submit(Job::Make(name, &counter, [f = &follow] { (*f)(); }), false);
    JobSystem::WakeAll();

    for (int step = 0; step < steps; ++step) {
        body(step, 0);
        for (int i = 1; i < shares; ++i) {
            for (int looks = 0; all[i].Done.load(std::memory_order_acquire) <= step; wait(looks)) {
                if (looks == kTooLong) {
                    isAlone = true;
                    s_StepsWithoutHelp = kCallsWithoutHelp;
                }
                if ((all[i].HasOwner && !isAlone && looks < kPatience) || !all[i].Take(step)) continue;
                body(step, i);
                all[i].Done.store(step + 1, std::memory_order_relaxed);
            }
        }
        current.store(step + 1, std::memory_order_release);
    }
    counter.Wait();
}

} // namespace Engine
