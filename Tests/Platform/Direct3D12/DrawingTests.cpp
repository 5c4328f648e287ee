/*
 * Draws small scenes through a D3D12 device and compares the pixels, depths or query counts read
 * back with values worked out by hand. SetUp builds the targets and records the clears and the
 * common state. A test then sets a pipeline, usually a changed copy of what Describe returns, and
 * records its draws. Finish executes them and hands back the colours. A second picture in the same
 * test has to start with Begin, because executing the list ends the state recorded in it.
 * Pipelines and vertex buffers are kept in members until the device has used them.
 */
#include "DeviceFixture.h"
#include "TestShaders.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <random>

namespace {

// Positions are clip coordinates before the division by W. The position lies at byte 0 and the
// colour at byte 16, which the input layout in Describe repeats, so a change here needs one there.
struct Vertex {
    float X, Y, Z, W, R, G, B, A;
};
// Has the byte order of R8G8B8A8 texels, which lets Finish copy raw texture bytes straight into a
// vector of these.
struct Colour {
    BYTE R, G, B, A;
    bool operator==(const Colour&) const = default;
};
// GoogleTest finds this by argument lookup when a comparison fails. The casts to int make it print
// numbers; a BYTE would come out as a character.
void PrintTo(const Colour& c, std::ostream* out) {
    *out << int(c.R) << ' ' << int(c.G) << ' ' << int(c.B) << ' ' << int(c.A);
}

// Black has alpha 0 because that is what Begin clears to. A pixel equal to kBlack is therefore one
// that still holds the clear colour, while opaque black would differ.
constexpr Colour kBlack = {0, 0, 0, 0}, kRed = {255, 0, 0, 255}, kGreen = {0, 255, 0, 255};
constexpr UINT kWidth = 200, kHeight = 100;

/// Draws into one RGBA target with a depth buffer, reversed as the engine has it: 0 is far.
class Drawing : public DeviceFixture {
protected:
    void SetUp() override {
        DeviceFixture::SetUp();
        Prepare();
    }
    // Kept apart from SetUp so that a test can replace the device and then build everything again
    // on the new one.
    void Prepare() {
        Signature = MakeSignature({});
        Targets = MakeHeap(D3D12_DESCRIPTOR_HEAP_TYPE_RTV, 2);
        Depths = MakeHeap(D3D12_DESCRIPTOR_HEAP_TYPE_DSV, 1);
        Target = MakeTexture(kWidth, kHeight, DXGI_FORMAT_R8G8B8A8_UNORM, D3D12_RESOURCE_FLAG_ALLOW_RENDER_TARGET,
                             D3D12_RESOURCE_STATE_RENDER_TARGET);
        Depth = MakeTexture(kWidth, kHeight, DXGI_FORMAT_D32_FLOAT, D3D12_RESOURCE_FLAG_ALLOW_DEPTH_STENCIL,
                            D3D12_RESOURCE_STATE_DEPTH_WRITE);
        Device->CreateRenderTargetView(Target.Get(), nullptr, GetHandle(Targets));
        Device->CreateDepthStencilView(Depth.Get(), nullptr, GetHandle(Depths));
        Begin();
    }

    /// Clears both targets and sets everything but the pipeline.
    void Begin() {
        const float clear[4] = {};
        const auto view = GetHandle(Targets), depth = GetHandle(Depths);
        List->ClearRenderTargetView(view, clear, 0, nullptr);
        // Clears to 0, which goes with the GREATER test in Describe: the first surface with a
        // depth above 0 passes. One at exactly 0 fails, so tests that draw at z = 0 switch the
        // depth test off.
        List->ClearDepthStencilView(depth, D3D12_CLEAR_FLAG_DEPTH, 0, 0, 0, nullptr);
        List->OMSetRenderTargets(1, &view, FALSE, &depth);
        const D3D12_VIEWPORT viewport = {0, 0, kWidth, kHeight, 0, 1};
        const D3D12_RECT scissor = {0, 0, kWidth, kHeight};
        List->RSSetViewports(1, &viewport);
        List->RSSetScissorRects(1, &scissor);
        List->SetGraphicsRootSignature(Signature.Get());
        List->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    }

    D3D12_GRAPHICS_PIPELINE_STATE_DESC Describe() {
        // Static, because the returned description holds a pointer to this array and is used after
        // the function has ended.
        static constexpr D3D12_INPUT_ELEMENT_DESC layout[] = {{"POSITION", 0, DXGI_FORMAT_R32G32B32A32_FLOAT, 0, 0},
                                                              {"COLOR", 0, DXGI_FORMAT_R32G32B32A32_FLOAT, 0, 16}};
        D3D12_GRAPHICS_PIPELINE_STATE_DESC d;
        d.pRootSignature = Signature.Get();
        d.VS = TestShaders::GetBytecode(TestShaders::PassVertices());
        d.PS = TestShaders::GetBytecode(TestShaders::ShowColour());
        d.BlendState.RenderTarget[0].RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_ALL;
        // All bits are set; a mask of 0 would discard every sample and leave the picture empty.
        d.SampleMask = UINT(-1);
        // This assignment zeroes the members it doesn't name, so DepthClipEnable has to be set
        // after it.
        d.RasterizerState = {D3D12_FILL_MODE_SOLID, D3D12_CULL_MODE_NONE};
        d.RasterizerState.DepthClipEnable = TRUE;
        d.DepthStencilState = {TRUE, D3D12_DEPTH_WRITE_MASK_ALL, D3D12_COMPARISON_FUNC_GREATER};
        d.InputLayout = {layout, 2};
        d.PrimitiveTopologyType = D3D12_PRIMITIVE_TOPOLOGY_TYPE_TRIANGLE;
        d.NumRenderTargets = 1;
        d.RTVFormats[0] = DXGI_FORMAT_R8G8B8A8_UNORM;
        d.DSVFormat = DXGI_FORMAT_D32_FLOAT;
        d.SampleDesc.Count = 1;
        return d;
    }
    void SetPipeline(const D3D12_GRAPHICS_PIPELINE_STATE_DESC& d) {
        ComPtr<ID3D12PipelineState> pipeline;
        ASSERT_EQ(Device->CreateGraphicsPipelineState(&d, IID_PPV_ARGS(&pipeline)), S_OK);
        List->SetPipelineState(pipeline.Get());
        // A command list holds no reference to its pipeline. Without this copy the pipeline would
        // be gone when the function returns, before the list runs.
        Kept.push_back(pipeline);
    }
    // Makes a buffer of its own for each call, so several draws can be recorded before any of them
    // runs. The list stores only the buffer's address, and Buffers keeps the memory behind it
    // alive.
    void Draw(const std::vector<Vertex>& vertices) {
        Buffers.push_back(MakeBuffer(vertices));
        const D3D12_VERTEX_BUFFER_VIEW view = {Buffers.back()->GetGPUVirtualAddress(),
                                               UINT(vertices.size() * sizeof(Vertex)), sizeof(Vertex)};
        List->IASetVertexBuffers(0, 1, &view);
        List->DrawInstanced(UINT(vertices.size()), 1, 0, 0);
    }
    /// Two triangles over a rectangle of pixels.
    void DrawRect(float left, float top, float right, float bottom, float z, std::array<float, 4> c) {
        // Turns pixel edges into clip coordinates, with y flipped because clip space points up.
        // For example x = 50 gives 50 / 200 * 2 - 1 = -0.5, and y = 50 gives 0. Whole numbers lie
        // between pixel centres, so right and bottom are the first column and row not covered.
        const auto at = [&](float x, float y) {
            return Vertex{x / kWidth * 2 - 1, 1 - y / kHeight * 2, z, 1, c[0], c[1], c[2], c[3]};
        };
        // Both triangles run clockwise on the screen and share the diagonal from top left to
        // bottom right.
        Draw({at(left, top), at(right, top), at(right, bottom), at(left, top), at(right, bottom), at(left, bottom)});
    }

    // Gives the pixels row by row from the top, without padding between rows, as At expects them.
    std::vector<Colour> Finish() {
        const auto bytes = ReadTexture(Target.Get(), D3D12_RESOURCE_STATE_RENDER_TARGET);
        std::vector<Colour> pixels(bytes.size() / 4);
        std::memcpy(pixels.data(), bytes.data(), bytes.size());
        // Reading left the target as a copy source. This barrier is recorded into the list that
        // follows, so that a further Begin finds a render target to clear.
        Transition(Target.Get(), kCopySource, D3D12_RESOURCE_STATE_RENDER_TARGET);
        return pixels;
    }
    static Colour At(const std::vector<Colour>& pixels, UINT x, UINT y) { return pixels[y * kWidth + x]; }

    ComPtr<ID3D12RootSignature> Signature;
    ComPtr<ID3D12DescriptorHeap> Targets, Depths;
    ComPtr<ID3D12Resource> Target, Depth;
    std::vector<ComPtr<ID3D12PipelineState>> Kept;
    std::vector<ComPtr<ID3D12Resource>> Buffers;
};

// Neighbours share an edge: every pixel belongs to exactly one of them, wherever the edge lies.
TEST_F(Drawing, TrianglesOfAFanCoverEveryPixelOnce) {
    auto d = Describe();
    // All triangles lie at depth 0.5. With the GREATER test on, a second hit on a pixel would be
    // rejected and double coverage would go unseen.
    d.DepthStencilState = {};
    auto& blend = d.BlendState.RenderTarget[0];
    // Adds source and target in all four channels, which turns the target into a counter: a gap
    // stays 0, one triangle gives 1 and an overlap gives 2.
    blend = {TRUE,
             FALSE,
             D3D12_BLEND_ONE,
             D3D12_BLEND_ONE,
             D3D12_BLEND_OP_ADD,
             D3D12_BLEND_ONE,
             D3D12_BLEND_ONE,
             D3D12_BLEND_OP_ADD,
             {},
             15};
    SetPipeline(d);
    const float one = 1 / 255.0f;
    // The fixed seed makes the same choice of flipped triangles in each run.
    std::mt19937 random(7);
    std::vector<Vertex> vertices;
    const auto vertex = [&](float x, float y) { return Vertex{x, y, 0.5f, 1, one, one, one, one}; };
    // The corners and some points of the border, around a point that lies anywhere, also on pixel centres.
    const Vertex centre = vertex(0.25f, 0.1f);
    // Goes round the border once. Some points are set on pixel centres, where ties between
    // neighbours must be decided: x = -0.005 is pixel position 99.5, y = 0.33 is 33.5 and y =
    // -0.51 is 75.5.
    std::vector<Vertex> ring = {vertex(-1, -1), vertex(-1, 0.33f), vertex(-1, 1), vertex(-0.005f, 1),
                                vertex(1, 1),   vertex(1, -0.51f), vertex(1, -1), vertex(0.7f, -1)};
    for (SIZE_T i = 0; i < ring.size(); ++i) {
        // The remainder joins the last point to the first and so closes the fan.
        vertices.insert(vertices.end(), {centre, ring[i], ring[(i + 1) % ring.size()]});
        // Reverses the winding of some triangles. Nothing is culled here, so who owns a shared
        // edge must not depend on the direction in which it is walked.
        if (random() & 1) std::swap(vertices.end()[-1], vertices.end()[-2]);
    }
    Draw(vertices);
    for (const Colour& c : Finish()) ASSERT_EQ(c, (Colour{1, 1, 1, 1}));
}

TEST_F(Drawing, NearerSurfacesHideFartherOnesInAnyOrder) {
    // Red at 0.5 comes first, then the farther green at 0.3, then the nearer blue at 0.9. The list
    // covers a later surface that loses as well as one that wins.
    SetPipeline(Describe());
    DrawRect(0, 0, 120, 100, 0.5f, {1, 0, 0, 1});
    DrawRect(50, 0, 200, 100, 0.3f, {0, 1, 0, 1});
    DrawRect(0, 40, 200, 60, 0.9f, {0, 0, 1, 1});
    const auto pixels = Finish();
    // Pixel (80, 10) lies in both red and green; 0.3 isn't greater than 0.5, so red stays.
    EXPECT_EQ(At(pixels, 80, 10), kRed);
    EXPECT_EQ(At(pixels, 130, 10), kGreen);
    EXPECT_EQ(At(pixels, 80, 50), (Colour{0, 0, 255, 255}));
    const auto depth = ReadTexture(Depth.Get(), D3D12_RESOURCE_STATE_DEPTH_WRITE);
    float value = 0;
    // Depth is one float per pixel in the same row order as the colours, hence byte (10 * 200 +
    // 80) * 4 = 8320. It must be red's 0.5, which shows that the rejected green wrote no depth.
    std::memcpy(&value, &depth[(10 * kWidth + 80) * 4], 4);
    EXPECT_FLOAT_EQ(value, 0.5f);
}

// After a pass that drew only depth, the same triangles must pass the test for equal depth at every pixel.
TEST_F(Drawing, DepthIsTheSameInEveryPipeline) {
    std::mt19937 random(3);
    std::uniform_real_distribution<float> place(-2, 2), deep(0.01f, 0.99f), w(0.3f, 3);
    std::vector<Vertex> vertices;
    for (int i = 0; i < 300; ++i) {
        // Scaling x, y, z and W together leaves the projected point where it was but gives the
        // corners different W. Depth after the division stays between 0.01 and 0.99, so any
        // covered pixel is above the cleared 0.
        const float scale = w(random);
        vertices.push_back({place(random) * scale, place(random) * scale, deep(random) * scale, scale, 1, 0, 0, 1});
    }
    auto d = Describe();
    d.PS = {};
    d.NumRenderTargets = 0;
    SetPipeline(d);
    Draw(vertices);
    d = Describe();
    // Tests for equality and writes nothing, so the depths of the first pass stay as the
    // reference. A difference in the last bit would already leave a hole.
    d.DepthStencilState = {TRUE, D3D12_DEPTH_WRITE_MASK_ZERO, D3D12_COMPARISON_FUNC_EQUAL};
    SetPipeline(d);
    Draw(vertices);
    const auto pixels = Finish();
    const auto depth = ReadTexture(Depth.Get(), D3D12_RESOURCE_STATE_DEPTH_WRITE);
    for (SIZE_T i = 0; i < pixels.size(); ++i) {
        float value = 0;
        std::memcpy(&value, &depth[i * 4], 4);
        // Checks both directions: a covered pixel must be red, and a pixel without depth must not
        // be.
        ASSERT_EQ(pixels[i] == kRed, value > 0) << i;
    }
}

TEST_F(Drawing, ClipsWhatReachesBehindTheCamera) {
    SetPipeline(Describe());
    // A floor that runs from behind the eye to the horizon; its colour turns from red at the eye to green far away.
    Draw({{-40, -1, 0.1f, -5, 1, 0, 0, 1}, {40, -1, 0.1f, -5, 1, 0, 0, 1}, {0, -1, 0.1f, 100, 0, 1, 0, 1}});
    const auto pixels = Finish();
    // The floor has y = -1, so y / W approaches 0 from below as W grows. The horizon is therefore
    // the middle of the picture, and row 20 lies above it.
    EXPECT_EQ(At(pixels, 100, 20), kBlack);
    // Row 99 has its centre at y = -0.99, where W is about 1.01, and that is 6 of the 105 units
    // from -5 to 100: mostly red. At row 51 W is about 33, more than a third of the way, so there
    // is more green.
    const Colour near = At(pixels, 100, 99), far = At(pixels, 100, 51);
    EXPECT_GT(near.R, 200);
    EXPECT_GT(far.G, near.G);
    // Red and green are complementary at the corners, so their sum must stay at 255 wherever
    // clipping puts new corners; 2 allows for rounding both.
    EXPECT_NEAR(near.R + near.G, 255, 2);
}

// A line painted on a yard, seen from seven metres up in a large picture, of which the target is a small piece. It
// begins behind the eye and must show a centimetre above its floor all the same.
TEST_F(Drawing, LongThinTrianglesLieWhereTheyShould) {
    const auto at = [](float x, float height, float z, float red, float green) {
        return Vertex{x, (height - 7) * 2, 0.1f, z, red, green, 0, 1};
    };
    // The picture is 1600 by 800 pixels and starts left of and above the target, which shows its
    // columns 500 to 699 and rows 410 to 509. Begin's scissor still limits drawing to the target.
    const D3D12_VIEWPORT picture = {-500, -410, 1600, 800, 0, 1};
    for (float end = -30; end <= -20; ++end) {
        SIZE_T visible[2];
        // Counts the line's pixels first alone and then over the floor. The bool serves as the
        // index into visible.
        for (const bool withFloor : {false, true}) {
            Begin();
            List->RSSetViewports(1, &picture);
            SetPipeline(Describe());
            if (withFloor) Draw({at(-900, 0, -1, 1, 0), at(900, 0, -1, 1, 0), at(0, 0, 900, 1, 0)});
            // The line starts at W = -1 as a point and widens to 0.14 at W = 84. In one pixel,
            // floor and line have depths in the ratio 13.98 to 14, about 0.14 percent apart, and
            // the line must win by that much.
            const float start = end / 20 + 0.14f;
            Draw({at(start, 0.01f, -1, 0, 1), at(end + 0.14f, 0.01f, 84, 0, 1), at(end, 0.01f, 84, 0, 1)});
            visible[withFloor] = SIZE_T(std::ranges::count(Finish(), kGreen));
        }
        // Makes sure there is something to compare; two counts of 0 would also be equal.
        EXPECT_GT(visible[0], 50u);
        EXPECT_EQ(visible[1], visible[0]) << end;
    }
}

// A wall in perspective: halfway on the screen isn't halfway along it.
TEST_F(Drawing, InterpolatesWithPerspective) {
    SetPipeline(Describe());
    // Multiplying by W cancels the later division, so the corners land on x and y and the depth is
    // 0.5 everywhere. What differs is W, 1 on the left and 4 on the right.
    const auto at = [](float x, float y, float w, float c) { return Vertex{x * w, y * w, 0.5f * w, w, c, c, c, 1}; };
    Draw({at(-1, 1, 1, 0), at(1, 1, 4, 1), at(1, -1, 4, 1), at(-1, 1, 1, 0), at(1, -1, 4, 1), at(-1, -1, 1, 0)});
    const auto pixels = Finish();
    for (const UINT x : {20u, 100u, 180u}) {
        const float screen = (float(x) + 0.5f) / kWidth;
        // Colour / W and 1 / W are linear on the screen, and their quotient is the colour. For x =
        // 100, screen is 0.5025 and the value 255 * 0.1256 / 0.6231, about 51, where plain
        // interpolation would give 128.
        EXPECT_NEAR(At(pixels, x, 50).R, 255 * (screen / 4) / ((1 - screen) + screen / 4), 1.01) << x;
    }
}

TEST_F(Drawing, CullsAndCutsAsTold) {
    struct Case {
        D3D12_CULL_MODE Cull;
        BOOL CounterClockwise;
        bool Clockwise, Visible;
    };
    // Clockwise triangles are front faces unless FrontCounterClockwise is set. The fourth case
    // differs from the first in that flag alone and so turns visible into hidden.
    const Case cases[] = {{D3D12_CULL_MODE_BACK, FALSE, true, true},
                          {D3D12_CULL_MODE_BACK, FALSE, false, false},
                          {D3D12_CULL_MODE_FRONT, FALSE, true, false},
                          {D3D12_CULL_MODE_BACK, TRUE, true, false},
                          {D3D12_CULL_MODE_NONE, FALSE, false, true}};
    // Right and bottom are exclusive: 10 by 10 pixels, which is the 100 counted below. Pixel (50,
    // 10) is the first inside and (60, 20) just outside.
    const D3D12_RECT scissor = {50, 10, 60, 20};
    for (const Case& c : cases) {
        Begin();
        // Has to follow Begin, which sets the scissor to the whole target.
        List->RSSetScissorRects(1, &scissor);
        auto d = Describe();
        d.RasterizerState.CullMode = c.Cull;
        d.RasterizerState.FrontCounterClockwise = c.CounterClockwise;
        SetPipeline(d);
        // One triangle larger than the target, clockwise on the screen, that covers all of it.
        // Swapping two corners reverses the winding and keeps the area.
        std::vector<Vertex> triangle = {
            {-1, 3, 0.5f, 1, 1, 0, 0, 1}, {3, -1, 0.5f, 1, 1, 0, 0, 1}, {-1, -1, 0.5f, 1, 1, 0, 0, 1}};
        if (!c.Clockwise) std::swap(triangle[1], triangle[2]);
        Draw(triangle);
        const auto pixels = Finish();
        EXPECT_EQ(std::ranges::count(pixels, kRed), c.Visible ? 100 : 0);
        EXPECT_EQ(At(pixels, 50, 10) == kRed, c.Visible);
        EXPECT_EQ(At(pixels, 60, 20), kBlack);
    }
}

// As shadow atlases are drawn: each part is cleared and filled on its own, one after the other.
TEST_F(Drawing, ClearsPartsBetweenDraws) {
    SetPipeline(Describe());
    const auto colour = GetHandle(Targets), depth = GetHandle(Depths);
    DrawRect(0, 0, 200, 100, 0.9f, {1, 0, 0, 1});
    // The second part reaches past the target, so just columns 180 to 199 and rows 90 to 99 of it
    // exist.
    const D3D12_RECT parts[] = {{30, 10, 130, 70}, {180, 90, 300, 300}};
    const float black[4] = {};
    List->ClearRenderTargetView(colour, black, 2, parts);
    // Passes a count of 1: depth is cleared in the first part, while the second keeps the red
    // surface's 0.9.
    List->ClearDepthStencilView(depth, D3D12_CLEAR_FLAG_DEPTH, 0, 0, 1, parts);
    // At 0.5 green loses against red's 0.9 and wins where depth was cleared. It appears in columns
    // 30 to 99 and rows 10 to 69.
    DrawRect(0, 0, 100, 100, 0.5f, {0, 1, 0, 1});
    const auto pixels = Finish();
    EXPECT_EQ(At(pixels, 29, 10), kRed);
    EXPECT_EQ(At(pixels, 30, 10), kGreen);
    EXPECT_EQ(At(pixels, 99, 69), kGreen);
    // Column 100 was cleared but lies right of the green rectangle, so the clear colour shows.
    EXPECT_EQ(At(pixels, 100, 69), kBlack);
    EXPECT_EQ(At(pixels, 99, 70), kRed);
    EXPECT_EQ(At(pixels, 199, 99), kBlack);
}

// The same without a colour target, as shadow maps have it: every pixel's depth arrives, up to the texture's edges.
TEST_F(Drawing, WritesDepthAlone) {
    auto d = Describe();
    d.PS = {};
    d.NumRenderTargets = 0;
    SetPipeline(d);
    const auto view = GetHandle(Depths);
    // Replaces the binding made by Begin, so that no colour target is bound at all.
    List->OMSetRenderTargets(0, nullptr, FALSE, &view);
    DrawRect(10, 10, 195, 95, 0.75f, {});
    const D3D12_RECT part = {30, 10, 130, 70};
    List->ClearDepthStencilView(view, D3D12_CLEAR_FLAG_DEPTH, 0.125f, 0, 1, &part);
    DrawRect(0, 0, 100, 100, 0.5f, {});
    const auto bytes = ReadTexture(Depth.Get(), D3D12_RESOURCE_STATE_DEPTH_WRITE);
    std::vector<float> depths(bytes.size() / 4), expected;
    std::memcpy(depths.data(), bytes.data(), bytes.size());
    const auto inside = [](UINT x, UINT y, const D3D12_RECT& r) {
        return INT(x) >= r.left && INT(x) < r.right && INT(y) >= r.top && INT(y) < r.bottom;
    };
    for (UINT y = 0; y < kHeight; ++y)
        for (UINT x = 0; x < kWidth; ++x) {
            // The part is asked first because its clear came after the first rectangle and
            // overwrote it.
            const float before = inside(x, y, part) ? 0.125f : inside(x, y, {10, 10, 195, 95}) ? 0.75f : 0;
            // GREATER keeps the larger depth. Pixel (50, 20) goes from 0.125 to 0.5, (15, 20)
            // stays at 0.75 and (110, 20) at 0.125. These values are exact in binary, so the
            // comparison can be exact too.
            expected.push_back(x < 100 ? std::max(before, 0.5f) : before);
        }
    EXPECT_EQ(depths, expected);
}

TEST_F(Drawing, BlendsAndMasksColours) {
    auto d = Describe();
    // The rectangles lie at depth 0 and would fail the GREATER test against the cleared 0.
    d.DepthStencilState = {};
    SetPipeline(d);
    DrawRect(0, 0, 200, 100, 0, {0, 1, 0, 1});
    // Source over target with alpha 0.2: red becomes 255 * 0.2 = 51, green 255 * 0.8 = 204, and
    // alpha 0.2 + 0.8 = 1.
    d.BlendState.RenderTarget[0] = {TRUE,
                                    FALSE,
                                    D3D12_BLEND_SRC_ALPHA,
                                    D3D12_BLEND_INV_SRC_ALPHA,
                                    D3D12_BLEND_OP_ADD,
                                    D3D12_BLEND_ONE,
                                    D3D12_BLEND_INV_SRC_ALPHA,
                                    D3D12_BLEND_OP_ADD,
                                    {},
                                    15};
    SetPipeline(d);
    DrawRect(0, 0, 100, 50, 0, {1, 0, 0, 0.2f});
    // Turns blending off again and leaves blue as the one channel written. The source has red 1
    // and alpha 0, so a leak into either channel would show at (150, 75).
    d.BlendState.RenderTarget[0] = {};
    d.BlendState.RenderTarget[0].RenderTargetWriteMask = D3D12_COLOR_WRITE_ENABLE_BLUE;
    SetPipeline(d);
    DrawRect(100, 50, 200, 100, 0, {1, 0, 1, 0});
    const auto pixels = Finish();
    EXPECT_EQ(At(pixels, 50, 25), (Colour{51, 204, 0, 255}));
    EXPECT_EQ(At(pixels, 150, 25), kGreen);
    EXPECT_EQ(At(pixels, 150, 75), (Colour{0, 255, 255, 255}));
}

TEST_F(Drawing, StripsIndicesAndInstancesGiveTheSameSquare) {
    SetPipeline(Describe());
    const std::vector<Vertex> corners = {{-1, 1, 0.5f, 1, 1, 0, 0, 1},
                                         {1, 1, 0.5f, 1, 1, 0, 0, 1},
                                         {-1, -1, 0.5f, 1, 1, 0, 0, 1},
                                         {1, -1, 0.5f, 1, 1, 0, 0, 1}};
    // Four corners make two triangles in a strip, the second of which reuses corners 1 and 2.
    List->IASetPrimitiveTopology(D3D_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP);
    Draw(corners);
    EXPECT_EQ(std::ranges::count(Finish(), kRed), kWidth * kHeight);

    // Also puts the topology back to separate triangles, which the indexed draws need.
    Begin();
    SetPipeline(Describe());
    const auto vertices = MakeBuffer(corners);
    // With the base vertex of -9, the first six indices become 0, 1, 2 and 3, 2, 1, the same two
    // triangles as in the strip. The seventh is reached by the last draw alone.
    const auto indices = MakeBuffer(std::vector<UINT16>{9, 10, 11, 12, 11, 10, 12});
    const D3D12_VERTEX_BUFFER_VIEW vertexView = {vertices->GetGPUVirtualAddress(), 4 * sizeof(Vertex), sizeof(Vertex)};
    const D3D12_INDEX_BUFFER_VIEW indexView = {indices->GetGPUVirtualAddress(), 14, DXGI_FORMAT_R16_UINT};
    List->IASetVertexBuffers(0, 1, &vertexView);
    List->IASetIndexBuffer(&indexView);
    // The second instance repeats the triangle at equal depth and fails the GREATER test, so the
    // picture stays the same.
    List->DrawIndexedInstanced(3, 2, 0, -9, 0);
    List->DrawIndexedInstanced(3, 1, 3, -9, 0);
    // Indices beyond the buffer and vertices beyond theirs read as zero: nothing to see, nothing broken.
    List->DrawIndexedInstanced(300, 3, 5, 1000, 0);
    EXPECT_EQ(std::ranges::count(Finish(), kRed), kWidth * kHeight);
}

TEST_F(Drawing, CountsVisiblePixels) {
    const D3D12_QUERY_HEAP_DESC description = {D3D12_QUERY_HEAP_TYPE_OCCLUSION, 3};
    ComPtr<ID3D12QueryHeap> queries;
    ASSERT_EQ(Device->CreateQueryHeap(&description, IID_PPV_ARGS(&queries)), S_OK);
    SetPipeline(Describe());
    // Fills the left half at 0.5. The rectangles counted next are 20 by 10 pixels and lie half on
    // it, half on cleared depth.
    DrawRect(0, 0, 100, 100, 0.5f, {1, 1, 1, 1});
    const float depths[] = {0.4f, 0.6f};
    for (UINT i = 0; i < 2; ++i) {
        List->BeginQuery(queries.Get(), D3D12_QUERY_TYPE_OCCLUSION, i);
        // At 0.4 columns 100 to 109 pass, which are 100 pixels. At 0.6 both halves pass, over the
        // 0.5 on the left and the 0.4 just written on the right, which makes 200.
        DrawRect(90, 0, 110, 10, depths[i], {1, 1, 1, 1});
        List->EndQuery(queries.Get(), D3D12_QUERY_TYPE_OCCLUSION, i);
    }
    const auto results = MakeBuffer(16, D3D12_HEAP_TYPE_READBACK);
    List->ResolveQueryData(queries.Get(), D3D12_QUERY_TYPE_OCCLUSION, 0, 2, results.Get(), 0);
    // The resolve is only recorded until the list runs, so the results may not be read before
    // this.
    Run();
    void* data = nullptr;
    results->Map(0, nullptr, &data);
    EXPECT_EQ(static_cast<UINT64*>(data)[0], 100u);
    EXPECT_EQ(static_cast<UINT64*>(data)[1], 200u);
}

// The commands that culling on the device writes: constants, vertex and index buffers and the draw itself.
TEST_F(Drawing, DrawsFromCommandsInABuffer) {
    D3D12_ROOT_PARAMETER constants;
    constants.ParameterType = D3D12_ROOT_PARAMETER_TYPE_32BIT_CONSTANTS;
    constants.Constants = {0, 0, 1};
    // Signature is overwritten next, and the list holds no reference to the old one. This copy
    // keeps it alive until the list has run.
    const auto first = Signature; // Begin has recorded it
    Signature = MakeSignature({constants});
    D3D12_INDIRECT_ARGUMENT_DESC arguments[4];
    arguments[0].Type = D3D12_INDIRECT_ARGUMENT_TYPE_CONSTANT;
    arguments[0].Constant = {0, 0, 1};
    arguments[1].Type = D3D12_INDIRECT_ARGUMENT_TYPE_VERTEX_BUFFER_VIEW;
    arguments[1].VertexBuffer.Slot = 0;
    arguments[2].Type = D3D12_INDIRECT_ARGUMENT_TYPE_INDEX_BUFFER_VIEW;
    arguments[3].Type = D3D12_INDIRECT_ARGUMENT_TYPE_DRAW_INDEXED;
    const D3D12_COMMAND_SIGNATURE_DESC d = {64, 4, arguments};
    ComPtr<ID3D12CommandSignature> signature;
    // Needs the root signature because the commands change a root constant.
    ASSERT_EQ(Device->CreateCommandSignature(&d, Signature.Get(), IID_PPV_ARGS(&signature)), S_OK);

    const auto vertices = MakeBuffer(
        std::vector<Vertex>{{-1, 3, 0.5f, 1, 1, 0, 0, 1}, {3, -1, 0.5f, 1, 1, 0, 0, 1}, {-1, -1, 0.5f, 1, 1, 0, 0, 1}});
    const auto indices = MakeBuffer(std::vector<UINT>{0, 1, 2});
    // The arguments lie in the order of the signature without gaps: the constant at byte 0, the
    // views at 4 and 20 and the draw at 36. The views start with a 64-bit address, so as members
    // they would be moved to multiples of 8; arrays of UINT avoid that. Rest fills the 56 bytes up
    // to the stride of 64.
    struct {
        UINT Constant;
        UINT VertexBuffer[4], IndexBuffer[4]; ///< as the views lie in memory, without their alignment
        D3D12_DRAW_INDEXED_ARGUMENTS Draw;
        UINT Rest[2];
    } command = {7, {}, {}, {3, 1, 0, 0, 0}, {}};
    static_assert(sizeof(command) == 64);
    const D3D12_VERTEX_BUFFER_VIEW vertexView = {vertices->GetGPUVirtualAddress(), 3 * sizeof(Vertex), sizeof(Vertex)};
    const D3D12_INDEX_BUFFER_VIEW indexView = {indices->GetGPUVirtualAddress(), 12, DXGI_FORMAT_R32_UINT};
    std::memcpy(command.VertexBuffer, &vertexView, 16);
    std::memcpy(command.IndexBuffer, &indexView, 16);
    const auto commands = MakeBuffer(std::vector{command});

    // Begin recorded the earlier signature, so the new one must be set before the indirect draw.
    // Describe takes the same one from the member, which keeps the pipeline in agreement.
    List->SetGraphicsRootSignature(Signature.Get());
    SetPipeline(Describe());
    // No vertex or index buffer is set on the list beforehand; both come from the command.
    List->ExecuteIndirect(signature.Get(), 1, commands.Get(), 0, nullptr, 0);
    EXPECT_EQ(std::ranges::count(Finish(), kRed), kWidth * kHeight);
}

TEST_F(Drawing, ReportsPipelinesForOtherTargets) {
    auto d = Describe();
    d.RTVFormats[0] = DXGI_FORMAT_R16G16B16A16_FLOAT;
    SetPipeline(d);
    // The message is expected to use this name.
    Target->SetName("Screen");
    DrawRect(0, 0, 10, 10, 0.5f, {1, 1, 1, 1});
    // The draw is expected to leave no trace, so the pixel still has the clear colour.
    EXPECT_EQ(At(Finish(), 5, 5), kBlack);
    EXPECT_NE(TakeMessages().find("another format than 'Screen'"), std::string::npos);
}

// Shadow maps draw casters in front of the near plane onto it, and push surfaces back by their slope.
TEST_F(Drawing, ClampsAndBiasesDepth) {
    auto d = Describe();
    d.PS = {};
    d.NumRenderTargets = 0;
    d.RasterizerState.DepthClipEnable = FALSE;
    // Negative because depth is reversed: farther away means a smaller value.
    d.RasterizerState.SlopeScaledDepthBias = -1.5f;
    SetPipeline(d);
    DrawRect(0, 0, 100, 100, 1.5f, {});
    // Depth rises by 0.4 per unit of x, and a unit is 100 pixels. That is 0.004 per pixel, half of
    // step, and the largest slope since y doesn't matter.
    const float step = 0.8f / 100;
    const auto at = [&](float x, float y) { return Vertex{x, y, 0.5f + 0.4f * x, 1, 0, 0, 0, 0}; };
    Draw({at(0, 1), at(1, 1), at(1, -1)});
    const auto depth = ReadTexture(Depth.Get(), D3D12_RESOURCE_STATE_DEPTH_WRITE);
    const auto read = [&](UINT x, UINT y) {
        float value = 0;
        std::memcpy(&value, &depth[(y * kWidth + x) * 4], 4);
        return value;
    };
    // The rectangle lies at 1.5, outside the depth range, and must arrive clamped to 1. It is
    // flat, so the slope adds no bias.
    EXPECT_EQ(read(50, 50), 1.0f);
    // The centre of column 170 is at x = 0.705, which gives 0.782 before the bias and 0.782 - 1.5
    // * 0.004 = 0.776 after it.
    EXPECT_NEAR(read(170, 10), 0.5f + 0.4f * 0.705f - 1.5f * step / 2, 1e-5f);
}

// The same scene, drawn with one worker and with many.
TEST_F(Drawing, ThePictureDoesNotDependOnTheNumberOfThreads) {
    std::vector<Colour> first;
    for (const UINT threads : {1u, 3u, 8u}) {
        // Lets go of everything made from the device before the device itself.
        Kept.clear(), Buffers.clear();
        Target = Depth = nullptr;
        Targets = Depths = nullptr;
        Signature = nullptr;
        List = nullptr, Allocator = nullptr, Fence = nullptr, Queue = nullptr, Messages = nullptr, Device = nullptr;
        // Set before MakeDevice, so that the new device is created with this number.
        SoftwareDevice::GetSettings().Threads = threads;
        MakeDevice();
        Prepare();
        auto d = Describe();
        // Blending over the target depends on the order of the triangles, so workers that finished
        // them out of order would change the colours.
        d.BlendState.RenderTarget[0] = {TRUE,
                                        FALSE,
                                        D3D12_BLEND_SRC_ALPHA,
                                        D3D12_BLEND_INV_SRC_ALPHA,
                                        D3D12_BLEND_OP_ADD,
                                        D3D12_BLEND_ONE,
                                        D3D12_BLEND_ZERO,
                                        D3D12_BLEND_OP_ADD,
                                        {},
                                        15};
        SetPipeline(d);
        // Seeded inside the loop, so each round draws the same 20 times 300 triangles.
        std::mt19937 random(11);
        std::uniform_real_distribution<float> place(-1.5f, 1.5f), part(0, 1);
        for (int draw = 0; draw < 20; ++draw) {
            std::vector<Vertex> vertices;
            for (int i = 0; i < 900; ++i)
                vertices.push_back({place(random), place(random), part(random), 1, part(random), part(random),
                                    part(random), part(random)});
            Draw(vertices);
        }
        const auto pixels = Finish();
        // The first round, with one thread, supplies the reference. The others must match it byte
        // for byte.
        if (first.empty())
            first = pixels;
        else
            EXPECT_EQ(first, pixels) << threads << " threads";
    }
}

} // namespace
