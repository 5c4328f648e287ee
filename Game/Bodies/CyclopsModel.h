#pragma once

#include "View/MeshData.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <vector>

namespace Engine {
class Renderer;
}

/// The parts of the Cyclops, in the order of its model.
enum class CyclopsPartId : std::uint8_t {
    Head,
    HeadTrack,
    Chest,
    FlankLeft,
    FlankRight,
    Collar,
    Pack,
    Thruster,
    Pelvis,
    FrontSkirt,
    RearSkirt,
    SideSkirtLeft,
    SideSkirtRight,
    SpikedPauldron,
    ShieldPauldron,
    ShieldPlate,
    UpperArm,
    JointRoll,
    Forearm,
    Fist,
    MachineGun,
    Drum,
    AxeBlade,
    AxeBack,
    Thigh,
    Calf,
    Foot,
    ChinHoseLeft,
    ChinHoseRight,
    ChestHoseLeft,
    ChestHoseRight,
    WaistHoseLeft,
    WaistHoseRight,
};
inline constexpr std::size_t kCyclopsPartCount = 33;

struct CyclopsLod {
    std::vector<Engine::MeshVertex> Vertices;
    std::vector<std::uint32_t> Indices;
    float Error = 0; ///< Metres between its triangles and the true surface.
};

/// One part in its own frame: metres of a 12 m mech, x across, y up, z forward.
struct CyclopsPart {
    const char* Name = "";
    std::vector<Engine::MeshVertex> Vertices;
    std::vector<std::uint32_t> Indices;
    DirectX::XMFLOAT3 BoundsMin{1e9f, 1e9f, 1e9f}, BoundsMax{-1e9f, -1e9f, -1e9f};
    bool Rounded = true;          ///< Without its mesh the part is drawn as a sphere, else as a cube.
    std::vector<CyclopsLod> Lods; ///< Coarsest last.
};

struct CyclopsModelData {
    std::array<CyclopsPart, kCyclopsPartCount> Parts;
    std::uint64_t Triangles = 0; ///< Of the parts, without their levels of detail.

    const CyclopsPart& operator[](CyclopsPartId id) const { return Parts[static_cast<std::size_t>(id)]; }
};

/// Builds the model from its shapes, on all workers; every run gives the same bits.
CyclopsModelData BuildModel();
/// The one model of the process, built at the first call.
const CyclopsModelData& CachedCyclopsModel();

/// Hands the model to the renderer; bodies built from now on use its meshes. A second call does nothing.
void UploadCyclopsModel(Engine::Renderer& renderer);
void ReleaseCyclopsModel(Engine::Renderer& renderer);
/// The part's mesh, or kNoMesh while the model isn't uploaded.
Engine::MeshHandle CyclopsMesh(CyclopsPartId id);

/// Writes the parts as a Wavefront text file. A failure is logged and gives false.
bool WriteCyclopsModel(const std::filesystem::path& path);
