/*
 * Turns failed Direct3D 12 results into exceptions with readable text, and gives texture formats
 * short names. CheckD3D12Call is where D3D_CHECK ends up: success returns at once, a lost device
 * is first passed to g_DeviceLostHook, and then the failure is thrown with the text that
 * HResultName makes. The hook is shared by the whole program and may be null, in which case a lost
 * device only throws.
 */
#include "RHI/Direct3D.h"

#include <fmt/format.h>
#include <stdexcept>

namespace Engine::RHI {

DeviceLostHook g_DeviceLostHook = nullptr;

void CheckD3D12Call(HRESULT result, const char* call, const char* file, int line) {
    // SUCCEEDED takes every result that isn't negative, so S_FALSE and DXGI's status codes pass
    // too.
    if (SUCCEEDED(result)) return;
    // The hook runs before the throw, while the failed call is still on the stack, so its report
    // doesn't depend on who catches the exception.
    if (IsDeviceLostError(result) && g_DeviceLostHook) g_DeviceLostHook(result, call);
    throw std::runtime_error(
        fmt::format("D3D12 call failed: {}\n  {}\n  at {}:{}", HResultName(result), call, file, line));
}

bool IsDeviceLostError(HRESULT result) {
    return result == DXGI_ERROR_DEVICE_REMOVED || result == DXGI_ERROR_DEVICE_HUNG ||
           result == DXGI_ERROR_DEVICE_RESET || result == DXGI_ERROR_DRIVER_INTERNAL_ERROR;
}

std::string HResultName(HRESULT result) {
    const char* name = nullptr;
    switch (result) {
    case S_OK:
        name = "S_OK";
        break;
    case E_NOTIMPL:
        name = "E_NOTIMPL";
        break;
    case E_NOINTERFACE:
        name = "E_NOINTERFACE";
        break;
    case E_FAIL:
        name = "E_FAIL";
        break;
    case E_OUTOFMEMORY:
        name = "E_OUTOFMEMORY";
        break;
    case E_INVALIDARG:
        name = "E_INVALIDARG";
        break;
    case DXGI_ERROR_INVALID_CALL:
        name = "DXGI_ERROR_INVALID_CALL";
        break;
    case DXGI_ERROR_NOT_FOUND:
        name = "DXGI_ERROR_NOT_FOUND";
        break;
    case DXGI_ERROR_UNSUPPORTED:
        name = "DXGI_ERROR_UNSUPPORTED";
        break;
    case DXGI_ERROR_DEVICE_REMOVED:
        name = "DXGI_ERROR_DEVICE_REMOVED";
        break;
    case DXGI_ERROR_DEVICE_HUNG:
        name = "DXGI_ERROR_DEVICE_HUNG";
        break;
    case DXGI_ERROR_DEVICE_RESET:
        name = "DXGI_ERROR_DEVICE_RESET";
        break;
    case DXGI_ERROR_WAS_STILL_DRAWING:
        name = "DXGI_ERROR_WAS_STILL_DRAWING";
        break;
    case DXGI_ERROR_DRIVER_INTERNAL_ERROR:
        name = "DXGI_ERROR_DRIVER_INTERNAL_ERROR";
        break;
    case DXGI_ERROR_ACCESS_LOST:
        name = "DXGI_ERROR_ACCESS_LOST";
        break;
    default:
        break;
    }
    // HRESULT is signed and failures are negative; without the cast E_FAIL would print as
    // -7FFFBFFB instead of 80004005.
    const auto number = static_cast<std::uint32_t>(result);
    return name ? fmt::format("{} (0x{:08X})", name, number) : fmt::format("0x{:08X}", number);
}

// The text is a literal, so callers never free it.
const char* FormatName(DXGI_FORMAT format) {
    switch (format) {
    case DXGI_FORMAT_R32G32B32A32_FLOAT:
        return "RGBA32F";
    case DXGI_FORMAT_R16G16B16A16_FLOAT:
        return "RGBA16F";
    case DXGI_FORMAT_R10G10B10A2_UNORM:
        return "RGB10A2";
    case DXGI_FORMAT_R8G8B8A8_UNORM:
        return "RGBA8";
    case DXGI_FORMAT_R16G16_FLOAT:
        return "RG16F";
    case DXGI_FORMAT_R32_FLOAT:
        return "R32F";
    case DXGI_FORMAT_R32_UINT:
        return "R32_UINT";
    case DXGI_FORMAT_R8_UINT:
        return "R8_UINT";
    default:
        return "?";
    }
}

} // namespace Engine::RHI
