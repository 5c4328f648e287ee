#pragma once

#include "Units/WreckFires.h"

class Battlefield;
namespace Engine {
struct SceneView;
}

/// The end of a mech, for all to see and hear: it blows up, and its wreck burns.
class MechWrecks {
public:
    /// After everybody's shots.
    void Update(float dt, Battlefield& field);
    void AppendDraws(Engine::SceneView& view) const;

private:
    std::vector<int> m_Known; ///< Whose end has been shown.
    WreckFires m_Fires;
};
