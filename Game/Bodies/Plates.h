#pragma once

#include "View/MeshData.h"

#include <cstdint>

namespace Engine {
class Renderer;
}
class PlateMesher;

/// Builds armour that fills a box of this size around the origin, in metres; pipes, aerials and joints may reach out.
using PlateShape = void (*)(PlateMesher& mesher, const DirectX::XMFLOAT3& size);

/// What the boxes of a mech look like. Shapes of limbs stand upright.
namespace Plates {
using DirectX::XMFLOAT3;

void Plain(PlateMesher& mesher, const XMFLOAT3& size);
void Chest(PlateMesher& mesher, const XMFLOAT3& size);
void LeftFlank(PlateMesher& mesher, const XMFLOAT3& size);
void RightFlank(PlateMesher& mesher, const XMFLOAT3& size);
void Cabin(PlateMesher& mesher, const XMFLOAT3& size); ///< A head with room for a visor at its front.
void Launcher(PlateMesher& mesher, const XMFLOAT3& size);
void GunArm(PlateMesher& mesher, const XMFLOAT3& size);
void LensArm(PlateMesher& mesher, const XMFLOAT3& size);
void Pelvis(PlateMesher& mesher, const XMFLOAT3& size);
void Thigh(PlateMesher& mesher, const XMFLOAT3& size);
void Shin(PlateMesher& mesher, const XMFLOAT3& size);
void Foot(PlateMesher& mesher, const XMFLOAT3& size);
void ThighGuard(PlateMesher& mesher, const XMFLOAT3& size); ///< Painted armour over the limb of that size.
void ShinGuard(PlateMesher& mesher, const XMFLOAT3& size);
void Barrel(PlateMesher& mesher, const XMFLOAT3& size); ///< Along z.
void Stack(PlateMesher& mesher, const XMFLOAT3& size);  ///< A chimney.
void Vent(PlateMesher& mesher, const XMFLOAT3& size);   ///< Slats on every side.
void Fist(PlateMesher& mesher, const XMFLOAT3& size);
void Bust(PlateMesher& mesher, const XMFLOAT3& size);   ///< The middle of a chest that narrows to the waist.
void Breast(PlateMesher& mesher, const XMFLOAT3& size); ///< Its side, with an air intake.
void Helm(PlateMesher& mesher, const XMFLOAT3& size);   ///< A head with room for a face at its front.
void Pauldron(PlateMesher& mesher, const XMFLOAT3& size);
void Sleeve(PlateMesher& mesher, const XMFLOAT3& size); ///< An arm that ends in a hand or a gun of its own.
void Pack(PlateMesher& mesher, const XMFLOAT3& size);
void Nozzle(PlateMesher& mesher, const XMFLOAT3& size);
void Glass(PlateMesher& mesher, const XMFLOAT3& size);
void Aerial(PlateMesher& mesher, const XMFLOAT3& size);
void Shield(PlateMesher& mesher, const XMFLOAT3& size); ///< Its front faces z, as with the rest below.
void Blade(PlateMesher& mesher, const XMFLOAT3& size);
void HotBlade(PlateMesher& mesher, const XMFLOAT3& size); ///< Only its head glows.
void EnergyBlade(PlateMesher& mesher, const XMFLOAT3& size);
void Beam(PlateMesher& mesher, const XMFLOAT3& size);
void Tracer(PlateMesher& mesher, const XMFLOAT3& size);
} // namespace Plates

/// Lets bodies that are built from now on show armour in place of their plain boxes.
void UploadPlates(Engine::Renderer& renderer);
/// Before the renderer ends and takes the meshes with it.
void ForgetPlates();
bool HasPlates();
/// The mesh of a shape at a size, made when it is first asked for; kNoMesh before the upload.
Engine::MeshHandle PlateMesh(PlateShape shape, const DirectX::XMFLOAT3& size);
/// The sheet that the plates' faces show.
std::int32_t PlateTexture();
