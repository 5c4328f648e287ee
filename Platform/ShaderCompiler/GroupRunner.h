#pragma once

#include "Platform/ShaderCompiler/ShaderServices.h"

namespace Platform::Shaders {

/// Runs all waves of a thread group on this thread, with group-shared memory (not cleared) for them.
void RunThreadGroup(GroupCall& call, std::uint32_t sharedSize, bool hasBarriers);

/// Called by a wave: returns when every other wave of the group has got as far, or has ended.
void WaitForGroup();

} // namespace Platform::Shaders
