#pragma once

namespace Engine::UI {
class System;
}
struct PlayerOptions;

/// 0.85, 1 or 1.2.
float TextSizeScale(int textSize);

/// Takes what the player wants of texts, colours and the HUD to everything that draws them.
class HudOptionsTaker {
public:
    void Apply(const PlayerOptions& options, Engine::UI::System& ui);

private:
    int m_TextSize = 1; ///< As last given to the UI, whose own scale may come from the command line.
};
