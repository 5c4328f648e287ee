#pragma once

#include <cstddef>
#include <functional>

namespace Engine {

/// Calls body(i) for every i below the count and returns when all are done. Unlike the loop of the core it also runs on
/// several cores when a thread of its own asks, such as the one that loads models, and then leaves the frame its due.
/// A body must not throw.
void ParallelFor(std::size_t count, const std::function<void(std::size_t)>& body, const char* jobName);

} // namespace Engine
