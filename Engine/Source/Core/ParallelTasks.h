#pragma once

#include <cstddef>
#include <functional>

namespace Engine {

/// Calls body(i) for every i below the count and returns when all are done. For a few large tasks; Core/ParallelFor.h
/// is for many small ones. It also takes several cores when a thread outside the job system asks, such as the one that
/// loads models, and then leaves the frame its due. A body must not throw.
void ParallelTasks(std::size_t count, const std::function<void(std::size_t)>& body, const char* jobName);

} // namespace Engine
