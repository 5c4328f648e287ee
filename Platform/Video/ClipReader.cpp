/*
 * Reads MP4 files through libav, either to list their tracks or to decode the sound. Both ways
 * open the file by the same helper and hold the libav objects in owners, so that each early return
 * frees them. Decoding runs wholly on the caller's thread: packets go from the file to the
 * decoder, its frames through a resampler that makes interleaved floats, and those to the sink
 * before the next frame is fetched.
 */
#include "Platform/Video/ClipReader.h"

#include "Platform/Video/Libav.h"

extern "C" {
#include <libswresample/swresample.h>
}

namespace Platform {

namespace {

using InputOwner = std::unique_ptr<AVFormatContext, LibavFree<avformat_close_input>>;
using ResamplerOwner = std::unique_ptr<SwrContext, LibavFree<swr_free>>;

/// Only ever as MP4, whatever the file looks like.
int Open(const std::filesystem::path& path, InputOwner& input) {
    SilenceLibav();
    AVFormatContext* opened = nullptr;
    int result = avformat_open_input(&opened, LibavUrl(path).c_str(), av_find_input_format("mp4"), nullptr);
    // A failed open frees the context and leaves null, so the owner can take the pointer before
    // the result is checked.
    input.reset(opened);
    // Reads some way into the file to fill in stream details that the header leaves out.
    if (result >= 0) result = avformat_find_stream_info(opened, nullptr);
    return result;
}

std::uint32_t SubtypeOf(const AVCodecParameters& codec) {
    switch (codec.codec_id) {
    case AV_CODEC_ID_H264:
        return MediaH264;
    case AV_CODEC_ID_HEVC:
        return MediaHevc;
    case AV_CODEC_ID_AAC:
        return MediaAac;
    case AV_CODEC_ID_PCM_S16LE:
    case AV_CODEC_ID_PCM_S16BE:
    case AV_CODEC_ID_PCM_S24LE:
    case AV_CODEC_ID_PCM_S24BE:
        return MediaPcm;
    case AV_CODEC_ID_PCM_F32LE:
    case AV_CODEC_ID_PCM_F32BE:
        return MediaFloatPcm;
    default:
        // A codec without a number of its own here is given by the tag from the file.
        return codec.codec_tag;
    }
}

/// Turns a codec's frames into interleaved floats.
int Deliver(AVFrame& frame, ResamplerOwner& resampler, std::vector<float>& samples, const SoundSink& sink) {
    // Made at the first frame, when the decoder's real format is known, and kept for the following
    // ones. Rate and layout are the same on both sides, so only the sample format changes and each
    // frame gives as many samples as it holds.
    if (!resampler) {
        SwrContext* created = nullptr;
        const int result =
            swr_alloc_set_opts2(&created, &frame.ch_layout, AV_SAMPLE_FMT_FLT, frame.sample_rate, &frame.ch_layout,
                                static_cast<AVSampleFormat>(frame.format), frame.sample_rate, 0, nullptr);
        resampler.reset(created);
        if (result < 0) return result;
        if (const int started = swr_init(created); started < 0) return started;
    }
    const int channels = frame.ch_layout.nb_channels;
    // 1024 samples in stereo need 2048 floats. The buffer is reused from frame to frame, so the
    // sink must copy what it wants to keep.
    samples.resize(static_cast<std::size_t>(frame.nb_samples) * static_cast<std::size_t>(channels));
    std::uint8_t* target = reinterpret_cast<std::uint8_t*>(samples.data());
    // The output is interleaved and has one plane, hence the address of a single pointer; the
    // input may have a plane for each channel.
    const int count = swr_convert(resampler.get(), &target, frame.nb_samples,
                                  const_cast<const std::uint8_t**>(frame.extended_data), frame.nb_samples);
    if (count > 0)
        sink({samples.data(), static_cast<std::size_t>(count * channels)}, static_cast<std::uint32_t>(channels),
             static_cast<std::uint32_t>(frame.sample_rate));
    return count;
}

} // namespace

VideoResult ReadClip(const std::filesystem::path& path, ClipContents& contents) {
    InputOwner input;
    if (const int result = Open(path, input); result < 0) return VideoResult::From(result);
    // Cleared only after the file has opened, so a failure leaves the caller's contents as they
    // were.
    contents = {};
    // The duration counts microseconds: 2,500,000 give 2.5 s. An unknown one is negative and
    // leaves 0.
    if (input->duration > 0) contents.Seconds = static_cast<double>(input->duration) / AV_TIME_BASE;
    for (unsigned i = 0; i < input->nb_streams; ++i) {
        const AVStream& stream = *input->streams[i];
        const AVCodecParameters& codec = *stream.codecpar;
        ClipTrack& track = contents.Tracks.emplace_back();
        track.IsVideo = codec.codec_type == AVMEDIA_TYPE_VIDEO;
        track.IsAudio = codec.codec_type == AVMEDIA_TYPE_AUDIO;
        track.Subtype = SubtypeOf(codec);
        track.Width = static_cast<std::uint32_t>(codec.width);
        track.Height = static_cast<std::uint32_t>(codec.height);
        // An unknown rate has a denominator of 0. The rate 30000/1001 gives about 29.97.
        if (stream.avg_frame_rate.den != 0) track.FrameRate = av_q2d(stream.avg_frame_rate);
        track.Channels = static_cast<std::uint32_t>(codec.ch_layout.nb_channels);
        track.SampleRate = static_cast<std::uint32_t>(codec.sample_rate);
    }
    return {};
}

VideoResult DecodeSound(const std::filesystem::path& path, const SoundSink& sink) {
    InputOwner input;
    int result = Open(path, input);
    if (result < 0) return VideoResult::From(result);
    const AVCodec* decoder = nullptr;
    int first = -1;
    // Left to itself, libav would choose the track it rates best, so the first one is asked for by
    // number. Without any sound, -1 remains and the call below reports that no stream was found.
    for (unsigned i = 0; i < input->nb_streams && first < 0; ++i)
        if (input->streams[i]->codecpar->codec_type == AVMEDIA_TYPE_AUDIO) first = static_cast<int>(i);
    const int stream = av_find_best_stream(input.get(), AVMEDIA_TYPE_AUDIO, first, -1, &decoder, 0);
    if (stream == AVERROR_STREAM_NOT_FOUND) return {kNoSuchTrack, "no such track"};
    if (stream < 0) return VideoResult::From(stream);

    const CodecOwner codec(avcodec_alloc_context3(decoder));
    result = avcodec_parameters_to_context(codec.get(), input->streams[stream]->codecpar);
    if (result >= 0) result = avcodec_open2(codec.get(), decoder, nullptr);

    const PacketOwner packet(av_packet_alloc());
    const FrameOwner frame(av_frame_alloc());
    ResamplerOwner resampler;
    std::vector<float> samples;
    bool ended = false;
    // Takes frames until the decoder asks for input, then feeds it one packet and tries again. Any
    // negative result that isn't handled inside, also one from Deliver, ends the loop as the
    // failure.
    while (result >= 0) {
        result = avcodec_receive_frame(codec.get(), frame.get());
        // Comes only after the decoder was told of the end and has given its last frame: the one
        // successful way out.
        if (result == AVERROR_EOF) return {};
        if (result >= 0) {
            result = Deliver(*frame, resampler, samples, sink);
            continue;
        }
        // Once the end was sent there is nothing left to feed, so a further request for input must
        // not read the file again.
        if (result != AVERROR(EAGAIN) || ended) break;
        result = av_read_frame(input.get(), packet.get());
        if (result == AVERROR_EOF) {
            ended = true;
            // An empty packet makes the decoder give out the frames it still holds; without it the
            // last of the sound would be lost.
            result = avcodec_send_packet(codec.get(), nullptr);
        } else if (result >= 0) {
            // Packets of other tracks are dropped. The decoder has just asked for input, so it has
            // room for this one. The packet is released either way before it is reused.
            if (packet->stream_index == stream) result = avcodec_send_packet(codec.get(), packet.get());
            av_packet_unref(packet.get());
        }
    }
    return VideoResult::From(result);
}

} // namespace Platform
