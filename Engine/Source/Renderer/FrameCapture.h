#pragma once

#include "Renderer/RenderContext.h"

namespace Engine {

/// Takes finished pictures back from the GPU: for files, for videos, and the exposure for the next frames.
class FrameCapture {
public:
    explicit FrameCapture(RenderContext& context) : m_Context(context) {}

    /// Saves the next frame as a PNG file.
    void Request(const std::filesystem::path& file, bool withUi) {
        m_Path = file;
        m_WithUi = withUi;
    }
    bool IsRequested() const { return !m_Path.empty(); }
    void SetCallback(FrameCallback callback, bool withUi) {
        m_Callback = std::move(callback);
        m_CallbackWithUi = withUi;
    }

    void AddPasses(bool withUi);
    void Drop();
    /// Whether the frame that was just recorded has pictures to deliver, once the GPU is done.
    bool IsPending() const { return m_Screenshot.Pending || m_VideoFrame.Pending; }
    void Deliver();

    void AddExposureReadback(FrameContext& frame);
    void ReadExposure(FrameContext& frame);

private:
    struct Readback {
        ComPtr<ID3D12Resource> Buffer;
        D3D12_PLACED_SUBRESOURCE_FOOTPRINT Footprint;
        std::uint64_t Capacity = 0;
        bool Pending = false; ///< The frame being recorded copies into it.
    };

    void CopyToReadback(ID3D12GraphicsCommandList4* list, Readback& readback, const char* name);
    void DeliverScreenshot();
    void DeliverVideoFrame();

    RenderContext& m_Context;
    std::filesystem::path m_Path;
    bool m_WithUi = false;
    FrameCallback m_Callback;
    bool m_CallbackWithUi = false, m_HdrWarned = false;
    Readback m_Screenshot, m_VideoFrame;
};

} // namespace Engine
