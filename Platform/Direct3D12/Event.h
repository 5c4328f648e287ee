#pragma once

#include "Platform/Direct3D12/Types.h"

#include <functional>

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

/// Works until the condition holds, or returns early when there is nothing to do.
using WaitingWork = std::function<void(const std::function<bool()>& condition)>;
/// Gives threads something to do while they wait for the event, until it is set.
void SetWaitingWork(HANDLE event, WaitingWork work);

/// Waits until the event is set or the milliseconds have passed (WAIT_TIMEOUT). A wait of 0 only looks.
DWORD WaitForSingleObject(HANDLE event, DWORD milliseconds);
