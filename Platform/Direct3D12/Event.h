#pragma once

#include "Platform/Direct3D12/Types.h"

/// Events that a fence or a budget notification sets and a thread waits on.

inline constexpr DWORD INFINITE = 0xFFFFFFFF;
inline constexpr DWORD WAIT_OBJECT_0 = 0;
inline constexpr DWORD WAIT_TIMEOUT = 258;
inline constexpr DWORD WAIT_FAILED = 0xFFFFFFFF;

/// Makes an event; null when memory is short. An event without manual reset lets one waiter through and resets itself.
HANDLE CreateEventW(const void* attributes, BOOL manualReset, BOOL initialState, LPCSTR name);
BOOL SetEvent(HANDLE event);
BOOL ResetEvent(HANDLE event);
BOOL CloseHandle(HANDLE event);

/// Waits until the event is set or the milliseconds have passed (WAIT_TIMEOUT). A wait of 0 only looks.
DWORD WaitForSingleObject(HANDLE event, DWORD milliseconds);
