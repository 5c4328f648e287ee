/*
 * Starts voices, finds them again by id and changes their volume, pitch and place, under the mutex
 * that Mix holds too. Both StartVoice overloads check the source and meet in Start, which takes a
 * free voice or steals one and answers with an id. Later calls go through Find, which turns down
 * ids whose voice has ended or changed owner. Stopping is a short ramp to zero; the mix then
 * releases the voice, and a later start or spatial update frees its sound.
 */
#include "Audio/AudioMixer.h"

#include "Audio/Voice.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace Engine {
namespace {

constexpr float kShortestRamp = 0.005f; // seconds; anything quicker clicks
// Stolen voices that can fade out beside the pool at once. With all eight places taken, the next
// one is cut short.
constexpr std::size_t kPlacesAside = 8;

// The generation fills the upper 32 bits and the pool index the lower: index 3 in generation 2
// gives 0x200000003. As Start skips generation 0, no id equals 0, the answer of a refused start.
constexpr VoiceId MakeVoiceId(std::size_t index, std::uint32_t generation) {
    return static_cast<VoiceId>(generation) << 32 | index;
}

VoiceStart Sanitise(const VoiceStart& start) {
    VoiceStart result = start;
    result.Volume = ClampFinite(start.Volume, 0, 4, 1);
    result.Pitch = ClampFinite(start.Pitch, 0.1f, 4, 1);
    result.Pan = ClampFinite(start.Pan, -1, 1, 0);
    result.FadeIn = ClampFinite(start.FadeIn, 0, 1e6f, 0);
    // The bus indexes the gain arrays in MixChunk, so a value past the last bus must not get
    // through.
    if (static_cast<int>(start.Bus) >= kAudioBusCount) result.Bus = AudioBus::SFX;
    result.Spatial = ClampSpatialMix(start.Spatial);
    return result;
}

} // namespace

// ---- Starting ------------------------------------------------------------------------------------------------------

AudioMixer::AudioMixer(std::uint32_t sampleRate, std::uint32_t voices)
    : m_Rate(std::max(sampleRate, 1000u)), m_PoolSize(std::max(voices, 1u)), m_Reverb(m_Rate) {
    // The pool comes first, so the index in an id is also the index in m_Voices. Voices are
    // allocated here once and reused, because Mix must not allocate.
    m_Voices.resize(m_PoolSize + kPlacesAside);
    for (auto& voice : m_Voices) voice = std::make_unique<Voice>();
    m_Batch = std::make_unique<Batch>();
    m_BusVolume.fill(1);
    m_BusGain.fill(1);
    m_NextBusGain.fill(1);
}

// Defaulted here, where Voice and Batch are complete types: the header only declares them, and a
// unique_ptr can't delete an incomplete type.
AudioMixer::~AudioMixer() = default;

VoiceId AudioMixer::StartVoice(const VoiceStart& start, std::shared_ptr<const SoundBuffer> buffer) {
    // An empty buffer must be turned away here, since Start limits LoopStart to the frame count
    // minus 1, which would wrap around at zero.
    if (!buffer || buffer->Channels < 1 || buffer->Channels > 2 || buffer->SampleRate == 0 || buffer->FrameCount() == 0)
        return 0;
    return Start(start, std::move(buffer), nullptr);
}

VoiceId AudioMixer::StartVoice(const VoiceStart& start, std::unique_ptr<AudioStream> stream) {
    // Whether a stream holds any frames isn't known yet. Start finds out with its first read and
    // marks an empty one as ended.
    if (!stream || stream->ChannelCount() < 1 || stream->ChannelCount() > 2 || stream->SampleRate() == 0) return 0;
    return Start(start, nullptr, std::move(stream));
}

// Picks by lowest priority, then a voice already stopping, then the lowest target gain, then the
// oldest. Of two steady voices with priority 50 and gains 0.3 and 0.8, the 0.3 goes. A soundId
// other than 0 narrows the choice to that sound; null means no active voice matched. Needs the
// mutex held.
AudioMixer::Voice* AudioMixer::PickVictim(int soundId) const {
    const auto isLess = [](const Voice& a, const Voice& b) {
        if (a.Start.Priority != b.Start.Priority) return a.Start.Priority < b.Start.Priority;
        if (a.Stopping != b.Stopping) return a.Stopping;
        if (a.TargetGain != b.TargetGain) return a.TargetGain < b.TargetGain;
        return a.Sequence < b.Sequence;
    };
    Voice* victim = nullptr;
    for (const auto& voice : Pool())
        if (voice->Active && (soundId == 0 || voice->Start.SoundId == soundId) && (!victim || isLess(*voice, *victim)))
            victim = voice.get();
    return victim;
}

VoiceId AudioMixer::Start(const VoiceStart& start, std::shared_ptr<const SoundBuffer> buffer,
                          std::unique_ptr<AudioStream> stream) {
    // Done before the lock, as is the stream block's allocation, so that the audio thread isn't
    // kept waiting for them.
    const VoiceStart wanted = Sanitise(start);
    std::vector<float> block;
    if (stream) block.resize(std::size_t{kStreamBlock} * stream->ChannelCount());

    std::lock_guard lock(m_Mutex);
    FreeReleasedSources();

    // A sound at its own limit replaces one of its own voices, never another sound's.
    Voice* voice = nullptr;
    bool mustSteal = false;
    if (wanted.SoundId != 0 && wanted.MaxInstances > 0) {
        // Voices fading out in the pool still count towards the limit; those moved aside don't, as
        // Pool() ends before them.
        const auto instances = std::ranges::count_if(
            Pool(), [&](const auto& other) { return other->Active && other->Start.SoundId == wanted.SoundId; });
        mustSteal = instances >= wanted.MaxInstances;
    }
    if (!mustSteal) {
        const auto free = std::ranges::find_if(Pool(), [](const auto& other) { return !other->Active; });
        if (free != Pool().end()) voice = free->get();
    }
    if (!voice) {
        // A start that needs a free voice leaves the pointer null and is refused below. Otherwise
        // equal priority is enough to steal: in a pool full of 50s, a new 50 replaces a voice and
        // a 40 is refused.
        if (!wanted.NeedsFreeVoice) voice = PickVictim(mustSteal ? wanted.SoundId : 0);
        if (!voice || wanted.Priority < voice->Start.Priority) {
            ++m_Stats.Refused;
            return 0;
        }
        // Must come before Release, which clears Active: the copy moved aside takes that flag
        // along and is mixed only while it is set.
        MoveAside(*voice);
        Release(*voice);
        ++m_Stats.Stolen;
    }

    // Read before the reset below wipes it. The new number makes ids of the former owner fail in
    // Find; after 0xFFFFFFFF comes 1, because 0 means no voice.
    const std::uint32_t generation = voice->Generation + 1 == 0 ? 1 : voice->Generation + 1;
    // The voice's own count is lost in the reset, so it joins the total that GetStats starts from.
    m_Stats.SeekFailures += voice->SeekFailures;
    *voice = Voice();
    voice->Generation = generation;
    voice->Active = true;
    voice->Start = wanted;
    voice->Sequence = ++m_Starts;
    voice->Buffer = std::move(buffer);
    voice->Stream = std::move(stream);
    voice->StreamBlock = std::move(block);
    double sourceRate;
    if (voice->Stream) {
        voice->Channels = voice->Stream->ChannelCount();
        voice->Samples = voice->StreamBlock.data();
        sourceRate = voice->Stream->SampleRate();
    } else {
        voice->Channels = voice->Buffer->Channels;
        voice->Samples = voice->Buffer->Samples.data();
        voice->Available = voice->Buffer->FrameCount();
        // Keeps the loop start inside the sound: 5000 in a buffer of 1000 frames becomes 999.
        voice->Start.LoopStart = std::min(wanted.LoopStart, voice->Available - 1);
        sourceRate = voice->Buffer->SampleRate;
    }
    // Source frames per mixed frame at pitch 1: a 44100 Hz sound in a 48000 Hz mix advances by
    // 0.91875.
    voice->Step = sourceRate / m_Rate;

    // Loads the first two source frames, so that Previous and Next are both set before the first
    // render. Next is cleared in between, lest a failed second read leave the first frame standing
    // there.
    if (voice->ReadSourceFrame()) {
        voice->Previous[0] = voice->Next[0];
        voice->Previous[1] = voice->Next[1];
        voice->Next[0] = voice->Next[1] = 0;
        voice->Ended = !voice->ReadSourceFrame();
        voice->Neighbours = !voice->Ended && voice->Position == 2;
    } else {
        voice->Ended = true;
    }

    voice->TargetGain = wanted.Volume;
    if (wanted.FadeIn > 0)
        Ramp(*voice, wanted.Volume, wanted.FadeIn);
    else
        voice->Gain = wanted.Volume;
    // With both equal, the first mix starts in the right place instead of gliding there from the
    // defaults.
    voice->Current = voice->Target = wanted.Spatial;

    ++m_Stats.ActiveVoices;
    ++m_Stats.Played;
    m_Stats.PeakVoices = std::max(m_Stats.PeakVoices, m_Stats.ActiveVoices);
    const auto place = std::ranges::find(Pool(), voice, &std::unique_ptr<Voice>::get);
    return MakeVoiceId(static_cast<std::size_t>(place - Pool().begin()), generation);
}

// The stop with 0 seconds still takes the shortest ramp, 240 samples at 48000 Hz. Ids can't reach
// a voice here, since Find accepts pool indices alone, so its old handle is dead at once.
void AudioMixer::MoveAside(Voice& voice) {
    const auto places = std::span(m_Voices).subspan(m_PoolSize);
    const auto free = std::ranges::find_if(places, [](const auto& other) { return !other->Active; });
    if (free == places.end()) return;
    Voice& aside = **free;
    aside = std::move(voice);
    // Keeps Release from lowering ActiveVoices a second time; the release of its former pool place
    // has already done so.
    aside.MadeRoom = true;
    // Start adds the pool place's count to the total, so a copy kept here would be counted twice.
    aside.SeekFailures = 0;
    StopVoice(aside, 0);
}

// Called for a stolen voice and by MixChunk for a finished one. The source stays held until
// FreeReleasedSources runs.
void AudioMixer::Release(Voice& voice) {
    voice.Active = false;
    m_HoldsReleased = true;
    if (!voice.MadeRoom) --m_Stats.ActiveVoices;
}

// The audio thread only marks voices as ended: closing their files is left to the threads that start new ones.
void AudioMixer::FreeReleasedSources() {
    // The flag spares the walk over the voices when nothing has ended since the last call. Needs
    // the mutex held.
    if (!std::exchange(m_HoldsReleased, false)) return;
    for (const auto& voice : m_Voices) {
        if (voice->Active) continue;
        voice->Buffer.reset();
        voice->Stream.reset();
    }
}

// ---- Handles ------------------------------------------------------------------------------------------------------

AudioMixer::Voice* AudioMixer::Find(VoiceId id) const {
    // Active rejects a voice that has ended, the generation one whose place has a new owner. The
    // pointer may be used only while the caller holds the mutex.
    const std::size_t index = id & 0xFFFFFFFF;
    const std::uint32_t generation = static_cast<std::uint32_t>(id >> 32);
    if (generation == 0 || index >= m_PoolSize) return nullptr;
    Voice* voice = m_Voices[index].get();
    return voice->Active && voice->Generation == generation ? voice : nullptr;
}

void AudioMixer::Ramp(Voice& voice, float target, float seconds) const {
    // Negative or non-finite times end up at the shortest ramp. From gain 1 to 0 at 48000 Hz that
    // is 240 steps of about -0.0042.
    const float samples = static_cast<float>(m_Rate) * std::max(kShortestRamp, std::isfinite(seconds) ? seconds : 0);
    voice.TargetGain = target;
    voice.GainStep = (target - voice.Gain) / std::max(1.0f, samples);
}

void AudioMixer::StopVoice(Voice& voice, float fadeSeconds) {
    Ramp(voice, 0, fadeSeconds);
    voice.Stopping = true;
    // A silent voice has no way to go, yet must still end.
    if (voice.GainStep == 0) voice.GainStep = -1.1754944e-38f;
}

// A voice fading out counts as no longer playing, although it is still heard.
bool AudioMixer::IsPlaying(VoiceId id) const {
    std::lock_guard lock(m_Mutex);
    const Voice* voice = Find(id);
    return voice && !voice->Stopping;
}

void AudioMixer::Stop(VoiceId id, float fadeSeconds) {
    std::lock_guard lock(m_Mutex);
    if (Voice* voice = Find(id)) StopVoice(*voice, fadeSeconds);
}

void AudioMixer::StopAll(float fadeSeconds) {
    std::lock_guard lock(m_Mutex);
    for (const auto& voice : m_Voices)
        if (voice->Active) StopVoice(*voice, fadeSeconds);
}

void AudioMixer::SetVolume(VoiceId id, float volume, float rampSeconds) {
    std::lock_guard lock(m_Mutex);
    Voice* voice = Find(id);
    // A new ramp would replace the fade-out and keep a stopped voice sounding.
    if (!voice || voice->Stopping) return;
    voice->Start.Volume = ClampFinite(volume, 0, 4, 1);
    Ramp(*voice, voice->Start.Volume, rampSeconds);
}

void AudioMixer::SetPitch(VoiceId id, float pitch) {
    std::lock_guard lock(m_Mutex);
    if (Voice* voice = Find(id)) voice->Start.Pitch = ClampFinite(pitch, 0.1f, 4, 1);
}

// Sets targets only; the next Mix glides to them across its block. One lock covers the whole span,
// so all the updates reach the same mix. A stopping voice still moves but is reported as not
// playing.
void AudioMixer::ApplySpatial(std::span<SpatialUpdate> updates) {
    std::lock_guard lock(m_Mutex);
    FreeReleasedSources();
    for (SpatialUpdate& update : updates) {
        Voice* voice = Find(update.Voice);
        update.Playing = voice && !voice->Stopping;
        if (voice) voice->Target = ClampSpatialMix(update.Mix);
    }
}

void AudioMixer::SetReverb(const ReverbParams& params, bool immediate) {
    std::lock_guard lock(m_Mutex);
    m_Reverb.SetParams(params, immediate);
}

void AudioMixer::SetBus(AudioBus bus, float volume, bool muted) {
    std::lock_guard lock(m_Mutex);
    m_BusVolume[static_cast<std::size_t>(bus)] = ClampFinite(volume, 0, 1, 1);
    m_BusMuted[static_cast<std::size_t>(bus)] = muted;
}

AudioStats AudioMixer::GetStats() const {
    std::lock_guard lock(m_Mutex);
    AudioStats stats = m_Stats;
    for (const auto& voice : m_Voices) {
        stats.SeekFailures += voice->SeekFailures;
        if (voice->Active && voice->Start.Is3D && !voice->MadeRoom) ++stats.Active3DVoices;
    }
    stats.ReverbRunning = !m_Reverb.IsIdle();
    return stats;
}

} // namespace Engine
