#pragma once

#include "Controls/KyrellMoves.h"

#include <string_view>

/// The stick walks the body, the sight leads and the body turns after it. The plain scheme hops back with its verniers;
/// the modernised one boosts, jumps and bashes.
class KyrellControlModel : public ControlModel {
public:
    static constexpr int kFaithful = 0;
    static constexpr int kModern = 1;

    explicit KyrellControlModel(int variant);

    std::string_view Id() const override;
    std::string_view Description() const override;
    void LoadTuning(const Engine::JsonValue& tuning) override;
    Engine::JsonValue SaveTuning() const override;
    void ResetTuning() override;
    std::vector<TuningSlider> TuningSliders() override;
    void Apply(MechController& mech) override;
    void Update(const ControlFrame& frame) override;
    MechInput MakeInput(const ControlFrame&) override { return m_Input; }
    ControlRequests Requests() const override { return m_Requests; }

    int Variant() const { return m_Variant; }
    bool IsModern() const { return m_Variant == kModern; }
    const KyrellTuning& Tuning() const { return m_Tuning; }
    KyrellTuning& Tuning() { return m_Tuning; }
    void SetTuning(const KyrellTuning& tuning) { m_Tuning = tuning; }

    /// What the mech does besides walking. The player's combat may lunge and end a boost.
    KyrellMoves& Moves() { return m_Moves; }
    const KyrellMoves& Moves() const { return m_Moves; }
    KyrellAction Action() const { return m_Moves.Action; }
    bool IsRunning() const { return m_Running; }
    int HudPage() const { return m_HudPage; }
    /// Heat per second of a burn now.
    float BurnHeatRate() const { return m_Moves.Thrusters.BurnHeatRate(m_Tuning); }

private:
    void DriveLegs(const KyrellPilot& pilot);
    void Aim(const ControlFrame& frame);
    void PressButtons(const Engine::InputSystem& input);
    void FillRequests();

    int m_Variant;
    KyrellTuning m_Tuning;
    KyrellStick m_Stick;
    KyrellMoves m_Moves;
    MechInput m_Input;
    ControlRequests m_Requests;
    bool m_Running = false;
    int m_HudPage = 0;
    bool m_WalkerWarned = false;
};

/// Registers "kyrell-faithful" and "kyrell-modern".
void RegisterKyrellControlModels();
