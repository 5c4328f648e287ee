/*
 * Sorts the scene's particles by distance from the camera, packs them into the frame's buffer and
 * draws them blended over each other. AddPass calls Upload at once and hands Draw to the render
 * graph as a callback. The two are tied together by ParticlesDrawn in the shared statistics and by
 * the frame's ParticleSlot, so neither may change before the callback has run. The pipeline from
 * CreatePipeline must be built and installed before that too.
 */
#include "Renderer/ParticlePass.h"

#include "Core/Log.h"
#include "Core/ParallelFor.h"
#include "Core/Profile.h"
#include "Renderer/PipelineQueue.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace Engine {

using namespace DirectX;

namespace {

constexpr std::uint32_t kMaxParticles = 65536;
constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;
constexpr int kParticleGrain = 2048;

/// A sprite as the shaders read it; Particles.hlsl knows the offsets.
struct ParticleRecord {
    XMFLOAT3 Position;
    float Size;
    XMFLOAT3 Color;
    float Alpha;
    XMFLOAT3 Velocity;
    float Rotation;
    float Emission, Stretch, Random;
    std::uint32_t Look; ///< Sprite, and the blend in the upper half.
    std::int32_t Texture;
    std::uint32_t Grid, Frames; ///< Columns and rows; this frame and the next.
    float FrameBlend;
};
// Twenty fields of four bytes each, with no padding. A change here has to be made in the shader as
// well.
static_assert(sizeof(ParticleRecord) == 80);

ParticleRecord Pack(const ParticleDraw& p) {
    // Packs two 16-bit values into one word: pair(4, 2) gives 0x00020004. Anything above 65535
    // loses its upper bits.
    const auto pair = [](std::uint32_t low, std::uint32_t high) { return (low & 0xFFFF) | high << 16; };
    return {p.Position,
            p.Size,
            p.Color,
            p.Alpha,
            p.Velocity,
            p.Rotation,
            p.Emission,
            p.Stretch,
            p.Random,
            pair(static_cast<std::uint32_t>(p.Sprite), static_cast<std::uint32_t>(p.Blend)),
            p.TextureSlot,
            pair(p.FlipbookColumns, p.FlipbookRows),
            pair(p.Frame, p.NextFrame),
            p.FrameBlend};
}

/// Sorts by the upper half of each key; equal ones keep their order.
void RadixSort(std::vector<std::uint64_t>& keys, std::vector<std::uint64_t>& scratch) {
    TraceScope scope("Particle radix sort");
    scratch.resize(keys.size());
    // Four passes, one byte each, from the lowest byte of the upper half to the highest. Each pass
    // is stable, so the order made by the earlier bytes survives among equal ones.
    for (int shift = 32; shift < 64; shift += 8) {
        // Counts go one entry up, so that after summing, starts[b] is the number of keys with a
        // smaller byte. For the bytes 2, 0, 2 the sums give starts[0] = 0 and starts[2] = 1: the 0
        // lands in slot 0, the 2s in slots 1 and 2.
        std::array<std::size_t, 257> starts{};
        for (const std::uint64_t key : keys) ++starts[(key >> shift & 0xFF) + 1];
        for (int i = 0; i < 256; ++i) starts[i + 1] += starts[i];
        for (const std::uint64_t key : keys) scratch[starts[key >> shift & 0xFF]++] = key;
        keys.swap(scratch);
    }
}

} // namespace

void ParticlePass::CreatePipeline(PipelineQueue& queue) {
    const char* vertexTarget = m_Context.RayTracing ? "vs_6_5" : m_Context.ShaderModel6 ? "vs_6_0" : "vs_5_1";
    const char* pixelTarget = m_Context.RayTracing ? "ps_6_5" : m_Context.ShaderModel6 ? "ps_6_0" : "ps_5_1";
    const std::vector<RHI::ShaderDefine> defines{{"RAYTRACING", m_Context.RayTracing ? "1" : "0"}};
    GraphicsPipelineDesc particles{"Particle PSO"};
    particles.Vertex = {"Particles.hlsl", "VSMain", vertexTarget, defines};
    particles.Pixel = {"Particles.hlsl", "PSMain", pixelTarget, defines};
    particles.State = GraphicsPipelineDesc::BaseState(m_Context.RootSignature.Get());
    particles.State.RasterizerState.CullMode = D3D12_CULL_MODE_NONE;
    // Particles are tested against depth but leave it alone; AddPass declares the depth buffer as
    // read only, and writing would break that.
    particles.State.DepthStencilState.DepthWriteMask = D3D12_DEPTH_WRITE_MASK_ZERO;
    D3D12_RENDER_TARGET_BLEND_DESC& blend = particles.State.BlendState.RenderTarget[0];
    blend.BlendEnable = TRUE;
    // Premultiplied blending: the source is added as it is, and what lies behind is scaled by one
    // minus its alpha. With alpha 0 a color purely adds light. The result depends on the order,
    // hence the sort.
    blend.SrcBlend = blend.SrcBlendAlpha = D3D12_BLEND_ONE;
    blend.DestBlend = blend.DestBlendAlpha = D3D12_BLEND_INV_SRC_ALPHA;
    blend.BlendOp = blend.BlendOpAlpha = D3D12_BLEND_OP_ADD;
    queue.Add(m_Pipeline, particles);
}

void ParticlePass::AddPass(const SceneView& view, FrameContext& frame) {
    {
        TraceScope scope("Particles sort + upload");
        m_Context.Statistics.ParticlesDrawn = Upload(view, frame);
    }
    // Without particles no pass is added, so the target is not cleared here either.
    if (m_Context.Statistics.ParticlesDrawn == 0) return;
    // The callback holds the frame by reference, so the frame must live until the graph has run
    // it.
    m_Context.Graph
        .AddPass(
            "Particles", [&](ID3D12GraphicsCommandList4* list) { Draw(list, frame); }, RenderGraph::Timed)
        .Use(m_Context.GraphOf(Target::Particles), D3D12_RESOURCE_STATE_RENDER_TARGET, RenderGraph::Clear)
        .Use(m_Context.Shared.Depth, D3D12_RESOURCE_STATE_DEPTH_READ, RenderGraph::Read)
        .Use(m_Context.GraphOf(m_Context.CurrentNormalDepth()), kShaderRead, RenderGraph::Read)
        .Use(m_Context.Shared.SunShadows, kShaderRead, RenderGraph::Read)
        .Use(m_Context.Shared.Tlas, D3D12_RESOURCE_STATE_RAYTRACING_ACCELERATION_STRUCTURE, RenderGraph::Read);
}

std::uint32_t ParticlePass::Upload(const SceneView& view, FrameContext& frame) {
    const auto count = static_cast<std::uint32_t>(view.Particles.size());
    if (count == 0) return 0;

    // The farthest first; a key holds the inverted distance and the particle's number.
    m_Keys.resize(count);
    const XMFLOAT3 eye = view.CameraPosition;
    ParallelFor("Particle keys", static_cast<int>(count), kParticleGrain, [&](int first, int end) {
        for (int i = first; i < end; ++i) {
            const XMFLOAT3& p = view.Particles[i].Position;
            const float x = p.x - eye.x, y = p.y - eye.y, z = p.z - eye.z;
            const auto distance = std::bit_cast<std::uint32_t>(x * x + y * y + z * z);
            // The bits of floats that are not negative sort like integers, so squared distances
            // need no root. Inverting them puts the farthest first: 4.0 is 0x40800000 and becomes
            // 0xBF7FFFFF, below the 0xC07FFFFF of 1.0.
            m_Keys[i] = std::uint64_t{~distance} << 32 | static_cast<std::uint32_t>(i);
        }
    });
    RadixSort(m_Keys, m_Scratch);

    // The farthest stand at the front, so skipping the first keys drops them. With 70000 particles
    // 65536 are drawn, and reading starts at key 4464.
    const std::uint32_t drawn = std::min(count, kMaxParticles), dropped = count - drawn;
    // At most one warning in ten seconds; the start value of m_LastWarning lets the first one
    // through.
    if (const double now = SecondsSinceStart(); dropped && now - m_LastWarning >= 10) {
        m_LastWarning = now;
        Log(LogLevel::Warn, LogCategory::Particles,
            "{} particles in the scene, {} drawn: the farthest {} are dropped (limit {})", count, drawn, dropped,
            kMaxParticles);
    }

    if (frame.Particles.Reserve(m_Context.Device(), std::uint64_t{drawn} * sizeof(ParticleRecord), "Particles",
                                frame.Retire))
        m_Context.Bindless.SetBuffer(frame.ParticleSlot, frame.Particles.Get(), frame.Particles.Capacity());
    ParallelFor("Particle upload", static_cast<int>(drawn), kParticleGrain, [&](int first, int end) {
        for (int i = first; i < end; ++i) {
            // The cast keeps the lower half of the key, which is the particle's number.
            const auto index = static_cast<std::uint32_t>(m_Keys[dropped + static_cast<std::uint32_t>(i)]);
            const ParticleDraw& particle = view.Particles[index];
            ParticleRecord record = Pack(particle);
            // Pack copied the scene's own slot; the shader gets the one that SlotOf gives. This
            // can run on several threads at once.
            record.Texture = m_Context.Textures.SlotOf(static_cast<std::uint32_t>(particle.TextureSlot));
            // Each record goes to its own place, so the tasks need no lock: number 3 fills bytes
            // 240 to 319.
            std::memcpy(frame.Particles.Data() + static_cast<std::size_t>(i) * sizeof record, &record, sizeof record);
        }
    });
    return drawn;
}

void ParticlePass::Draw(ID3D12GraphicsCommandList4* list, const FrameContext& frame) {
    m_Context.BindMainRootSignature(list, frame);
    SetViewport(list, 0, 0, m_Context.Targets.Render.Width, m_Context.Targets.Render.Height);
    const D3D12_CPU_DESCRIPTOR_HANDLE target = m_Context.GetTarget(Target::Particles).Rtv;
    list->OMSetRenderTargets(1, &target, FALSE, &m_Context.Targets.DepthDsv);
    constexpr float kClear[4] = {};
    // Zero color and zero alpha are neutral for the premultiplied blend.
    list->ClearRenderTargetView(target, kClear, 0, nullptr);
    const std::uint32_t constants[] = {frame.ParticleSlot, m_Context.NormalDepthSlot()};
    // Root parameter 1 is the block of constants in the main root signature; only its first two
    // values are set here.
    list->SetGraphicsRoot32BitConstants(1, std::size(constants), constants, 0);
    list->SetPipelineState(m_Pipeline.Get());
    // Six vertices for each particle, all in one instance. The pipeline sets up no vertex inputs,
    // so the shader has to find its record by the vertex number: 6 to 11 belong to the second one.
    list->DrawInstanced(6 * m_Context.Statistics.ParticlesDrawn, 1, 0, 0);
}

} // namespace Engine
