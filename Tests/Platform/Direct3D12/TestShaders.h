/*
 * Supplies a vertex program that copies its inputs, a pixel program that interpolates a colour,
 * and a function that turns such a program into bytecode for pipeline descriptions. Each program
 * is built once, on first use, and refers to static element arrays that outlive it. The vertex
 * stage puts colour behind position in its slots, while the pixel stage takes colour alone and
 * counts its slots from 0.
 */
#pragma once

#include "Platform/Direct3D12/Lanes.h"
#include "Platform/Direct3D12/Pipeline.h"
#include "Platform/Direct3D12/TestPrograms.h"

#include <vector>

/// Shaders written by hand against the compiled shaders' contract, for tests of what lies around them.
namespace TestShaders {

using namespace Platform::Shaders;
using SoftwareDevice::Splat;
using Lanes = Platform::Shaders::Float8;

inline constexpr StageElement kPosition = {
    "POSITION", 0, SystemValue::None, ComponentType::Float, Interpolation::Perspective, 4, 0};
inline constexpr StageElement kClip = {
    "SV_Position", 0, SystemValue::Position, ComponentType::Float, Interpolation::Perspective, 4, 0};
// Colour follows the four slots of position, so it takes slots 4 to 7 of the vertex stage's eight.
inline constexpr StageElement kColourIn = {
    "COLOR", 0, SystemValue::None, ComponentType::Float, Interpolation::Perspective, 4, 4};
inline constexpr StageElement kColour = {
    "COLOR", 0, SystemValue::None, ComponentType::Float, Interpolation::Perspective, 4, 0};
inline constexpr StageElement kTarget = {
    "SV_Target", 0, SystemValue::Target, ComponentType::Float, Interpolation::Perspective, 4, 0};

/// Hands position and colour through.
inline const Program& PassVertices() {
    static constexpr StageElement inputs[] = {kPosition, kColourIn}, outputs[] = {kClip, kColourIn};
    static const Program program = [] {
        Program p;
        p.Kind = Stage::Vertex;
        p.Inputs = {inputs, 2};
        p.Outputs = {outputs, 2};
        // Two elements of four components each make eight slots, the number that the copying loop
        // below relies on.
        p.InputSlots = p.OutputSlots = 8;
        p.Vertex = [](const ShaderContext&, const VertexInput& in, Lanes* out) {
            for (int i = 0; i < 8; ++i) out[i] = in.Inputs[i];
        };
        return p;
    }();
    return program;
}

/// Gives the interpolated colour.
inline const Program& ShowColour() {
    static constexpr StageElement inputs[] = {kColour}, outputs[] = {kTarget};
    static const Program program = [] {
        Program p;
        p.Kind = Stage::Pixel;
        p.Inputs = {inputs, 1};
        p.Outputs = {outputs, 1};
        p.InputSlots = 4;
        p.OutputSlots = 4;
        p.Pixel = [](const ShaderContext&, const PixelInput& in, PixelOutput& out) {
            for (int i = 0; i < 4; ++i) {
                // With an origin of 1, a step of -1 to vertex 1 and of 0 to vertex 2, the weights
                // 0.25 and 0.5 give 0.75.
                const AttributePlane& a = in.Attributes[i];
                out.Colour[0][i] =
                    Splat(a.Origin) + in.Barycentric1 * Splat(a.ToVertex1) + in.Barycentric2 * Splat(a.ToVertex2);
            }
            // Handing the coverage back unchanged means that no pixel is discarded.
            return in.Coverage;
        };
        return p;
    }();
    return program;
}

/// Bytecode as pipeline descriptions want it.
inline D3D12_SHADER_BYTECODE GetBytecode(const Program& program) {
    // The returned description only points at the bytes, so they are kept here. When the outer
    // vector grows it moves the inner ones, whose storage stays where it is, and earlier
    // descriptions stay valid.
    static std::vector<std::vector<std::byte>> kept;
    kept.push_back(SoftwareDevice::MakeTestBytecode(program));
    return {kept.back().data(), kept.back().size()};
}

} // namespace TestShaders
