/*
 * Keeps entities in one flat list, joined into a tree by handles to parent, children and siblings,
 * while components lie in a separate store for each type. Changing a transform or switch only sets
 * flags; UpdateTransforms later walks the tree from the roots and refreshes what changed. World
 * matrices are the local matrix times the parent's, in that order.
 */
#include "Scene/Scene.h"

#include "Platform/Math/DirectXMath.h"

#include <algorithm>

namespace Engine {
namespace {

DirectX::XMFLOAT4X4 Multiply(const DirectX::XMFLOAT4X4& first, const DirectX::XMFLOAT4X4& second) {
    DirectX::XMFLOAT4X4 result;
    DirectX::XMStoreFloat4x4(&result, DirectX::XMLoadFloat4x4(&first) * DirectX::XMLoadFloat4x4(&second));
    return result;
}

} // namespace

bool Scene::IsValid(Entity entity) const {
    return entity.Index < m_Entities.size() && m_Entities[entity.Index].Alive &&
           m_Entities[entity.Index].Generation == entity.Generation;
}

// The new record can move all others in memory, so references from Get don't outlive this call;
// handles do.
Entity Scene::CreateEntity(std::string_view name, Entity parent, std::uint64_t id) {
    const Entity entity{static_cast<std::uint32_t>(m_Entities.size()), 0};
    EntityRecord& record = m_Entities.emplace_back();
    record.Alive = true;
    record.Id = id ? id : m_NextId;
    record.Name = name;
    // Keeps automatic ids clear of given ones: after id 9 the next is at least 10. A given id
    // isn't checked for duplicates here; IsIdTaken answers that.
    m_NextId = std::max(m_NextId, record.Id + 1);
    ++m_Count;

    // A stale parent handle makes the entity a root.
    if (!IsValid(parent)) parent = {};
    LinkToParent(entity, parent);
    if (parent) {
        record.World = Get(parent).World;
        record.VisibleInHierarchy = Get(parent).VisibleInHierarchy;
    }
    m_Dirty = true;
    return entity;
}

void Scene::LinkToParent(Entity entity, Entity parent) {
    // The roots form a sibling list like any children, so both cases share the code below.
    // LastChild lets an entity be appended without walking its siblings.
    Entity& first = parent ? m_Entities[parent.Index].FirstChild : m_FirstRoot;
    Entity& last = parent ? m_Entities[parent.Index].LastChild : m_LastRoot;
    m_Entities[entity.Index].Parent = parent;
    m_Entities[entity.Index].PreviousSibling = last;
    (last ? m_Entities[last.Index].NextSibling : first) = entity;
    last = entity;
}

bool Scene::IsIdTaken(std::uint64_t id) const {
    // CreateEntity moves m_NextId past the ids it gives out, so the search is only needed below
    // it.
    return id < m_NextId && std::any_of(m_Entities.begin(), m_Entities.end(),
                                        [&](const EntityRecord& entity) { return entity.Alive && entity.Id == id; });
}

void Scene::Clear() {
    // Sounds must be stopped while the components still hold them, thus before the stores are
    // cleared.
    for (SoundSourceComponent& source : All<SoundSourceComponent>())
        if (source.Voice) source.Voice->Stop(0.2f);
    for (EffectComponent& effect : All<EffectComponent>())
        if (effect.Sound) effect.Sound->Stop(0.2f);
    std::apply([](auto&... stores) { (stores.Clear(), ...); }, m_Components);
    m_Entities.clear();
    m_Count = 0;
    m_FirstRoot = m_LastRoot = {};
    m_NextId = 1;
    m_Dirty = false;
}

void Scene::MarkDirty(Entity entity) {
    // The entity's flag says what to recompute, the scene's that a walk is needed at all.
    m_Entities[entity.Index].Dirty = m_Dirty = true;
}

void Scene::SetTransform(Entity entity, const Transform& local) {
    m_Entities[entity.Index].Local = local;
    MarkDirty(entity);
}

void Scene::SetEnabled(Entity entity, bool enabled) {
    m_Entities[entity.Index].Enabled = enabled;
    MarkDirty(entity);
}

void Scene::SetPersistent(Entity entity, bool persistent) {
    m_Entities[entity.Index].Persistent = persistent;
}

void Scene::SetWorldTransform(Entity entity, const DirectX::XMFLOAT4X4& world) {
    EntityRecord& record = m_Entities[entity.Index];
    DirectX::XMFLOAT4X4 local = world;
    if (record.Parent) {
        // Computed from the local transforms, as the parent's stored matrix may be out of date.
        // Since world = local * parent, local = world * inverse(parent).
        const DirectX::XMFLOAT4X4 parent = ComputeWorldMatrix(record.Parent);
        DirectX::XMStoreFloat4x4(&local, DirectX::XMLoadFloat4x4(&world) *
                                             DirectX::XMMatrixInverse(nullptr, DirectX::XMLoadFloat4x4(&parent)));
    }
    SetTransform(entity, TransformFromMatrix(local));
    // Taken from the stored local transform and not from the argument, so that it agrees with what
    // the next update computes.
    record.World = ComputeWorldMatrix(entity);
}

void Scene::UpdateTransforms() {
    if (!m_Dirty) return;
    m_Dirty = false;
    for (Entity root = m_FirstRoot; root; root = Get(root).NextSibling)
        UpdateWorldMatrix(root.Index, DirectX::kIdentity4x4, true, false);
}

// Visits the whole subtree even where nothing changed, because a change marks only the entity
// itself and not those above it. Once one has changed, everything below is recomputed too:
// switching off a parent makes its children invisible though their own Enabled stays true.
void Scene::UpdateWorldMatrix(std::uint32_t index, const DirectX::XMFLOAT4X4& parent, bool parentVisible,
                              bool parentChanged) {
    EntityRecord& record = m_Entities[index];
    const bool changed = record.Dirty || parentChanged;
    if (changed) {
        record.World = Multiply(MakeTransformMatrix(record.Local), parent);
        record.VisibleInHierarchy = parentVisible && record.Enabled;
        record.Dirty = false;
    }
    for (Entity child = record.FirstChild; child; child = Get(child).NextSibling)
        UpdateWorldMatrix(child.Index, record.World, record.VisibleInHierarchy, changed);
}

DirectX::XMFLOAT4X4 Scene::ComputeWorldMatrix(Entity entity) const {
    DirectX::XMFLOAT4X4 world = MakeTransformMatrix(Get(entity).Local);
    // Climbs to the root, multiplying each parent on the right: local * parent * grandparent.
    // Dirty flags and stored matrices play no part.
    for (Entity parent = Get(entity).Parent; parent; parent = Get(parent).Parent)
        world = Multiply(world, MakeTransformMatrix(Get(parent).Local));
    return world;
}

Entity Scene::FindInSubtree(Entity start, std::string_view name) const {
    // The loop goes along the siblings and the recursion down, so the call depth follows the depth
    // of the tree. An empty handle ends the loop.
    for (Entity entity = start; IsValid(entity); entity = Get(entity).NextSibling) {
        if (Get(entity).Name == name) return entity;
        if (const Entity found = FindInSubtree(Get(entity).FirstChild, name)) return found;
    }
    return {};
}

} // namespace Engine
