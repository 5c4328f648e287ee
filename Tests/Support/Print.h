#pragma once

#include "Platform/Math/Storage.h"

#include <ostream>
#include <type_traits>

// How GoogleTest tells values that it doesn't know. Without these it prints their bytes.

template <typename Enumeration>
requires(std::is_enum_v<Enumeration> && !std::is_convertible_v<Enumeration, int>) void PrintTo(const Enumeration& value,
                                                                                               std::ostream* stream) {
    *stream << "enumerator " << static_cast<long long>(value);
}

// It looks in a type's own namespace.
namespace Engine {
using ::PrintTo;
}
namespace Platform {
using ::PrintTo;
}

namespace DirectX {

inline void PrintTo(const XMFLOAT3& v, std::ostream* stream) {
    *stream << '(' << v.x << ", " << v.y << ", " << v.z << ')';
}

inline void PrintTo(const XMFLOAT4& v, std::ostream* stream) {
    *stream << '(' << v.x << ", " << v.y << ", " << v.z << ", " << v.w << ')';
}

} // namespace DirectX
