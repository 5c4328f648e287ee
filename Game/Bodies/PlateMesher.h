#pragma once

#include "View/MeshData.h"

#include <span>
#include <vector>

/// What a face of armour shows: its place on the sheet Assets/Models/Plating.png, which darkens the part's colour.
enum class Finish {
    Plating, ///< Panels with seams, bolts and dirt, in metres.
    Edge,    ///< Worn bright. The rest are single pictures that fill a face.
    Rubber,
    Metal,
    Grille,
    Hazard,
    Hatch,
    Tube, ///< A dark mouth.
    Lens,
    Visor, ///< Panes that darken upwards.
    Grip,  ///< Wound and black, even on what glows.
};

/// A place on the plating: metres to the right of and below a start, which any number picks.
DirectX::XMFLOAT2 PlatingUv(float start, float across, float down);

/// A solid with six sides, in metres.
struct PlateBlock {
    DirectX::XMFLOAT3 Centre, Size;
    float Bevel = 0.06f;
    DirectX::XMFLOAT2 Top{1, 1};   ///< Width and depth of the upper side as a share of the lower one's.
    DirectX::XMFLOAT2 Front{1, 1}; ///< Width and height of the front as a share of the back's.
    float Lean = 0;                ///< How far ahead of the lower side the upper one stands.
    float Drop = 0;                ///< How far below the back the front stands.
    float Pitch = 0, Roll = 0;     ///< Degrees about x, then z.
    Finish Skin = Finish::Plating;
    Finish Face = Finish::Plating; ///< Of the front; Plating takes the skin.
    Finish Back = Finish::Plating;
};

/// A round solid from one point to another.
struct PlateDrum {
    DirectX::XMFLOAT3 From, To;
    float Radius, EndRadius = 0; ///< No end radius: the same at both ends.
    Finish Skin = Finish::Metal;
    Finish End = Finish::Metal; ///< Of the flat end at `To`.
    int Sides = 10;
};

/// Puts armour together from solids with bevelled edges that catch the light. Coarser levels drop the bevels, then what
/// is small, then all but the first solid.
class PlateMesher {
public:
    explicit PlateMesher(int level) : m_Level(level) {}

    PlateMesher& Add(const PlateBlock& block);
    PlateMesher& Add(const PlateDrum& drum);
    /// Both a block and its mirror image.
    PlateMesher& AddPair(PlateBlock block);
    PlateMesher& AddPair(PlateDrum drum);
    /// Mirrors what was added, from left to right.
    void Mirror();

    /// Whether only the outline counts. What other parts cover may then be next to nothing.
    bool IsFar() const { return m_Level > 2; }
    std::span<const Engine::MeshVertex> GetVertices() const { return m_Vertices; }
    std::span<const std::uint32_t> GetIndices() const { return m_Indices; }

private:
    bool LeavesOut(float volume, float small) const {
        return !m_Vertices.empty() && (m_Level > 2 || (m_Level > 1 && volume < small));
    }
    void AddFace(std::span<const DirectX::XMFLOAT3, 4> corners, const DirectX::XMFLOAT3& normal, Finish finish);
    void AddEdge(const DirectX::XMFLOAT3& a, const DirectX::XMFLOAT3& b, const DirectX::XMFLOAT3& c,
                 const DirectX::XMFLOAT3& d, const DirectX::XMFLOAT3& normal, const DirectX::XMFLOAT3& otherNormal);
    void AddTriangle(std::uint32_t a, std::uint32_t b, std::uint32_t c);
    std::uint32_t AddVertex(const DirectX::XMFLOAT3& position, const DirectX::XMFLOAT3& normal,
                            const DirectX::XMFLOAT2& uv);

    int m_Level;
    int m_Faces = 0; ///< So far: each begins elsewhere on the plating.
    std::vector<Engine::MeshVertex> m_Vertices;
    std::vector<std::uint32_t> m_Indices;
};
