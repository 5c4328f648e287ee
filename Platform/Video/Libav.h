#pragma once

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/log.h>
#include <libavutil/opt.h>
}

#include <filesystem>
#include <memory>
#include <string>

// The codec libraries' objects as owners.
namespace Platform {

template <auto Free>
struct LibavFree {
    template <typename T>
    void operator()(T* object) const {
        Free(&object);
    }
};
using CodecOwner = std::unique_ptr<AVCodecContext, LibavFree<avcodec_free_context>>;
using FrameOwner = std::unique_ptr<AVFrame, LibavFree<av_frame_free>>;
using PacketOwner = std::unique_ptr<AVPacket, LibavFree<av_packet_free>>;

/// Names a file so that nothing in its path reads as a network address or a list.
inline std::string LibavUrl(const std::filesystem::path& path) {
    return "file:" + path.string();
}

/// Failures come back as results; the libraries' own remarks would go to the terminal.
inline void SilenceLibav() {
    av_log_set_level(AV_LOG_QUIET);
}

} // namespace Platform
