#pragma once

#include "Scene/Scene.h"
#include "View/SceneView.h"

#include <vector>

namespace Engine {

struct SceneProbes {
    /// Appends the places whose surroundings are mirrored: those of all visible entities that have a reflection probe.
    static void Gather(const Scene& scene, std::vector<ReflectionProbe>& probes);
};

} // namespace Engine
