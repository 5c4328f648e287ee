/*
 * Hands out task numbers one by one. A thread of the job system passes the work to ParallelFor in
 * pieces of one; another thread starts helpers for this call and works beside them.
 */
#include "Core/ParallelTasks.h"

#include "Core/ParallelFor.h"
#include "Platform/System/Threads.h"

#include <algorithm>
#include <atomic>
#include <thread>
#include <vector>

namespace Engine {

void ParallelTasks(std::size_t count, const std::function<void(std::size_t)>& body, const char* jobName) {
    if (JobSystem::CurrentThread() >= 0)
        return ParallelFor(jobName, static_cast<int>(count), 1,
                           [&body](int i, int) { body(static_cast<std::size_t>(i)); });

    std::atomic<std::size_t> next = 0;
    const auto run = [&] {
        for (std::size_t i; (i = next++) < count;) body(i);
    };
    const std::size_t threads = std::min<std::size_t>(std::max(std::thread::hardware_concurrency(), 2u) - 1, count);
    // Destroying the vector joins the helpers. It is declared after the counter and the lambda
    // they use, so it goes first.
    std::vector<std::jthread> helpers;
    for (std::size_t i = 1; i < threads; ++i)
        helpers.emplace_back([&run, jobName] {
            Platform::BeginThread(jobName);
            Platform::SetThreadPriority(Platform::ThreadPriority::Background);
            run();
        });
    run();
}

} // namespace Engine
