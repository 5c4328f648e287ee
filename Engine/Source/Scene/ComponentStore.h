#pragma once

#include "Core/Entity.h"

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

namespace Engine {

/// The components of one type, side by side, each with its owner. References stay good until the next Add.
template <typename T>
class ComponentStore {
public:
    /// Replaces the entity's component when it has one.
    T& Add(Entity entity, T component) {
        if (T* existing = Find(entity)) return *existing = std::move(component);
        if (entity.Index >= m_Slots.size()) m_Slots.resize(entity.Index + 1, kNone);
        m_Slots[entity.Index] = static_cast<std::uint32_t>(m_Components.size());
        m_Owners.push_back(entity);
        return m_Components.emplace_back(std::move(component));
    }

    /// The entity's component, or null.
    const T* Find(Entity entity) const {
        if (entity.Index >= m_Slots.size()) return nullptr;
        const std::uint32_t slot = m_Slots[entity.Index];
        return slot != kNone && m_Owners[slot] == entity ? &m_Components[slot] : nullptr;
    }
    T* Find(Entity entity) { return const_cast<T*>(std::as_const(*this).Find(entity)); }

    std::size_t Size() const { return m_Components.size(); }
    T& operator[](std::size_t i) { return m_Components[i]; }
    const T& operator[](std::size_t i) const { return m_Components[i]; }
    Entity Owner(std::size_t i) const { return m_Owners[i]; }

    auto begin() { return m_Components.begin(); }
    auto end() { return m_Components.end(); }
    auto begin() const { return m_Components.begin(); }
    auto end() const { return m_Components.end(); }

    void Clear() {
        m_Components.clear();
        m_Owners.clear();
        m_Slots.clear();
    }

private:
    static constexpr std::uint32_t kNone = 0xFFFFFFFF;

    std::vector<T> m_Components;
    std::vector<Entity> m_Owners;
    std::vector<std::uint32_t> m_Slots; ///< By entity index: where its component is.
};

} // namespace Engine
