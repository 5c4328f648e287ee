#pragma once

#include <cstddef>
#include <string>
#include <vector>

namespace Platform::Shaders {

/// Hands generated code to the machine's C++ compiler and gives the shared object that it makes; empty when it failed,
/// with the reason in the messages.
std::vector<std::byte> CompileNative(const std::string& source, std::string& messages);

/// Whether this machine has a C++ compiler, and the runtime's headers that generated code includes.
bool HasNativeCompiler();

} // namespace Platform::Shaders
