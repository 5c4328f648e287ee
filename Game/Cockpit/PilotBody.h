#pragma once

#include "Cockpit/PilotFigure.h"

#include "Characters/BakedCharacter.h"

namespace Engine {
class Renderer;
}

/// The pilot's body: the mannequin's, bent into the seat so that its joints lie where the figure's do. Until it is
/// loaded, or when it can't be, the plain figure sits there.
///
///     body.Load(renderer);                                                 // once
///     body.AppendDraws(cabin, PosePilot(...), true, view.Items.Of(&body)); // each frame
class PilotBody {
public:
    void Load(Engine::Renderer& renderer);
    /// With the harness over it. The head, which the view looks out of, is only seen as a shadow; a cabin without sun
    /// does without.
    void AppendDraws(DirectX::FXMMATRIX cabin, const PilotPose& pose, bool withHead, GreyboxParts& parts) const;

private:
    struct Surface {
        std::int32_t Mesh = 0; ///< The renderer's.
        DirectX::XMFLOAT4 Color;
        float Roughness = 0;
        bool IsHead = false;
    };

    void AddSurface(const Engine::BakedMesh& mesh, bool isHead);

    Engine::Renderer* m_Renderer = nullptr;
    Engine::Skeleton m_Skeleton;
    std::vector<Surface> m_Surfaces;
};

/// For each joint of the mannequin, the matrix that takes the bind pose to the pilot's pose in the cabin. Joints that
/// the figure knows nothing of follow their parents.
void BendToPilot(const Engine::Skeleton& skeleton, const PilotPose& pose, std::vector<DirectX::XMFLOAT4X4>& joints);
