#pragma once

#include "Platform/System/Processor.h"

#include <cstddef>
#include <string>
#include <vector>

namespace Platform::Shaders {

/// Hands generated code to the machine's C++ compiler and gives the shared object that it makes; empty when it failed,
/// with the reason in the messages. Code that fuses multiplications with additions is quicker and rounds once instead
/// of twice, but two shaders that compute the same may then differ in the last bit.
std::vector<std::byte> CompileNative(const std::vector<std::string>& files, SimdLevel processor, bool fuses,
                                     std::string& messages);

/// Whether this machine has a C++ compiler, and the runtime's headers that generated code includes.
bool HasNativeCompiler();

} // namespace Platform::Shaders
