#pragma once

#include "Platform/Direct3D12/CommandStream.h"
#include "Platform/Direct3D12/WorkerPool.h"

/// The commands that move or fill memory.
namespace SoftwareDevice {

void CopyTexture(const Command::CopyTexture& copy, WorkerPool& workers);
void CopyWhole(const Resource& to, const Resource& from, WorkerPool& workers);
void CopyBytes(std::byte* to, const std::byte* from, UINT64 bytes, WorkerPool& workers);

/// Without rectangles the whole view is filled.
void ClearWritable(const Command::ClearWritable& clear, const D3D12_RECT* rects, WorkerPool& workers);

} // namespace SoftwareDevice
