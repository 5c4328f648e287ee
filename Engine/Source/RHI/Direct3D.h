#pragma once

#include "Platform/Direct3D12/Direct3D12.h"

#include <cstdint>
#include <string>
#include <vector>

/// The one door to Direct3D 12: every call that can fail is wrapped in D3D_CHECK, which throws with the call's text.
#define D3D_CHECK(...) ::Engine::RHI::CheckD3D12Call((__VA_ARGS__), #__VA_ARGS__, __FILE__, __LINE__)

namespace Engine::RHI {

/// Objects that the GPU may still use; their owner frees them once it doesn't.
using RetireList = std::vector<ComPtr<IUnknown>>;

/// Called with the result and the call's text when a call finds the device lost, before the exception is thrown.
using DeviceLostHook = void (*)(HRESULT result, const char* call);
extern DeviceLostHook g_DeviceLostHook;

/// Returns for every success code; else throws std::runtime_error with the result, the call and its place.
void CheckD3D12Call(HRESULT result, const char* call, const char* file, int line);

bool IsDeviceLostError(HRESULT result);
/// "E_FAIL (0x80004005)", or the number alone.
std::string HResultName(HRESULT result);
/// A short name for dumps: "RGBA16F"; "?" for formats that the targets don't use.
const char* FormatName(DXGI_FORMAT format);

/// The next multiple of an alignment, which need not be a power of two; 0 aligns nothing.
constexpr std::uint64_t AlignUp(std::uint64_t value, std::uint64_t alignment) {
    return alignment > 1 ? (value + alignment - 1) / alignment * alignment : value;
}

} // namespace Engine::RHI
