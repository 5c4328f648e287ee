#pragma once

#include "Cockpit/PilotFigure.h"
#include "Cockpit/ScreenPanel.h"

#include "Characters/BakedCharacter.h"

#include <optional>
#include <span>
#include <vector>

namespace Engine {
class Renderer;
}

/// What the body is seen as from any side: each limb's outermost vertices.
class PilotOutline {
public:
    explicit PilotOutline(const Engine::BakedCharacter& body);
    /// Appends the limbs in front of the eye, bent by BendToPilot. The head, which the view looks out of, hides
    /// nothing.
    void AppendTo(std::vector<ScreenOccluder>& occluders, DirectX::FXMMATRIX cabin,
                  std::span<const DirectX::XMFLOAT4X4> joints, const DirectX::XMFLOAT4X4& viewProjection, float width,
                  float height) const;

private:
    struct Corner {
        DirectX::XMFLOAT3 Position;
        Engine::VertexWeights Weights;
    };
    std::vector<std::vector<Corner>> m_Limbs;
};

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
    /// Appends what hides the screens and the texts behind it.
    void AppendOccluders(DirectX::FXMMATRIX cabin, const PilotPose& pose, const DirectX::XMFLOAT4X4& viewProjection,
                         float width, float height, std::vector<ScreenOccluder>& occluders) const;

private:
    struct Surface {
        std::int32_t Mesh = 0; ///< The renderer's.
        DirectX::XMFLOAT4 Color;
        float Roughness = 0;
        bool IsHead = false;
    };

    void AddSurface(const Engine::BakedMesh& mesh, bool isHead);

    Engine::Renderer* m_Renderer = nullptr;
    std::vector<Surface> m_Surfaces;
    std::optional<PilotOutline> m_Outline;
};

/// For each joint of the mannequin, the matrix that takes the bind pose to the pilot's pose in the cabin. Joints that
/// the figure knows nothing of follow their parents.
void BendToPilot(const PilotPose& pose, std::vector<DirectX::XMFLOAT4X4>& joints);
