#pragma once

#include "Cockpit/LensWeather.h"

#include "Platform/Math/Storage.h"
#include "UI/DrawList.h"
#include "View/LensLayers.h"
#include "World/Weather.h"

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

/// Water on the glass. Places are 0..1 across and down the picture, lengths in picture heights.
struct LensDrop {
    float X = 0, Y = 0;
    float Radius = 0;
    float VelocityX = 0, VelocityY = 0;
    float Trail = 0;
    bool Running = false;
    bool Rain = false; ///< A rain drop, not a bead of mist.

    bool operator==(const LensDrop&) const = default;
};

/// Mud on the glass, in the same measures.
struct MudSplat {
    float X = 0, Y = 0;
    float Radius = 0;
    float Opacity = 0;
    float Age = 0;          ///< Seconds.
    float Smear = 0;        ///< How far it has run down.
    bool Wiped = false;     ///< A wiper passed over it and left a streak.
    std::uint32_t Seed = 0; ///< Of its outline.

    bool operator==(const MudSplat&) const = default;
};

struct LensBlast {
    DirectX::XMFLOAT3 Position;
    float Strength = 0;
};

/// What one step does to the lenses of a mech.
struct LensInputs {
    float Dt = 0;
    WeatherPreset Weather;
    float Speed = 0;                     ///< Share of the top speed.
    float TurnRate = 0;                  ///< Degrees per second, positive to the right.
    float Heat = 0;                      ///< Of the mech.
    DirectX::XMFLOAT3 Position, Forward; ///< Of the camera.
    std::span<const LensBlast> Blasts;
    std::span<const DirectX::XMFLOAT3> Footfalls;
    int MaxDrops = 256;
};

enum class LensEffects : std::int32_t { Full, Half, Off };

/// Where a lens is drawn: the whole target, or the screen in it that shows the camera.
struct LensTarget {
    LensEffects Effects = LensEffects::Full;
    float X = 0, Y = 0, Width = 1, Height = 1; ///< Shares of the target.
    bool CapCentre = true;                     ///< Fade what lies in the middle, so that the pilot can still aim.
    bool Fog = true;
    float Aspect = 16.0f / 9;

    bool IsWhole() const { return X == 0 && Y == 0 && Width == 1 && Height == 1; }
};

/// The glass of one camera: what the weather has left on it and how far its cleaning is. The same kit, seed and steps
/// give the same glass to the bit.
class LensState {
public:
    static constexpr int kFrostColumns = 32, kFrostRows = 18, kFrostCells = kFrostColumns * kFrostRows;

    explicit LensState(const LensKit& kit = {}, std::uint32_t seed = 1);

    /// Gives the heat that cleaning has cost.
    float Step(const LensInputs& inputs, const LensWeather& weather);
    /// Lets the weather work on a resting lens for a time, before play.
    void Settle(float seconds, const WeatherPreset& preset, const LensWeather& weather, int maxDrops);
    /// As if it had never been out.
    void Clean();
    /// False while a clearing runs or its cooldown lasts.
    bool StartClearing(const LensWeather& weather);

    // Shares of the glass.
    float MistCover() const { return DropCover(false); }
    float RainCover() const { return DropCover(true); }
    float MudCover() const;
    float FrostCover() const;
    float FrostAt(int column, int row) const;
    /// What is hidden of the middle of the picture.
    float CentralCover(LensEffects effects) const;
    /// The factor that keeps the middle within the weather's cap.
    float CentralScale(const LensWeather& weather, LensEffects effects) const;

    bool IsClearing() const { return ClearingElapsed >= 0; }
    /// 0..1; -1 when none runs.
    float ClearingProgress() const;
    /// How black a shutter or a purge makes the picture.
    float ClearingBlock() const;

    /// Replaces the record's weather layers and empties its picture effects.
    void BuildLayers(const LensWeather& weather, const LensTarget& target, Engine::LensLayers& layers) const;

    bool operator==(const LensState&) const = default;

    LensKit Kit;
    std::vector<LensDrop> Drops;
    std::vector<MudSplat> Mud;
    float FrostLevel = 0; ///< The share of the glass that is iced over.
    float Fog = 0;
    float ClearingElapsed = -1; ///< Seconds; -1 when none runs.
    float ClearingDuration = 0;
    float CooldownLeft = 0;
    int Clearings = 0; ///< Started so far.
    int ChargesLeft = 0;

private:
    float Random();
    float DropCover(bool rain) const;

    void CondenseMist(const LensInputs& inputs, const LensWeather& weather);
    void AddRain(const LensInputs& inputs, const LensWeather& weather);
    void Freeze(const LensInputs& inputs, const LensWeather& weather);
    void SplashMud(const LensInputs& inputs, const LensWeather& weather);
    void MoveDrops(const LensInputs& inputs, const LensWeather& weather);
    void AgeMud(float dt);
    void ClearByItself(const LensInputs& inputs, const LensWeather& weather);

    void AddDrop(float radius, bool rain, int maxDrops);
    void AddMud(float amount, float centre, float spread, const LensWeather& weather);
    void FinishClearing();

    std::uint32_t m_Random;
    std::array<float, kFrostCells> m_FrostThresholds; ///< The frost level at which each cell ices over.
    float m_MistDue = 0, m_RainDue = 0;               ///< Share of the glass, and drops, still to come.
    float m_AutoTimer = 0;
    float m_HeatSpent = 0;
};

/// Draws what a screen's picture shows of its lens besides the layers: the wiper's arm and, on the main screen, the
/// fog's tint and the black of a shutter or a purge. Gives the number of shapes.
int DrawLensDrops(Engine::UI::DrawList& list, const Engine::UI::Rect& rect, const LensState& lens,
                  const LensWeather& weather, LensEffects effects, bool mainScreen);

/// The lenses of one mech's cockpit, the view's first.
struct LensSet {
    void Rebuild(std::string_view unit, const CockpitDef& cockpit, const LensWeather& weather);

    std::string Unit;
    std::vector<LensState> Lenses;
};
