/*
 * Measures a lit, normal-mapped material with shadow lookups, from HLSL source compiled at
 * start-up to a full-screen draw into six targets. The constructor of MaterialScene compiles the
 * shaders and uploads textures, constants and mesh, so this is not timed; each iteration then
 * records one complete frame and waits for it. The C++ side and the shader text are tied together
 * by hand: register numbers, the order of Frame's fields, the vertex layout and the shadow map's
 * size must agree on both sides. Run is the one place that submits work, and as it always waits, a
 * single allocator and list serve both the upload and the frames.
 */
#include "Platform/Direct3D12/Direct3D12.h"
#include "Platform/ShaderCompiler/ShaderCompiler.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <cstring>
#include <random>

/// A frame's worth of a real material through the whole road: HLSL, compiled, over every pixel of six targets.
namespace {

constexpr UINT kWidth = 1280, kHeight = 720;

// VSMain scales and moves the unit sphere and puts view z into w, so depth is 0.1 / z and nearer
// is larger. PSMain bends the normal by the second texture, takes four shadow comparisons and a
// highlight only where the surface faces the sun, then adds each point light within its range.
// Both branches depend on the pixel, so the cost varies over the screen. All six targets are
// written, which keeps the compiler from dropping any of this work.
constexpr const char* kSource = R"(
struct Light { float3 position; float range; float3 colour; float pad; };
cbuffer Frame : register(b0) {
    float3 sunDirection; float time; float3 sunColour; uint lightCount; float3 ambient; float pad0;
    Light lights[4]; float4x4 shadowMatrix;
};
cbuffer Draw : register(b1) { float4 place; };
Texture2D<float4> textures[] : register(t0, space1);
Texture2D<float> shadowMap : register(t1);
SamplerState linearWrap : register(s0);
SamplerComparisonState shadowSampler : register(s3);

struct Varyings {
    float4 clip : SV_Position; float3 position : POSITION; float3 normal : NORMAL; float2 uv : TEXCOORD; float4 tangent : TANGENT;
};
Varyings VSMain(float3 position : POSITION, float3 normal : NORMAL, float2 uv : TEXCOORD) {
    Varyings o;
    o.position = position * place.w + place.xyz;
    o.clip = float4(o.position.x, o.position.y * (1280.0 / 720.0), 0.1, o.position.z);
    o.normal = normal;
    o.uv = uv;
    o.tangent = float4(normal.yzx, 1);
    return o;
}

struct Targets {
    float4 albedo : SV_Target0; float4 colour : SV_Target1; float4 specular : SV_Target2; float4 normalDepth : SV_Target3;
    float4 motion : SV_Target4; float4 light : SV_Target5;
};
Targets PSMain(Varyings input) {
    float4 albedo = textures[0].Sample(linearWrap, input.uv);
    float3 n = textures[1].Sample(linearWrap, input.uv).xyz * 2 - 1;
    float3 N = normalize(input.normal), T = normalize(input.tangent.xyz), B = cross(N, T) * input.tangent.w;
    n = normalize(T * n.x + B * n.y + N * n.z);
    float3 V = normalize(-input.position);
    float3 light = ambient;
    float facing = saturate(dot(n, sunDirection));
    float specular = 0;
    if (facing > 0) {
        float4 s = mul(float4(input.position, 1), shadowMatrix);
        float shadow = 0;
        [unroll] for (int i = 0; i < 4; i++)
            shadow += shadowMap.SampleCmpLevelZero(shadowSampler, s.xy + float2(i & 1, i >> 1) * (1.0 / 2048), s.z) * 0.25;
        light += sunColour * (facing * shadow);
        specular = pow(saturate(dot(n, normalize(V + sunDirection))), 64) * shadow;
    }
    for (uint i = 0; i < lightCount; i++) {
        float3 d = lights[i].position - input.position;
        float d2 = dot(d, d);
        float fade = saturate(1 - d2 / (lights[i].range * lights[i].range));
        if (fade <= 0) continue;
        light += lights[i].colour * (fade * fade * saturate(dot(n, d * rsqrt(d2))));
    }
    Targets o;
    o.albedo = albedo; o.colour = float4(albedo.rgb * light, 1); o.specular = float4(specular.xxx, 1);
    o.normalDepth = float4(n, input.clip.z); o.motion = float4(input.position, 0); o.light = float4(light, 1);
    return o;
}
)";

// Mirrors the cbuffer Frame byte for byte. HLSL does not let a vector cross a 16-byte register, so
// each group of three floats is followed by one scalar to fill its register. That gives 48 bytes,
// four lights of 32 and a matrix of 64: 240 in all. A new field must keep to this grouping.
struct Frame {
    // Points towards the sun and has unit length (0.2304 + 0.4096 + 0.36 = 1), which the shader
    // relies on as it does not normalise it. The negative z lights the side turned to the viewer.
    float SunDirection[3] = {0.48f, 0.64f, -0.6f}, Time = 0, SunColour[3] = {1, 0.9f, 0.8f};
    // The shader loops this far through an array of four, so it must not exceed 4.
    UINT LightCount = 4;
    float Ambient[3] = {0.1f, 0.1f, 0.12f}, Pad = 0;
    struct {
        // Range must not be 0, since the fade divides by its square. With range 4, a light 2 away
        // fades to 1 - 4 / 16 = 0.75, which is then squared to 0.5625.
        float Position[3], Range, Colour[3], Pad;
    } Lights[4] = {
        {{-2, 1, 2}, 4, {1, 0, 0}}, {{2, 1, 2}, 4, {0, 1, 0}}, {{-2, -1, 3}, 4, {0, 0, 1}}, {{2, -1, 3}, 4, {1, 1, 0}}};
    float ShadowMatrix[16] = {0.1f, 0, 0, 0, 0, 0.1f, 0, 0, 0, 0, 0.05f, 0, 0.5f, 0.5f, 0.2f, 1};
};

// Eight floats without padding, matching the offsets 0, 12 and 24 in the input layout.
struct Vertex {
    float Position[3], Normal[3], Uv[2];
};

// Owns the device and all resources of the one frame it can draw. Once constructed, Draw can be
// called any number of times and draws the same picture.
class MaterialScene {
public:
    MaterialScene() {
        D3D12CreateDevice(nullptr, D3D_FEATURE_LEVEL_12_0, IID_PPV_ARGS(&m_Device));
        const D3D12_COMMAND_QUEUE_DESC queue;
        m_Device->CreateCommandQueue(&queue, IID_PPV_ARGS(&m_Queue));
        m_Device->CreateFence(0, D3D12_FENCE_FLAG_NONE, IID_PPV_ARGS(&m_Fence));
        m_Device->CreateCommandAllocator(D3D12_COMMAND_LIST_TYPE_DIRECT, IID_PPV_ARGS(&m_Allocator));
        // The list comes into being closed, so MakeTextures can reset it as its first use.
        m_Device->CreateCommandList1(0, D3D12_COMMAND_LIST_TYPE_DIRECT, D3D12_COMMAND_LIST_FLAG_NONE,
                                     IID_PPV_ARGS(&m_List));
        MakeTargets();
        MakePipeline();
        // Records and submits copies, so it needs the queue, fence, allocator and list made above.
        MakeTextures();
        MakeMesh();
    }

    // Records the whole frame anew, submits it and returns when it is finished.
    void Draw() {
        // The allocator may be reset only when the device is done with its commands; the wait at
        // the end of Run sees to that.
        m_Allocator->Reset();
        m_List->Reset(m_Allocator.Get(), m_Pipeline.Get());
        const D3D12_VIEWPORT viewport = {0, 0, float(kWidth), float(kHeight), 0, 1};
        const D3D12_RECT scissor = {0, 0, kWidth, kHeight};
        m_List->RSSetViewports(1, &viewport);
        m_List->RSSetScissorRects(1, &scissor);
        const float black[4] = {};
        for (const auto& view : m_Views) m_List->ClearRenderTargetView(view, black, 0, nullptr);
        // 0 is the farthest depth under the GREATER test.
        m_List->ClearDepthStencilView(m_DepthView, D3D12_CLEAR_FLAG_DEPTH, 0, 0, 0, nullptr);
        m_List->OMSetRenderTargets(6, m_Views, FALSE, &m_DepthView);
        // Must come before the root arguments, because setting a different signature drops those
        // already bound.
        m_List->SetGraphicsRootSignature(m_Signature.Get());
        m_List->SetGraphicsRootConstantBufferView(0, m_Frame->GetGPUVirtualAddress());
        m_List->SetGraphicsRootDescriptorTable(2, m_Textures->GetGPUDescriptorHandleForHeapStart());
        // The shadow map is the third descriptor in the heap, two steps in, after the two noise
        // textures.
        m_List->SetGraphicsRootDescriptorTable(3, {m_Textures->GetGPUDescriptorHandleForHeapStart().ptr + 2 * m_Step});
        m_List->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
        m_List->IASetVertexBuffers(0, 1, &m_VertexView);
        m_List->IASetIndexBuffer(&m_IndexView);
        // The near point lies at z = 3 - 2.9 = 0.1, and the sphere's outline falls outside the
        // view's corners, so its front covers every pixel once.
        const float place[4] = {0, 0, 3, 2.9f};
        m_List->SetGraphicsRoot32BitConstants(1, 4, place, 0);
        m_List->DrawIndexedInstanced(m_IndexView.SizeInBytes / 4, 1, 0, 0, 0);
        Run();
    }

private:
    // Closes the list, submits it and blocks until it has run. Resources used by the list may be
    // released after this returns, but not before.
    void Run() {
        m_List->Close();
        ID3D12CommandList* list = m_List.Get();
        m_Queue->ExecuteCommandLists(1, &list);
        // Queued after the list, so reaching the value proves that the list has finished.
        m_Queue->Signal(m_Fence.Get(), ++m_Value);
        // A null event makes this call wait by itself.
        m_Fence->SetEventOnCompletion(m_Value, nullptr);
    }

    ComPtr<ID3D12Resource> MakeResource(const D3D12_RESOURCE_DESC& d, D3D12_HEAP_TYPE type,
                                        D3D12_RESOURCE_STATES state) {
        const D3D12_HEAP_PROPERTIES heap = {type};
        ComPtr<ID3D12Resource> resource;
        m_Device->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &d, state, nullptr, IID_PPV_ARGS(&resource));
        return resource;
    }
    // Returns a buffer on the upload heap filled with a copy of the data. It serves as a copy
    // source, constant buffer, vertex buffer or index buffer without any further transfer. The
    // size must be above 0.
    ComPtr<ID3D12Resource> Upload(const void* data, SIZE_T size) {
        const D3D12_RESOURCE_DESC d = {D3D12_RESOURCE_DIMENSION_BUFFER, 0, size, 1, 1, 1, DXGI_FORMAT_UNKNOWN, {1, 0},
                                       D3D12_TEXTURE_LAYOUT_ROW_MAJOR};
        // Generic read is the state Direct3D demands of upload heap resources.
        auto buffer = MakeResource(d, D3D12_HEAP_TYPE_UPLOAD, D3D12_RESOURCE_STATE_GENERIC_READ);
        void* to = nullptr;
        buffer->Map(0, nullptr, &to);
        std::memcpy(to, data, size);
        return buffer;
    }
    static D3D12_RESOURCE_DESC Describe(UINT width, UINT height, DXGI_FORMAT format, D3D12_RESOURCE_FLAGS flags,
                                        UINT16 levels = 1) {
        return {D3D12_RESOURCE_DIMENSION_TEXTURE2D, 0,    width, height, 1, levels, format, {1, 0},
                D3D12_TEXTURE_LAYOUT_UNKNOWN,       flags};
    }

    // Makes the six half-float targets and the depth target in the states that Draw uses them in,
    // so that no barriers are needed between frames.
    void MakeTargets() {
        const D3D12_DESCRIPTOR_HEAP_DESC colours = {D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 6},
                                         depth = {D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1};
        m_Device->CreateDescriptorHeap(&colours, IID_PPV_ARGS(&m_ViewHeap));
        m_Device->CreateDescriptorHeap(&depth, IID_PPV_ARGS(&m_DepthHeap));
        for (int i = 0; i < 6; ++i) {
            m_Targets[i] = MakeResource(
                Describe(kWidth, kHeight, DXGI_FORMAT_R16G16B16A16_FLOAT, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET),
                D3D12_HEAP_TYPE_DEFAULT, D3D12_RESOURCE_STATE_RENDER_TARGET);
            // Views sit side by side in the heap, a device-given step apart.
            m_Views[i] = {m_ViewHeap->GetCPUDescriptorHandleForHeapStart().ptr +
                          i * m_Device->GetDescriptorHandleIncrementSize(colours.Type)};
            m_Device->CreateRenderTargetView(m_Targets[i].Get(), nullptr, m_Views[i]);
        }
        m_Depth =
            MakeResource(Describe(kWidth, kHeight, DXGI_FORMAT_D32_FLOAT, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL),
                         D3D12_HEAP_TYPE_DEFAULT, D3D12_RESOURCE_STATE_DEPTH_WRITE);
        m_DepthView = m_DepthHeap->GetCPUDescriptorHandleForHeapStart();
        m_Device->CreateDepthStencilView(m_Depth.Get(), nullptr, m_DepthView);
    }

    // Ties the shaders' registers to root parameters, compiles both stages and builds the
    // pipeline. Parameter order matters: Draw binds by the indices 0 to 3 used here.
    void MakePipeline() {
        // Two textures from t0 in space 1, and one shadow map at t1 in space 0. The shader's
        // texture array has no bound, but only these two entries exist, and it reads just 0 and 1.
        const D3D12_DESCRIPTOR_RANGE textures = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 2, 0, 1, 0},
                                     shadows = {D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 1, 1, 0, 0};
        D3D12_ROOT_PARAMETER parameters[4];
        parameters[0].ParameterType = D3D12_ROOT_PARAMETER_TYPE_CBV;
        // b0 holds Frame, passed by address; b1 below holds the four floats of place, passed by
        // value.
        parameters[0].Descriptor = {0, 0};
        parameters[1].ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
        parameters[1].Constants = {1, 0, 4};
        // Parameters 2 and 3 name no type, so they rely on the struct's default being a descriptor
        // table.
        parameters[2].DescriptorTable = {1, &textures};
        parameters[3].DescriptorTable = {1, &shadows};
        D3D12_STATIC_SAMPLER_DESC samplers[2];
        samplers[0] = {D3D12_FILTER_MIN_MAG_MIP_LINEAR, D3D12_TEXTURE_ADDRESS_MODE_WRAP,
                       D3D12_TEXTURE_ADDRESS_MODE_WRAP, D3D12_TEXTURE_ADDRESS_MODE_WRAP};
        // Leaves every mip level within reach; a maximum of 0 would hold sampling to the largest.
        samplers[0].MaxLOD = D3D12_FLOAT32_MAX;
        samplers[1] = {D3D12_FILTER_COMPARISON_MIN_MAG_LINEAR_MIP_POINT, D3D12_TEXTURE_ADDRESS_MODE_CLAMP,
                       D3D12_TEXTURE_ADDRESS_MODE_CLAMP, D3D12_TEXTURE_ADDRESS_MODE_CLAMP};
        // A lookup passes where the pixel's depth is at least the stored one, in keeping with
        // nearer being larger. Over a map of zeros, any positive depth counts as lit.
        samplers[1].ComparisonFunc = D3D12_COMPARISON_FUNC_GREATER_EQUAL;
        // Matches register s3 in the shader; the sampler above keeps the default for s0.
        samplers[1].ShaderRegister = 3;
        const D3D12_ROOT_SIGNATURE_DESC root = {4, parameters, 2, samplers,
                                                D3D12_ROOT_SIGNATURE_FLAG_ALLOW_INPUT_ASSEMBLER_INPUT_LAYOUT};
        ComPtr<ID3DBlob> blob;
        D3D12SerializeRootSignature(&root, D3D_ROOT_SIGNATURE_VERSION_1, &blob, nullptr);
        m_Device->CreateRootSignature(0, blob->GetBufferPointer(), blob->GetBufferSize(), IID_PPV_ARGS(&m_Signature));

        Platform::Shaders::CompileRequest request;
        request.File = "Material.hlsl";
        request.Text = kSource;
        request.EntryPoint = "VSMain";
        // Register spaces and unbounded texture arrays need shader model 5.1.
        request.Target = "vs_5_1";
        const auto vertex = Platform::Shaders::Compile(request);
        // The request is used again for the second stage, so file and text stay as set.
        request.EntryPoint = "PSMain";
        request.Target = "ps_5_1";
        const auto pixel = Platform::Shaders::Compile(request);
        if (!vertex || !pixel) std::fputs((vertex.Messages + pixel.Messages).c_str(), stderr);

        const D3D12_INPUT_ELEMENT_DESC layout[] = {{"POSITION", 0, DXGI_FORMAT_R32G32B32_FLOAT, 0, 0},
                                                   {"NORMAL", 0, DXGI_FORMAT_R32G32B32_FLOAT, 0, 12},
                                                   {"TEXCOORD", 0, DXGI_FORMAT_R32G32_FLOAT, 0, 24}};
        D3D12_GRAPHICS_PIPELINE_STATE_DESC d;
        d.pRootSignature = m_Signature.Get();
        // Points into the compiled results, which must therefore outlive the pipeline's creation.
        d.VS = {vertex.Bytecode.data(), vertex.Bytecode.size()};
        d.PS = {pixel.Bytecode.data(), pixel.Bytecode.size()};
        d.SampleMask = UINT(-1);
        d.RasterizerState = {D3D12_FILL_MODE_SOLID, D3D12_CULL_MODE_BACK};
        d.RasterizerState.DepthClipEnable = TRUE;
        d.DepthStencilState = {TRUE, D3D12_DEPTH_WRITE_MASK_ALL, D3D12_COMPARISON_FUNC_GREATER};
        d.InputLayout = {layout, 3};
        d.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE;
        d.DSVFormat = DXGI_FORMAT_D32_FLOAT;
        d.SampleDesc.Count = 1;
        // Entry 0 serves all six targets unless independent blending is switched on.
        d.BlendState.RenderTarget[0].RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL;
        d.NumRenderTargets = 6;
        std::fill_n(d.RTVFormats, 6, DXGI_FORMAT_R16G16B16A16_FLOAT);
        m_Device->CreateGraphicsPipelineState(&d, IID_PPV_ARGS(&m_Pipeline));
    }

    /// Two textures of noise with all their levels, and an empty shadow map.
    void MakeTextures() {
        const D3D12_DESCRIPTOR_HEAP_DESC heap = {D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 3,
                                                 D3D12_DESCRIPTOR_HEAP_FLAG_SHADER_VISIBLE};
        m_Device->CreateDescriptorHeap(&heap, IID_PPV_ARGS(&m_Textures));
        m_Step = m_Device->GetDescriptorHandleIncrementSize(heap.Type);
        // A fixed seed gives the same noise, and so the same work, in every run.
        std::mt19937 random(1);
        std::vector<UINT> noise(512 * 512);
        // Sets alpha to 255 and the top bit of each colour, so channels lie between 128 and 255.
        // Read as a normal, each becomes at least 128 / 255 * 2 - 1, about 0.004, so the vector
        // points outwards and never has zero length.
        for (UINT& texel : noise) texel = random() | 0xFF808080;
        // Must stay alive until Run returns, since the list holds no reference to it.
        const auto texels = Upload(noise.data(), noise.size() * 4);
        m_Allocator->Reset();
        m_List->Reset(m_Allocator.Get(), nullptr);
        for (UINT i = 0; i < 2; ++i) {
            // 512 halves nine times down to 1, which makes ten levels.
            m_Images[i] = MakeResource(Describe(512, 512, DXGI_FORMAT_R8G8B8A8_UNORM, {}, 10), D3D12_HEAP_TYPE_DEFAULT,
                                       D3D12_RESOURCE_STATE_COPY_DEST);
            for (UINT level = 0; level < 10; ++level) {
                D3D12_TEXTURE_COPY_LOCATION to = {m_Images[i].Get()},
                                            from = {texels.Get(), D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT};
                to.SubresourceIndex = level;
                // Each level copies the top left corner of the same noise instead of a shrunken
                // picture: level 3 takes 64 by 64 texels. The row pitch stays 512 * 4 = 2048
                // bytes, as the source's rows keep their full length.
                from.PlacedFootprint = {0, {DXGI_FORMAT_R8G8B8A8_UNORM, 512u >> level, 512u >> level, 1, 2048}};
                m_List->CopyTextureRegion(&to, 0, 0, 0, &from, nullptr);
            }
            // Without a description the view takes the texture's own format and all its levels.
            m_Device->CreateShaderResourceView(m_Images[i].Get(), nullptr,
                                               {m_Textures->GetCPUDescriptorHandleForHeapStart().ptr + i * m_Step});
        }
        Run();
        // 2048 is also written into the shader, as the step of 1 / 2048 between its four shadow
        // samples.
        m_Images[2] = MakeResource(Describe(2048, 2048, DXGI_FORMAT_R32_FLOAT, {}), D3D12_HEAP_TYPE_DEFAULT,
                                   D3D12_RESOURCE_STATE_COMMON);
        m_Device->CreateShaderResourceView(m_Images[2].Get(), nullptr,
                                           {m_Textures->GetCPUDescriptorHandleForHeapStart().ptr + 2 * m_Step});
        // The defaults of Frame are the whole scene; they are uploaded once and stay the same in
        // all frames.
        const Frame frame;
        m_Frame = Upload(&frame, sizeof(frame));
    }

    void MakeMesh() {
        // Gives 17 * 33 = 561 vertices and 4 * 16 * 16 = 1024 triangles, few enough that the
        // pixels make up the greater part of the work.
        constexpr UINT n = 16;
        std::vector<Vertex> vertices;
        std::vector<UINT> indices;
        for (UINT i = 0; i <= n; ++i)
            for (UINT j = 0; j <= 2 * n; ++j) {
                const float a = float(i) * 3.14159265f / float(n), b = float(j) * 3.14159265f / float(n);
                const float p[3] = {std::sin(a) * std::cos(b), std::cos(a), std::sin(a) * std::sin(b)};
                // Position doubles as the normal on a unit sphere. The coordinates run to 32 / 4 =
                // 8 around and 16 / 4 = 4 down, so the textures repeat and need the wrapping
                // sampler.
                vertices.push_back({{p[0], p[1], p[2]}, {p[0], p[1], p[2]}, {float(j) / 4, float(i) / 4}});
                // The last row and column have no quad beyond them.
                if (i == n || j == 2 * n) continue;
                // w lies one row of 33 vertices below v: i = 1, j = 0 gives 33 and 66, hence
                // triangles 33, 34, 67 and 33, 67, 66. Seen from outside they turn clockwise, so
                // culling removes the far half.
                const UINT v = i * (2 * n + 1) + j, w = v + 2 * n + 1;
                indices.insert(indices.end(), {v, v + 1, w + 1, v, w + 1, w});
            }
        m_Vertices = Upload(vertices.data(), vertices.size() * sizeof(Vertex));
        m_Indices = Upload(indices.data(), indices.size() * 4);
        m_VertexView = {m_Vertices->GetGPUVirtualAddress(), UINT(vertices.size() * sizeof(Vertex)), sizeof(Vertex)};
        m_IndexView = {m_Indices->GetGPUVirtualAddress(), UINT(indices.size() * 4), DXGI_FORMAT_R32_UINT};
    }

    ComPtr<ID3D12Device5> m_Device;
    ComPtr<ID3D12CommandQueue> m_Queue;
    ComPtr<ID3D12Fence> m_Fence;
    ComPtr<ID3D12CommandAllocator> m_Allocator;
    ComPtr<ID3D12GraphicsCommandList4> m_List;
    ComPtr<ID3D12RootSignature> m_Signature;
    ComPtr<ID3D12PipelineState> m_Pipeline;
    ComPtr<ID3D12DescriptorHeap> m_ViewHeap, m_DepthHeap, m_Textures;
    // The views and root arguments hold only addresses or descriptors, so these references keep
    // the resources alive.
    ComPtr<ID3D12Resource> m_Targets[6], m_Depth, m_Images[3], m_Frame, m_Vertices, m_Indices;
    D3D12_CPU_DESCRIPTOR_HANDLE m_Views[6], m_DepthView;
    D3D12_VERTEX_BUFFER_VIEW m_VertexView;
    D3D12_INDEX_BUFFER_VIEW m_IndexView;
    UINT64 m_Value = 0;
    // Distance between shader resource descriptors, set in MakeTextures and read again by Draw.
    SIZE_T m_Step = 0;
};

// The scene is made before the loop, so compiling and uploading do not count; each iteration is
// one finished frame.
void ShadeLitMaterial(benchmark::State& state) {
    MaterialScene scene;
    for (auto _ : state) scene.Draw();
}
BENCHMARK(ShadeLitMaterial)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();

} // namespace
