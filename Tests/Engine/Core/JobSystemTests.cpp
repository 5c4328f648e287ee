/*
 * Runs the job system and the loops built on it (ParallelFor, ParallelTasks, RunInSteps) with zero
 * to seven workers and compares the results with known totals. The system is shared by the whole
 * process, so a test starts it with the worker count it needs, and the fixture stops it
 * afterwards. Jobs capture local variables by reference and report to a JobCounter, which is built
 * with the number of jobs it waits for. Waiting on that counter before leaving the scope is
 * therefore what keeps the locals valid while jobs run.
 */
#include "Core/JobSystem.h"
#include "Core/ParallelFor.h"
#include "Core/ParallelTasks.h"
#include "Core/Steps.h"

#include <gtest/gtest.h>

#include <numeric>
#include <thread>

namespace Engine {
namespace {

struct JobSystemTest : testing::Test {
    // Runs after a failed ASSERT too, so the next test can start anew. Some tests have already
    // stopped the system by then, so a second Stop has to be harmless.
    void TearDown() override { JobSystem::Stop(); }
};

TEST_F(JobSystemTest, WithoutWorkersEveryJobRunsAtOnce) {
    JobSystem::Start(0);
    EXPECT_EQ(JobSystem::ThreadCount(), 0);
    EXPECT_EQ(JobSystem::CurrentThread(), 0);
    int runs = 0;
    JobCounter counter(1);
    // Submit has run the job by the time it returns, so a plain int is enough and nobody waits on
    // the counter.
    JobSystem::Submit(Job::Make("Test", &counter, [&runs] { ++runs; }));
    EXPECT_EQ(runs, 1);
    EXPECT_TRUE(counter.IsDone());

    std::vector<std::size_t> order;
    ParallelTasks(
        4, [&order](std::size_t i) { order.push_back(i); }, "Test");
    EXPECT_EQ(order, (std::vector<std::size_t>{0, 1, 2, 3}));
}

TEST_F(JobSystemTest, EveryJobRunsOnceAndTheContinuationFollowsTheLast) {
    JobSystem::Start(3);
    for (int round = 0; round < 300; ++round) {
        // The -1 tells a continuation that didn't run from one that ran and saw 0.
        std::atomic<int> runs = 0, seenByContinuation = -1;
        JobCounter after(1);
        {
            // This counter dies at the end of the block, while the continuation reports to the
            // outer one, which has to live until after.Wait().
            JobCounter counter(100);
            // Added before the first Submit, because the counter can't reach zero until its 100
            // jobs are done.
            counter.AddContinuation(Job::Make("After", &after, [&] { seenByContinuation = runs.load(); }));
            for (int i = 0; i < 100; ++i) JobSystem::Submit(Job::Make("Test", &counter, [&runs] { ++runs; }), i % 2);
            counter.Wait();
        }
        after.Wait();
        ASSERT_EQ(runs, 100);
        ASSERT_EQ(seenByContinuation, 100);
    }
}

TEST_F(JobSystemTest, AFullQueueAndForeignThreadsRunJobsThemselves) {
    JobSystem::Start(1);
    // Keep the worker busy, so that nobody empties the queue.
    std::atomic<bool> isBusy = false, release = false;
    // 4097 is the 4096 jobs that fill the queue plus the one that finds no room. The job from the
    // foreign thread has no counter.
    JobCounter blocker(1), counter(4097);
    JobSystem::Submit(Job::Make("Blocker", &blocker, [&] {
        isBusy = true;
        while (!release) std::this_thread::yield();
    }));
    while (!isBusy) std::this_thread::yield();

    std::atomic<int> runs = 0;
    const auto job = [&runs] { ++runs; };
    // With the one worker spinning in the blocker, these jobs stay queued and runs stays 0. The
    // next Submit finds the queue full and runs its job on this thread before it returns, which
    // makes runs 1.
    for (int i = 0; i < 4096; ++i) JobSystem::Submit(Job::Make("Test", &counter, job), false);
    EXPECT_EQ(runs, 0);
    JobSystem::Submit(Job::Make("Test", &counter, job), false);
    EXPECT_EQ(runs, 1);

    std::thread([&] {
        EXPECT_EQ(JobSystem::CurrentThread(), -1);
        JobSystem::Submit(Job::Make("Test", nullptr, job));
        EXPECT_EQ(runs, 2);
    }).join();

    // Has to come before the waits: the blocker can't finish until it sees this flag.
    release = true;
    counter.Wait();
    blocker.Wait();
    EXPECT_EQ(runs, 4098);
    // The blocker, 4097 counted jobs and the foreign one make 4099. Which of the two threads ran
    // how many is open, so their sum is compared.
    EXPECT_EQ(JobSystem::Statistics(0).Jobs + JobSystem::Statistics(1).Jobs, 4099);
}

TEST_F(JobSystemTest, JobsMaySubmitJobsAndWaitForThem) {
    JobSystem::Start(3);
    struct Sum {
        // Hands the lower half to a job and sums the upper half itself. The job writes into this
        // call's frame, so the Wait must come before the return. Halving 60'000 eleven times
        // leaves 2048 pieces of 29 or 30 numbers, and far more calls wait than there are threads,
        // so a waiting thread has to run other jobs meanwhile.
        static int Of(int first, int last) {
            if (last - first < 50) {
                int sum = 0;
                for (int i = first; i < last; ++i) sum += i;
                return sum;
            }
            const int middle = (first + last) / 2;
            int low = 0;
            JobCounter counter(1);
            JobSystem::Submit(Job::Make("Half", &counter, [=, &low] { low = Of(first, middle); }));
            const int high = Of(middle, last);
            counter.Wait();
            return low + high;
        }
    };
    // 60'000 * 59'999 / 2, which still fits an int.
    EXPECT_EQ(Sum::Of(0, 60'000), 1'799'970'000);
}

TEST_F(JobSystemTest, ParallelForCoversTheRangeOnceWithAnyNumberOfWorkers) {
    for (const int workers : {0, 1, 7}) {
        JobSystem::Start(workers);
        // No range at all, less than one batch, exactly one batch, and a hundred batches with one
        // left over.
        for (const int count : {0, 1, 10, 1001}) {
            // Plain ints do without locking, because an index belongs to one batch only.
            std::vector<int> visits(static_cast<std::size_t>(count), 0);
            ParallelFor("Test", count, 10, [&](int first, int last) {
                EXPECT_LE(last - first, 10);
                for (int i = first; i < last; ++i) ++visits[static_cast<std::size_t>(i)];
            });
            EXPECT_EQ(std::accumulate(visits.begin(), visits.end(), 0), count);
            EXPECT_TRUE(std::all_of(visits.begin(), visits.end(), [](int n) { return n == 1; }));
        }
        JobSystem::Stop();
    }
}

TEST_F(JobSystemTest, ParallelForThrowsOnItsCallerWhenAllIsDone) {
    JobSystem::Start(3);
    for (int round = 0; round < 100; ++round) {
        std::atomic<int> done = 0;
        // In a round 8 of the 64 batches throw, and the caller gets one exception. The other 56
        // must have run by then, as done is read right after it.
        EXPECT_THROW(ParallelFor("Test", 64, 1,
                                 [&](int first, int) {
                                     if (first % 8 == round % 8) throw std::runtime_error("lost");
                                     ++done;
                                 }),
                     std::runtime_error);
        EXPECT_EQ(done, 56);
    }
}

TEST_F(JobSystemTest, EveryStepSeesAllThatTheStepBeforeItLeft) {
    constexpr int kSteps = 200;
    const auto run = [](int shares) {
        // Each share takes over from its neighbours, so a step too early or too late shows at the end.
        std::vector<std::uint32_t> now(static_cast<std::size_t>(shares)), next(now.size());
        std::iota(now.begin(), now.end(), 1u);
        // The number of steps is even, so the last one, 399, is odd and writes to now, which is
        // what run returns.
        RunInSteps("Test", 2 * kSteps, shares, [&](int step, int share) {
            const auto i = static_cast<std::size_t>(share);
            auto& from = step % 2 ? next : now;
            auto& to = step % 2 ? now : next;
            // Unsigned numbers wrap around, so the result is defined however large it grows. With
            // five shares, share 0 gets 31 * 1 + 2 + 7 * 5 = 68 in the first step.
            to[i] = 31 * from[i] + from[(i + 1) % from.size()] + 7 * from[(i + from.size() - 1) % from.size()];
        });
        return now;
    };
    constexpr int kShares[] = {1, 2, 5, 8, 12, 40};
    std::vector<std::vector<std::uint32_t>> expected;
    // Worked out before the first Start, as the reference for all worker counts.
    for (const int shares : kShares) expected.push_back(run(shares));
    for (const int workers : {0, 1, 7}) {
        JobSystem::Start(workers);
        for (std::size_t i = 0; i < std::size(kShares); ++i) {
            for (int round = 0; round < 20; ++round) ASSERT_EQ(run(kShares[i]), expected[i]) << kShares[i];
            std::thread([&] { EXPECT_EQ(run(kShares[i]), expected[i]); }).join();

            // From several jobs at once, which leave nobody to help.
            JobCounter counter(16);
            std::atomic<int> right = 0;
            for (int job = 0; job < 16; ++job)
                JobSystem::Submit(Job::Make("Test", &counter, [&, i] { right += run(kShares[i]) == expected[i]; }));
            counter.Wait();
            EXPECT_EQ(right, 16);
        }
        JobSystem::Stop();
    }
}

TEST_F(JobSystemTest, ForeignHelpersLeaveTheLeaderHisShare) {
    JobSystem::Start(1);
    std::atomic<int> visits = 0;
    JobCounter counter(1);
    // The worker leads these three steps. The sleep in share 0 keeps them going long enough for
    // another thread to join in.
    JobSystem::Submit(Job::Make("Test", &counter, [&] {
        RunInSteps("Test", 3, 2, [&](int, int share) {
            if (share > 0) return;
            ++visits;
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        });
    }));
    while (visits == 0) std::this_thread::yield();
    // The main thread has seen the first visit, so the worker is already leading when this foreign
    // thread begins to wait. Share 0 must still run once in each of the three steps.
    std::thread([&] { counter.Wait(); }).join();
    EXPECT_EQ(visits, 3);
    JobSystem::Stop();
}

} // namespace
} // namespace Engine
