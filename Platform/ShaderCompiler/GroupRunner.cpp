#include "Platform/ShaderCompiler/GroupRunner.h"

#include <algorithm>
#include <memory>
#include <vector>

// Barriers need every wave of a group to stop in the middle of its function. Each one has a stack of its own, and they
// pass the thread on round the ring. A switch costs a few nanoseconds: it saves the registers that calls preserve.
extern "C" void SwitchShaderStack(void** saved, void* next);
asm(R"(
    .text
    .globl SwitchShaderStack
    .hidden SwitchShaderStack
    .type SwitchShaderStack, @function
SwitchShaderStack:
    pushq %rbp
    pushq %rbx
    pushq %r12
    pushq %r13
    pushq %r14
    pushq %r15
    movq %rsp, (%rdi)
    movq %rsi, %rsp
    popq %r15
    popq %r14
    popq %r13
    popq %r12
    popq %rbx
    popq %rbp
    ret
    .size SwitchShaderStack, .-SwitchShaderStack
)");

namespace Platform::Shaders {
namespace {

constexpr std::size_t kStackSize = 256 * 1024;
constexpr std::size_t kLargestShared = 64 * 1024;

struct Ring {
    std::vector<std::unique_ptr<std::byte[]>> Stacks;
    std::vector<void*> Places; // where each wave goes on
    std::vector<std::uint32_t> Live;
    std::size_t Current = 0;
    void* Outside = nullptr;
    const GroupCall* Call = nullptr;
};

thread_local Ring t_Ring;
alignas(64) thread_local std::byte t_Shared[kLargestShared];

/// The waves run on this thread, yet the compiler must not carry the ring's address over a switch.
[[gnu::noinline]] Ring& CurrentRing() {
    return t_Ring;
}

/// Never returns, which the thread sanitizer would count as one more call in every wave.
[[gnu::no_sanitize_thread]] void RunWave() {
    {
        Ring& ring = CurrentRing();
        ring.Call->Wave(*ring.Call, ring.Live[ring.Current]);
    }
    Ring& ring = CurrentRing();
    const std::uint32_t self = ring.Live[ring.Current];
    ring.Live.erase(ring.Live.begin() + std::ptrdiff_t(ring.Current));
    if (ring.Current == ring.Live.size()) ring.Current = 0;
    SwitchShaderStack(&ring.Places[self], ring.Live.empty() ? ring.Outside : ring.Places[ring.Live[ring.Current]]);
    __builtin_unreachable();
}

void* PrepareStack(std::byte* stack, std::uint32_t wave) {
    // The stacks begin at different places of a page, or they would all want the same few lines of the cache.
    const std::uintptr_t end = reinterpret_cast<std::uintptr_t>(stack) + kStackSize - wave % 8 * 1472;
    auto** top = reinterpret_cast<void**>(end & ~std::uintptr_t(63));
    *--top = nullptr; // keeps the stack aligned as after a call
    *--top = reinterpret_cast<void*>(&RunWave);
    for (int i = 0; i < 6; ++i) *--top = nullptr;
    return top;
}

} // namespace

void WaitForGroup() {
    Ring& ring = CurrentRing();
    if (ring.Live.size() < 2) return;
    const std::uint32_t self = ring.Live[ring.Current];
    ring.Current = (ring.Current + 1) % ring.Live.size();
    SwitchShaderStack(&ring.Places[self], ring.Places[ring.Live[ring.Current]]);
}

void RunThreadGroup(GroupCall& call, std::uint32_t sharedSize, bool hasBarriers) {
    std::unique_ptr<std::byte[]> large;
    call.Shared = t_Shared;
    if (sharedSize > kLargestShared) {
        large = std::make_unique<std::byte[]>(sharedSize);
        call.Shared = large.get();
    }
    if (!hasBarriers || call.WaveCount == 1) {
        CurrentRing().Live.clear();
        for (std::uint32_t wave = 0; wave < call.WaveCount; ++wave) call.Wave(call, wave);
        return;
    }

    Ring& ring = CurrentRing();
    while (ring.Stacks.size() < call.WaveCount)
        ring.Stacks.push_back(std::make_unique_for_overwrite<std::byte[]>(kStackSize));
    ring.Places.resize(ring.Stacks.size());
    ring.Live.resize(call.WaveCount);
    for (std::uint32_t wave = 0; wave < call.WaveCount; ++wave) {
        ring.Live[wave] = wave;
        ring.Places[wave] = PrepareStack(ring.Stacks[wave].get(), wave);
    }
    ring.Call = &call;
    ring.Current = 0;
    SwitchShaderStack(&ring.Outside, ring.Places[0]);
}

} // namespace Platform::Shaders
