#pragma once

#include "Platform/Direct3D12/ComPtr.h"
#include "Platform/Direct3D12/Formats.h"

/// Adapters, their outputs and memory budgets, and the swap chain that shows pictures in a window.

using HMONITOR = void*;

struct IDXGIObject : IUnknown {
    D3D12_INTERFACE_ID(60);
};

/// Only names the interface whose driver version CheckInterfaceSupport gives.
struct IDXGIDevice : IDXGIObject {
    D3D12_INTERFACE_ID(61);
};

// ---- Outputs -----------------------------------------------------------------------------------------------------

enum DXGI_MODE_ROTATION : UINT { DXGI_MODE_ROTATION_UNSPECIFIED = 0, DXGI_MODE_ROTATION_IDENTITY = 1 };

struct DXGI_OUTPUT_DESC {
    char DeviceName[64] = {};
    RECT DesktopCoordinates;
    BOOL AttachedToDesktop = FALSE;
    DXGI_MODE_ROTATION Rotation = {};
    HMONITOR Monitor = nullptr;
};

struct DXGI_OUTPUT_DESC1 {
    char DeviceName[64] = {};
    RECT DesktopCoordinates;
    BOOL AttachedToDesktop = FALSE;
    DXGI_MODE_ROTATION Rotation = {};
    HMONITOR Monitor = nullptr;
    UINT BitsPerColor = 0;
    DXGI_COLOR_SPACE_TYPE ColorSpace = {};
    FLOAT RedPrimary[2] = {}, GreenPrimary[2] = {}, BluePrimary[2] = {}, WhitePoint[2] = {};
    FLOAT MinLuminance = 0, MaxLuminance = 0, MaxFullFrameLuminance = 0;
};

struct IDXGIOutput : IDXGIObject {
    D3D12_INTERFACE_ID(62);
    virtual HRESULT GetDesc(DXGI_OUTPUT_DESC* description) = 0;
};

struct IDXGIOutput6 : IDXGIOutput {
    D3D12_INTERFACE_ID(63);
    virtual HRESULT GetDesc1(DXGI_OUTPUT_DESC1* description) = 0;
};

enum : DWORD { MONITOR_DEFAULTTONULL = 0, MONITOR_DEFAULTTOPRIMARY = 1, MONITOR_DEFAULTTONEAREST = 2 };

/// The monitor that a window lies on. All of an adapter's outputs go by the same handle here.
HMONITOR MonitorFromWindow(HWND window, DWORD flags);

// ---- Adapters ----------------------------------------------------------------------------------------------------

enum DXGI_ADAPTER_FLAG : UINT {
    DXGI_ADAPTER_FLAG_NONE = 0,
    DXGI_ADAPTER_FLAG_REMOTE = 1,
    DXGI_ADAPTER_FLAG_SOFTWARE = 2
};

struct DXGI_ADAPTER_DESC1 {
    char Description[128] = {};
    UINT VendorId = 0, DeviceId = 0, SubSysId = 0, Revision = 0;
    SIZE_T DedicatedVideoMemory = 0, DedicatedSystemMemory = 0, SharedSystemMemory = 0;
    LUID AdapterLuid;
    UINT Flags = 0;
};

struct IDXGIAdapter : IDXGIObject {
    D3D12_INTERFACE_ID(64);

    /// DXGI_ERROR_NOT_FOUND behind the last output.
    virtual HRESULT EnumOutputs(UINT index, IDXGIOutput** output) = 0;

    /// Gives the version of the driver's user-mode part, four times 16 bits.
    virtual HRESULT CheckInterfaceSupport(REFGUID interfaceName, LARGE_INTEGER* driverVersion) = 0;
};

struct IDXGIAdapter1 : IDXGIAdapter {
    D3D12_INTERFACE_ID(65);
    virtual HRESULT GetDesc1(DXGI_ADAPTER_DESC1* description) = 0;
};

enum DXGI_MEMORY_SEGMENT_GROUP : UINT { DXGI_MEMORY_SEGMENT_GROUP_LOCAL = 0, DXGI_MEMORY_SEGMENT_GROUP_NON_LOCAL = 1 };

struct DXGI_QUERY_VIDEO_MEMORY_INFO {
    UINT64 Budget = 0, CurrentUsage = 0, AvailableForReservation = 0, CurrentReservation = 0;
};

struct IDXGIAdapter3 : IDXGIAdapter1 {
    D3D12_INTERFACE_ID(66);

    /// The bytes that the program may use and does use.
    virtual HRESULT QueryVideoMemoryInfo(UINT node, DXGI_MEMORY_SEGMENT_GROUP group,
                                         DXGI_QUERY_VIDEO_MEMORY_INFO* info) = 0;

    /// Sets the event whenever the budget changes.
    virtual HRESULT RegisterVideoMemoryBudgetChangeNotificationEvent(HANDLE event, DWORD* cookie) = 0;
    virtual void UnregisterVideoMemoryBudgetChangeNotification(DWORD cookie) = 0;
};

inline constexpr GUID IID_IDXGIAdapter1 = IDXGIAdapter1::kId;
inline constexpr GUID IID_IDXGIDevice = IDXGIDevice::kId;

// ---- The swap chain ----------------------------------------------------------------------------------------------

enum DXGI_SCALING : UINT { DXGI_SCALING_STRETCH = 0, DXGI_SCALING_NONE = 1 };
enum DXGI_SWAP_EFFECT : UINT { DXGI_SWAP_EFFECT_FLIP_SEQUENTIAL = 3, DXGI_SWAP_EFFECT_FLIP_DISCARD = 4 };
enum DXGI_ALPHA_MODE : UINT { DXGI_ALPHA_MODE_UNSPECIFIED = 0, DXGI_ALPHA_MODE_IGNORE = 3 };

using DXGI_USAGE = UINT;
inline constexpr DXGI_USAGE DXGI_USAGE_RENDER_TARGET_OUTPUT = 0x20;
inline constexpr DXGI_USAGE DXGI_USAGE_SHADER_INPUT = 0x10;

enum DXGI_SWAP_CHAIN_FLAG : UINT { DXGI_SWAP_CHAIN_FLAG_ALLOW_TEARING = 0x800 };
inline constexpr UINT DXGI_PRESENT_ALLOW_TEARING = 0x200;
inline constexpr UINT DXGI_MWA_NO_ALT_ENTER = 2;
inline constexpr UINT DXGI_SWAP_CHAIN_COLOR_SPACE_SUPPORT_FLAG_PRESENT = 1;

struct DXGI_SWAP_CHAIN_DESC1 {
    UINT Width = 0, Height = 0;
    DXGI_FORMAT Format = {};
    BOOL Stereo = FALSE;
    DXGI_SAMPLE_DESC SampleDesc;
    DXGI_USAGE BufferUsage = 0;
    UINT BufferCount = 0;
    DXGI_SCALING Scaling = {};
    DXGI_SWAP_EFFECT SwapEffect = {};
    DXGI_ALPHA_MODE AlphaMode = {};
    UINT Flags = 0;
};

struct DXGI_SWAP_CHAIN_FULLSCREEN_DESC {};

struct IDXGISwapChain : IDXGIObject {
    D3D12_INTERFACE_ID(67);

    /// Shows the current back buffer once the queue gets there, and makes the next one current. A sync interval above 0
    /// waits for the display.
    virtual HRESULT Present(UINT syncInterval, UINT flags) = 0;
    virtual HRESULT GetBuffer(UINT index, REFIID id, void** buffer) = 0;

    /// Replaces the back buffers; the program must have released them all (else DXGI_ERROR_INVALID_CALL). A count, size
    /// or format of 0 keeps the old one.
    virtual HRESULT ResizeBuffers(UINT count, UINT width, UINT height, DXGI_FORMAT format, UINT flags) = 0;
    virtual HRESULT GetContainingOutput(IDXGIOutput** output) = 0;
};

struct IDXGISwapChain1 : IDXGISwapChain {
    D3D12_INTERFACE_ID(68);
    virtual HRESULT GetDesc1(DXGI_SWAP_CHAIN_DESC1* description) = 0;
    virtual HRESULT GetHwnd(HWND* window) = 0;
};

struct IDXGISwapChain4 : IDXGISwapChain1 {
    D3D12_INTERFACE_ID(69);
    virtual UINT GetCurrentBackBufferIndex() = 0;
    virtual HRESULT CheckColorSpaceSupport(DXGI_COLOR_SPACE_TYPE space, UINT* support) = 0;
    virtual HRESULT SetColorSpace1(DXGI_COLOR_SPACE_TYPE space) = 0;
};

// ---- The factory -------------------------------------------------------------------------------------------------

enum DXGI_GPU_PREFERENCE : UINT {
    DXGI_GPU_PREFERENCE_UNSPECIFIED = 0,
    DXGI_GPU_PREFERENCE_MINIMUM_POWER = 1,
    DXGI_GPU_PREFERENCE_HIGH_PERFORMANCE = 2,
};

enum DXGI_FEATURE : UINT { DXGI_FEATURE_PRESENT_ALLOW_TEARING = 0 };

inline constexpr UINT DXGI_CREATE_FACTORY_DEBUG = 1;

struct IDXGIFactory6 : IDXGIObject {
    D3D12_INTERFACE_ID(70);
    virtual HRESULT EnumAdapters1(UINT index, IDXGIAdapter1** adapter) = 0;
    virtual HRESULT EnumAdapterByGpuPreference(UINT index, DXGI_GPU_PREFERENCE preference, REFIID id,
                                               void** adapter) = 0;

    /// The same device under its true name: drawing in software.
    virtual HRESULT EnumWarpAdapter(REFIID id, void** adapter) = 0;
    virtual HRESULT CheckFeatureSupport(DXGI_FEATURE feature, void* data, UINT size) = 0;

    /// Makes a swap chain that the queue given as device presents into the window.
    virtual HRESULT CreateSwapChainForHwnd(IUnknown* queue, HWND window, const DXGI_SWAP_CHAIN_DESC1* description,
                                           const DXGI_SWAP_CHAIN_FULLSCREEN_DESC* fullscreen, IDXGIOutput* restriction,
                                           IDXGISwapChain1** swapChain) = 0;
    virtual HRESULT MakeWindowAssociation(HWND window, UINT flags) = 0;
};

HRESULT CreateDXGIFactory2(UINT flags, REFIID id, void** factory);
