/*
 * Drives a Direct3D 12 and DXGI implementation that runs on the processor through its public
 * interfaces and compares what comes back with numbers worked out by hand. Tests record into the
 * fixture's command list, submit it with Run and only then read buffers, structures or pictures,
 * since recording alone produces no result. The ray tests go one step past the interfaces: once a
 * scene is built, they read its descriptor as a plain structure and call the trace function behind
 * it directly. Some tests change state outside their own objects, such as adapter settings,
 * virtual monitors or the memory budget, or replace the fixture's device, so the order of their
 * steps matters.
 */
#include "DeviceFixture.h"
#include "TestShaders.h"

#include "Platform/Direct3D12/Lanes.h"
#include "Platform/Window/Monitors.h"
#include "Platform/Window/OffscreenWindow.h"

#include <chrono>
#include <cmath>
#include <ctime>
#include <random>
#include <thread>

namespace {

using namespace Platform::Shaders;
using SoftwareDevice::Splat;

class Devices : public DeviceFixture {};

// ---- Dispatches and indirect work --------------------------------------------------------------------------------

/// Adds the group's number times a root constant to its place in a buffer.
const Program& CountGroups() {
    // The order here is the order of context.Resources below: the constants come first, the result
    // second. The array is static because the program keeps referring to it after this function
    // has returned.
    static constexpr ShaderResource resources[] = {{"Constants", ResourceKind::ConstantBuffer, 0, 0, 1, 16},
                                                   {"Result", ResourceKind::UnorderedAccess, 0, 0, 1, 0}};
    static const Program program = [] {
        Program p;
        p.Kind = Stage::Compute;
        p.Resources = {resources, 2};
        p.Group = [](const ShaderContext& context, UINT x, UINT y, UINT z) {
            const UINT factor = *static_cast<const UINT*>(context.Resources[0].First);
            const auto& view = *static_cast<const ResourceView*>(context.Resources[1].First);
            // Numbers the groups of a 5 by 3 by 2 dispatch in a row: the last group, (4, 2, 1),
            // gets (1 * 3 + 2) * 5 + 4 = 29, the last of the 30 places.
            const UINT place = (z * 3 + y) * 5 + x;
            // Adding instead of storing makes a group that runs twice show up as a doubled value.
            // It counts on the buffer starting out as zeros. Groups of one dispatch within those
            // bounds write to different places, so they need no lock between them.
            if (place * 4 < view.Size) reinterpret_cast<UINT*>(view.Data)[place] += place * factor;
        };
        return p;
    }();
    return program;
}

// Binds the counting program to a buffer of 30 numbers in SetUp, which leaves a test to set the
// factor, dispatch and read.
class Dispatches : public DeviceFixture {
protected:
    void SetUp() override {
        DeviceFixture::SetUp();
        D3D12_ROOT_PARAMETER constants, result;
        constants.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
        // Register 0, space 0, two values. The program reads just the first of them.
        constants.Constants = {0, 0, 2};
        result.ParameterType = D3D12_ROOT_PARAMETER_TYPE_UAV;
        result.Descriptor = {0, 0};
        Signature = MakeSignature({constants, result});
        const D3D12_COMPUTE_PIPELINE_STATE_DESC d = {Signature.Get(), TestShaders::GetBytecode(CountGroups())};
        ASSERT_EQ(Device->CreateComputePipelineState(&d, IID_PPV_ARGS(&Pipeline)), S_OK);
        Result = MakeBuffer(30 * 4, D3D12_HEAP_TYPE_DEFAULT, D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS);
        // The root signature comes before the root view, because setting another signature
        // discards the root arguments bound so far.
        List->SetComputeRootSignature(Signature.Get());
        List->SetPipelineState(Pipeline.Get());
        List->SetComputeRootUnorderedAccessView(1, Result->GetGPUVirtualAddress());
    }
    // Copies the result to memory that the processor can map and runs the whole list, including
    // the dispatches recorded before. The result stays in the copy source state afterwards, so the
    // transition here suits one call per test. The vector takes its own copy of the numbers before
    // the readback buffer is released.
    std::vector<UINT> ReadResult() {
        const auto back = MakeBuffer(30 * 4, D3D12_HEAP_TYPE_READBACK);
        Transition(Result.Get(), D3D12_RESOURCE_STATE_UNORDERED_ACCESS, kCopySource);
        List->CopyResource(back.Get(), Result.Get());
        Run();
        void* data = nullptr;
        back->Map(0, nullptr, &data);
        return {static_cast<UINT*>(data), static_cast<UINT*>(data) + 30};
    }
    ComPtr<ID3D12RootSignature> Signature;
    ComPtr<ID3D12PipelineState> Pipeline;
    ComPtr<ID3D12Resource> Result;
};

TEST_F(Dispatches, RunEveryGroupOnce) {
    List->SetComputeRoot32BitConstant(0, 7, 0);
    List->Dispatch(5, 3, 2);
    const auto result = ReadResult();
    // The factor 7 reaches every place once, so place 29 holds 203. A group left out would leave 0
    // at its place, except at place 0, which is 0 in either case.
    for (UINT i = 0; i < 30; ++i) EXPECT_EQ(result[i], i * 7);
}

TEST_F(Dispatches, TakeTheirArgumentsFromABuffer) {
    D3D12_INDIRECT_ARGUMENT_DESC arguments[2];
    arguments[0].Type = D3D12_INDIRECT_ARGUMENT_TYPE_CONSTANT;
    arguments[0].Constant = {0, 0, 1};
    arguments[1].Type = D3D12_INDIRECT_ARGUMENT_TYPE_DISPATCH;
    // A command is 20 bytes long: 4 for the constant, 12 for the three group counts and 4 of
    // padding, which checks that the stride is followed and not the sum of the arguments. The root
    // signature is needed below because the commands change a root constant.
    const D3D12_COMMAND_SIGNATURE_DESC d = {20, 2, arguments};
    ComPtr<ID3D12CommandSignature> signature;
    ASSERT_EQ(Device->CreateCommandSignature(&d, Signature.Get(), IID_PPV_ARGS(&signature)), S_OK);
    // Three commands of which the count buffer lets two through.
    const auto commands = MakeBuffer(std::vector<UINT>{2, 5, 1, 1, 0, 10, 2, 1, 1, 0, 100, 5, 3, 2, 0});
    const auto count = MakeBuffer(std::vector<UINT>{0, 2});
    // The count is read at byte 4, so it is the 2 and not the 0 before it. The smaller of that and
    // the limit of 3 decides how many commands run.
    List->ExecuteIndirect(signature.Get(), 3, commands.Get(), 0, count.Get(), 4);
    const auto result = ReadResult();
    EXPECT_EQ(result[0], 0u);
    // Both commands reach place 1, with factors 2 and 10: 1 * 2 + 1 * 10 = 12. The second is just
    // two groups wide, so place 4 gets 4 * 2 = 8 from the first alone. Had the third command run,
    // place 5 would hold 500.
    EXPECT_EQ(result[1], 12u);
    EXPECT_EQ(result[4], 8u);
    EXPECT_EQ(result[5], 0u);
}

// ---- Rays --------------------------------------------------------------------------------------------------------

class Rays : public DeviceFixture {
protected:
    // Records the build of a structure, or with an existing one an update in place, where source
    // and destination are the same address. The caller sets the matching update flag in the
    // inputs. Nothing is built until the list runs, so the buffers that the inputs point to by
    // address must live until then.
    ComPtr<ID3D12Resource> MakeStructure(const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS& inputs,
                                         ID3D12Resource* existing = nullptr) {
        D3D12_RAYTRACING_ACCELERATION_STRUCTURE_PREBUILD_INFO info;
        Device->GetRaytracingAccelerationStructurePrebuildInfo(&inputs, &info);
        D3D12_RESOURCE_DESC d = {D3D12_RESOURCE_DIMENSION_BUFFER,
                                 0,
                                 info.ResultDataMaxSizeInBytes,
                                 1,
                                 1,
                                 1,
                                 {},
                                 {1, 0},
                                 D3D12_TEXTURE_LAYOUT_ROW_MAJOR,
                                 D3D12_RESOURCE_FLAG_ALLOW_UNORDERED_ACCESS};
        const D3D12_HEAP_PROPERTIES heap = {D3D12_HEAP_TYPE_DEFAULT};
        // With an existing structure this is a second reference to the same buffer, so the caller
        // gets back what it passed in and may ignore it.
        ComPtr<ID3D12Resource> buffer = existing;
        if (!existing)
            Device->CreateCommittedResource(&heap, D3D12_HEAP_FLAG_NONE, &d,
                                            D3D12_RESOURCE_STATE_RAYTRACING_ACCELERATION_STRUCTURE, nullptr,
                                            IID_PPV_ARGS(&buffer));
        const D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_DESC build = {
            buffer->GetGPUVirtualAddress(), inputs, existing ? existing->GetGPUVirtualAddress() : 0, 0};
        List->BuildRaytracingAccelerationStructure(&build, 0, nullptr);
        return buffer;
    }
    /// A square from -1 to 1 at z = 0 that faces a viewer at negative z.
    ComPtr<ID3D12Resource> MakeSquare(D3D12_RAYTRACING_GEOMETRY_FLAGS flags) {
        // Seen from negative z with x to the right and y up, the corners run clockwise, which
        // makes this the front. The two triangles share the diagonal from (-1, -1) to (1, 1).
        Vertices = MakeBuffer(std::vector<float>{-1, -1, 0, -1, 1, 0, 1, 1, 0, 1, -1, 0});
        // The buffers are kept in members because the build is merely recorded here. A second
        // square made before the list runs would release the first one's corners too early.
        Indices = MakeBuffer(std::vector<UINT>{0, 1, 2, 0, 2, 3});
        D3D12_RAYTRACING_GEOMETRY_DESC geometry;
        geometry.Flags = flags;
        geometry.Triangles = {0,
                              DXGI_FORMAT_R32_UINT,
                              DXGI_FORMAT_R32G32B32_FLOAT,
                              6,
                              4,
                              Indices->GetGPUVirtualAddress(),
                              {Vertices->GetGPUVirtualAddress(), 12}};
        D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS inputs;
        inputs.Type = D3D12_RAYTRACING_ACCELERATION_STRUCTURE_TYPE_BOTTOM_LEVEL;
        inputs.NumDescs = 1;
        inputs.pGeometryDescs = &geometry;
        return MakeStructure(inputs);
    }
    static D3D12_RAYTRACING_INSTANCE_DESC Place(ID3D12Resource* mesh, float x, float z, UINT id, UINT mask,
                                                UINT flags = 0, float scaleZ = 1) {
        D3D12_RAYTRACING_INSTANCE_DESC d;
        // The matrix has three rows of four, with the shift in the last column. A scaleZ of -1
        // mirrors the square, which swaps its front and back without moving it, as it lies at z =
        // 0.
        d.Transform[0][0] = d.Transform[1][1] = 1, d.Transform[2][2] = scaleZ;
        d.Transform[0][3] = x, d.Transform[2][3] = z;
        d.InstanceID = id, d.InstanceMask = mask, d.Flags = flags;
        d.AccelerationStructure = mesh->GetGPUVirtualAddress();
        return d;
    }
    // Builds a scene, or refits the given one, and runs the list. Mesh builds recorded earlier run
    // in the same list ahead of the scene that refers to them, and the result can be traced as
    // soon as this returns.
    ComPtr<ID3D12Resource> MakeScene(const std::vector<D3D12_RAYTRACING_INSTANCE_DESC>& instances,
                                     ID3D12Resource* updated = nullptr) {
        Instances = MakeBuffer(instances);
        D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS inputs;
        inputs.Type = D3D12_RAYTRACING_ACCELERATION_STRUCTURE_TYPE_TOP_LEVEL;
        inputs.NumDescs = UINT(instances.size());
        inputs.InstanceDescs = Instances->GetGPUVirtualAddress();
        if (updated) inputs.Flags = D3D12_RAYTRACING_ACCELERATION_STRUCTURE_BUILD_FLAG_PERFORM_UPDATE;
        auto scene = MakeStructure(inputs, updated);
        Run();
        return scene;
    }
    /// Eight rays along z, from the left to the right.
    RayHits Trace(ID3D12Resource* scene, INT flags = 0, INT mask = 0xFF) {
        RayPacket rays;
        rays.Origin[0] = Float8{-3.5f, -2.5f, -1.5f, -0.5f, 0.5f, 1.5f, 2.5f, 3.5f};
        // The height 0.2 keeps these rays off the diagonal between the two triangles for squares
        // that are centred a whole number along x.
        rays.Origin[1] = Splat(0.2f), rays.Origin[2] = Splat(-10.0f);
        // Distances are measured in lengths of the direction, so halve them: from z = -10 to a
        // square at z = 0 gives T = 10 / 2 = 5.
        rays.Direction[0] = rays.Direction[1] = Splat(0.0f), rays.Direction[2] = Splat(2.0f);
        rays.TMin = Splat(0.0f), rays.TMax = Splat(100.0f);
        rays.Flags = Splat(flags), rays.InstanceMask = Splat(mask);
        // The last lane is switched off, so it has to report a miss whatever lies in front of it.
        rays.Active = 0x7F;
        return Trace(scene, rays);
    }
    RayHits Trace(ID3D12Resource* scene, const RayPacket& rays) { return Trace(scene, std::array{rays})[0]; }
    template <std::size_t kPackets>
    std::array<RayHits, kPackets> Trace(ID3D12Resource* scene, const std::array<RayPacket, kPackets>& rays) {
        // A structure's view is made with a null resource and the address in the description. The
        // descriptor's memory is then read as the ResourceView that a shader would get, so the
        // heap has to stay alive during the trace. This runs at once on the calling thread,
        // without a command list.
        const auto heap = MakeHeap(D3D12_DESCRIPTOR_HEAP_TYPE_CBV_SRV_UAV, 1);
        D3D12_SHADER_RESOURCE_VIEW_DESC d = {};
        d.ViewDimension = D3D12_SRV_DIMENSION_RAYTRACING_ACCELERATION_STRUCTURE;
        d.RaytracingAccelerationStructure.Location = scene->GetGPUVirtualAddress();
        Device->CreateShaderResourceView(nullptr, &d, GetHandle(heap));
        const auto& view = *reinterpret_cast<const ResourceView*>(GetHandle(heap).ptr);
        std::array<RayHits, kPackets> hits;
        view.Scene->Trace(*view.Scene, rays.data(), hits.data(), kPackets);
        return hits;
    }
    ComPtr<ID3D12Resource> Vertices, Indices, Instances;
};

TEST_F(Rays, FindTheNearestInstanceThatTheyMaySee) {
    const auto mesh = MakeSquare(D3D12_RAYTRACING_GEOMETRY_FLAG_OPAQUE);
    // A square placed at x = -2 covers lanes 1 and 2, one at 0 covers lanes 3 and 4 and one at 2
    // covers lanes 5 and 6. Lanes 0 and 7 pass outside them all.
    const auto scene = MakeScene({Place(mesh.Get(), -2, 4, 50, 1), Place(mesh.Get(), -2, 0, 51, 2),
                                  Place(mesh.Get(), 2, 0, 52, 1), Place(mesh.Get(), 0, 0, 53, 0)});
    RayHits hits = Trace(scene.Get());
    // A negative T stands for a miss.
    EXPECT_LT(hits.T[0], 0);
    EXPECT_FLOAT_EQ(hits.T[1], 5); // direction of length two
    // Of the two squares in lane 1 the nearer one is listed second, so taking the first in the
    // list would fail here. Its id is 51 but its index is 1, which tells the two fields apart.
    EXPECT_EQ(hits.InstanceId[1], 51);
    EXPECT_EQ(hits.InstanceIndex[1], 1);
    EXPECT_EQ(hits.Facts[1], 1);
    EXPECT_LT(hits.T[3], 0) << "an instance without a mask is invisible";
    EXPECT_EQ(hits.InstanceId[5], 52);
    EXPECT_LT(hits.T[7], 0) << "the lane has no ray";
    const float x = -1 * (1 - hits.Barycentrics[0][1] - hits.Barycentrics[1][1]);
    EXPECT_TRUE(std::isfinite(x));

    // Mask 1 shares no bit with the mask 2 of the near square, so the ray passes through it to the
    // one at z = 4: (4 + 10) / 2 = 7.
    hits = Trace(scene.Get(), 0, 1);
    EXPECT_EQ(hits.InstanceId[1], 50);
    EXPECT_FLOAT_EQ(hits.T[1], 7);
    // Either square is a valid answer now, so the test checks that something was met and not how
    // far away it was.
    hits = Trace(scene.Get(), 0xC); // anything will do
    EXPECT_GE(hits.T[1], 0);
    EXPECT_LT(hits.T[3], 0);
}

TEST_F(Rays, TellFacesAndOpacity) {
    const auto mesh = MakeSquare(D3D12_RAYTRACING_GEOMETRY_FLAG_NONE);
    const auto scene = MakeScene({Place(mesh.Get(), -2, 0, 0, 1),
                                  Place(mesh.Get(), 2, 0, 1, 1, D3D12_RAYTRACING_INSTANCE_FLAG_FORCE_OPAQUE, -1)});
    RayHits hits = Trace(scene.Get());
    // Facts is a sum of bits: 1 for the front and 2 for not opaque, so 3 is both and 0 is an
    // opaque back.
    EXPECT_EQ(hits.Facts[1], 3) << "front and not opaque";
    EXPECT_EQ(hits.Facts[5], 0) << "turned round, so seen from behind";
    hits = Trace(scene.Get(), 0x10); // cull back faces
    EXPECT_GE(hits.T[1], 0);
    EXPECT_LT(hits.T[5], 0);
    hits = Trace(scene.Get(), 0x80); // cull what isn't opaque
    EXPECT_LT(hits.T[1], 0);
    EXPECT_GE(hits.T[5], 0);
}

// Shaders look behind a hole by going on from where they met it. Meeting it again there, they would never end.
TEST_F(Rays, GoOnBehindWhatTheyMet) {
    const auto mesh = MakeSquare(D3D12_RAYTRACING_GEOMETRY_FLAG_NONE);
    // The rays lean little enough to meet both squares. At worst one starts at z = -1.15 with a z
    // direction of 0.85, reaches z = 3 at T = 4.15 / 0.85, about 4.9, and has by then moved
    // sideways to 0.15 + 0.15 * 4.9, about 0.88, still inside the edge at 1.
    const auto scene = MakeScene({Place(mesh.Get(), 0, 0.1f, 1, 1), Place(mesh.Get(), 0, 3, 2, 1)});
    std::mt19937 random(1);
    std::uniform_real_distribution<float> lean(-0.15f, 0.15f);
    for (int i = 0; i < 1000; ++i) {
        RayPacket rays;
        for (int lane = 0; lane < 8; ++lane) {
            for (int axis = 0; axis < 3; ++axis)
                rays.Origin[axis][lane] = lean(random), rays.Direction[axis][lane] = lean(random);
            rays.Origin[2][lane] -= 1, rays.Direction[2][lane] += 1;
        }
        rays.TMin = Splat(0.0f), rays.TMax = Splat(100.0f);
        rays.Flags = Splat(0), rays.InstanceMask = Splat(0xFF);
        rays.Active = 0xFF;
        for (const int id : {1, 2}) {
            const RayHits hits = Trace(scene.Get(), rays);
            for (int lane = 0; lane < 8; ++lane) ASSERT_EQ(hits.InstanceId[lane], id) << i;
            // The second round starts exactly at the T of the first hit. It has to find square 2,
            // so a hit at TMin itself must not count, and the same ray must give the same T again
            // despite rounding.
            rays.TMin = hits.T;
        }
    }
}

// Parallel rays that only ask whether something is there are searched for together, by other means than the rest.
TEST_F(Rays, MeetTheSameTogetherAsAlone) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> place(-30, 30), turn(-1, 1);
    const auto mesh = MakeSquare(D3D12_RAYTRACING_GEOMETRY_FLAG_OPAQUE);
    std::vector<D3D12_RAYTRACING_INSTANCE_DESC> instances;
    for (UINT i = 0; i < 400; ++i) {
        // The masks run through 0, 1, 2 and 3, so a quarter of the squares can't be seen at all
        // and the others answer to one or both of the masks used by the rays.
        instances.push_back(Place(mesh.Get(), 0, 0, i, i % 4));
        for (auto& row : instances.back().Transform) {
            for (int k = 0; k < 3; ++k) row[k] = 3 * turn(random);
            row[3] = place(random);
        }
    }
    // Without its x column the matrix has no inverse and the square shrinks to a line. The next
    // two hold a NaN and an infinity, which must not spoil the search for their neighbours.
    instances[7].Transform[0][0] = instances[7].Transform[1][0] = instances[7].Transform[2][0] = 0; // flat
    instances[8].Transform[0][3] = std::nanf(""), instances[9].Transform[1][1] = HUGE_VALF;         // nowhere
    auto scene = MakeScene(instances);
    int met = 0, missed = 0;
    for (int i = 0; i < 1000; ++i) {
        if (i == 500) { // the same after a refit
            for (UINT k = 0; k < 100; ++k) {
                instances[k].Transform[k % 3][3] += 9;
                // Changes who can see a square along with its place: number 4 goes from mask 0 to
                // (4 + 1) % 4 = 1. Number 8, the one with the NaN, goes from 0 to 2 and so becomes
                // visible for the first time.
                instances[k].InstanceMask = (k + k / 4) % 4;
            }
            // The refit happens in place, so the scene pointer stays valid and the returned
            // reference can be dropped.
            MakeScene(instances, scene.Get());
        }
        std::array<RayPacket, 2> rays;
        // Odd rounds use narrow bundles and even rounds wide ones, whose rays may well meet
        // different squares.
        const float spread = i % 2 ? 0.2f : 4;
        // Both packets share one direction, which makes all 16 rays parallel. In every fifth round
        // its x is exactly 0, the case in which dividing by the direction gives no finite number.
        const float direction[3] = {i % 5 ? turn(random) : 0, turn(random), turn(random)};
        for (int axis = 0; axis < 3; ++axis) {
            const float middle = place(random);
            for (RayPacket& packet : rays) {
                packet.Direction[axis] = Splat(direction[axis]);
                for (int lane = 0; lane < 8; ++lane) packet.Origin[axis][lane] = middle + spread * turn(random);
            }
        }
        for (RayPacket& packet : rays) {
            packet.TMin = Splat(0.01f), packet.TMax = Splat(20.0f);
            packet.InstanceMask = Splat(1 + i % 2), packet.Flags = Splat(0xC);
            // Random lanes are switched off, possibly all eight of a packet. They have to count as
            // misses in both searches.
            packet.Active = UINT(random()) & 0xFF;
        }
        const auto together = Trace(scene.Get(), rays);
        // Clearing the flags asks the same rays for their nearest hit, which takes the other way
        // through the search. The distances may differ, because the first search may stop at any
        // hit, so just hit or miss is compared.
        for (RayPacket& packet : rays) packet.Flags = Splat(0);
        const auto alone = Trace(scene.Get(), rays);
        for (int k = 0; k < 16; ++k) {
            ASSERT_EQ(together[k / 8].T[k % 8] >= 0, alone[k / 8].T[k % 8] >= 0) << i << ", ray " << k;
            ++(alone[k / 8].T[k % 8] >= 0 ? met : missed);
        }
    }
    // Guards against a test that passes because nearly all of the 16000 rays hit, or nearly all
    // miss.
    EXPECT_GT(met, 1000);
    EXPECT_GT(missed, 1000);
}

TEST_F(Rays, HitNothingWhenTheyLeadNowhere) {
    const auto mesh = MakeSquare(D3D12_RAYTRACING_GEOMETRY_FLAG_OPAQUE);
    const auto scene = MakeScene({Place(mesh.Get(), 0, 0, 1, 1)});
    RayPacket rays;
    rays.Origin[0] = rays.Origin[1] = rays.Direction[0] = rays.Direction[1] = Splat(0.1f);
    // Lanes 1 to 3 lead nowhere: a NaN, an infinity and 1e30, which is finite but whose square no
    // longer fits a float. The others reach (0.2, 0.2), right on the diagonal shared by the two
    // triangles, and must not slip through between them.
    rays.Origin[2] = Splat(-1.0f), rays.Direction[2] = Float8{1, std::nanf(""), HUGE_VALF, 1e30f, 1, 1, 1, 1};
    rays.TMin = Splat(0.0f), rays.TMax = Splat(100.0f);
    rays.Flags = Splat(0), rays.InstanceMask = Splat(0xFF);
    rays.Active = 0xFF;
    const RayHits hits = Trace(scene.Get(), rays);
    for (int lane = 0; lane < 8; ++lane) EXPECT_EQ(hits.T[lane] >= 0, lane < 1 || lane > 3) << lane;
}

TEST_F(Rays, FollowARefittedMesh) {
    // The buffer holds four corners although the mesh uses three at first. The fourth is there for
    // the rejected update at the end.
    Vertices = MakeBuffer(std::vector<float>{-1, -1, 0, -1, 1, 0, 1, 1, 0, 0, 0, 0});
    D3D12_RAYTRACING_GEOMETRY_DESC geometry;
    geometry.Flags = D3D12_RAYTRACING_GEOMETRY_FLAG_OPAQUE;
    geometry.Triangles.VertexFormat = DXGI_FORMAT_R32G32B32_FLOAT;
    geometry.Triangles.VertexCount = 3;
    geometry.Triangles.VertexBuffer = {Vertices->GetGPUVirtualAddress(), 12};
    D3D12_BUILD_RAYTRACING_ACCELERATION_STRUCTURE_INPUTS inputs;
    inputs.Type = D3D12_RAYTRACING_ACCELERATION_STRUCTURE_TYPE_BOTTOM_LEVEL;
    inputs.Flags = D3D12_RAYTRACING_ACCELERATION_STRUCTURE_BUILD_FLAG_ALLOW_UPDATE;
    inputs.NumDescs = 1;
    inputs.pGeometryDescs = &geometry;
    const auto mesh = MakeStructure(inputs);
    auto scene = MakeScene({Place(mesh.Get(), 0, 0, 0, 1)});
    // The triangle covers just the half of the square above the diagonal. Lane 3 passes it at
    // (-0.5, 0.2), inside, while lane 4 at (0.5, 0.2) would miss.
    EXPECT_FLOAT_EQ(Trace(scene.Get()).T[3], 5);

    void* data = nullptr;
    Vertices->Map(0, nullptr, &data);
    // Moves the z of the three corners to 6, so the expected T becomes (6 + 10) / 2 = 8. MakeScene
    // has already run the first build, so the old corners are no longer needed.
    for (int i = 0; i < 3; ++i) static_cast<float*>(data)[i * 3 + 2] = 6;
    inputs.Flags |= D3D12_RAYTRACING_ACCELERATION_STRUCTURE_BUILD_FLAG_PERFORM_UPDATE;
    MakeStructure(inputs, mesh.Get());
    // The scene is refitted after its mesh, in the same list. It has to take up the mesh's new
    // extent even though the instance description hasn't changed.
    MakeScene({Place(mesh.Get(), 0, 0, 0, 1)}, scene.Get());
    EXPECT_FLOAT_EQ(Trace(scene.Get()).T[3], 8) << "the instance is the same, but its mesh isn't";
    // Now just the instance moves: (6 + 2 + 10) / 2 = 9. The scene built from scratch afterwards
    // shows that the refitted mesh also serves a new build.
    MakeScene({Place(mesh.Get(), 0, 2, 0, 1)}, scene.Get());
    EXPECT_FLOAT_EQ(Trace(scene.Get()).T[3], 9);
    scene = MakeScene({Place(mesh.Get(), 0, 0, 0, 1)});
    EXPECT_FLOAT_EQ(Trace(scene.Get()).T[3], 8);

    // The inputs still point to this geometry, so the changed count reaches the next update. An
    // update may move corners but not change their number.
    geometry.Triangles.VertexCount = 4;
    MakeStructure(inputs, mesh.Get());
    Run();
    EXPECT_NE(TakeMessages().find("an update has other vertices than its source"), std::string::npos);
}

// ---- Swap chain --------------------------------------------------------------------------------------------------

class Presents : public DeviceFixture {
protected:
    // Makes a chain of three buffers of 64 by 32 pixels. It is created on the queue, as Direct3D
    // 12 requires, and not on the device. The window may be null, in which case the picture is
    // fetched from the device instead.
    ComPtr<IDXGISwapChain4> MakeSwapChain(HWND window) {
        ComPtr<IDXGIFactory6> factory;
        EXPECT_EQ(CreateDXGIFactory2(0, IID_PPV_ARGS(&factory)), S_OK);
        const DXGI_SWAP_CHAIN_DESC1 d = {64,
                                         32,
                                         DXGI_FORMAT_R8G8B8A8_UNORM,
                                         FALSE,
                                         {1, 0},
                                         DXGI_USAGE_RENDER_TARGET_OUTPUT,
                                         3,
                                         DXGI_SCALING_STRETCH,
                                         DXGI_SWAP_EFFECT_FLIP_DISCARD};
        ComPtr<IDXGISwapChain1> first;
        EXPECT_EQ(factory->CreateSwapChainForHwnd(Queue.Get(), window, &d, nullptr, nullptr, &first), S_OK);
        ComPtr<IDXGISwapChain4> chain;
        EXPECT_EQ(first.As(&chain), S_OK);
        return chain;
    }
    // Clears the current back buffer and presents it. The clear must be run before Present, and
    // the buffer must be back in the present state by then. The local reference to the buffer ends
    // with this method, which later lets the chain be resized.
    void ShowColour(IDXGISwapChain4* chain, const float colour[4]) {
        ComPtr<ID3D12Resource> buffer;
        ASSERT_EQ(chain->GetBuffer(chain->GetCurrentBackBufferIndex(), IID_PPV_ARGS(&buffer)), S_OK);
        const auto views = MakeHeap(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 1);
        Device->CreateRenderTargetView(buffer.Get(), nullptr, GetHandle(views));
        Transition(buffer.Get(), D3D12_RESOURCE_STATE_PRESENT, D3D12_RESOURCE_STATE_RENDER_TARGET);
        List->ClearRenderTargetView(GetHandle(views), colour, 0, nullptr);
        Transition(buffer.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET, D3D12_RESOURCE_STATE_PRESENT);
        Run();
        EXPECT_EQ(chain->Present(0, 0), S_OK);
        Run();
    }
};

TEST_F(Presents, TheWindowShowsRedAsRed) {
    Platform::WindowCreation creation;
    creation.Width = 64, creation.Height = 32;
    Platform::OffscreenWindow window(creation);
    window.KeepPictures();
    const auto chain = MakeSwapChain(&window);
    const float red[] = {1, 0, 0, 1};
    ShowColour(chain.Get(), red);
    const auto picture = window.GetPicture();
    ASSERT_EQ(picture.Width, 64);
    // Red is the lowest byte of a pixel in this format, so pure red reads as 0x0000FF, and swapped
    // channels would give 0xFF0000. The mask leaves alpha out.
    EXPECT_EQ(picture.Pixels[5] & 0xFFFFFF, 0x0000FFu);
    EXPECT_EQ(chain->GetCurrentBackBufferIndex(), 1u);
}

TEST_F(Presents, ResizesOnlyWhatNobodyHolds) {
    const auto chain = MakeSwapChain(nullptr);
    ComPtr<ID3D12Resource> held;
    chain->GetBuffer(0, IID_PPV_ARGS(&held));
    // One outstanding reference to any back buffer blocks a resize. DXGI_FORMAT_UNKNOWN keeps the
    // format the chain already has.
    EXPECT_EQ(chain->ResizeBuffers(3, 80, 40, DXGI_FORMAT_UNKNOWN, 0), DXGI_ERROR_INVALID_CALL);
    held = nullptr;
    EXPECT_EQ(chain->ResizeBuffers(3, 80, 40, DXGI_FORMAT_UNKNOWN, 0), S_OK);
    const float green[] = {0, 1, 0, 1};
    ShowColour(chain.Get(), green);
    UINT width = 0, height = 0;
    const auto picture = SoftwareDevice::LastPicture(width, height);
    EXPECT_EQ(width, 80u);
    // The picture is an array of bytes here, so index 1 is the green of the first pixel.
    EXPECT_EQ(picture[1], 255);
}

// A slow projector beside the desk's monitor shows the window.
TEST_F(Presents, FollowTheMonitorThatShowsTheWindow) {
    Platform::SetVirtualMonitors({{"DESK", "", {0, 0, 1920, 1080}, {0, 0, 1920, 1080}, 1000, 96, true},
                                  {"WALL", "", {1920, 0, 3840, 1080}, {1920, 0, 3840, 1080}, 20, 96, false}});
    Platform::OffscreenWindow window({"", 64, 32, {}});
    // Lies wholly between x = 1920 and 3840, on the second monitor.
    window.SetClientArea({2000, 100, 2064, 132});
    const auto chain = MakeSwapChain(&window);
    ComPtr<IDXGIOutput> output;
    DXGI_OUTPUT_DESC description;
    ASSERT_EQ(chain->GetContainingOutput(&output), S_OK);
    ASSERT_EQ(output->GetDesc(&description), S_OK);
    EXPECT_STREQ(description.DeviceName, "WALL");

    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 4; ++i) EXPECT_EQ(chain->Present(1, 0), S_OK);
    // Four pictures at 20 a second take about 200 ms, at 1000 a second about 4 ms. The limit of
    // 100 ms tells the two monitors apart and leaves room for a first picture that needn't wait in
    // full.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(100));
    Platform::SetVirtualMonitors({});
}

// ---- Adapters and failures ---------------------------------------------------------------------------------------

TEST_F(Devices, PlayTheHardwareThatTestsWant) {
    SoftwareDevice::Adapter weak;
    weak.Name = "Weak";
    // This is feature level 11.1, one step below the 12.0 that is asked for further down. The
    // second adapter in the list keeps its default values.
    weak.FeatureLevel = D3D_FEATURE_LEVEL(0xB100);
    SoftwareDevice::GetSettings().Adapters = {weak, {}};
    ComPtr<IDXGIFactory6> factory;
    CreateDXGIFactory2(0, IID_PPV_ARGS(&factory));
    ComPtr<IDXGIAdapter1> adapter;
    ASSERT_EQ(factory->EnumAdapterByGpuPreference(0, DXGI_GPU_PREFERENCE_HIGH_PERFORMANCE, IID_PPV_ARGS(&adapter)),
              S_OK);
    DXGI_ADAPTER_DESC1 d;
    adapter->GetDesc1(&d);
    EXPECT_STREQ(d.Description, "Weak");
    EXPECT_GT(d.DedicatedVideoMemory, 0u);
    // Without a place for the device the call just asks whether one could be made: an error means
    // no, and S_FALSE means yes.
    EXPECT_LT(D3D12CreateDevice(adapter.Get(), D3D_FEATURE_LEVEL_12_0, IID_ID3D12Device, nullptr), 0);
    ASSERT_EQ(factory->EnumAdapters1(1, &adapter), S_OK);
    EXPECT_EQ(D3D12CreateDevice(adapter.Get(), D3D_FEATURE_LEVEL_12_0, IID_ID3D12Device, nullptr), S_FALSE);
    EXPECT_EQ(factory->EnumAdapters1(2, &adapter), DXGI_ERROR_NOT_FOUND);
    ASSERT_EQ(factory->EnumWarpAdapter(IID_PPV_ARGS(&adapter)), S_OK);
    adapter->GetDesc1(&d);
    EXPECT_EQ(d.Flags, DXGI_ADAPTER_FLAG_SOFTWARE);

    // The structure goes both ways: it carries in the highest model the caller knows and comes
    // back with the highest one supported, here lowered from 6.7 to 6.5.
    D3D12_FEATURE_DATA_SHADER_MODEL model = {D3D_SHADER_MODEL_6_7};
    EXPECT_EQ(Device->CheckFeatureSupport(D3D12_FEATURE_SHADER_MODEL, &model, sizeof(model)), S_OK);
    EXPECT_EQ(model.HighestShaderModel, D3D_SHADER_MODEL_6_5);
}

TEST_F(Devices, TellOfTheMemoryBudget) {
    ComPtr<IDXGIFactory6> factory;
    CreateDXGIFactory2(0, IID_PPV_ARGS(&factory));
    ComPtr<IDXGIAdapter1> first;
    factory->EnumAdapters1(0, &first);
    ComPtr<IDXGIAdapter3> adapter;
    ASSERT_EQ(first.As(&adapter), S_OK);
    DXGI_QUERY_VIDEO_MEMORY_INFO before, after;
    adapter->QueryVideoMemoryInfo(0, DXGI_MEMORY_SEGMENT_GROUP_LOCAL, &before);
    const auto buffer = MakeBuffer(10 << 20, D3D12_HEAP_TYPE_DEFAULT);
    adapter->QueryVideoMemoryInfo(0, DXGI_MEMORY_SEGMENT_GROUP_LOCAL, &after);
    // The usage may grow by more than the 10 MiB asked for, since allocations can be rounded up.
    // The buffer stays alive in its variable until after the query.
    EXPECT_GE(after.CurrentUsage, before.CurrentUsage + (10 << 20));

    const HANDLE event = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    DWORD cookie = 0;
    EXPECT_EQ(adapter->RegisterVideoMemoryBudgetChangeNotificationEvent(event, &cookie), S_OK);
    // Registering alone must not set the event. It resets itself after a successful wait, so the
    // second wait can succeed just through the change of budget, and with a timeout of 0 that has
    // to be signalled before SetMemoryBudget returns.
    EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_TIMEOUT);
    SoftwareDevice::SetMemoryBudget(123 << 20);
    EXPECT_EQ(WaitForSingleObject(event, 0), WAIT_OBJECT_0);
    adapter->QueryVideoMemoryInfo(0, DXGI_MEMORY_SEGMENT_GROUP_LOCAL, &after);
    EXPECT_EQ(after.Budget, 123u << 20);
    SoftwareDevice::SetMemoryBudget(0);
    // Unregistering comes before closing the handle, so that no later change of the budget signals
    // a closed event.
    adapter->UnregisterVideoMemoryBudgetChangeNotification(cookie);
    CloseHandle(event);
}

// Whoever gives up waiting may keep the event for the next device.
TEST_F(Devices, EndThoughAnEventStillWaitsForThem) {
    const HANDLE event = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    // Nothing signals the value 99, so the request is still pending when the fence is released.
    Fence->SetEventOnCompletion(99, event);
    EXPECT_EQ(WaitForSingleObject(event, 1), WAIT_TIMEOUT);
    List = nullptr, Allocator = nullptr, Fence = nullptr, Queue = nullptr, Messages = nullptr;
    Device->AddRef();
    // Release returns the references that are left. One means that only the fixture's own pointer
    // holds the device, and neither the pending wait nor the released objects keep it alive.
    EXPECT_EQ(Device->Release(), 1u);
    Device = nullptr;
    CloseHandle(event);
}

// A device lost in the middle of a list: nobody waits for ever, and the report says where it stopped.
TEST_F(Devices, SayWhatTheyWereDoingWhenTheyWereLost) {
    // The fixture's device has to go first, because the breadcrumb setting applies to devices
    // created after it.
    List = nullptr, Allocator = nullptr, Fence = nullptr, Queue = nullptr, Messages = nullptr, Device = nullptr;
    ComPtr<ID3D12DeviceRemovedExtendedDataSettings1> settings;
    ASSERT_EQ(D3D12GetDebugInterface(IID_PPV_ARGS(&settings)), S_OK);
    settings->SetAutoBreadcrumbsEnablement(D3D12_DRED_ENABLEMENT_FORCED_ON);
    SoftwareDevice::GetSettings().RemoveAfterCommandLists = 2;
    MakeDevice();

    const auto a = MakeBuffer(std::vector<UINT>{1}), b = MakeBuffer(4, D3D12_HEAP_TYPE_DEFAULT);
    // This is the first command list and still succeeds. The one recorded below is the second, at
    // which the device is lost.
    Run();
    List->BeginEvent(0, "Pass", 4);
    for (int i = 0; i < 8; ++i) List->CopyBufferRegion(b.Get(), 0, a.Get(), 0, 4);
    List->EndEvent();
    // The list is submitted by hand to give the wait its own fence value and a limit of ten
    // seconds, so a device that never wakes its waiters fails the test instead of hanging it.
    List->Close();
    ID3D12CommandList* list = List.Get();
    Queue->ExecuteCommandLists(1, &list);
    Queue->Signal(Fence.Get(), 9);
    const HANDLE event = CreateEventW(nullptr, FALSE, FALSE, nullptr);
    Fence->SetEventOnCompletion(9, event);
    EXPECT_EQ(WaitForSingleObject(event, 10000), WAIT_OBJECT_0);
    CloseHandle(event);
    // Losing the device sets its fences to the largest value, which is past anything waited for
    // and so releases the waiters.
    EXPECT_EQ(Fence->GetCompletedValue(), ~UINT64(0));
    EXPECT_EQ(Device->GetDeviceRemovedReason(), DXGI_ERROR_DEVICE_HUNG);
    EXPECT_EQ(Allocator->Reset(), DXGI_ERROR_DEVICE_REMOVED);

    ComPtr<ID3D12DeviceRemovedExtendedData1> data;
    ASSERT_EQ(Device.As(&data), S_OK);
    D3D12_DRED_AUTO_BREADCRUMBS_OUTPUT1 output;
    ASSERT_EQ(data->GetAutoBreadcrumbsOutput1(&output), S_OK);
    ASSERT_NE(output.pHeadAutoBreadcrumbNode, nullptr);
    const D3D12_AUTO_BREADCRUMB_NODE1& node = *output.pHeadAutoBreadcrumbNode;
    EXPECT_STREQ(node.pCommandListDebugNameW, "Test List");
    // Ten operations were recorded: the start of the event, eight copies and its end. The last
    // value reached must lie from 1 to 8, which places the loss inside the list and neither before
    // nor after it.
    EXPECT_EQ(node.BreadcrumbCount, 10u);
    EXPECT_GT(*node.pLastBreadcrumbValue, 0u);
    EXPECT_LT(*node.pLastBreadcrumbValue, 9u);
    EXPECT_EQ(node.pCommandHistory[0], D3D12_AUTO_BREADCRUMB_OP_BEGINEVENT);
}

TEST_F(Devices, RootSignaturesSurviveSerialisation) {
    const D3D12_DESCRIPTOR_RANGE ranges[] = {{D3D12_DESCRIPTOR_RANGE_TYPE_SRV, 16384, 0, 1, 0},
                                             {D3D12_DESCRIPTOR_RANGE_TYPE_UAV, 2, 0, 0, 1}};
    D3D12_ROOT_PARAMETER parameters[2];
    parameters[0].DescriptorTable = {2, ranges};
    parameters[1].ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
    parameters[1].Constants = {1, 0, 32};
    D3D12_STATIC_SAMPLER_DESC sampler;
    sampler.ShaderRegister = 3;
    D3D12_ROOT_SIGNATURE_DESC d = {2, parameters, 1, &sampler};
    ComPtr<ID3DBlob> blob, error;
    ASSERT_EQ(D3D12SerializeRootSignature(&d, D3D_ROOT_SIGNATURE_VERSION_1, &blob, &error), S_OK);
    ComPtr<ID3D12RootSignatureDeserializer> reader;
    ASSERT_EQ(
        D3D12CreateRootSignatureDeserializer(blob->GetBufferPointer(), blob->GetBufferSize(), IID_PPV_ARGS(&reader)),
        S_OK);
    // The description belongs to the reader, so it is checked before the loop below uses the same
    // pointer for other attempts.
    const D3D12_ROOT_SIGNATURE_DESC& read = *reader->GetRootSignatureDesc();
    ASSERT_EQ(read.NumParameters, 2u);
    EXPECT_EQ(read.pParameters[0].DescriptorTable.pDescriptorRanges[1].NumDescriptors, 2u);
    EXPECT_EQ(read.pParameters[1].Constants.Num32BitValues, 32u);
    EXPECT_EQ(read.pStaticSamplers[0].ShaderRegister, 3u);
    // Bytes cut short are no root signature.
    for (SIZE_T size = 0; size < blob->GetBufferSize(); size += 7)
        EXPECT_LT(D3D12CreateRootSignatureDeserializer(blob->GetBufferPointer(), size, IID_PPV_ARGS(&reader)), 0);

    // The description points to these parameters, so the change reaches the next call. A table
    // takes one word and a constant one each: before it was 1 + 32 = 33, now it is 1 + 64 = 65,
    // one over the limit.
    parameters[1].Constants.Num32BitValues = 64;
    EXPECT_EQ(D3D12SerializeRootSignature(&d, D3D_ROOT_SIGNATURE_VERSION_1, &blob, &error), E_INVALIDARG);
    EXPECT_STREQ(static_cast<char*>(error->GetBufferPointer()), "the root parameters take more than 64 words");
}

// Idle threads sleep.
TEST_F(Devices, CostNothingWhileIdle) {
    Run();
    // Gives the threads woken by the last list time to fall asleep before the measurement starts.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    const std::clock_t before = std::clock();
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    // The clock counts the processor time of the process. One thread spinning through the 200 ms
    // would cost about 0.2 seconds, ten times the limit.
    EXPECT_LT(double(std::clock() - before) / CLOCKS_PER_SEC, 0.02);
}

} // namespace
