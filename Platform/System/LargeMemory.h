#pragma once

#include <cstddef>

namespace Platform {

/// Has the system hand this memory over in large pages when it is first written. In small ones, taking many megabytes
/// costs more than filling them.
void UseLargePages(void* memory, std::size_t size);

/// Makes room in a string or vector that is about to be filled with a lot.
template <typename Container>
void ReserveLarge(Container& container, std::size_t count) {
    container.reserve(count);
    UseLargePages(container.data(), count * sizeof(typename Container::value_type));
}

} // namespace Platform
