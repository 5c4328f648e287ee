/*
 * Checks that the render scale is capped when video memory runs short and raised again once the
 * larger picture fits. The test moves the budget around the memory really in use and reads the
 * decision from the log line. Calls to update build on each other: the cap and the time of the
 * last change carry over.
 */
#include "Renderer/MemoryBudget.h"

#include "Platform/Direct3D12/SoftwareDevice.h"
#include "RHI/Resources.h"
#include "Renderer/Renderer.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace Engine {
namespace {

constexpr std::uint64_t kMegabyte = 1 << 20;

TEST(MemoryBudget, RenderScaleGivesWayAndComesBackWhenThePictureFits) {
    RenderContext context({.Width = 64, .Height = 36, .Unattended = true});
    context.Targets.RenderSizedBytes = 400 * kMegabyte;
    // Real memory in use, so that the aims 40 and 20 MB below it stay above zero.
    const auto filler = RHI::CreateBuffer(context.Device(), 64 * kMegabyte, D3D12_HEAP_TYPE_DEFAULT,
                                          D3D12_RESOURCE_FLAG_NONE, D3D12_RESOURCE_STATE_COMMON, "Filler");
    MemoryBudget budget(context);
    const std::uint64_t used = context.QueryVideoMemory().Usage;
    // Half of a small budget stays in reserve. Gives the line about the scale.
    const auto update = [&](double now, std::uint64_t aim) {
        SoftwareDevice::SetMemoryBudget(aim * 2);
        testing::internal::CaptureStdout();
        budget.Update(now);
        const std::string lines = testing::internal::GetCapturedStdout();
        const std::size_t start = lines.find("render scale capped");
        return start == std::string::npos ? "" : lines.substr(start, lines.find('\n', start) - start);
    };

    EXPECT_EQ(update(0, used - 40 * kMegabyte),
              fmt::format("render scale capped at 95% (was 100%): 40 MB over the {:.0f} MB aimed at, the render-sized "
                          "targets taking 400 MB",
                          static_cast<double>(used) / kMegabyte - 40));
    EXPECT_EQ(update(1, used - 40 * kMegabyte), "") << "so soon after the last change";
    // Two seconds after the last change the cap may move again, by one step of 5%, however small
    // the excess.
    EXPECT_THAT(update(2, used - 20 * kMegabyte), testing::HasSubstr("capped at 90% (was 95%): 20 MB over"));
    // Memory goes with the square of the scale: 400 MB * (95 / 90)² is about 446 MB, so 50 MB to
    // spare is too tight and 60 MB will do.
    EXPECT_EQ(update(4, used + 50 * kMegabyte), "") << "the larger targets need 46 MB, and some stays free";
    EXPECT_THAT(update(6, used + 60 * kMegabyte), testing::HasSubstr("capped at 95% (was 90%): 60 MB under"));
    SoftwareDevice::SetMemoryBudget(0);
}

} // namespace
} // namespace Engine
