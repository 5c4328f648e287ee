#pragma once

namespace Engine {

// Called by the profile frame: start a requested capture, and write its file after the last frame.
void BeginTraceFrame();
void EndTraceFrame();

} // namespace Engine
