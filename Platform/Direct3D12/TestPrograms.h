#pragma once

#include "Platform/Direct3D12/Types.h"
#include "Platform/ShaderCompiler/ShaderAbi.h"

#include <memory>
#include <span>
#include <vector>

namespace SoftwareDevice {

/// Bytecode that stands for a program written by hand in this process, so that the device can be tested and measured
/// without the shader compiler. The program must outlive the pipelines made from it.
std::vector<std::byte> MakeTestBytecode(const Platform::Shaders::Program& program);

/// The program behind such bytecode; null for any other bytes.
std::shared_ptr<const Platform::Shaders::Program> FindTestProgram(std::span<const std::byte> bytecode);

} // namespace SoftwareDevice
