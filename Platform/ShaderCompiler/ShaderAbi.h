#pragma once

#include <cstddef>
#include <cstdint>

/// The contract between compiled shaders and the device that runs them.
///
/// A shader works on eight lanes at once: eight vertices, a block of 4 x 2 pixels, or eight threads of a group. The
/// device resolves every resource that the program names (Program::Resources) to an array of the records below, and
/// calls the program's entry function. Entry functions keep no state and may run on any number of threads at once.
///
/// Compiled shaders include this file, so it stays free of library headers.
namespace Platform::Shaders {

/// Counts up whenever a record below changes: bytecode of another version is refused.
inline constexpr std::uint32_t kAbiVersion = 9;

inline constexpr int kLanes = 8;
typedef float Float8 __attribute__((vector_size(32)));
typedef std::int32_t Int8 __attribute__((vector_size(32))); // also unsigned values, and masks of 0 and -1

/// A constant array that a compiled shader holds.
template <typename T>
struct List {
    const T* Data = nullptr;
    std::uint32_t Count = 0;

    const T* begin() const { return Data; }
    const T* end() const { return Data + Count; }
    const T& operator[](std::size_t index) const { return Data[index]; }
};

// ---- Resources ---------------------------------------------------------------------------------------------------

enum class ViewKind : std::uint8_t {
    None, // a null descriptor: reads give 0, writes are dropped
    Buffer,
    Texture1D,
    Texture2D,
    Texture3D,
    TextureCube, // faces are slices 0 to 5 of each cube, in the order +X, -X, +Y, -Y, +Z, -Z
    AccelerationStructure,
};

/// One mip level of a texture: rows of texels in the view's format, without padding inside a row.
struct TextureLevel {
    std::byte* Data = nullptr; // the first texel of array slice 0 (of depth slice 0)
    std::uint32_t Width = 0, Height = 0, Depth = 0;
    std::uint32_t RowPitch = 0;   // bytes from a row to the next
    std::uint64_t SlicePitch = 0; // bytes from an array slice (of a 3D texture: a depth slice) to the next
};

struct AccelerationStructure;

/// What a descriptor of the CBV/SRV/UAV heap holds, whatever its kind: descriptor heaps are arrays of these, so that a
/// bindless access is an index. A record of zeros is a null descriptor.
///
/// Format bears the numbers of DXGI_FORMAT. Block-compressed textures are kept decoded by the device (their views say
/// R8G8B8A8, R16G16B16A16_FLOAT for BC6). Typeless and depth resources are read through the format of their view.
struct alignas(64) ResourceView {
    std::byte* Data = nullptr;            // buffers: the view's first byte; constant buffers: the constants
    const TextureLevel* Levels = nullptr; // textures: the view's most detailed level; the table belongs to the resource
    const AccelerationStructure* Scene = nullptr;
    std::uint32_t* Counter = nullptr; // the hidden counter of a structured buffer, if it has one
    std::uint32_t Size = 0;           // buffers: bytes from Data that may be touched
    std::uint32_t Stride = 0;         // structured buffers: bytes an element; typed buffers: bytes a texel
    std::uint32_t FirstSlice = 0;     // array textures, cubes and writable 3D textures
    std::uint32_t SliceCount = 1;     // array slices in view (a cube has 6)
    std::uint16_t Format = 0;
    ViewKind Kind = ViewKind::None;
    std::uint8_t LevelCount = 0;            // mip levels in view
    std::uint8_t Swizzle[4] = {0, 1, 2, 3}; // source of each component; 4 gives 0 and 5 gives 1
    float MinLod = 0;                       // the least mip level that sampling may use, counted from Levels[0]
};

/// How many samples a pixel takes along a stretched footprint, at most.
inline constexpr int kMostTaps = 4;

enum class Filter : std::uint8_t { Point, Linear };
enum class Address : std::uint8_t { Wrap = 1, Mirror, Clamp, Border, MirrorOnce }; // D3D12_TEXTURE_ADDRESS_MODE
enum class Comparison : std::uint8_t {                                             // D3D12_COMPARISON_FUNC
    Never = 1,
    Less,
    Equal,
    LessEqual,
    Greater,
    NotEqual,
    GreaterEqual,
    Always
};

/// What a descriptor of the sampler heap holds; static samplers are single records.
struct SamplerState {
    Filter Minify = Filter::Linear, Magnify = Filter::Linear, Mip = Filter::Linear;
    std::uint8_t MaxAnisotropy = 1; // above 1: anisotropic
    Address U = Address::Clamp, V = Address::Clamp, W = Address::Clamp;
    Comparison Compare = Comparison::Never;
    float LodBias = 0, MinLod = 0, MaxLod = 3.402823466e+38f;
    float Border[4] = {0, 0, 0, 0};
};

/// What is bound for one entry of Program::Resources.
struct ResourceRange {
    /// Textures, buffers and acceleration structures: the ResourceView of the entry's first register. Samplers: its
    /// SamplerState. Constant buffers: the constants themselves (root constants, a root view's memory or the Data of a
    /// descriptor), aligned to 4 bytes, with at least ShaderResource::ConstantSize readable bytes.
    const void* First = nullptr;
    /// Records that may be read from there on: 1, an array's length, or for arrays without a length all that are left
    /// in the descriptor table's range. An index outside reads as a null descriptor.
    std::uint32_t Count = 1;
};

struct ShaderContext {
    const ResourceRange* Resources = nullptr; // in the order of Program::Resources
};

// ---- Rays --------------------------------------------------------------------------------------------------------

struct RayPacket {
    Float8 Origin[3], Direction[3], TMin, TMax; // the direction isn't normalised; distances count in its length
    Int8 Flags;                                 // RAY_FLAG bits of Direct3D 12, for each lane
    Int8 InstanceMask;                          // an instance takes part when its mask shares a bit
    std::uint32_t Active = 0;                   // bit i: lane i has a ray
};

struct RayHits {
    Float8 T; // below 0: nothing was hit
    Float8 Barycentrics[2];
    Int8 PrimitiveIndex, InstanceId, InstanceIndex, GeometryIndex;
    Int8 Facts; // bit 0: the front face was hit; bit 1: the triangle is not opaque
};

/// The head of the device's own top-level structure; the device derives from it.
struct AccelerationStructure {
    /// Finds each ray's nearest triangle with TMin < T < TMax. Triangles that aren't opaque count as hits and are
    /// marked in RayHits::Facts: the shader decides and, where it lets them pass, traces on from there. Packets come
    /// alone, or two that lie next to each other.
    void (*Trace)(const AccelerationStructure& scene, const RayPacket* rays, RayHits* hits,
                  std::uint32_t packets) = nullptr;
};

// ---- What a program says of itself ---------------------------------------------------------------------------------

enum class Stage : std::uint8_t { Vertex, Pixel, Compute };

enum class ResourceKind : std::uint8_t {
    ConstantBuffer,
    ShaderResource,  // t registers: textures, buffers, acceleration structures
    UnorderedAccess, // u registers
    Sampler
};

struct ShaderResource {
    const char* Name;
    ResourceKind Kind;
    std::uint32_t Register, Space;
    std::uint32_t Count;        // 0: an array without a length
    std::uint32_t ConstantSize; // bytes of a constant buffer, a multiple of 16
};

enum class SystemValue : std::uint8_t { None, Position, Target, Depth, ClipDistance, RenderTargetIndex, ViewportIndex };
enum class ComponentType : std::uint8_t { Float, Int, Uint };
enum class Interpolation : std::uint8_t { Perspective, Linear, Flat };

/// One input or output of a stage. Vertex outputs and pixel inputs are matched by semantic name (without regard to
/// case) and index.
struct StageElement {
    const char* Semantic; // without its index, such as "TEXCOORD" or "SV_Position"
    std::uint32_t SemanticIndex;
    SystemValue System;
    ComponentType Type;
    Interpolation Mode;
    std::uint8_t Components; // 1 to 4
    std::uint16_t Slot;      // place of its first component in the stage's input or output array
};

// ---- Entry functions ---------------------------------------------------------------------------------------------

struct VertexInput {
    const Float8* Inputs = nullptr; // [slot]: a component of eight vertices; integers as their bits
    Int8 VertexId = {};             // SV_VertexID
    std::uint32_t InstanceId = 0;   // SV_InstanceID: a call never mixes instances
    std::uint32_t Active = 0xFF;    // bit i: lane i holds a vertex
};
/// Writes OutputSlots vectors; SV_Position is one of them, in clip space.
using VertexFunction = void (*)(const ShaderContext&, const VertexInput&, Float8* outputs);

/// A component over a triangle: its value at vertex 0, and what it gains to vertex 1 and to vertex 2.
/// Flat components bear the provoking vertex's value in Origin (integers as their bits).
struct AttributePlane {
    float Origin, ToVertex1, ToVertex2;
};

/// A block of 4 x 2 pixels of one triangle: lane i is the pixel (X + i % 4, Y + i / 4); X and Y are even.
struct PixelInput {
    std::int32_t X = 0, Y = 0;
    std::uint32_t Coverage = 0xFF; // bit i: the triangle covers lane i (and the depth test passed, if it came first)
    bool FrontFace = true;
    std::uint32_t PrimitiveId = 0;
    std::uint32_t RenderTargetIndex = 0;
    const AttributePlane* Attributes = nullptr; // [slot] of the program's inputs
    Float8 Barycentric1, Barycentric2;          // perspective-correct weights of the vertices 1 and 2, in all lanes
    Float8 Linear1, Linear2;                    // the same without perspective; read only with kUsesLinear
    Float8 Depth;                               // SV_Position.z
    Float8 W;                                   // SV_Position.w: the clip-space w, not its reciprocal
};

struct PixelOutput {
    Float8 Colour[8][4]; // [target][component]; integer targets as their bits; targets that no output names stay as is
    Float8 Depth;        // only with kWritesDepth
};
/// Gives the covered lanes that are left after discard.
using PixelFunction = std::uint32_t (*)(const ShaderContext&, const PixelInput&, PixelOutput&);
/// The same for two blocks of one triangle, whose lanes it gives as one number.
using PixelPairFunction = std::uint32_t (*)(const ShaderContext&, const PixelInput* blocks, PixelOutput* outputs);

/// Runs one whole thread group, group-shared memory and barriers included.
using GroupFunction = void (*)(const ShaderContext&, std::uint32_t x, std::uint32_t y, std::uint32_t z);

enum ProgramFlags : std::uint32_t {
    kDiscards = 1,         // pixel: may return fewer lanes than it was given
    kWritesDepth = 2,      // pixel: PixelOutput::Depth replaces the triangle's
    kWritesResources = 4,  // stores or atomics to u registers
    kForcesEarlyDepth = 8, // pixel: [earlydepthstencil]
    kUsesLinear = 16,      // pixel: some input is interpolated without perspective
    kTracesRays = 32,
};

/// What a compiled shader exports. A depth test may run before the pixel function unless kWritesDepth is set, or
/// kDiscards or kWritesResources without kForcesEarlyDepth (test early, write late).
struct Program {
    std::uint32_t AbiVersion = kAbiVersion;
    Stage Kind = Stage::Vertex;
    std::uint32_t Flags = 0;
    List<ShaderResource> Resources;
    List<StageElement> Inputs;  // vertex: the input layout's; pixel: what the rasteriser interpolates
    List<StageElement> Outputs; // pixel: Slot is target * 4, targets only
    std::uint32_t InputSlots = 0, OutputSlots = 0; // lengths of the input and output arrays, in vectors
    std::uint32_t GroupSize[3] = {1, 1, 1};
    std::uint32_t GroupSharedSize = 0; // bytes

    VertexFunction Vertex = nullptr;
    PixelFunction Pixel = nullptr;
    GroupFunction Group = nullptr;

    // Two blocks, or a group and the next one in x, in little more time than one. Null where that can't be.
    PixelPairFunction PixelPair = nullptr;
    GroupFunction GroupPair = nullptr;
};

} // namespace Platform::Shaders
