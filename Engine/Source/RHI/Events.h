#pragma once

#include "RHI/Direct3D.h"

#include <string>
#include <vector>

namespace Engine::RHI {

/// Opens a named stretch of a command list, for captures and for the report of a lost device. Null lists are ignored.
void BeginEvent(ID3D12GraphicsCommandList* list, const char* name);
void EndEvent(ID3D12GraphicsCommandList* list);

/// Call whenever a command list is reset for a new recording.
void ResetEventNames(ID3D12GraphicsCommandList* list);

/// The event names of a command list's current recording and of the one before, which may still run.
struct RecordedEvents {
    std::vector<std::string> Current, Previous;
};
/// Found by the list itself, else by its debug name.
RecordedEvents FindRecordedEvents(const ID3D12GraphicsCommandList* list, const char* debugName);

} // namespace Engine::RHI
