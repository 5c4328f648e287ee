#pragma once

#include "Scene/Scene.h"
#include "View/Light.h"

#include <vector>

namespace Engine {

struct SceneLights {
    /// Appends the lights of all visible entities. A spot light turns with its entity.
    static void Gather(const Scene& scene, std::vector<Light>& lights);
};

} // namespace Engine
