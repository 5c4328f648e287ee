#pragma once

#include "AI/PilotRecords.h"
#include "Scene/Perception.h"

/// What a pilot remembers of somebody hostile.
struct PilotContact {
    int Id = -1;
    bool Present = false, Alive = true;
    bool Visible = false;   ///< At the last look.
    bool Seen = false;      ///< Now, with his eyes.
    bool Sensed = false;    ///< Now, with his sensors.
    float OffCameraFor = 0; ///< That he has stood before him where none of his cameras shows him.
    int SensedBy = SensorMode::Off;
    float SeenFor = 0, UnseenFor = 1e9f;
    bool Known = false; ///< The last position means something.
    DirectX::XMFLOAT3 LastPosition;
    float SinceNews = 1e9f; ///< Since he found out himself where this one was, or that he isn't there any more.
    float Score = 0;
    float SinceHitMe = 1e9f;
    float PassedOverFor = 0; ///< Seconds for which others come first: his guns had no line to this one.

    void PlaceAt(const DirectX::XMFLOAT3& position) {
        Known = true;
        LastPosition = position;
        SinceNews = 0;
    }
};

/// What a pilot finds out: with his eyes, sensors and ears, by the hits that he takes, and from his squad.
class PilotSenses {
public:
    void Update(const PilotFrame& now, int wantedId);

    /// A noise with its reach in metres. The source's id, if one is known, tells him who made it; else he puts it down
    /// to somebody near it, or to the one he wants.
    void Hear(std::string_view name, const DirectX::XMFLOAT3& position, float loudness, int sourceId);
    /// He is told where somebody is. It counts unless he sees him.
    void Tell(int id, const DirectX::XMFLOAT3& position);
    void FeelHitFrom(int shooterId, const DirectX::XMFLOAT3& position);
    /// He has this one before his eyes until he looks again.
    void Notice(int id);
    /// He is where this one should be, and sees nobody.
    void Lose(int id);
    /// Where everybody was.
    void Forget();
    PilotContact& Remember(int id);

    std::vector<PilotContact> Memory;
    bool Blind = false; ///< No main camera is left, or none that looks ahead.
    bool ByEye = false; ///< His hatch is open.
    float SinceHitTaken = 1e9f, SinceHeavyHit = 1e9f;

private:
    struct News {
        int Id = 0;
        DirectX::XMFLOAT3 Position;
        bool IsHit = false; ///< He feels it: it tells of nobody else.
    };

    void FeelDamage(const PilotFrame& now);
    void Watch(const PilotFrame& now);
    enum class Sight : std::uint8_t { None, OffCamera, Clear };
    Sight Look(const PilotFrame& now, const WorldMech& mech, bool byCameras) const;
    void TakeNews(const PilotFrame& now);
    void Listen(const PilotFrame& now, int wantedId);
    void TakeSharedContacts(const PilotFrame& now);

    Engine::Perception m_Ears;
    double m_LastNoiseTime = -1;
    std::vector<News> m_News; ///< The latest of everybody.
    float m_LookTimer = 0;
    float m_HealthBefore = -1;
};
