#pragma once

namespace Engine {

class Renderer;
struct HardwareProfile;

/// Fills in the GPU that the renderer draws on, and the machine's adapters.
void DescribeRenderer(const Renderer& renderer, HardwareProfile& hardware);

} // namespace Engine
