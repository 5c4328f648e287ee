/*
 * Supplies fixed-width aliases, small records, result codes and flag operators under the names
 * that Direct3D code expects, with no system header behind them. Results carry success or failure
 * in their sign, which is all that SUCCEEDED and FAILED look at. The records compare member by
 * member where they define equality. The flag macro computes in UINT, so it suits enumerations
 * whose values fit in 32 bits, and it is to be used after the enumeration is defined.
 */
#pragma once

#include <cstdint>

/// The basic types and result codes of the platform that the device's interfaces speak in. Texts are UTF-8 throughout,
/// debug names and adapter descriptions included. Records start out zeroed; the few that are also members of unions
/// (single views, barriers, footprints, root parameters) only when written with `= {}`.

using BOOL = int;
using BYTE = std::uint8_t;
using INT = int;
using INT8 = std::int8_t;
using UINT8 = std::uint8_t;
using UINT16 = std::uint16_t;
using UINT = std::uint32_t;
using UINT32 = std::uint32_t;
using UINT64 = std::uint64_t;
using INT64 = std::int64_t;
using LONG = std::int32_t;
using ULONG = std::uint32_t;
using DWORD = std::uint32_t;
using FLOAT = float;
using SIZE_T = std::size_t;
using HRESULT = std::int32_t;
using LPCSTR = const char*;

/// A window of Platform/Window.
namespace Platform {
// Declared but not defined, as HWND is just a pointer to it. Code that calls into the window needs
// its own header.
class Window;
}
using HWND = Platform::Window*;

/// An event to wait on (see Event.h).
using HANDLE = void*;

#ifndef TRUE
// Whoever has defined TRUE before is expected to have defined FALSE as well: one test guards both.
#define TRUE 1
#define FALSE 0
#endif

// Has just the 64-bit member of the platform's union. Code that uses LowPart or HighPart won't
// compile against it.
struct LARGE_INTEGER {
    INT64 QuadPart = 0;
};

// A 64-bit identifier in two halves, the upper one signed. Two are equal only when both halves
// are.
struct LUID {
    UINT LowPart = 0;
    INT HighPart = 0;
    bool operator==(const LUID&) const = default;
};

// By the platform's convention right and bottom lie just outside: left = 10 and right = 14 cover 4
// columns. The edges are signed, so differences can be negative and need a check before they
// become unsigned sizes.
struct RECT {
    LONG left = 0, top = 0, right = 0, bottom = 0;
    bool operator==(const RECT&) const = default;
};

inline constexpr HRESULT S_OK = 0;
// A success in spite of its name: SUCCEEDED holds for it, and only a comparison with S_OK tells
// the two apart.
inline constexpr HRESULT S_FALSE = 1;
// The literal is too large for a signed 32-bit integer, and the cast wraps it to a negative one:
// 0x80004001 becomes -2147467263. Any new failure code needs its top bit set in the same way, or
// FAILED won't notice it.
inline constexpr HRESULT E_NOTIMPL = static_cast<HRESULT>(0x80004001u);
inline constexpr HRESULT E_NOINTERFACE = static_cast<HRESULT>(0x80004002u);
inline constexpr HRESULT E_POINTER = static_cast<HRESULT>(0x80004003u);
inline constexpr HRESULT E_FAIL = static_cast<HRESULT>(0x80004005u);
inline constexpr HRESULT E_OUTOFMEMORY = static_cast<HRESULT>(0x8007000Eu);
inline constexpr HRESULT E_INVALIDARG = static_cast<HRESULT>(0x80070057u);
// These codes share their upper half and differ in the lower. All of them are negative, including
// those that callers meet in normal operation, such as DXGI_ERROR_NOT_FOUND at the end of an
// enumeration or DXGI_ERROR_WAS_STILL_DRAWING. Compare with such a code before a general test with
// FAILED.
inline constexpr HRESULT DXGI_ERROR_INVALID_CALL = static_cast<HRESULT>(0x887A0001u);
inline constexpr HRESULT DXGI_ERROR_NOT_FOUND = static_cast<HRESULT>(0x887A0002u);
inline constexpr HRESULT DXGI_ERROR_MORE_DATA = static_cast<HRESULT>(0x887A0003u);
inline constexpr HRESULT DXGI_ERROR_UNSUPPORTED = static_cast<HRESULT>(0x887A0004u);
inline constexpr HRESULT DXGI_ERROR_DEVICE_REMOVED = static_cast<HRESULT>(0x887A0005u);
inline constexpr HRESULT DXGI_ERROR_DEVICE_HUNG = static_cast<HRESULT>(0x887A0006u);
inline constexpr HRESULT DXGI_ERROR_DEVICE_RESET = static_cast<HRESULT>(0x887A0007u);
inline constexpr HRESULT DXGI_ERROR_WAS_STILL_DRAWING = static_cast<HRESULT>(0x887A000Au);
inline constexpr HRESULT DXGI_ERROR_DRIVER_INTERNAL_ERROR = static_cast<HRESULT>(0x887A0020u);
inline constexpr HRESULT DXGI_ERROR_ACCESS_LOST = static_cast<HRESULT>(0x887A0026u);

// Zero and all positive values count as success, so this is the exact opposite of FAILED.
constexpr bool SUCCEEDED(HRESULT result) {
    return result >= 0;
}
constexpr bool FAILED(HRESULT result) {
    return result < 0;
}

/// Names an interface or a kind of private data.
struct GUID {
    // Two 64-bit halves in place of the platform's four fields, so initializers in the usual
    // 32-16-16-8 form have to be regrouped.
    UINT64 High = 0, Low = 0;
    bool operator==(const GUID&) const = default;
};
using IID = GUID;
using REFIID = const GUID&;
using REFGUID = const GUID&;

/// Lets an enumeration of flags be combined without casts.
#define D3D12_DEFINE_FLAGS(Type)                                                                                       \
    constexpr Type operator|(Type a, Type b) {                                                                         \
        return static_cast<Type>(UINT(a) | UINT(b));                                                                   \
    }                                                                                                                  \
    constexpr Type operator&(Type a, Type b) {                                                                         \
        return static_cast<Type>(UINT(a) & UINT(b));                                                                   \
    }                                                                                                                  \
    constexpr Type operator^(Type a, Type b) {                                                                         \
        return static_cast<Type>(UINT(a) ^ UINT(b));                                                                   \
    }                                                                                                                  \
    constexpr Type operator~(Type a) {                                                                                 \
        return static_cast<Type>(~UINT(a));                                                                            \
    }                                                                                                                  \
    constexpr Type& operator|=(Type& a, Type b) {                                                                      \
        return a = a | b;                                                                                              \
    }                                                                                                                  \
    constexpr Type& operator&=(Type& a, Type b) {                                                                      \
        return a = a & b;                                                                                              \
    }
