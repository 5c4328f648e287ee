#pragma once

#include "App/BootCards.h"
#include "App/BootSequence.h"
#include "App/GameOptions.h"
#include "Application/Application.h"
#include "Bodies/ThrusterFlame.h"
#include "Cockpit/PlayerCockpit.h"
#include "Combat/ContactSensing.h"
#include "Combat/KyrellLock.h"
#include "Combat/MechHitboxes.h"
#include "Combat/MechHits.h"
#include "Combat/PlayerLoadout.h"
#include "Combat/PlayerTriggers.h"
#include "Combat/Sensors.h"
#include "Combat/ShieldCharge.h"
#include "Combat/TargetDummies.h"
#include "Combat/Targeting.h"
#include "Combat/WeaponSystem.h"
#include "Controls/ChaseCamera.h"
#include "Controls/ControlProfile.h"
#include "Controls/GameSettings.h"
#include "Controls/KyrellControlModel.h"
#include "Controls/PadLayer.h"
#include "Controls/UnlockCode.h"
#include "Mech/ClawGrab.h"
#include "Mech/EyeTracker.h"
#include "Mech/HitEffectPool.h"
#include "Mech/MechController.h"
#include "Mech/MechHealth.h"
#include "Mech/MechHeat.h"
#include "Mech/MechPower.h"
#include "Scene/Camera.h"
#include "World/GameWorld.h"
#include "World/MechColliders.h"
#include "World/MechSoundDirector.h"
#include "World/Weather.h"

#include <functional>
#include <span>
#include <string>
#include <vector>

/// Runs every self-check suite over the game's classes and gives the number of failed checks.
using CheckRunner =
    std::function<int(std::span<const MechClass>, const CameraTuning& classicCamera, bool recordGolden)>;

/// The game. It owns the whole state of play and moves it once a frame in a fixed order; the rules live in the
/// libraries below. Each group of operations has a file of its own.
class TarvekApp : public Engine::Application {
public:
    TarvekApp(GameOptions options, CheckRunner runAllChecks);
    ~TarvekApp() override;

protected:
    void ReadSettings(const Engine::JsonValue& document) override;
    void OnStartup() override;
    void Update(float frameTime) override;
    void RenderScene(Engine::SceneView& view) override;
    void WriteSettings(Engine::JsonValue& document) override;
    Engine::JsonValue SettingsSnapshot() override;
    void ReleaseMouse() override;
    void Shutdown() override;

private:
    bool IsScripted() const { return m_Options.IsScripted(m_GameClipRun); }
    bool IsPlaying() const { return m_Boot.IsPlaying(); }
    /// Logs the text and shows it on the status line.
    void ShowStatus(std::string text, float seconds = 2.5f);

    // ---- Start (TarvekAppStartup.cpp) ----

    void ChooseGamepads();
    void SetRunFlags();
    BootStage ChooseFirstStage() const;
    void LoadStartMap(BootStage first);
    void LoadMechs();
    int FindMechClass(std::string_view name) const;
    void ChooseController();
    void LoadControls();
    int ChooseProfile() const;
    void PrepareMech();
    void ChooseStartView();
    void RunChecks();
    void RefuseToFilm();
    void ChooseGraphics();
    void TakeOpeningPose();

    // ---- Frames (TarvekAppUpdate.cpp) ----

    void CaptureMouse();
    void SwitchMech();
    ControlFrame MakeControlFrame(float dt);
    void ScriptDrive(ControlFrame& frame);
    void FeedAimOffsets(float dt, MechInput& input);
    void DragAim(float dt, MechInput& input) const;
    void OrbitStandingMech(float dt, MechInput& input);
    void ApplyControlRequests();
    void UpdateView(float dt);
    void TrackMechEye(float dt);
    void UpdateCockpit(float dt, const MechInput& drive);
    void UpdateListener(const Engine::Camera& camera);
    void PlayWorldSounds();
    void DrawOverlay(float dt);
    /// Ends every frame that counts: times the screenshot and the end of unattended runs.
    void CountFrame(float dt);

    // ---- The game step (TarvekAppStep.cpp) ----

    /// Moves the world by one step.
    void StepGame(float dt, const MechInput& input);
    void CollectObstacles();
    void FlushCoolant();
    void StepPower(float dt);
    void StepReactor(float dt);
    void UpdateGround();
    void ApplyGround(MechController& mech) const;
    void NoteStumbles();
    void SyncColliders();
    void PoseHitboxes(float dt);
    void RumbleFootsteps();

    // ---- The player's combat (TarvekAppWeapons.cpp) ----

    void UpdatePlayerWeapons(float dt);
    WeaponTriggers ReadTriggers(float dt);
    std::vector<HitTarget> CollectHitTargets();
    ShotWorld MakeShotWorld(std::span<const HitTarget> targets);
    HitHandler PlayerHitHandler();
    void OnHitByPlayer(const Hit& hit, float damage, DamageType type, const WeaponDef& weapon);
    void ReloadByHand();
    void PlayImpacts(float dt);
    /// Every attacker's hits on the player come through here. Shares of a beam or a blast name the whole damage.
    DamageResult OnPlayerHit(const Hit& hit, const DirectX::XMFLOAT3& attacker, float damage, DamageType type,
                             float fullDamage, const WeaponDef* weapon);
    void UpdateShieldBash(float dt, MechInput& input);
    void HitMe();
    void UpdateTargetCycling(float dt);
    void ShakeCamera(float amount);

    // ---- The Kyrell rules (TarvekAppKyrell.cpp) ----

    void ApplyKyrellRules(float dt, WeaponTriggers& triggers);
    void KyrellRulesOn(const KyrellLockTuning& tuning);
    void KyrellRulesOff();
    std::vector<LockContact> LockCandidates(float dt);
    void RescaleRearArmour(std::optional<float> share);

    // ---- The player's mech and its claw (TarvekAppMech.cpp) ----

    const MechClass& PlayerClass() const { return m_Roster[static_cast<std::size_t>(m_ClassIndex)]; }
    MechClass DefaultMechClass() const;
    std::string_view LoadoutVariant() const;
    bool HasLoadout(const MechClass& mechClass) const;
    std::vector<WeaponMount> LoadoutMounts(std::string_view className, std::string_view variant) const;
    std::vector<WeaponMount> PlayerMounts(const MechClass& mechClass) const;
    void SetMechClass(int index);
    void ApplyProfileMech(const ControlProfile& profile, const std::string& previousVariant);
    void SetupPlayerWeapons();
    void SetupPlayerClaw();
    void RearmPlayer();
    void ResetPlayerMech();
    std::vector<GrabTarget> GrabTargets(int grabber);
    void UpdatePlayerClaw(float dt, bool throwPressed, const HitHandler& onHit);
    void ThrowHeld(std::span<const GrabTarget> targets);
    void GrabOrDrop(std::span<const GrabTarget> targets, bool armBlocked);
    void ReportClaw();

    // ---- The proving ground (TarvekAppRange.cpp) ----

    void LoadMap(std::string_view name);
    void ApplyWeather();
    void ResetTargetRange();
    bool IsProvingGround() const;
    void UpdateProvingGround(float dt);
    void ResetDummies();
    void TurnDummies();
    void LoadProvingGround();
    void PlaceBeforeNearestDummy(float range);
    void UpdatePowerMenu();

    // ---- Control profiles and options (TarvekAppControls.cpp) ----

    /// Without an input system of the caller's, the game's own takes the profile's keys.
    void SwitchControlProfile(int index, bool announce, Engine::InputSystem* input = nullptr);
    void ApplyCameraSettings();
    void LoadProfileBindings();
    void ApplyOptions();
    void ApplyInputOptions(MechInput& input) const;
    int EffectiveDifficulty() const;

    // ---- Boot and title (TarvekAppBoot.cpp) ----

    void StartBoot(BootStage first);
    void UpdateBoot(float dt);
    bool ReadBootKey();
    void UnlockClassic();
    void HandleBootEvents(const BootEvents& events);
    void PlayTitleMusic();
    void ResetFrontEndScene();
    void UpdateTitleScene(float dt);
    void UpdateBootCamera(float dt);
    void EndUnattendedLoop();
    void EnterGame(std::string_view map);

    // ---- The picture (TarvekAppView.cpp) ----

    void DrawMechs(Engine::SceneView& view) const;
    void DrawEffects(Engine::SceneView& view) const;

    GameOptions m_Options;
    CheckRunner m_RunAllChecks;

    // ---- The world and who is in it ----

    GameWorld m_World;
    TargetDummies m_Dummies;
    RangeRecord m_Range;
    WeaponSystem m_Weapons;
    ClawGrab m_Claw;
    MechHealth m_Health;
    MechHeat m_Heat;
    MechPower m_Power;
    MechColliders m_Colliders;
    MechHitboxTable m_Hitboxes;
    float m_GameClock = 0; ///< Seconds of all frames.
    float m_StepClock = 0; ///< Seconds of the game step.

    // ---- The player's combat ----

    TargetSelection m_Target;
    KyrellLockState m_Lock;
    std::vector<LockContact> m_LockContacts;
    ContactMemory m_ContactMemory;
    KyrellControlModel* m_Kyrell = nullptr; ///< The control model in play, when it is one.
    bool m_KyrellRules = false;
    SensorState m_Sensors;
    PlayerTriggers m_Triggers;
    ScriptedFire m_ScriptedFire{.Countdown = 1.5f, .Groups = {}};
    ImpactEffects m_ImpactEffects;
    ShieldCharge m_ShieldCharge;
    DirectX::XMFLOAT3 m_AimPoint;
    HitEffectPool m_Explosions, m_LaserBurns;
    ThrusterFlame m_ThrusterFlame;
    MechSoundDirector m_Sounds{"you", true};
    WeatherState m_Weather;
    std::array<SectionBox, 9> m_SectionBoxes{};
    PowerMenu m_PowerMenu;
    bool m_PowerMenuHeld = false;
    bool m_GrabbedOnce = false;
    float m_HitMeTimer = 0;

    // ---- The player's mech and how it is driven ----

    std::vector<Aabb> m_Obstacles;
    std::vector<MechClass> m_Roster;
    int m_ClassIndex = 1;
    bool m_ClassChosen = false; ///< By hand: control profiles don't change it any more.
    bool m_WeaponsReady = false;
    std::vector<WeaponMount> m_DefaultMounts;
    MechController m_Player;
    EyeTracker m_Eye;
    int m_StumblesSeen = 0;
    int m_SurfaceSeen = 0;
    ChaseCamera m_ChaseCamera;
    PlayerCockpit m_Cockpit;
    CameraTuning m_CameraTuning; ///< The profile's, before the player's options.
    ControlProfileList m_Profiles;
    ControlRequests m_Requests;
    PadLayer m_PadLayer;
    UnlockCodeDetector m_UnlockCode;
    float m_UnlockBanner = 0; ///< Seconds left.

    // ---- Settings and status ----

    GameSettings m_GameSettings;
    Engine::JsonValue m_HeldSettings = Engine::JsonValue::MakeObject(); ///< Written back unread by check runs.
    Engine::GraphicsPresetSelector m_PresetSelector;
    int m_Difficulty = 1; ///< Of the enemy pilots.
    int m_TextSize = 1;   ///< As last given to the UI, whose own scale may come from the command line.
    std::string m_StatusText;
    float m_StatusSeconds = 0;
    Engine::UI::TextCache m_HudTexts;
    Engine::Camera m_Camera;
    bool m_MouseCaptured = false;
    bool m_CaptureClick = false; ///< The click that captured the mouse is still held. It doesn't fire.
    float m_AimYawOffset = 0, m_AimPitchOffset = 0; ///< Still to be fed into the aim, degrees.

    // ---- The run ----

    bool m_ShowcaseRun = false, m_GameClipRun = false, m_BootRecording = false, m_UnattendedRun = false;
    int m_FrameCount = 0;
    float m_CaptureClock = 0;
    int m_FramesSinceCapture = -1; ///< -1: not asked for yet.
    float m_BoostClock = 0, m_JumpClock = 0, m_BashClock = 0;
    bool m_BashPressed = false;
    double m_HitboxSeconds = 0;
    float m_HitboxClock = 0;
    int m_HitboxFrames = 0;

    // ---- Boot and title ----

    BootSequence m_Boot;
    BootCards m_BootCards;
    std::optional<BootEvents> m_PendingEvents; ///< Of the start, for the first frame.
    bool m_CameraCut = false;
    bool m_TitleMusic = false;
    Engine::Camera m_BootCamera; ///< In use until the game is played.
    float m_BootClock = 0;
    float m_TitleClock = 0;
    float m_EndCountdown = -1; ///< -1: not counting.
    std::uint32_t m_PreviousPadButtons = 0;
};
