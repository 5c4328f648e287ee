#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <functional>

namespace Engine {

/// Names an entity of a scene: a slot and the generation that tells its successive owners apart. The default names
/// none.
struct Entity {
    std::uint32_t Index = 0xFFFFFFFF;
    std::uint32_t Generation = 0;

    bool IsValid() const { return Index != 0xFFFFFFFF; }
    explicit operator bool() const { return IsValid(); }
    auto operator<=>(const Entity&) const = default;
};

} // namespace Engine

template <>
struct std::hash<Engine::Entity> {
    std::size_t operator()(const Engine::Entity& entity) const noexcept {
        return (static_cast<std::size_t>(entity.Generation) << 32 | entity.Index) * 0x9e3779b97f4a7c15ull >> 16;
    }
};
