/*
 * Measures clears, a full-screen fill, and frames of many triangles or many draws on a Direct3D 12
 * device whose shaders are C++ functions wrapped as test bytecode. Scene builds the device,
 * targets, pipelines and one sphere mesh in its constructor; a benchmark then records a frame with
 * Begin, Clear, SetTargets, DrawSphere and End, in that order. End waits for the fence, so an
 * iteration includes execution, and the single allocator is idle when Begin resets it. Nearer
 * depth is larger in the vertex function, the clear value and the depth test alike, so these three
 * must change together.
 */
#include "Platform/Direct3D12/Direct3D12.h"
#include "Platform/Direct3D12/Lanes.h"
#include "Platform/Direct3D12/SoftwareDevice.h"
#include "Platform/Direct3D12/TestPrograms.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <cstring>

/// What the device itself costs: its shaders do next to nothing, so that vertices, coverage, depth and targets are
/// left.
namespace {

using namespace Platform::Shaders;
using SoftwareDevice::Splat;
using Lanes = Platform::Shaders::Float8;

constexpr UINT kWidth = 1280, kHeight = 720;

// The last two numbers are the component count and the first slot. Slots run on without gaps, 3 +
// 3 + 2 = 8, which must agree with InputSlots and with the indices TransformVertices reads.
constexpr StageElement kVertexInputs[] = {
    {"POSITION", 0, SystemValue::None, ComponentType::Float, Interpolation::Perspective, 3, 0},
    {"NORMAL", 0, SystemValue::None, ComponentType::Float, Interpolation::Perspective, 3, 3},
    {"TEXCOORD", 0, SystemValue::None, ComponentType::Float, Interpolation::Perspective, 2, 6}};
// Position takes slots 0 to 3, so the normal starts at 4 and the texture coordinates at 7; 4 + 3 +
// 2 = 9 is OutputSlots.
constexpr StageElement kVertexOutputs[] = {
    {"SV_Position", 0, SystemValue::Position, ComponentType::Float, Interpolation::Perspective, 4, 0},
    {"NORMAL", 0, SystemValue::None, ComponentType::Float, Interpolation::Perspective, 3, 4},
    {"TEXCOORD", 0, SystemValue::None, ComponentType::Float, Interpolation::Perspective, 2, 7}};
// The position is not read, so the slots start again from 0: the normal leaves the vertex stage at
// slot 4 and arrives here at 0.
constexpr StageElement kPixelInputs[] = {
    {"NORMAL", 0, SystemValue::None, ComponentType::Float, Interpolation::Perspective, 3, 0},
    {"TEXCOORD", 0, SystemValue::None, ComponentType::Float, Interpolation::Perspective, 2, 3}};
// Six targets of four channels each make the 24 slots of OutputSlots.
constexpr StageElement kPixelOutputs[] = {
    {"SV_Target", 0, SystemValue::Target, ComponentType::Float, Interpolation::Perspective, 4, 0},
    {"SV_Target", 1, SystemValue::Target, ComponentType::Float, Interpolation::Perspective, 4, 4},
    {"SV_Target", 2, SystemValue::Target, ComponentType::Float, Interpolation::Perspective, 4, 8},
    {"SV_Target", 3, SystemValue::Target, ComponentType::Float, Interpolation::Perspective, 4, 12},
    {"SV_Target", 4, SystemValue::Target, ComponentType::Float, Interpolation::Perspective, 4, 16},
    {"SV_Target", 5, SystemValue::Target, ComponentType::Float, Interpolation::Perspective, 4, 20}};
// Filled by the four 32-bit root constants that DrawSphere sets, which are 16 bytes.
constexpr ShaderResource kConstants[] = {{"Draw", ResourceKind::ConstantBuffer, 0, 0, 1, 16}};

/// Places a unit sphere: x, y, z and size in view space.
void TransformVertices(const ShaderContext& context, const VertexInput& in, Lanes* out) {
    // Laid out as DrawSphere packs it: x, y, z, size.
    const auto* place = static_cast<const float*>(context.Resources[0].First);
    const Lanes x = in.Inputs[0] * Splat(place[3]) + Splat(place[0]),
                y = in.Inputs[1] * Splat(place[3]) + Splat(place[1]),
                z = in.Inputs[2] * Splat(place[3]) + Splat(place[2]);
    // View-space z becomes w, so the divide gives a depth of 0.1 / z: 1 at z = 0.1 and 0.01 at z =
    // 10. Scaling y by 1280 / 720 keeps spheres round and makes the view as wide as x = -z to z.
    out[0] = x, out[1] = y * Splat(float(kWidth) / kHeight), out[2] = Splat(0.1f), out[3] = z;
    // Normal and texture coordinates pass through: input slots 3 to 7 become output slots 4 to 8.
    for (int i = 0; i < 5; ++i) out[4 + i] = in.Inputs[3 + i];
}

// Interpolates the five attributes and spreads them over all 24 output channels, so that each
// channel carries a value that had to be computed.
unsigned ShadePixels(const ShaderContext&, const PixelInput& in, PixelOutput& out) {
    Lanes v[5];
    for (int i = 0; i < 5; ++i)
        v[i] = Splat(in.Attributes[i].Origin) + in.Barycentric1 * Splat(in.Attributes[i].ToVertex1) +
               in.Barycentric2 * Splat(in.Attributes[i].ToVertex2);
    for (int t = 0; t < 6; ++t)
        for (int i = 0; i < 4; ++i) out.Colour[t][i] = v[(t + i) % 5];
    // Returning the coverage unchanged discards no pixel.
    return in.Coverage;
}

const Program& GetVertexProgram() {
    // Built once on first use and kept for the life of the process, so the returned reference
    // stays valid.
    static const Program program = [] {
        Program p;
        p.Kind = Stage::Vertex;
        p.Resources = {kConstants, 1};
        p.Inputs = {kVertexInputs, 3};
        p.Outputs = {kVertexOutputs, 3};
        p.InputSlots = 8;
        p.OutputSlots = 9;
        p.Vertex = TransformVertices;
        return p;
    }();
    return program;
}

const Program& GetPixelProgram() {
    static const Program program = [] {
        Program p;
        p.Kind = Stage::Pixel;
        // No resources are set, since ShadePixels ignores its context.
        p.Inputs = {kPixelInputs, 2};
        p.Outputs = {kPixelOutputs, 6};
        p.InputSlots = 5;
        p.OutputSlots = 24;
        p.Pixel = ShadePixels;
        return p;
    }();
    return program;
}

// Eight tightly packed floats, 32 bytes. The input layout's offsets 0, 12 and 24 and the buffer
// view's stride depend on this order.
struct Vertex {
    float Position[3], Normal[3], Uv[2];
};

// Owns the device and everything needed to draw one sphere mesh many times. The calls between
// Begin and End only record; the work is submitted in End.
class Scene {
public:
    explicit Scene(UINT segments) {
        D3D12CreateDevice(nullptr, D3D_FEATURE_LEVEL_12_0, IID_PPV_ARGS(&m_Device));
        const D3D12_COMMAND_QUEUE_DESC queue;
        m_Device->CreateCommandQueue(&queue, IID_PPV_ARGS(&m_Queue));
        m_Device->CreateFence(0, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&m_Fence));
        m_Device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&m_Allocator));
        // CreateCommandList1 makes the list closed, so the first Begin can reset it without a
        // Close before.
        m_Device->CreateCommandList1(0, D3D12_COMMAND_LIST_TYPE_DIRECT, D3D12_COMMAND_LIST_FLAG_NONE,
                                     IID_PPV_ARGS(&List));
        MakeTargets();
        MakePipelines();
        MakeSphere(segments);
    }

    // Starts a new recording. A reset list has lost its state, so viewport, scissor, root
    // signature and mesh are set again each frame; the pipeline stays unset until SetTargets.
    void Begin() {
        m_Allocator->Reset();
        List->Reset(m_Allocator.Get(), nullptr);
        const D3D12_VIEWPORT viewport = {0, 0, float(kWidth), float(kHeight), 0, 1};
        const D3D12_RECT scissor = {0, 0, kWidth, kHeight};
        List->RSSetViewports(1, &viewport);
        List->RSSetScissorRects(1, &scissor);
        List->SetGraphicsRootSignature(m_Signature.Get());
        List->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
        List->IASetVertexBuffers(0, 1, &m_Vertices);
        List->IASetIndexBuffer(&m_Indices);
    }
    // Clears through the views directly, so it needs no bound targets. Depth goes to 0, the
    // farthest value under the GREATER test.
    void Clear(bool colours) {
        const float black[4] = {};
        for (int i = 0; colours && i < 6; ++i) List->ClearRenderTargetView(m_Views[i], black, 0, nullptr);
        List->ClearDepthStencilView(m_DepthView, D3D12_CLEAR_FLAG_DEPTH, 0, 0, 0, nullptr);
    }
    // Switches targets and pipeline together, because the number and formats of the bound targets
    // must match what the pipeline was made with. Call it before DrawSphere.
    void SetTargets(bool colours) {
        List->OMSetRenderTargets(colours ? 6 : 0, m_Views, FALSE, &m_DepthView);
        List->SetPipelineState(colours ? m_Shaded.Get() : m_DepthOnly.Get());
    }
    void DrawSphere(float x, float y, float z, float size) {
        const float place[4] = {x, y, z, size};
        // Root constants are recorded into the list by value, so the local array may go and each
        // draw keeps its own place.
        List->SetGraphicsRoot32BitConstants(0, 4, place, 0);
        // Indices are 32-bit, so bytes / 4 is the index count.
        List->DrawIndexedInstanced(m_Indices.SizeInBytes / 4, 1, 0, 0, 0);
    }
    // Submits the frame and blocks until it is done.
    void End() {
        List->Close();
        ID3D12CommandList* list = List.Get();
        m_Queue->ExecuteCommandLists(1, &list);
        // The signal is queued behind the list, so the fence reaches this value only once the list
        // has finished. Raising m_Value first makes each frame wait for a new value.
        m_Queue->Signal(m_Fence.Get(), ++m_Value);
        // With a null event the call itself blocks until the fence reaches the value.
        m_Fence->SetEventOnCompletion(m_Value, nullptr);
    }
    // Three indices of 4 bytes make 12 bytes a triangle. The count includes the zero-area
    // triangles at the poles.
    UINT GetTriangles() const { return m_Indices.SizeInBytes / 12; }

    // Usable for recording only between Begin and End.
    ComPtr<ID3D12GraphicsCommandList4> List;

private:
    // Creates the colour and depth targets already in the states that drawing and clearing need.
    // They stay in those states, so the frames record no barriers.
    void MakeTargets() {
        const D3D12_DESCRIPTOR_HEAP_DESC colours = {D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 6},
                                         depth = {D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1};
        m_Device->CreateDescriptorHeap(&colours, IID_PPV_ARGS(&m_ViewHeap));
        m_Device->CreateDescriptorHeap(&depth, IID_PPV_ARGS(&m_DepthHeap));
        const D3D12_HEAP_PROPERTIES heap = {D3D12_HEAP_TYPE_DEFAULT};
        D3D12_RESOURCE_DESC d = {D3D12_RESOURCE_DIMENSION_TEXTURE2D,
                                 0,
                                 kWidth,
                                 kHeight,
                                 1,
                                 1,
                                 DXGI_FORMAT_R16G16B16A16_FLOAT,
                                 {1, 0},
                                 D3D12_TEXTURE_LAYOUT_UNKNOWN,
                                 D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET};
        for (int i = 0; i < 6; ++i) {
            m_Device->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &d, D3D12_RESOURCE_STATE_RENDER_TARGET,
                                              nullptr, IID_PPV_ARGS(&m_Targets[i]));
            // A descriptor's address is the heap start plus its index times the device's step for
            // that heap type.
            m_Views[i] = {m_ViewHeap->GetCPUDescriptorHandleForHeapStart().ptr +
                          i * m_Device->GetDescriptorHandleIncrementSize(colours.Type)};
            m_Device->CreateRenderTargetView(m_Targets[i].Get(), nullptr, m_Views[i]);
        }
        // The depth target reuses the description, with only format and flags changed.
        d.Format = DXGI_FORMAT_D32_FLOAT;
        d.Flags = D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL;
        m_Device->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &d, D3D12_RESOURCE_STATE_DEPTH_WRITE, nullptr,
                                          IID_PPV_ARGS(&m_Depth));
        m_DepthView = m_DepthHeap->GetCPUDescriptorHandleForHeapStart();
        m_Device->CreateDepthStencilView(m_Depth.Get(), nullptr, m_DepthView);
    }

    // Builds both pipelines from one description: first depth alone, then the same with a pixel
    // shader and six colour targets.
    void MakePipelines() {
        D3D12_ROOT_PARAMETER parameter;
        parameter.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
        // Register 0, space 0, four values: the binding that kConstants declares.
        parameter.Constants = {0, 0, 4};
        const D3D12_ROOT_SIGNATURE_DESC root = {1, &parameter, 0, nullptr,
                                                D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT};
        ComPtr<ID3DBlob> blob;
        D3D12SerializeRootSignature(&root, D3D_ROOT_SIGNATURE_VERSION_1, &blob, nullptr);
        m_Device->CreateRootSignature(0, blob->GetBufferPointer(), blob->GetBufferSize(), IID_PPV_ARGS(&m_Signature));

        const D3D12_INPUT_ELEMENT_DESC layout[] = {{"POSITION", 0, DXGI_FORMAT_R32G32B32_FLOAT, 0, 0},
                                                   {"NORMAL", 0, DXGI_FORMAT_R32G32B32_FLOAT, 0, 12},
                                                   {"TEXCOORD", 0, DXGI_FORMAT_R32G32_FLOAT, 0, 24}};
        // The description holds only pointers into these two arrays, so they must live until both
        // pipelines are made.
        const auto vertex = SoftwareDevice::MakeTestBytecode(GetVertexProgram()),
                   pixel = SoftwareDevice::MakeTestBytecode(GetPixelProgram());
        D3D12_GRAPHICS_PIPELINE_STATE_DESC d;
        d.pRootSignature = m_Signature.Get();
        d.VS = {vertex.data(), vertex.size()};
        d.SampleMask = UINT(-1);
        // Front faces are clockwise on screen by Direct3D's default, which the index order in
        // MakeSphere follows.
        d.RasterizerState = {D3D12_FILL_MODE_SOLID, D3D12_CULL_MODE_BACK};
        d.RasterizerState.DepthClipEnable = TRUE;
        // GREATER keeps the nearer pixel, as depth falls with distance.
        d.DepthStencilState = {TRUE, D3D12_DEPTH_WRITE_MASK_ALL, D3D12_COMPARISON_FUNC_GREATER};
        d.InputLayout = {layout, 3};
        d.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE;
        d.DSVFormat = DXGI_FORMAT_D32_FLOAT;
        d.SampleDesc.Count = 1;
        // Made before the pixel shader and target formats are filled in, so this pipeline writes
        // depth only.
        m_Device->CreateGraphicsPipelineState(&d, IID_PPV_ARGS(&m_DepthOnly));
        d.PS = {pixel.data(), pixel.size()};
        // Unless independent blending is switched on, Direct3D applies entry 0 to all targets.
        d.BlendState.RenderTarget[0].RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL;
        d.NumRenderTargets = 6;
        std::fill_n(d.RTVFormats, 6, DXGI_FORMAT_R16G16B16A16_FLOAT);
        m_Device->CreateGraphicsPipelineState(&d, IID_PPV_ARGS(&m_Shaded));
    }

    // Builds a unit sphere of n bands by 2n columns, with (n + 1) * (2n + 1) vertices and 4 * n *
    // n triangles: 561 and 1024 for n = 16. n must be above 0, as the angles divide by it.
    void MakeSphere(UINT n) {
        std::vector<Vertex> vertices;
        std::vector<UINT> indices;
        for (UINT i = 0; i <= n; ++i)
            for (UINT j = 0; j <= 2 * n; ++j) {
                const float a = float(i) * 3.14159265f / float(n), b = float(j) * 3.14159265f / float(n);
                const float p[3] = {std::sin(a) * std::cos(b), std::cos(a), std::sin(a) * std::sin(b)};
                // On a unit sphere about the origin the position is also the normal.
                vertices.push_back({{p[0], p[1], p[2]}, {p[0], p[1], p[2]}, {float(j), float(i)}});
                // The last row and column only close the quads before them and start none.
                if (i == n || j == 2 * n) continue;
                // v is this vertex and w the one below it, a row of 2n + 1 further on. For n = 4,
                // i = 1, j = 2: v = 11, w = 20, and the triangles are 11, 12, 21 and 11, 21, 20.
                const UINT v = i * (2 * n + 1) + j, w = v + 2 * n + 1;
                indices.insert(indices.end(), {v, v + 1, w + 1, v, w + 1, w});
            }
        m_VertexBuffer = Upload(vertices.data(), vertices.size() * sizeof(Vertex));
        m_IndexBuffer = Upload(indices.data(), indices.size() * 4);
        m_Vertices = {m_VertexBuffer->GetGPUVirtualAddress(), UINT(vertices.size() * sizeof(Vertex)), sizeof(Vertex)};
        m_Indices = {m_IndexBuffer->GetGPUVirtualAddress(), UINT(indices.size() * 4), DXGI_FORMAT_R32_UINT};
    }

    // Copies the data into a new buffer on the upload heap, which the processor can write and the
    // device read, so no copy list is needed. The caller's data may go afterwards. A size of 0 is
    // not allowed.
    ComPtr<ID3D12Resource> Upload(const void* data, SIZE_T size) {
        const D3D12_HEAP_PROPERTIES heap = {D3D12_HEAP_TYPE_UPLOAD};
        const D3D12_RESOURCE_DESC d = {D3D12_RESOURCE_DIMENSION_BUFFER, 0, size, 1, 1, 1, DXGI_FORMAT_UNKNOWN, {1, 0},
                                       D3D12_TEXTURE_LAYOUT_ROW_MAJOR};
        ComPtr<ID3D12Resource> buffer;
        m_Device->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &d, D3D12_RESOURCE_STATE_GENERIC_READ, nullptr,
                                          IID_PPV_ARGS(&buffer));
        void* to = nullptr;
        buffer->Map(0, nullptr, &to);
        std::memcpy(to, data, size);
        return buffer;
    }

    ComPtr<ID3D12Device5> m_Device;
    ComPtr<ID3D12CommandQueue> m_Queue;
    ComPtr<ID3D12Fence> m_Fence;
    ComPtr<ID3D12CommandAllocator> m_Allocator;
    ComPtr<ID3D12RootSignature> m_Signature;
    ComPtr<ID3D12PipelineState> m_Shaded, m_DepthOnly;
    ComPtr<ID3D12DescriptorHeap> m_ViewHeap, m_DepthHeap;
    // The buffer views below hold bare addresses, so these references must keep the two buffers
    // alive.
    ComPtr<ID3D12Resource> m_Targets[6], m_Depth, m_VertexBuffer, m_IndexBuffer;
    D3D12_CPU_DESCRIPTOR_HANDLE m_Views[6], m_DepthView;
    D3D12_VERTEX_BUFFER_VIEW m_Vertices;
    D3D12_INDEX_BUFFER_VIEW m_Indices;
    // The last value signalled; it starts at 0 like the fence and only grows.
    UINT64 m_Value = 0;
};

/// Every pixel of six half-float targets, drawn once.
void FillSixTargets(benchmark::State& state) {
    Scene scene(16);
    for (auto _ : state) {
        scene.Begin();
        scene.Clear(true);
        scene.SetTargets(true);
        // The radius of 2.9 at distance 3 puts the nearest point at z = 0.1 and the outline about
        // 75 degrees off the axis, beyond the view's corners at about 49. Back faces are culled,
        // so each pixel is shaded by the near half alone.
        scene.DrawSphere(0, 0, 3, 2.9f);
        scene.End();
    }
}

// The cost of the clears alone, depth included, to set against FillSixTargets, which clears the
// same way. The sphere is built but not drawn.
void ClearSixTargets(benchmark::State& state) {
    Scene scene(4);
    for (auto _ : state) {
        scene.Begin();
        scene.Clear(true);
        scene.End();
    }
}

// Spreads the spheres over an area 20 by 11, which just fits the view at z = 10. With 20 columns,
// column 0 lies at x = (0.5 - 10) * 20 / 20 = -9.5. Depth varies from 10 to 14: column 1 of row 0
// has z = 10 + 7 % 5 = 12.
void DrawSpheres(Scene& scene, int rows, int columns) {
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < columns; ++x)
            scene.DrawSphere((float(x) + 0.5f - float(columns) / 2) * 20 / float(columns),
                             (float(y) + 0.5f - float(rows) / 2) * 11 / float(rows), 10 + float((x * 7 + y) % 5),
                             0.45f);
}

/// A hundred thousand small triangles in two hundred draws, with all targets or as depth alone.
void DrawManyTriangles(benchmark::State& state) {
    // 4 * 11 * 11 = 484 triangles a sphere, times 200 draws, is 96,800.
    Scene scene(11);
    const bool colours = state.range(0);
    for (auto _ : state) {
        scene.Begin();
        scene.Clear(colours);
        scene.SetTargets(colours);
        DrawSpheres(scene, 10, 20);
        scene.End();
    }
    // The 200 is the 10 by 20 spheres drawn above and must change with them.
    state.counters["triangles"] = scene.GetTriangles() * 200;
}

/// Two thousand draws of simple objects.
void DrawManyObjects(benchmark::State& state) {
    // Only 64 triangles each, and depth alone, so that the cost of a draw call weighs more than
    // that of its pixels.
    Scene scene(4);
    for (auto _ : state) {
        scene.Begin();
        scene.Clear(false);
        scene.SetTargets(false);
        // Columns are 0.4 apart and the radius is 0.45, so neighbours overlap and the depth test
        // rejects hidden parts.
        DrawSpheres(scene, 40, 50);
        scene.End();
    }
}

// Process CPU time counts all threads, so it also covers work done off the calling thread; wall
// time decides how many iterations run.
BENCHMARK(ClearSixTargets)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
BENCHMARK(FillSixTargets)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
BENCHMARK(DrawManyTriangles)
    ->ArgName("colours")
    ->Arg(0)
    ->Arg(1)
    ->Unit(benchmark::kMillisecond)
    ->MeasureProcessCPUTime()
    ->UseRealTime();
BENCHMARK(DrawManyObjects)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

} // namespace
