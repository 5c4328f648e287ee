/*
 * A scripted game is given the player's instruments, and what they draw is kept in a form that
 * tests can question. Play runs the game and passes the words of its steps on to the seat, then
 * draws; each Draw runs the instruments or the open briefing, copies the windows of Dear ImGui and
 * collects all letters. Says and Find search those letters by their place in the font textures,
 * since a draw list holds no characters. The other questions look through the same lists for
 * colours, bars or the rear picture, and they tell only of the last frame drawn.
 */
#pragma once

#include "../Missions/ScriptedGame.h"

#include "Hud/HudStyle.h"
#include "Platform/Fonts/FontFiles.h"
#include "Screens/MissionBriefing.h"
#include "Screens/PilotSeat.h"
#include "Screens/ScreenPanels.h"
#include "UI/PicturePainter.h"
#include "UI/System.h"

#include <imgui.h>

#include <algorithm>
#include <chrono>
#include <cmath>

/// The player's instruments in a picture, over a game that a script plays.
///
///     HudStage stage({.ControlProfile = "KF-Modern", .Enemy = true}, 960, 540);
///     stage.Play(3);
///     stage.Texts; // of the last frame
class HudStage {
public:
    HudStage(const GameOptions& options, int width, int height)
        : Game(options), Seat(Game.Options, Game.Settings), Ui(Painter), m_Width(width), m_Height(height) {
        ImGui::CreateContext();
        ImGui::GetIO().IniFilename = nullptr;
        constexpr std::pair<int, float> kFaces[] = {{400, 18}, {400, 24}, {700, 36}, {600, 18}, {600, 36}};
        ImFontAtlas& fonts = *ImGui::GetIO().Fonts;
        // Fonts have to be added before the atlas is built from them below. The first one added is
        // what Dear ImGui uses by default.
        for (const auto& [weight, size] : kFaces)
            fonts.AddFontFromFileTTF(Platform::FindFontFile("Open Sans", weight).Path.c_str(), size);
        unsigned char* pixels = nullptr;
        int atlasWidth = 0, atlasHeight = 0;
        fonts.GetTexDataAsAlpha8(&pixels, &atlasWidth, &atlasHeight);
        const auto columns = static_cast<std::uint32_t>(atlasWidth), rows = static_cast<std::uint32_t>(atlasHeight);
        m_Atlas = Painter.CreateTexture(columns, rows, "Dear ImGui");
        // The atlas has one byte for each pixel, so the length of a row in bytes is its number of
        // columns.
        Painter.UpdateTexture(m_Atlas, 0, 0, columns, rows,
                              std::as_bytes(std::span(pixels, std::size_t{columns} * rows)), columns);
        Seat.View.ChooseStartView(Game.Round.You);
        // The view takes the profile that the game's player has by now, so this can't come before
        // the game is set up.
        Seat.View.TakeProfile(Game.Round.You.Controls.Profiles.CurrentProfile());
        // As the renderer would give it.
        Seat.Feeds.Screens[static_cast<std::size_t>(FeedSlot::Overhead)] = {
            .Bound = true, .Texture = kRearPicture, .Live = true, .Rate = 15, .Name = "ROOF"};
        if (!Game.Options.HitMe) return;
        // Only runs for a picture hit him. Their missions begin in the dark: this one has begun by then.
        Game.Step();
        Game.Options.CapturePath = "picture.png";
    }
    ~HudStage() { ImGui::DestroyContext(); }

    /// Only the last frames are drawn: windows need two to find their size.
    void Play(float seconds) {
        // While the game plays, only the seat, the view and the cameras keep up. Nothing is drawn
        // until the end.
        Game.Play(seconds, [this] {
            Show();
            return false;
        });
        for (int i = 0; i < 3; ++i) Draw();
    }

    // The game doesn't move on here, so several calls in a row show the same moment, with only the
    // interface's own time running.
    void Draw() {
        const auto width = static_cast<float>(m_Width), height = static_cast<float>(m_Height);
        BeginFrame();
        ImGuiIO& io = ImGui::GetIO();
        io.DisplaySize = {width, height};
        io.DeltaTime = ScriptedGame::kStep;
        ImGui::NewFrame();
        const GameStep step = MakeStep();
        // The clock covers the instruments alone: the rendering of the windows and the search for
        // texts come after it has stopped.
        const auto start = std::chrono::steady_clock::now();
        if (Briefing.IsOpen()) {
            // An open briefing takes the whole frame, and the seat draws neither its instruments
            // nor its overlay.
            Briefing.Update(step, Game.Round, Seat, Pad, Ui.GetContext());
        } else {
            Seat.Draw(step, Game.Round, Ui.GetContext(), Page);
            Seat.DrawOverlay(step, Game.Round, Ui.GetContext(), Preset);
        }
        Seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
        ImGui::Render();
        // Dear ImGui's draw data holds only until its next frame begins, so a copy is made at
        // once.
        m_Windows = TakeWindows();
        CollectTexts(m_Windows);
    }
    /// One of the cockpit's screens by itself, as large as the picture.
    void DrawPanel(void (*panel)(ScreenDrawer&, const Engine::UI::Rect&, const ScreenReadouts&),
                   const ScreenReadouts& readouts) {
        // No frame of Dear ImGui is run here, so FindColour and LongestBar still see the windows
        // of the last Draw.
        BeginFrame();
        ScreenDrawer drawer;
        drawer.Begin(Ui.GetContext());
        panel(drawer, {0, 0, static_cast<float>(m_Width), static_cast<float>(m_Height)}, readouts);
        // An empty list in place of the windows keeps old words out: only those of the panel are
        // found.
        CollectTexts({});
    }
    /// Whether the last frame says this, in any of the instruments' fonts. Blanks don't count.
    bool Says(std::string_view text) { return Find(text).has_value(); }
    /// Where it begins.
    std::optional<DirectX::XMFLOAT2> Find(std::string_view text) {
        std::optional<DirectX::XMFLOAT2> place;
        // Turns the text into the glyphs one font would use and looks for them as an unbroken run
        // among the letters drawn. "3/8" becomes three letters. A text of nothing but blanks
        // becomes none and is never found, since the search then gives an empty range.
        const auto stands = [&](const auto& find) {
            std::vector<Letter> wanted;
            for (const char character : text)
                if (character != ' ') wanted.push_back(find(character));
            const auto found = std::ranges::search(m_Letters, wanted);
            // Letters and places are filled side by side, so the index of the first letter is also
            // that of its place.
            if (!found.empty()) place = m_Places[static_cast<std::size_t>(found.begin() - m_Letters.begin())];
            return place.has_value();
        };
        // One font at a time: a text whose letters come from two fonts isn't found.
        for (const ImFont* font : ImGui::GetIO().Fonts->Fonts)
            if (stands([&](char character) {
                    const ImFontGlyph& glyph = *font->FindGlyph(static_cast<ImWchar>(character));
                    return Letter{m_Atlas, glyph.U0, glyph.V0};
                }))
                return place;
        // These fonts have glyphs of their own for each size, so every whole size from 7 to 48 is
        // tried.
        for (const char* name : {"hudSmall", "hud", "hudLarge"})
            for (float size = 7; size <= 48; ++size)
                if (stands([&](char character) {
                        const Engine::UI::GlyphInfo& glyph =
                            Ui.GetFonts().Glyph(Ui.GetTheme().Font(name), static_cast<char32_t>(character), size);
                        return Letter{glyph.Texture, glyph.U0, glyph.V0};
                    }))
                    return place;
        return place;
    }
    /// What the windows have in this very colour, as Dear ImGui packs it.
    Engine::UI::Rect FindColour(std::uint32_t colour) const {
        // The limits start the wrong way round, so the first corner that matches sets all four. If
        // none does, width and height come out at about -2e9, which a caller can tell from a real
        // place.
        float left = 1e9f, top = 1e9f, right = -1e9f, bottom = -1e9f;
        for (const Engine::UI::DrawVertex& corner : m_Windows.Vertices) {
            if (corner.Color != colour) continue;
            left = std::min(left, corner.X);
            right = std::max(right, corner.X);
            top = std::min(top, corner.Y);
            bottom = std::max(bottom, corner.Y);
        }
        return {left, top, right - left, bottom - top};
    }
    /// The length of the longest bright part of a bar in the windows.
    float LongestBar() const {
        float longest = 0;
        // Goes on by one triangle but looks at two, as the quads needn't begin at a multiple of
        // six.
        for (std::size_t i = 0; i + 6 <= m_Windows.Indices.size(); i += 3) {
            const Engine::UI::DrawVertex &a = m_Windows.Vertices[m_Windows.Indices[i]],
                                         &c = m_Windows.Vertices[m_Windows.Indices[i + 2]];
            // A plain filled shape takes its colour from a single point of the texture, so its
            // corners share U and V, while a letter's don't. The second triangle has to start at
            // the corner where the first did.
            const bool isFilled = a.U == c.U && a.V == c.V && m_Windows.Indices[i + 3] == m_Windows.Indices[i];
            const bool isBar = isFilled && c.Y - a.Y > 2; // separators are thin
            // The green part decides what is bright: a bar whose colour has 0.3 of it or less
            // isn't counted.
            if (isBar && Engine::UI::UnpackColor(a.Color).G > 0.3f) longest = std::max(longest, c.X - a.X);
        }
        return longest;
    }
    /// The last frame, for people.
    void SavePng(const std::filesystem::path& path) {
        // The instruments are painted first and the windows over them, on a plain grey in place of
        // the game's picture.
        Painter.Begin(m_Width, m_Height, {0.5f, 0.5f, 0.5f, 1});
        Ui.Render();
        Painter.Draw(m_Windows);
        Painter.SavePng(path);
    }

    /// Where the rear camera's picture is to be seen; empty when it isn't.
    Engine::UI::Rect FindRearPicture() {
        const Engine::UI::DrawList& list = Ui.GetDrawList();
        for (const Engine::UI::DrawCommand& command : list.Commands) {
            if (command.Texture != kRearPicture) continue;
            // Corners 0 and 2 of the quad lie opposite each other, so they give the whole
            // rectangle. Only the first quad of the first such command is looked at.
            const auto corner = [&](std::uint32_t k) { return list.Vertices[list.Indices[command.FirstIndex + k]]; };
            return {corner(0).X, corner(0).Y, corner(2).X - corner(0).X, corner(2).Y - corner(0).Y};
        }
        return {};
    }

    // No texture is made for this number. It only marks the draw commands that show the rear
    // camera.
    static constexpr std::uint64_t kRearPicture = 1000;
    // The order of these members matters: the seat refers to the game's options and settings, and
    // the interface to the painter, so each must be built after what it refers to.
    ScriptedGame Game;
    PilotSeat Seat;
    Engine::UI::PicturePainter Painter;
    Engine::UI::System Ui;
    std::vector<Engine::UI::Rect> Texts;    ///< The places of all texts in the last frame.
    const MissionStartPage* Page = nullptr; ///< While the briefing stands on the screens.
    Engine::GraphicsPreset Preset = Engine::GraphicsPreset::Medium;
    MissionBriefing Briefing; ///< While it is open, it stands in place of the rest.
    Engine::GamepadState Pad;
    double Seconds = 0; ///< That the instruments took to draw it.

private:
    /// A glyph's place in its font's texture.
    struct Letter {
        std::uint64_t Texture = 0;
        float U = 0, V = 0;
        // Exact comparison of the floats is right here, as both sides copy them from the same
        // glyph.
        bool operator==(const Letter&) const = default;
    };

    void BeginFrame() {
        Ui.BeginFrame({.Devices = m_Devices,
                       .Input = Game.Input,
                       .Pointer = {},
                       .FrameTime = ScriptedGame::kStep,
                       .Width = static_cast<float>(m_Width),
                       .Height = static_cast<float>(m_Height)});
    }
    // The step writes to the game's own Said, so what the instruments report ends up with the
    // words of the game.
    GameStep MakeStep() {
        return {.Dt = ScriptedGame::kStep,
                .Clock = Game.Clock,
                .Playing = true,
                .MouseAims = true,
                .Input = Game.Input,
                .Out = Game.Said};
    }
    /// What the application does with the words of a step.
    void Show() {
        Player& you = Game.Round.You;
        for (const LandedHit& hit : Game.Said.Landed) you.Hits.Mark(hit.Facing, hit.Size, hit.Damage);
        Seat.Hear(Game.Said);
        // The view goes first because the cameras are stepped with its chase camera.
        Seat.View.Follow(ScriptedGame::kStep, you, Game.Round.Field);
        Seat.Cameras.Step(MakeStep(), you, Seat.View.Chase, Game.Round.Field);
    }

    Engine::UI::DrawList TakeWindows() const {
        Engine::UI::DrawList list;
        list.Begin(static_cast<float>(m_Width), static_cast<float>(m_Height));
        const ImDrawData& data = *ImGui::GetDrawData();
        for (int i = 0; i < data.CmdListsCount; ++i) {
            const ImDrawList& from = *data.CmdLists[i];
            // Each window's list counts its vertices from 0, so in the joined list its indices
            // move up by those already there. After 100 vertices, index 3 becomes 103.
            const auto base = static_cast<std::uint32_t>(list.Vertices.size());
            for (const ImDrawVert& corner : from.VtxBuffer)
                list.Vertices.push_back(
                    {.X = corner.pos.x, .Y = corner.pos.y, .U = corner.uv.x, .V = corner.uv.y, .Color = corner.col});
            for (const ImDrawCmd& command : from.CmdBuffer) {
                const ImVec4& clip = command.ClipRect;
                // The command is added before its indices, so the present size of the index list
                // is where it begins. The clip rectangle holds left, top, right and bottom, not a
                // width and height.
                list.Commands.push_back({m_Atlas, static_cast<std::uint32_t>(list.Indices.size()), command.ElemCount,
                                         static_cast<int>(clip.x), static_cast<int>(clip.y), static_cast<int>(clip.z),
                                         static_cast<int>(clip.w)});
                for (unsigned index = 0; index < command.ElemCount; ++index)
                    list.Indices.push_back(base + command.VtxOffset +
                                           from.IdxBuffer[static_cast<int>(command.IdxOffset + index)]);
            }
        }
        return list;
    }

    void CollectTexts(const Engine::UI::DrawList& windows) {
        // All three are cleared together, since letters and places must keep the same length and
        // order.
        Texts.clear();
        m_Letters.clear();
        m_Places.clear();
        AppendTexts(Ui.GetDrawList());
        AppendTexts(windows);
    }
    /// Letters that follow each other on one line are one text. A text beside the last one is its shadow.
    void AppendTexts(const Engine::UI::DrawList& list) {
        // A width of 0 means that no text is open.
        Engine::UI::Rect line;
        const auto close = [&] {
            // A text within 4.5 pixels of the last one kept, counted across plus down, is taken
            // for its shadow: one moved by 1 and 1 is 2 away and is left out. Its letters still
            // stay in the list that Find searches.
            if (line.Width > 0 &&
                (Texts.empty() || std::abs(Texts.back().X - line.X) + std::abs(Texts.back().Y - line.Y) > 4.5f))
                Texts.push_back(line);
            line = {};
        };
        for (const Engine::UI::DrawCommand& command : list.Commands) {
            // Commands without a texture can't hold letters.
            if (command.Texture == 0) continue;
            // The step is one triangle and not one quad, because shapes with an odd number of
            // triangles may stand between the letters and shift them.
            for (std::uint32_t i = 0; i + 6 <= command.IndexCount; i += 3) {
                const std::uint32_t* quad = list.Indices.data() + command.FirstIndex + i;
                // A quad is drawn as corners 0, 1, 2 and 0, 2, 3, so its fourth index repeats the
                // first and its fifth the third.
                if (quad[3] != quad[0] || quad[4] != quad[2]) continue;
                const auto corner = [&](std::uint32_t k) -> const Engine::UI::DrawVertex& {
                    return list.Vertices[list.Indices[command.FirstIndex + i + k]];
                };
                const Engine::UI::DrawVertex &a = corner(0), &c = corner(2);
                // A letter covers a real area both in the texture and on the screen, which leaves
                // out plain fills. One that begins more than a pixel left of the clip rectangle
                // doesn't count either.
                const bool isLetter = a.HalfWidth == 0 && a.U != c.U && a.V != c.V && c.X > a.X && c.Y > a.Y &&
                                      a.X >= static_cast<float>(command.Left) - 1;
                if (!isLetter) continue;
                m_Letters.push_back({command.Texture, a.U, a.V});
                m_Places.push_back({a.X, a.Y});
                const Engine::UI::Rect box{a.X, a.Y, c.X - a.X, c.Y - a.Y};
                const float size = std::max(line.Height, box.Height);
                // For letters 20 high, the next may begin from 10 before the end of the line to 30
                // behind it, and the two may be up to 6 apart in height. It must also lie further
                // right than the line's beginning, so a new row opens a new text.
                const bool follows = line.Width > 0 && box.X > line.X && box.X - line.Right() < 1.5f * size &&
                                     box.X - line.Right() > -0.5f * size && box.Y < line.Bottom() + 0.3f * size &&
                                     line.Y < box.Bottom() + 0.3f * size;
                if (!follows) close();
                // Either this is the first letter or the line has just been closed, so the letter
                // becomes the new line.
                if (line.Width == 0) {
                    line = box;
                    continue;
                }
                // Right and bottom are worked out before the line changes, because both are
                // derived from its place and size.
                const float right = std::max(line.Right(), box.Right()), bottom = std::max(line.Bottom(), box.Bottom());
                line.Y = std::min(line.Y, box.Y);
                line.Width = right - line.X;
                line.Height = bottom - line.Y;
            }
        }
        // The last text has no letter after it to close it. This also keeps it from running on
        // into the next list.
        close();
    }

    const int m_Width, m_Height;
    // The painter's number for Dear ImGui's font texture. It marks the windows' letters, so that
    // they aren't mixed up with glyphs of the other fonts.
    std::uint64_t m_Atlas = 0;
    std::vector<Letter> m_Letters; ///< Of all texts in the last frame.
    // Where each letter begins, at the same index as in m_Letters.
    std::vector<DirectX::XMFLOAT2> m_Places;
    Engine::UI::DrawList m_Windows; ///< Of Dear ImGui.
    Engine::InputDevices m_Devices;
};
