/*
 * Leads the boot from stage to stage by its clocks and the player's keys. Update advances the
 * clocks and decides whether a stage is over; changes of stage go through Enter, except for
 * Finish, and the caller learns from the returned events what to do. Start has to come first to
 * set the timings.
 */
#include "Menus/BootSequence.h"

#include "Core/NameTable.h"
#include "Mech/GameLog.h"

std::optional<BootStage> ParseBootStage(std::string_view name) {
    return Engine::FindName<BootStage>(kBootStageNames, name);
}

// The first match wins: options for play beat a stage asked for by name, and that beats the
// unattended rule.
BootStage BootStartStage(const BootLaunch& launch) {
    if (launch.GameOptions) return BootStage::Game;
    if (launch.Stage) return *launch.Stage;
    if (launch.Unattended && !launch.BootGiven) return BootStage::Game;
    return launch.SkipIntros ? BootStage::Title : BootStage::Studio;
}

BootEvents BootSequence::Start(BootStage first, const BootTimings& timings, bool unattended) {
    Timings = timings;
    Unattended = unattended;
    DemoPlayedThrough = false;
    // Enter compares with the stage before; without this, a restart during the demo would count as
    // coming back from it.
    Stage = BootStage::Game;
    return Enter(first);
}

BootEvents BootSequence::Enter(BootStage stage) {
    const BootStage before = Stage;
    Stage = stage;
    StageTime = IdleTime = 0;

    BootEvents events;
    events.Studio = stage == BootStage::Studio;
    events.Title = stage == BootStage::Title;
    events.Attract = stage == BootStage::Attract;
    events.Menu = stage == BootStage::Menu;
    events.BackFromDemo = events.Title && before == BootStage::Attract;
    events.LoopDone = events.BackFromDemo && Unattended && DemoPlayedThrough;
    LogGame("Boot: {}{}", BootStageName(stage), events.BackFromDemo ? " (back from the demo)" : "");
    return events;
}

float BootSequence::CardSeconds() const {
    return Stage == BootStage::Studio ? Timings.Studio : Stage == BootStage::Engine ? Timings.Engine : Timings.Notice;
}

BootEvents BootSequence::Update(float dt, bool key) {
    if (Stage == BootStage::Game) return {};
    StageTime += dt;
    BadgeTime += dt;
    key = key && !Unattended;

    switch (Stage) {
    case BootStage::Studio:
    case BootStage::Engine:
    case BootStage::Notice:
        if (!key && StageTime < CardSeconds()) return {};
        if (key) LogGame("Boot: {} card skipped", BootStageName(Stage));
        // Counts on BootStage listing the cards in the order they are shown, with the title next.
        return Enter(static_cast<BootStage>(static_cast<int>(Stage) + 1));
    case BootStage::Title:
        if (key) return Enter(BootStage::Menu);
        IdleTime += dt;
        // After a whole demo an unattended run stays on the title instead of looping.
        if (IdleTime < Timings.TitleIdle || (Unattended && DemoPlayedThrough)) return {};
        return Enter(BootStage::Attract);
    case BootStage::Attract: {
        const bool through = StageTime >= Timings.Attract;
        if (!key && !through) return {};
        // Once set, this holds until the next Start, even if a later demo is cut short.
        DemoPlayedThrough = DemoPlayedThrough || through;
        return Enter(BootStage::Title);
    }
    default:
        return {};
    }
}

void BootSequence::Finish() {
    Stage = BootStage::Game;
    StageTime = IdleTime = 0;
}
