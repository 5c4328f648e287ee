#pragma once

#include "Navigation/Navigation.h"
#include "Physics/VectorMath.h"

#include <vector>

namespace Engine {

/// A place of boxes on flat ground, and a walker's mesh of it: 40 x 40 m with its corner at the origin, in 0.2 m cells.
struct Level {
    Level() {
        Nav.Settings.BoundsMin = {0, -2, 0};
        Nav.Settings.BoundsMax = {40, 10, 40};
        Nav.Settings.GroundHeight = 0;
    }

    ColliderId AddBox(const XMFLOAT3& min, const XMFLOAT3& max, std::uint8_t layer = kLayerWorld) {
        return World.AddCollider(
            {.Shape = CollisionShape::MakeBox((max - min) * 0.5f), .Position = (min + max) * 0.5f, .Layer = layer});
    }

    NavBuildSummary Build() { return Nav.Build(World); }

    /// The corners of a path, the start included; empty when there is none or it ends short.
    std::vector<XMFLOAT3> Path(const XMFLOAT3& from, const XMFLOAT3& to) {
        std::vector<XMFLOAT3> path;
        bool partial = false;
        if (!Nav.FindPath(from, to, path, &partial) || partial) return {};
        path.insert(path.begin(), from);
        return path;
    }

    bool IsOnMesh(const XMFLOAT3& point, float reach = 0.01f) const {
        return Nav.Mesh.FindNearestPoly(point, {reach, 0.3f, reach}) != kNoNavPoly;
    }

    CollisionWorld World;
    Navigation Nav;
};

inline float PathLength(const std::vector<XMFLOAT3>& path) {
    float length = 0;
    for (std::size_t i = 1; i < path.size(); ++i) length += Length(path[i] - path[i - 1]);
    return length;
}

} // namespace Engine
