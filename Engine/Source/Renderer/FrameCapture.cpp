/*
 * Copies the finished picture and the exposure from the GPU into buffers that the CPU can read.
 * AddPasses and AddExposureReadback declare graph passes, and the flags that mark a copy as
 * waiting are set when those passes are recorded. Pictures are delivered within the same frame,
 * after Render has waited for its fence. The exposure is read when its frame context is used
 * again, which avoids a stall. Both ways need the GPU to be done before the buffers are mapped.
 */
#include "Renderer/FrameCapture.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "RHI/Resources.h"

#include "Platform/Pictures/Picture.h"

#include <cmath>
#include <cstring>
#include <fstream>

namespace Engine {

namespace {

// The last row ends with its pixels, without the padding of the row pitch. At 1366x768 a row has
// 5464 bytes and a pitch of 5632, so the range ends at 767 * 5632 + 5464. Assumes four bytes a
// pixel and a height of at least 1.
D3D12_RANGE PixelRange(const D3D12_SUBRESOURCE_FOOTPRINT& footprint) {
    return {0, std::size_t{footprint.Height - 1} * footprint.RowPitch + std::size_t{footprint.Width} * 4};
}

} // namespace

void FrameCapture::AddPasses(bool withUi) {
    // The inner function runs when the graph executes, after this helper has returned. It refers
    // to a Readback that is a member, and takes the name's pointer by value.
    const auto add = [this](const char* name, Readback& readback, const char* bufferName) {
        m_Context.Graph
            .AddPass(
                name,
                [this, &readback, bufferName](ID3D12GraphicsCommandList4* list) {
                    CopyToReadback(list, readback, bufferName);
                },
                0)
            .Use(m_Context.Shared.BackBuffer, D3D12_RESOURCE_STATE_COPY_SOURCE, RenderGraph::Read);
    };
    // The caller's place in the frame decides what the picture shows; this merely picks the
    // requests made for the same withUi.
    if (!m_Path.empty() && m_WithUi == withUi)
        add(withUi ? "Screenshot (with the UI)" : "Screenshot", m_Screenshot, "Screenshot Readback");
    if (m_Callback && m_CallbackWithUi == withUi)
        add(withUi ? "Video frame (with the UI)" : "Video frame", m_VideoFrame, "Video Frame Readback");
}

/// HDR pictures have no place in the files that captures make.
void FrameCapture::Drop() {
    if (!m_Path.empty()) {
        Log(LogLevel::Warn, LogCategory::Renderer,
            "Screenshots aren't taken while HDR output is on (turn it off in Options > Display)");
        // Ends the request, so the screenshot isn't taken later when HDR goes off.
        m_Path.clear();
    }
    // The callback stays set, so video frames resume once HDR is off. The flag isn't cleared
    // again, which limits the warning to one for this object.
    if (m_Callback && !m_HdrWarned) {
        m_HdrWarned = true;
        Log(LogLevel::Warn, LogCategory::Renderer,
            "Video frames aren't captured while HDR output is on (turn it off in Options > Display)");
    }
}

void FrameCapture::CopyToReadback(ID3D12GraphicsCommandList4* list, Readback& readback, const char* name) {
    ID3D12Resource* backBuffer = m_Context.SwapChain->GetBackBuffer(m_Context.SwapChain->GetCurrentIndex());
    const D3D12_RESOURCE_DESC desc = backBuffer->GetDesc();
    UINT64 total = 0;
    m_Context.Device()->GetCopyableFootprints(&desc, 0, 1, 0, &readback.Footprint, nullptr, nullptr, &total);
    // The buffer grows but doesn't shrink. Replacing it at once is possible because Render waits
    // for every frame with a pending copy, so no earlier one is still running.
    if (!readback.Buffer || readback.Capacity < total) {
        // Buffers on a readback heap have to stay in the copy destination state, so the copy needs
        // no barrier for the target.
        readback.Buffer = RHI::CreateBuffer(m_Context.Device(), total, D3D12_HEAP_TYPE_READBACK,
                                            D3D12_RESOURCE_FLAG_NONE, D3D12_RESOURCE_STATE_COPY_DEST, name);
        readback.Capacity = total;
    }

    D3D12_TEXTURE_COPY_LOCATION source{}, target{};
    source.pResource = backBuffer;
    source.Type = D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX;
    source.SubresourceIndex = 0;
    target.pResource = readback.Buffer.Get();
    target.Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT;
    target.PlacedFootprint = readback.Footprint;
    list->CopyTextureRegion(&target, 0, 0, 0, &source, nullptr);
    readback.Pending = true;
}

void FrameCapture::Deliver() {
    if (m_Screenshot.Pending) DeliverScreenshot();
    if (m_VideoFrame.Pending) DeliverVideoFrame();
}

void FrameCapture::DeliverScreenshot() {
    // The flag and the path are cleared before anything can fail, so a failed screenshot isn't
    // tried again in the next frame.
    m_Screenshot.Pending = false;
    const std::filesystem::path path = std::exchange(m_Path, {});
    const D3D12_SUBRESOURCE_FOOTPRINT& footprint = m_Screenshot.Footprint.Footprint;
    const D3D12_RANGE readRange = PixelRange(footprint);
    void* mapped = nullptr;
    D3D_CHECK(m_Screenshot.Buffer->Map(0, &readRange, &mapped));

    // What is behind the picture has no meaning in a file.
    std::vector<std::uint8_t> pixels(std::size_t{footprint.Width} * footprint.Height * 4);
    const std::size_t pitch = std::size_t{footprint.Width} * 4;
    // Rows on the GPU's side are padded to the row pitch, while the picture for the file is
    // packed. Row 2 of a 1366 pixel wide picture is read at byte 11264 and written at 10928.
    for (UINT y = 0; y < footprint.Height; ++y)
        std::memcpy(&pixels[y * pitch], static_cast<const std::uint8_t*>(mapped) + std::size_t{y} * footprint.RowPitch,
                    pitch);
    for (std::size_t alpha = 3; alpha < pixels.size(); alpha += 4) pixels[alpha] = 255;
    // An empty range tells the driver that the CPU changed nothing.
    const D3D12_RANGE nothingWritten{};
    m_Screenshot.Buffer->Unmap(0, &nothingWritten);

    // An exception from creating the folder or saving ends in the log and doesn't break off the
    // frame.
    try {
        if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path());
        // Opening the file first shows whether the path can be written. The temporary stream
        // closes at the end of this statement, before SavePng writes to the same path.
        const bool opened = std::ofstream(path, std::ios::binary).is_open();
        RHI::CheckD3D12Call(opened ? S_OK : E_FAIL, "stream->InitializeFromFilename(path.c_str(), GENERIC_WRITE)",
                            __FILE__, __LINE__);
        const bool saved = Platform::SavePng(path, {footprint.Width, footprint.Height, pixels.data(), pitch});
        RHI::CheckD3D12Call(saved ? S_OK : E_FAIL, "encoder->Commit()", __FILE__, __LINE__);
        Log(LogLevel::Info, LogCategory::Renderer, "Screenshot saved: {}", ToUtf8(path));
    } catch (const std::exception& error) {
        Log(LogLevel::Error, LogCategory::Renderer, "Screenshot failed ({}): {}", ToUtf8(path), error.what());
    }
}

void FrameCapture::DeliverVideoFrame() {
    m_VideoFrame.Pending = false;
    if (!m_Callback) return;
    const D3D12_SUBRESOURCE_FOOTPRINT& footprint = m_VideoFrame.Footprint.Footprint;
    const D3D12_RANGE readRange = PixelRange(footprint);
    void* mapped = nullptr;
    D3D_CHECK(m_VideoFrame.Buffer->Map(0, &readRange, &mapped));
    // The pointer is valid only during the call, so the callback must copy what it keeps. Rows lie
    // RowPitch bytes apart, and alpha is passed on as the GPU left it, unlike in a screenshot.
    m_Callback(footprint.Width, footprint.Height, static_cast<const std::uint8_t*>(mapped), footprint.RowPitch);
    const D3D12_RANGE nothingWritten{};
    m_VideoFrame.Buffer->Unmap(0, &nothingWritten);
}

// The pass keeps a reference to the frame, which must outlive the graph's execution.
void FrameCapture::AddExposureReadback(FrameContext& frame) {
    m_Context.Graph
        .AddPass(
            "Exposure readback",
            [this, &frame](ID3D12GraphicsCommandList4* list) {
                D3D12_TEXTURE_COPY_LOCATION source{}, target{};
                source.pResource = m_Context.GetTarget(Target::Exposure).Resource;
                source.Type = D3D12_TEXTURE_COPY_TYPE_SUBRESOURCE_INDEX;
                source.SubresourceIndex = 0;
                target.pResource = frame.ExposureReadback.Get();
                target.Type = D3D12_TEXTURE_COPY_TYPE_PLACED_FOOTPRINT;
                // One texel of four floats takes 16 bytes, but D3D12 wants the row pitch to be a
                // multiple of 256.
                target.PlacedFootprint = {0, {DXGI_FORMAT_R32G32B32A32_FLOAT, 1, 1, 1, 256}};
                list->CopyTextureRegion(&target, 0, 0, 0, &source, nullptr);
                frame.HasExposure = true;
            },
            0)
        .Use(m_Context.GraphOf(Target::Exposure), D3D12_RESOURCE_STATE_COPY_SOURCE, RenderGraph::Read);
}

// BeginFrame calls this after its fence wait. A frame that recorded no copy leaves the exposure as
// it was, and clearing the flag keeps an old value from being read twice.
void FrameCapture::ReadExposure(FrameContext& frame) {
    if (!frame.HasExposure) return;
    frame.HasExposure = false;
    const D3D12_RANGE readRange{0, sizeof m_Context.History.Exposure};
    void* mapped = nullptr;
    D3D_CHECK(frame.ExposureReadback->Map(0, &readRange, &mapped));
    std::array<float, 4> exposure;
    std::memcpy(exposure.data(), mapped, sizeof exposure);
    const D3D12_RANGE nothingWritten{};
    frame.ExposureReadback->Unmap(0, &nothingWritten);
    // A first component that is zero, negative or not finite is dropped together with the other
    // three, and the last good exposure stays in use.
    if (std::isfinite(exposure[0]) && exposure[0] > 0) m_Context.History.Exposure = exposure;
}

} // namespace Engine
