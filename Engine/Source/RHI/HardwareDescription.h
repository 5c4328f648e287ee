#pragma once

#include "Core/HardwareProfile.h"
#include "RHI/Device.h"

/// The device in the terms of the hardware profile.
namespace Engine::RHI {

/// The GPU in use, with its memory budgets as they are now.
Engine::GpuInfo DescribeHardware(const Device& device);
std::vector<Engine::AdapterInfo> ListHardwareAdapters(const Device& device);

} // namespace Engine::RHI
