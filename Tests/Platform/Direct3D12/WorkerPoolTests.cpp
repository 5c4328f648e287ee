#include "Platform/Direct3D12/WorkerPool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace SoftwareDevice {

// A worker that is late in a short job meets the next, longer one. Should it take a share of that for its own, an index
// is left out or done twice, and the caller waits for ever.
TEST(WorkerPool, DoesEveryIndexOnceWhenJobsFollowEachOtherClosely) {
    WorkerPool pool(8);
    for (std::uint32_t job = 0; job < 50'000; ++job) {
        const std::uint32_t count = job % 2 ? 100 : 2;
        std::atomic<std::uint32_t> calls = 0, sum = 0;
        pool.Run(count, 1, [&](std::uint32_t index, unsigned) {
            ++calls;
            sum += index;
        });
        ASSERT_EQ(calls, count) << "job " << job;
        ASSERT_EQ(sum, count * (count - 1) / 2) << "job " << job;
    }
}

// A guest comes and goes while jobs begin and end, and his own numbers aren't rounded as pixels are.
TEST(WorkerPool, LetsWhoeverWaitsHelp) {
    WorkerPool pool(3);
    for (int round = 0; round < 2'000; ++round) {
        std::atomic<std::uint32_t> calls = 0;
        std::atomic<bool> isDone = false;
        std::thread caller([&] {
            for (int job = 0; job < 3; ++job)
                pool.Run(50, 1, [&](std::uint32_t, unsigned worker) {
                    EXPECT_LT(worker, pool.GetWorkerCount());
                    ++calls;
                });
            isDone = true;
        });
        while (!isDone) pool.HelpUntil([&] { return isDone.load(); });
        caller.join();
        ASSERT_EQ(calls, 150u);
    }
    volatile float tiny = 1e-39f;
    EXPECT_GT(tiny * 1.0f, 0.0f);
}

// Rays wait inside a job for the structure that is built beside it: some worker has to see to that first.
TEST(WorkerPool, BeginsWhatIsDoneAsideBeforeTheNextJob) {
    for (const unsigned threads : {1u, 2u, 3u, 8u}) {
        WorkerPool pool(threads);
        for (int round = 0; round < 2'000; ++round) {
            std::atomic<bool> isBuilt = false;
            std::atomic<std::uint32_t> calls = 0;
            pool.RunAside([&] { isBuilt = true; });
            pool.Run(20, 1, [&](std::uint32_t, unsigned) {
                while (!isBuilt) std::this_thread::yield();
                ++calls;
            });
            ASSERT_EQ(calls, 20u);
        }
    }
}

TEST(WorkerPool, DoesAsideWhatTheJobOfAnotherQueueWaitsFor) {
    WorkerPool pool(3);
    std::atomic<bool> hasBegun = false, isBuilt = false;
    std::thread other([&] {
        while (!hasBegun) std::this_thread::yield();
        pool.RunAside([&] { isBuilt = true; });
    });
    pool.Run(20, 1, [&](std::uint32_t, unsigned) {
        hasBegun = true;
        while (!isBuilt) std::this_thread::yield();
    });
    other.join();
}

} // namespace SoftwareDevice
