/*
 * Compiles whole shaders and calls their entries directly, to check what lies between a program
 * and its caller. The tests cover the reflected inputs, outputs and flags, the slots and lanes in
 * which values travel, discarding and derivatives, shared memory with barriers, reads and writes
 * out of bounds, ray queries against a fake scene, and the messages of failed compilations. Most
 * build a TestShader, bind plain arrays or views to registers, run it and compare the memory with
 * numbers worked out by hand.
 */
#include "ShaderFixture.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>
#include <thread>

namespace Platform::Shaders {
namespace {

TEST(ShaderProgramTest, VertexShadersTellTheirInputsAndOutputs) {
    TestShader shader("vs_5_1", R"(
        cbuffer Draw : register(b1) { float4x4 world; };
        struct Out { float4 place : SV_Position; float2 uv[2] : TEXCOORD3; nointerpolation uint id : ITEM; };
        Out Main(float3 position : POSITION, float2 uv : TEXCOORD, uint vertex : SV_VertexID, uint instance : SV_InstanceID)
        {
            Out o; o.place = mul(float4(position, 1), world); o.uv[0] = uv; o.uv[1] = uv * 2;
            o.id = vertex + instance * 100; return o;
        })");
    const Program& program = *shader.Code;
    // The vertex and instance numbers aren't counted here, since they arrive in fields of their
    // own in VertexInput.
    ASSERT_EQ(program.Inputs.Count, 2u);
    EXPECT_STREQ(program.Inputs[0].Semantic, "POSITION");
    // Slots count single components: the position takes 0 to 2, so uv begins at 3.
    EXPECT_EQ(program.Inputs[1].Slot, 3);
    ASSERT_EQ(program.Outputs.Count, 4u);
    // Looks an output up by its semantic in capitals and its index. The array uv[2] at TEXCOORD3
    // becomes two elements with the indices 3 and 4.
    const auto output = [&](const char* semantic, std::uint32_t index) {
        return *std::ranges::find_if(program.Outputs, [&](const StageElement& element) {
            return std::string_view(element.Semantic) == semantic && element.SemanticIndex == index;
        });
    };
    EXPECT_EQ(output("SV_POSITION", 0).System, SystemValue::Position);

    float world[16] = {1, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1, 0, 5, 0, 0, 1};
    // The 5 stands in row 3, column 0. With columns stored one after the other its place is 0 * 4
    // + 3 = 3, not 12. The rest lies on the diagonal and needn't move.
    std::swap(world[12], world[3]); // matrices lie column after column
    shader.Bind(ResourceKind::ConstantBuffer, 1, world);
    Float8 inputs[5], outputs[16];
    // Component i of lane k holds i * 10 + k, so a mixed-up slot or lane gives a wrong number
    // below.
    for (int i = 0; i < 5; ++i) inputs[i] = Float8{0, 1, 2, 3, 4, 5, 6, 7} + float(i * 10);
    VertexInput input;
    input.Inputs = inputs;
    input.VertexId = Int8{0, 1, 2, 3, 4, 5, 6, 7};
    input.InstanceId = 3;
    program.Vertex(shader.Context(), input, outputs);
    // Lane 2 has x = 2, and the matrix moves it by 5.
    EXPECT_EQ(outputs[output("SV_POSITION", 0).Slot][2], 2 + 5);
    EXPECT_EQ(outputs[output("SV_POSITION", 0).Slot + 1][2], 2 * 12);
    // Slot + 1 is the y of uv[1]. It comes from input 4, which is 47 in lane 7, and the shader
    // doubles it.
    EXPECT_EQ(outputs[output("TEXCOORD", 4).Slot + 1][7], 2 * 47);
    // Vertex 4 of instance 3 gives 4 + 3 * 100. The lanes are taken as integers, because ITEM is a
    // uint.
    EXPECT_EQ(Int8(outputs[output("ITEM", 0).Slot])[4], 304);
}

TEST(ShaderProgramTest, PixelsInterpolateDeriveAndDiscard) {
    TestShader shader("ps_5_1", R"(
        struct In { float4 place : SV_Position; float2 uv : TEXCOORD; nointerpolation int item : ITEM; bool front : SV_IsFrontFace; };
        struct Out { float4 first : SV_Target; float2 third : SV_Target2; float depth : SV_Depth; };
        Out Main(In input)
        {
            if (input.uv.x > 2.75) discard;
            float2 squared = input.uv * input.uv;
            Out o; o.first = float4(input.place.xy, ddx(squared.x), ddy(squared.y));
            o.third = float2(input.item, input.front); o.depth = input.place.z + input.place.w; return o;
        })");
    const Program& program = *shader.Code;
    // The mask picks three flags, of which the last must be clear: this shader discards and writes
    // depth, but writes no resource.
    EXPECT_EQ(program.Flags & (kDiscards | kWritesDepth | kWritesResources), kDiscards | kWritesDepth);
    ASSERT_EQ(program.Outputs.Count, 2u);
    // Four slots belong to each colour target, so SV_Target2 starts at 2 * 4 even though nothing
    // writes target 1. Depth isn't among the outputs.
    EXPECT_EQ(program.Outputs[1].Slot, 8);

    // Each plane is a start value and its growth along the two barycentrics. The item isn't
    // interpolated, so its start carries the bits of the integer -7 and the two nines must have no
    // effect.
    const AttributePlane attributes[] = {{0.5f, 4, 0}, {0.5f, 0, 2}, {std::bit_cast<float>(-7), 9, 9}};
    PixelInput input;
    input.X = 10;
    input.Y = 20;
    // Lane 7 is uncovered from the start. The shader discards where uv.x is above 2.75, which is
    // at 3.5 in the lanes 3 and 7, so 0x77 remains.
    input.Coverage = 0x7F;
    input.FrontFace = false;
    input.Attributes = attributes;
    // The eight lanes are a block of pixels four wide and two high: 0 to 3 are the upper row, 4 to
    // 7 the lower.
    input.Barycentric1 = Float8{0, 1, 2, 3, 0, 1, 2, 3} * 0.25f; // uv = (0.5 + x, 0.5 + y)
    input.Barycentric2 = Float8{0, 0, 0, 0, 1, 1, 1, 1} * 0.5f;
    input.Depth = Float8{} + 0.25f;
    input.W = Float8{} + 3.0f;
    PixelOutput output;
    EXPECT_EQ(program.Pixel(shader.Context(), input, output), 0x77u) << "the lanes 3 and 7 are discarded";
    // Positions are pixel centres: 10 + 2 + 0.5 for lane 2. Lane 5 is the second pixel of the
    // lower row, so its y is 20 + 1 + 0.5.
    EXPECT_EQ(output.Colour[0][0][2], 12.5f);
    EXPECT_EQ(output.Colour[0][1][5], 21.5f);
    // The derivative of lane 2 is taken from lane 3, which has been discarded. It must still
    // compute its square, or this difference of 6 would be wrong.
    EXPECT_EQ(output.Colour[0][2][2], 3.5f * 3.5f - 2.5f * 2.5f) << "the discarded neighbour still counts";
    EXPECT_EQ(output.Colour[0][3][4], 1.5f * 1.5f - 0.5f * 0.5f);
    EXPECT_EQ(output.Colour[2][0][1], -7.0f);
    EXPECT_EQ(output.Colour[2][1][1], 0.0f);
    // The shader adds z and w, 0.25 + 3, so both must arrive.
    EXPECT_EQ(output.Depth[0], 3.25f);

    // Another block beside it changes nothing.
    if (!program.PixelPair) return;
    PixelInput blocks[2] = {input, input};
    blocks[0].X = 40;
    blocks[0].Coverage = 0x1;
    // With this barycentric at zero uv.x is 0.5 throughout, so nothing is discarded and only the
    // coverage decides.
    blocks[0].Barycentric1 = Float8{};
    PixelOutput outputs[2];
    // The first block's mask is the low byte and the second's the next one: 0x01 and 0x77.
    EXPECT_EQ(program.PixelPair(shader.Context(), blocks, outputs), 0x7701u);
    EXPECT_EQ(outputs[0].Colour[0][0][0], 40.5f);
    // Only the components that the shader writes and the lanes that survive are compared.
    for (const auto& [target, component] : {std::pair{0, 0}, {0, 1}, {0, 2}, {0, 3}, {2, 0}, {2, 1}})
        for (const int lane : {0, 1, 2, 4, 5, 6})
            EXPECT_EQ(outputs[1].Colour[target][component][lane], output.Colour[target][component][lane]);
    EXPECT_EQ(outputs[1].Depth[0], 3.25f);
}

TEST(ShaderProgramTest, GroupsShareMemoryAcrossBarriers) {
    // Sums by halves, with atomics from several groups at once.
    TestShader shader("cs_5_1", R"(
        StructuredBuffer<uint> values : register(t0); RWStructuredBuffer<uint> sums : register(u0);
        RWByteAddressBuffer total : register(u1);
        groupshared uint shared_[100]; groupshared uint largest;
        [numthreads(10, 10, 1)] void Main(uint index : SV_GroupIndex, uint3 group : SV_GroupID, uint3 id : SV_DispatchThreadID)
        {
            if (index == 0) largest = 0;
            shared_[index] = values[group.x * 100 + id.y * 10 + id.x % 10];
            GroupMemoryBarrierWithGroupSync();
            InterlockedMax(largest, shared_[99 - index]);
            GroupMemoryBarrierWithGroupSync();
            for (uint step = 64; step > 0; step >>= 1)
            {
                if (index < step && index + step < 100) shared_[index] += shared_[index + step];
                GroupMemoryBarrierWithGroupSync();
            }
            if (index == 0) { sums[group.x * 2] = shared_[0]; sums[group.x * 2 + 1] = largest; }
            uint before; total.InterlockedAdd(8, 1, before);
            total.Store(12, 77);
        })");
    constexpr std::uint32_t kGroups = 16;
    std::vector<std::uint32_t> values(kGroups * 100), sums(kGroups * 2), total(4);
    for (std::uint32_t i = 0; i < values.size(); ++i) values[i] = i * i % 997;
    shader.BindBuffer(ResourceKind::ShaderResource, 0, values);
    shader.BindBuffer(ResourceKind::UnorderedAccess, 0, sums);
    shader.BindBuffer(ResourceKind::UnorderedAccess, 1, total);
    // Taken once before the threads start, because Context() rebuilds the list of ranges at each
    // call. The threads only share the finished one.
    const ShaderContext& context = shader.Context();
    {
        // The threads are joined at the end of this block, before the sums are read.
        std::vector<std::jthread> threads;
        for (std::uint32_t i = 0; i < 4; ++i)
            threads.emplace_back([&, i] {
                // Thread i takes the groups i, i + 4, i + 8 and i + 12, so no group runs twice.
                for (std::uint32_t group = i; group < kGroups; group += 4) shader.Code->Group(context, group, 0, 0);
            });
    }
    for (std::uint32_t group = 0; group < kGroups; ++group) {
        const auto begin = values.begin() + group * 100;
        EXPECT_EQ(sums[group * 2], std::accumulate(begin, begin + 100, 0u));
        EXPECT_EQ(sums[group * 2 + 1], *std::max_element(begin, begin + 100));
    }
    // The byte offsets 8 and 12 are the words 2 and 3. Sixteen groups of 100 threads each add 1 to
    // the former; they all store the same 77 in the latter, so their order doesn't matter.
    EXPECT_EQ(total, (std::vector<std::uint32_t>{0, 0, kGroups * 100, 77}));
}

TEST(ShaderProgramTest, BuffersAndBindlessTexturesStayInBounds) {
    TestShader shader("cs_5_1", R"(
        #include "Platform.hlsli"
        struct Record { float3 place; uint item; float2x2 turn; };
        StructuredBuffer<Record> records : register(t0); RWStructuredBuffer<Record> copies : register(u0);
        Texture2D<float4> images[] : register(t0, space1); Buffer<uint4> raw[] : register(t0, space2);
        RWStructuredBuffer<float4> results : register(u1);
        [numthreads(8, 1, 1)] void Main(uint id : SV_GroupIndex)
        {
            Record record = records[id];
            record.item += 1;
            copies[7 - id] = record;
            uint count, stride; records.GetDimensions(count, stride);
            results[id] = float4(images[NonUniformResourceIndex(id)][uint2(0, 0)].x, LoadRaw4(raw[id % 3], 16).y, count, stride);
        })");
    struct Record {
        float Place[3];
        std::uint32_t Item;
        float Turn[4];
    };
    // Both are shorter than the eight threads need: threads 6 and 7 read beyond the records, and
    // thread 0 writes to copies[7], beyond the copies.
    std::vector<Record> records(6), copies(7);
    for (std::uint32_t i = 0; i < 6; ++i) records[i] = {{1, 2, 3}, i * 10, {4, 5, 6, float(i)}};
    ResourceView views[4];
    float texels[4] = {1, 2, 3, 4};
    TextureLevel levels[4];
    // LoadRaw4 starts at byte 16, which is word 4, so its y is the 50 in word 5.
    std::uint32_t words[8] = {0, 0, 0, 0, 0, 50, 0, 0};
    for (int i = 0; i < 4; ++i) {
        levels[i] = {reinterpret_cast<std::byte*>(&texels[i]), 1, 1, 1, 4, 4};
        views[i] = {};
        // View 2 is bound but empty; the indices 4 to 7 lie beyond the four views. Both must read
        // as zero.
        views[i].Kind = i == 2 ? ViewKind::None : ViewKind::Texture2D;
        views[i].Levels = &levels[i];
        views[i].LevelCount = 1;
        views[i].Format = 41;
    }
    // raw[0] stays as constructed, and raw[2] lies beyond the two that are bound.
    ResourceView raw[2];
    raw[1].Kind = ViewKind::Buffer;
    raw[1].Data = reinterpret_cast<std::byte*>(words);
    raw[1].Size = sizeof words;
    raw[1].Format = 39;
    std::vector<std::array<float, 4>> results(8);
    shader.BindBuffer(ResourceKind::ShaderResource, 0, records);
    shader.BindBuffer(ResourceKind::UnorderedAccess, 0, copies);
    shader.BindBuffer(ResourceKind::UnorderedAccess, 1, results);
    shader.Bind(ResourceKind::ShaderResource, 0, views, 4, 1);
    shader.Bind(ResourceKind::ShaderResource, 0, raw, 2, 2);
    shader.Dispatch();
    // copies[3] comes from thread 4: its item 40 plus 1.
    EXPECT_EQ(copies[3].Item, 41u);
    EXPECT_EQ(copies[3].Turn[3], 4.0f);
    EXPECT_EQ(copies[1].Item, 1u) << "a record outside reads as zeros";
    for (int i = 0; i < 8; ++i) {
        EXPECT_EQ(results[i][0], i < 4 && i != 2 ? float(i + 1) : 0.0f);
        EXPECT_EQ(results[i][1], i % 3 == 1 ? 50.0f : 0.0f);
        EXPECT_EQ(results[i][2], 6.0f);
        // The stride is 12 bytes of place, 4 of item and 16 of turn.
        EXPECT_EQ(results[i][3], 32.0f);
    }
}

TEST(ShaderProgramTest, RayQueriesAskTheScene) {
    // A fake scene: triangles at the distances 1, 2, 3 ... along every ray; the first "x" ones aren't opaque.
    struct FakeScene : AccelerationStructure {
        // Answers with the next whole distance above TMin, so asking again from the last candidate
        // meets the triangles one by one. The index of a triangle is its distance, and the flags
        // of the ray come back as the instance's id, which lets the shader show that they arrived.
        static void Find(const AccelerationStructure&, const RayPacket* packets, RayHits* found, std::uint32_t count) {
            EXPECT_EQ(count, 1u);
            const RayPacket& rays = *packets;
            RayHits& hits = *found;
            for (int i = 0; i < kLanes; ++i) {
                const float next = std::floor(rays.TMin[i]) + 1;
                // Lane 7 has the mask 1, which has no bit in common with the 2 tested here.
                const bool hit = next < rays.TMax[i] && (rays.Active >> i & 1) && (rays.InstanceMask[i] & 2);
                hits.T[i] = hit ? next : -1;
                hits.PrimitiveIndex[i] = int(next);
                hits.InstanceId[i] = rays.Flags[i];
                hits.InstanceIndex[i] = hits.GeometryIndex[i] = 0;
                hits.Barycentrics[0][i] = hits.Barycentrics[1][i] = 0.25f;
                hits.Facts[i] = next <= rays.Origin[0][i] ? 2 : 1;
            }
        }
    } scene;
    scene.Trace = FakeScene::Find;
    ResourceView view;
    view.Kind = ViewKind::AccelerationStructure;
    view.Scene = &scene;
    TestShader shader("cs_6_5", R"(
        #include "Platform.hlsli"
        RWStructuredBuffer<float4> results : register(u0);
        RaytracingAccelerationStructure scene : register(t1, space3);
        [numthreads(8, 1, 1)] void Main(uint id : SV_GroupIndex)
        {
            RayDesc ray; ray.Origin = float3(id, 0, 0); ray.Direction = float3(0, 1, 0); ray.TMin = 0; ray.TMax = 5.5;
            RayQuery query;
            query.TraceRayInline(scene, RAY_FLAG_CULL_BACK_FACING_TRIANGLES, id == 7 ? 1 : 3, ray);
            uint candidates = 0;
            while (query.Proceed())
            {
                candidates++;
                if (query.CandidatePrimitiveIndex() == 4) query.CommitNonOpaqueTriangleHit();
            }
            results[id] = float4(query.CommittedStatus() == COMMITTED_TRIANGLE_HIT ? query.CommittedRayT() : -1, candidates,
                                 query.CommittedInstanceID(), query.CommittedTriangleBarycentrics().y);
        })");
    EXPECT_TRUE(shader.Code->Flags & kTracesRays);
    std::vector<std::array<float, 4>> results(8);
    shader.BindBuffer(ResourceKind::UnorderedAccess, 0, results);
    shader.Bind(ResourceKind::ShaderResource, 1, &view, 1, 3);
    shader.Dispatch();
    // Lane i meets i candidates before an opaque triangle at i + 1. Lane 2 passes over 1 and 2 and
    // ends at 3. From lane 4 on the shader commits candidate 4 itself, which shortens the ray, so
    // distance and count both stay at 4. The 16 is the flag for culling back faces.
    for (int i = 0; i < 7; ++i)
        EXPECT_EQ(results[i], (std::array{float(std::min(i + 1, 4)), float(std::min(i, 4)), 16.f, 0.25f}))
            << "lane " << i;
    EXPECT_EQ(results[7][0], -1) << "its mask leaves every instance out";
}

TEST(ShaderProgramTest, ErrorsNameFileAndLine) {
    CompileRequest request;
    request.File = "Post/Broken.hlsl";
    request.Target = "ps_5_1";
    request.EntryPoint = "Main";
    request.Defines = {{"AMOUNT", "2"}};
    request.IncludeFolders = {"Shared"};
    std::map<std::string, std::string> files;
    // No Text is given here, so the source itself is read through this too. It looks into files at
    // the time of the call, and later changes to the map count for the next compilation.
    request.Read = [&](const std::filesystem::path& path) -> std::optional<std::string> {
        const auto found = files.find(path.string());
        return found == files.end() ? std::nullopt : std::optional(found->second);
    };
    // The map is still empty, so the message names the file without a line.
    EXPECT_NE(Compile(request).Messages.find("Post/Broken.hlsl: error: "), std::string::npos);

    files["Post/Broken.hlsl"] = "#include \"Near.hlsli\"\n#include \"Far.hlsli\"\n"
                                "float4 Main() : SV_Target { return Far() * AMOUNT; }\n";
    files["Post/Near.hlsli"] = "float Near() { return 1; }\n";
    files["Shared/Far.hlsli"] = "\nfloat Far() { return Near() + wrong; }\n";
    const CompileResult broken = Compile(request);
    EXPECT_FALSE(broken);
    // A position of 0 means that the messages begin with this error.
    EXPECT_EQ(broken.Messages.find("Shared/Far.hlsli(2): error: "), 0u) << broken.Messages;

    files["Shared/Far.hlsli"] = "float Far() { return Near(); }\n";
    const CompileResult fixed = Compile(request);
    EXPECT_TRUE(fixed) << fixed.Messages;
    EXPECT_EQ(Load(fixed.Bytecode), Load(fixed.Bytecode)) << "the same bytes are one program";
    // Bytes that are cut short, or missing altogether, give a null program.
    EXPECT_FALSE(Load(std::span(fixed.Bytecode).first(100)));
    EXPECT_FALSE(Load({}));
}

} // namespace
} // namespace Platform::Shaders
