#pragma once

#include "Renderer/RenderContext.h"

namespace Engine {

/// Keeps the video memory within what the system gives: textures give way first, then the size of the picture's
/// targets.
class MemoryBudget {
public:
    explicit MemoryBudget(RenderContext& context);
    ~MemoryBudget();
    MemoryBudget(const MemoryBudget&) = delete;
    MemoryBudget& operator=(const MemoryBudget&) = delete;

    void Update(double now);
    /// The same, when the system gives another budget or some time has passed.
    void UpdateWhenDue(double now);
    void UpdateStatistics();

private:
    void BudgetTextures();
    void CapRenderScale(double now);
    void WarnOverBudget(double now);

    RenderContext& m_Context;
    HANDLE m_Event = nullptr; ///< Told by the system when the budget changes.
    DWORD m_Cookie = 0;
};

} // namespace Engine
