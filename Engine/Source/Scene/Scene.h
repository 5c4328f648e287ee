#pragma once

#include "Core/Entity.h"
#include "Scene/ComponentStore.h"
#include "Scene/Components.h"
#include "Scene/Transform.h"

#include <string>
#include <string_view>
#include <tuple>
#include <vector>

namespace Engine {

/// The entities of a map: names, places in a hierarchy, and components. Used by one thread.
///
///     Scene scene;
///     const Entity crate = scene.CreateEntity("Crate");
///     scene.AddComponent(crate, MeshComponent{.Color = {1, 0, 0, 1}});
///     scene.SetTransform(crate, {.Position = {0, 1, 0}});
///     scene.UpdateTransforms();
class Scene {
public:
    struct EntityRecord {
        std::uint32_t Generation = 0;
        bool Alive = false;
        bool Enabled = true;            ///< The entity's own switch.
        bool VisibleInHierarchy = true; ///< Enabled, and so is everything above it; fresh after UpdateTransforms.
        bool Dirty = true;              ///< Its transform or switch changed since the last UpdateTransforms.
        bool Persistent = false;
        std::uint64_t Id = 0; ///< Stays the same from load to load.
        std::string Name;
        Entity Parent, FirstChild, LastChild, NextSibling, PreviousSibling;
        Transform Local;                                   ///< Change it through SetTransform.
        DirectX::XMFLOAT4X4 World = DirectX::kIdentity4x4; ///< Fresh after UpdateTransforms.
    };

    /// Appends an entity to its parent's children, or to the roots. Id 0 takes the next free one.
    Entity CreateEntity(std::string_view name, Entity parent = {}, std::uint64_t id = 0);
    /// Removes everything. Sounds of the scene fade out.
    void Clear();

    bool IsValid(Entity entity) const;
    const std::vector<EntityRecord>& Entities() const { return m_Entities; } ///< By entity index.
    const EntityRecord& Get(Entity entity) const { return m_Entities[entity.Index]; }
    std::size_t EntityCount() const { return m_Count; }
    Entity FirstRoot() const { return m_FirstRoot; }
    bool IsIdTaken(std::uint64_t id) const;
    /// The handle of a record by its index.
    Entity GetEntity(std::uint32_t index) const { return {index, m_Entities[index].Generation}; }

    void SetTransform(Entity entity, const Transform& local);
    void SetEnabled(Entity entity, bool enabled);
    void SetPersistent(Entity entity, bool persistent);
    /// Places the entity so that its world matrix becomes the given one. Its children follow at the next
    /// UpdateTransforms.
    void SetWorldTransform(Entity entity, const DirectX::XMFLOAT4X4& world);

    /// Brings world matrices and visibility up to date; costs nothing when nothing changed.
    void UpdateTransforms();
    /// The same for one entity and everything below it, under a parent matrix of the caller's.
    void UpdateWorldMatrix(std::uint32_t index, const DirectX::XMFLOAT4X4& parent, bool parentVisible,
                           bool parentChanged);
    /// As of the last UpdateTransforms.
    const DirectX::XMFLOAT4X4& GetWorldMatrix(std::uint32_t index) const { return m_Entities[index].World; }
    const DirectX::XMFLOAT4X4& GetWorldMatrix(Entity entity) const { return GetWorldMatrix(entity.Index); }
    /// From the transforms as they are now.
    DirectX::XMFLOAT4X4 ComputeWorldMatrix(Entity entity) const;

    /// The first entity of that name, an entity before its children and these before its later siblings; none when no
    /// entity has it.
    Entity FindByName(std::string_view name) const { return FindInSubtree(m_FirstRoot, name); }
    /// The same among the start entity, its later siblings and everything below them.
    Entity FindInSubtree(Entity start, std::string_view name) const;

    /// Calls visit(entity) for the start entity, its later siblings and everything below them, in the order of
    /// FindByName.
    template <typename Visitor>
    void Walk(Entity start, const Visitor& visit) const {
        for (Entity entity = start; IsValid(entity); entity = Get(entity).NextSibling) {
            visit(entity);
            Walk(Get(entity).FirstChild, visit);
        }
    }

    /// Gives the entity a component: scene.AddComponent(crate, ColliderComponent{}). It replaces one of the same type.
    template <typename T>
    T& AddComponent(Entity entity, T component = {}) {
        return All<T>().Add(entity, std::move(component));
    }
    /// The entity's component, or null: scene.Find<MeshComponent>(crate).
    template <typename T>
    T* Find(Entity entity) {
        return All<T>().Find(entity);
    }
    template <typename T>
    const T* Find(Entity entity) const {
        return All<T>().Find(entity);
    }
    /// All components of a type, in the order in which they were added.
    template <typename T>
    ComponentStore<T>& All() {
        return std::get<ComponentStore<T>>(m_Components);
    }
    template <typename T>
    const ComponentStore<T>& All() const {
        return std::get<ComponentStore<T>>(m_Components);
    }

private:
    void LinkToParent(Entity entity, Entity parent);
    void MarkDirty(Entity entity);

    std::vector<EntityRecord> m_Entities;
    std::size_t m_Count = 0;
    Entity m_FirstRoot, m_LastRoot;
    std::uint64_t m_NextId = 1;
    bool m_Dirty = false;
    std::tuple<ComponentStore<MeshComponent>, ComponentStore<LightComponent>, ComponentStore<EffectComponent>,
               ComponentStore<ColliderComponent>, ComponentStore<RoomComponent>, ComponentStore<CameraComponent>,
               ComponentStore<PhysicsBodyComponent>, ComponentStore<TriggerComponent>, ComponentStore<TerrainComponent>,
               ComponentStore<AnimationComponent>, ComponentStore<DestructibleComponent>,
               ComponentStore<BehaviourComponent>, ComponentStore<SoundSourceComponent>,
               ComponentStore<PrefabComponent>, ComponentStore<ReflectionProbeComponent>>
        m_Components;
};

} // namespace Engine
