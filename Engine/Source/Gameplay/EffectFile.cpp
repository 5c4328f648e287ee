/*
 * Turns a JSON effect file into a ParticleEffect and derives the file stem that stands for an
 * effect's name. LoadEffectFile reads the text, parses it and checks its version before it copies
 * any member, so a failure at one of these stages is logged and gives an empty optional. The
 * copying goes through a Reader bound to one JSON object at a time: the root, an emitter or a
 * sub-emitter. The structs hold their defaults beforehand, so a missing member keeps its default.
 * The particle limit comes last, because it needs the whole list of emitters.
 */
#include "Core/Files.h"
#include "Core/Json.h"
#include "Core/Log.h"
#include "Gameplay/EffectLibrary.h"

#include <algorithm>
#include <array>
#include <string>

namespace Engine {

namespace {

constexpr int kNewestVersion = 2;

/// What all emitters of an effect may hold together. Hand-made effects stay far below; a broken file must not fill the
/// memory.
constexpr std::int32_t kMostParticles = 250000;

// Names of an enum's values as files spell them. The general template has no body, so reading an
// enum that lacks a specialization fails to compile.
template <typename Enum>
struct EnumNames;
template <>
struct EnumNames<EmitterShape> {
    // The index of a name is cast to the enum, so the order must follow the enum's values: "Box"
    // is at index 2 and becomes static_cast<EmitterShape>(2). The array size must fit too, since
    // too few names would leave empty ones at the end, which an empty string in a file would
    // match.
    static constexpr std::array<std::string_view, 5> kNames{"Point", "Sphere", "Box", "Disc", "Ring"};
};
template <>
struct EnumNames<CollisionResponse> {
    static constexpr std::array<std::string_view, 3> kNames{"Bounce", "Die", "Stick"};
};
template <>
struct EnumNames<ParticleSprite> {
    static constexpr std::array<std::string_view, 6> kNames{"Glow", "Smoke", "Spark", "Ring", "Star", "Flake"};
};
template <>
struct EnumNames<ParticleBlend> {
    static constexpr std::array<std::string_view, 2> kNames{"Alpha", "Additive"};
};
template <>
struct EnumNames<FlipbookPlay> {
    static constexpr std::array<std::string_view, 2> kNames{"OverLife", "FrameRate"};
};
template <>
struct EnumNames<ParticleEvent> {
    static constexpr std::array<std::string_view, 3> kNames{"Birth", "Death", "Collision"};
};

/// Reads members of one object by key. A value of the wrong kind leaves the default.
struct Reader {
    // Only a reference: the JSON object has to outlive the Reader.
    const JsonValue& Object;

    void operator()(const char* key, float& value) const { GetJsonFloat(Object, key, value); }
    void operator()(const char* key, std::int32_t& value) const { JsonGetInt(Object, key, value); }
    void operator()(const char* key, bool& value) const { JsonGetBool(Object, key, value); }
    void operator()(const char* key, std::string& value) const { GetJsonString(Object, key, value); }
    // Takes only arrays of exactly three elements. Each component passes its present value as the
    // fallback for its element, so one bad element doesn't discard the other two.
    void operator()(const char* key, DirectX::XMFLOAT3& value) const {
        const JsonValue* member = Object.Find(key);
        if (!member || member->AsArray().size() != 3) return;
        const JsonValue::Array& elements = member->AsArray();
        value = {elements[0].AsFloat(value.x), elements[1].AsFloat(value.y), elements[2].AsFloat(value.z)};
    }
    // The match is exact and case-sensitive: "Sphere" is found, "sphere" is not. An unknown name
    // leaves the value as it was, without a log message.
    template <typename Enum>
    requires std::is_enum_v<Enum>
    void operator()(const char* key, Enum& value) const {
        const JsonValue* member = Object.Find(key);
        if (!member || !member->IsString()) return;
        const auto& names = EnumNames<Enum>::kNames;
        const auto name = std::ranges::find(names, member->AsString());
        if (name != names.end()) value = static_cast<Enum>(name - names.begin());
    }
};

SubEmitter ReadSubEmitter(const JsonValue& object) {
    SubEmitter sub;
    const Reader read{object};
    read("event", sub.Event);
    read("emitter", sub.Emitter);
    read("count", sub.Count);
    read("chance", sub.Chance);
    read("inheritVelocity", sub.InheritVelocity);
    return sub;
}

ParticleEmitter ReadEmitter(const JsonValue& object, int version) {
    ParticleEmitter emitter;
    const Reader read{object};
    read("name", emitter.Name);
    read("enabled", emitter.Enabled);
    read("rate", emitter.Rate);
    read("burstCount", emitter.BurstCount);
    read("burstInterval", emitter.BurstInterval);
    read("startDelay", emitter.StartDelay);
    read("duration", emitter.Duration);
    read("maxParticles", emitter.MaxParticles);
    read("shape", emitter.Shape);
    read("offset", emitter.Offset);
    read("extent", emitter.Extent);
    read("pathRadius", emitter.PathRadius);
    read("pathSpeed", emitter.PathSpeed);
    read("pathBob", emitter.PathBob);
    read("direction", emitter.Direction);
    read("spread", emitter.Spread);
    read("speedMin", emitter.SpeedMin);
    read("speedMax", emitter.SpeedMax);
    read("outwardSpeed", emitter.OutwardSpeed);
    read("gravity", emitter.Gravity);
    read("wind", emitter.Wind);
    read("drag", emitter.Drag);
    read("turbulence", emitter.Turbulence);
    read("turbulenceScale", emitter.TurbulenceScale);
    read("swirl", emitter.Swirl);
    read("attraction", emitter.Attraction);
    read("collide", emitter.Collide);
    read("collideScene", emitter.CollideScene);
    read("onCollision", emitter.OnCollision);
    read("bounce", emitter.Bounce);
    read("friction", emitter.Friction);
    read("collisionRays", emitter.CollisionRays);
    read("lifeMin", emitter.LifeMin);
    read("lifeMax", emitter.LifeMax);
    read("sizeStart", emitter.SizeStart);
    read("sizeEnd", emitter.SizeEnd);
    read("sizeRandom", emitter.SizeRandom);
    read("spin", emitter.Spin);
    read("colorStart", emitter.ColorStart);
    read("colorMid", emitter.ColorMid);
    read("colorEnd", emitter.ColorEnd);
    read("colorMidPoint", emitter.ColorMidPoint);
    read("opacity", emitter.Opacity);
    read("fadeIn", emitter.FadeIn);
    read("fadeOut", emitter.FadeOut);
    read("emissionStart", emitter.EmissionStart);
    read("emissionEnd", emitter.EmissionEnd);
    read("sprite", emitter.Sprite);
    read("blend", emitter.Blend);
    read("stretch", emitter.Stretch);
    read("texture", emitter.Texture);
    read("flipbookColumns", emitter.FlipbookColumns);
    read("flipbookRows", emitter.FlipbookRows);
    read("flipbookFrames", emitter.FlipbookFrames);
    read("flipbookPlay", emitter.FlipbookPlay);
    read("flipbookFps", emitter.FlipbookFps);
    read("flipbookLoop", emitter.FlipbookLoop);
    read("flipbookRandomStart", emitter.FlipbookRandomStart);
    read("flipbookBlend", emitter.FlipbookBlend);
    read("emitLight", emitter.EmitLight);
    read("lightColor", emitter.LightColor);
    read("lightIntensity", emitter.LightIntensity);
    read("lightRange", emitter.LightRange);
    read("lightRadius", emitter.LightRadius);
    read("lightFlicker", emitter.LightFlicker);
    read("lightOffset", emitter.LightOffset);
    read("lightFade", emitter.LightFade);
    read("burstSound", emitter.BurstSound);
    if (const JsonValue* subEmitters = object.Find("subEmitters"))
        for (const JsonValue& element : subEmitters->AsArray()) emitter.SubEmitters.push_back(ReadSubEmitter(element));

    // The first version had one kind of collision.
    bool dieOnGround = false;
    // Must come after the reads of "collide" and "onCollision", because a true value overrides
    // both. From version 2 on the key is ignored.
    if (version < 2) read("dieOnGround", dieOnGround);
    if (dieOnGround) {
        emitter.Collide = true;
        emitter.OnCollision = CollisionResponse::Die;
    }
    return emitter;
}

/// Where the emitters ask for too many particles together, each gets its share at most.
void LimitParticles(ParticleEffect& effect, const std::string& file) {
    // 64 bits, because two emitters that ask for close to the largest 32-bit number would already
    // overflow an int.
    std::int64_t wanted = 0;
    for (ParticleEmitter& emitter : effect.Emitters) {
        // Bursts are capped for each emitter even when the total turns out to be within the limit.
        emitter.BurstCount = std::min(emitter.BurstCount, kMostParticles);
        // A negative maximum counts as 0, so it can't offset what another emitter asks for.
        wanted += std::max(emitter.MaxParticles, 0);
    }
    if (wanted <= kMostParticles) return;
    // The list can't be empty here, since some emitter must have added to the total, so the
    // division is valid. Three emitters that want 200000, 100000 and 100 exceed the limit; the
    // share is 250000 / 3 = 83333, and they end with 83333, 83333 and 100. What the small one
    // leaves over is not handed on.
    const int share = std::max(kMostParticles / static_cast<int>(effect.Emitters.size()), 1);
    for (ParticleEmitter& emitter : effect.Emitters) emitter.MaxParticles = std::min(emitter.MaxParticles, share);
    Log(LogLevel::Warn, LogCategory::Assets, "Effect file {}: too many particles: at most {} for an emitter", file,
        share);
}

} // namespace

// Each run of other characters becomes one underscore, and none is put at the start: " Fire --
// Ball 2!" gives "fire_ball_2". Bytes outside ASCII count as separators too. The result holds only
// a-z, 0-9 and underscores, so a name can't add a folder or an extension to a path built from it.
std::string EffectFileStem(std::string_view name) {
    std::string stem;
    for (const char c : name) {
        if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9'))
            stem += c;
        else if (c >= 'A' && c <= 'Z')
            stem += static_cast<char>(c - 'A' + 'a');
        else if (!stem.empty() && stem.back() != '_')
            stem += '_';
    }
    // One removal is enough, as the loop never appends two underscores in a row.
    if (!stem.empty() && stem.back() == '_') stem.pop_back();
    return stem.empty() ? "effect" : stem;
}

std::optional<ParticleEffect> LoadEffectFile(const std::filesystem::path& path) {
    const std::string file = ToUtf8(path);
    const std::optional<std::string> text = ReadFile(path);
    if (!text) {
        Log(LogLevel::Error, LogCategory::Assets, "Could not open effect file {}", file);
        return {};
    }
    std::string error;
    const std::optional<JsonValue> root = JsonValue::Parse(*text, &error);
    // Valid JSON with another root, such as an array, leaves no parser message, so it gets its own
    // text before both cases share the log call below.
    if (root && !root->IsObject()) error = "not a JSON object";
    if (!root || !root->IsObject()) {
        Log(LogLevel::Error, LogCategory::Assets, "Invalid effect file {}: {}", file, error);
        return {};
    }
    const JsonVersion version = CheckJsonVersion(*root, "effect file", kNewestVersion, &error);
    if (!version.Ok) {
        Log(LogLevel::Error, LogCategory::Assets, "Can't load the effect file {}: {}", file, error);
        return {};
    }

    ParticleEffect effect;
    const Reader read{*root};
    read("name", effect.Name);
    read("duration", effect.Duration);
    read("sound", effect.Sound);
    if (const JsonValue* emitters = root->Find("emitters"))
        for (const JsonValue& element : emitters->AsArray())
            effect.Emitters.push_back(ReadEmitter(element, version.Version));
    LimitParticles(effect, file);
    return effect;
}

} // namespace Engine
