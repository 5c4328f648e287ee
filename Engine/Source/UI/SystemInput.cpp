#include "UI/System.h"

#include "Platform/Window/Messages.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <utility>

// How pointer, keys and pad move through a screen. Any callback may rebuild the screen's tree, so widgets are held by
// pointers that know when they are gone, and what a callback followed ends there.

namespace Engine::UI {

using namespace Platform;

namespace {

// In seconds. A slow frame is no long press: a tap in it would count twice.
constexpr float kFirstRepeat = 0.38f, kLongestFrame = 0.1f;
constexpr float kScrollStep = 90; // in layout units, for a notch of the wheel

/// In its tree, with nothing above it hidden.
bool CanBeUsed(const Screen& screen, const Widget* widget) {
    if (!widget || !widget->IsFocusable()) return false;
    for (; widget != screen.GetRoot(); widget = widget->GetParent())
        if (!widget || !widget->Visible) return false;
    return widget->Visible;
}

/// The list that a widget scrolls with, if any.
Widget* FindList(const Widget& widget) {
    Widget* list = widget.GetParent();
    while (list && !list->Scroll) list = list->GetParent();
    return list;
}

struct Place {
    Widget* Target;
    Rect Area;
};

std::vector<Place> CollectPlaces(Widget& parent) {
    std::vector<Widget*> widgets;
    parent.CollectFocusable(widgets);
    std::vector<Place> places;
    for (Widget* widget : widgets) places.push_back({widget, widget->GetRect()});
    return places;
}

/// What shows of a widget. One that is scrolled away lies, without height, on the edge behind which it is.
Rect VisibleArea(const Widget& widget) {
    Rect area = widget.GetRect();
    for (const Widget* view = widget.GetParent(); view; view = view->GetParent()) {
        if (!view->Scroll && !view->Clip) continue;
        const Rect& frame = view->GetRect();
        const float top = std::clamp(area.Y, frame.Y, frame.Bottom());
        area.Height = std::clamp(area.Bottom(), frame.Y, frame.Bottom()) - top;
        area.Y = top;
    }
    return area;
}

/// The next widget in a direction: near, and preferably straight ahead. To the sides, what stands at the same height
/// comes first, or a wide list above would hide the next button of a row.
Widget* FindNeighbour(const Rect& origin, const std::vector<Place>& places, int horizontal, int vertical) {
    const bool isVertical = vertical != 0;
    const bool isForward = (isVertical ? vertical : horizontal) > 0;
    const auto along = [isVertical](const Rect& rect) { return isVertical ? rect.CentreY() : rect.CentreX(); };
    const auto across = [isVertical](const Rect& rect) { return isVertical ? rect.CentreX() : rect.CentreY(); };
    const auto first = [isVertical](const Rect& rect) { return isVertical ? rect.Y : rect.X; };
    const auto last = [isVertical](const Rect& rect) { return isVertical ? rect.Bottom() : rect.Right(); };

    Widget* best = nullptr;
    float bestScore = FLT_MAX;
    for (const auto& [widget, rect] : places) {
        const float distance = along(rect) - along(origin);
        if (rect.Height <= 0 || (isForward ? distance <= 1 : distance >= -1)) continue;
        const float gap = isForward ? first(rect) - last(origin) : first(origin) - last(rect);
        const float overlap = isVertical ? std::min(rect.Right(), origin.Right()) - std::max(rect.X, origin.X)
                                         : std::min(rect.Bottom(), origin.Bottom()) - std::max(rect.Y, origin.Y);
        const float lateral = overlap > 0 ? 0 : std::abs(across(rect) - across(origin));
        constexpr float kOtherRow = 1e6f;
        const float score = 3 * lateral + std::max(0.0f, gap) + (overlap > 0 || isVertical ? 0 : kOtherRow);
        if (score < bestScore) {
            bestScore = score;
            best = widget;
        }
    }
    return best;
}

/// A list with nothing to choose, only to read, between two heights.
Widget* FindPage(Widget& widget, float top, float bottom) {
    if (!widget.Visible) return nullptr;
    const Rect& rect = widget.GetRect();
    if (widget.Scroll && rect.Y >= top - 1 && rect.Bottom() <= bottom + 1 && CollectPlaces(widget).empty())
        return &widget;
    for (const auto& child : widget.GetChildren())
        if (Widget* page = FindPage(*child, top, bottom)) return page;
    return nullptr;
}

/// Past the end, up and down go round: to the topmost widget or the lowest, which a list may hide.
Widget* FindOtherEnd(const std::vector<Place>& places, int vertical) {
    const auto edge = [vertical](const Place& place) {
        const Rect& whole = place.Target->GetRect();
        return vertical > 0 ? std::pair(place.Area.Y, whole.Y) : std::pair(-place.Area.Bottom(), -whole.Bottom());
    };
    return places.empty() ? nullptr : std::ranges::min_element(places, {}, edge)->Target;
}

} // namespace

// ---- What the devices ask for ----

void System::GatherInput(const FrameDesc& frame) {
    // The key or mouse button that ends a capture mustn't act on the menu as well.
    const bool isCapturing = frame.Input.IsCapturing(), isBinding = isCapturing || m_WasCapturing;
    m_WasCapturing = isCapturing;
    m_Record = {};
    if (frame.PointerAllowed && !isBinding && !frame.Devices.MouseCaptured) {
        m_Record.Pointer = frame.Pointer;
        if (frame.Pointer.Valid) {
            m_Record.PointerMoved =
                std::abs(frame.Pointer.X - m_PointerPlace.X) + std::abs(frame.Pointer.Y - m_PointerPlace.Y) > 0.5f;
            m_PointerPlace = {frame.Pointer.X, frame.Pointer.Y};
        }
    }
    if (frame.NavigationAllowed && !isBinding) {
        GatherNavigation(frame);
    } else {
        // Nor does what is still held when the menu gets its turn again, however long.
        m_Repeats.fill({.Held = true, .Timer = FLT_MAX});
        m_PadButtons = frame.Devices.Pads.Merged().Buttons;
    }
}

void System::GatherNavigation(const FrameDesc& frame) {
    const InputDevices& devices = frame.Devices;
    const GamepadState& pad = devices.Pads.Merged();
    const float stickX = pad.Axes[PadLeftStickX], stickY = pad.Axes[PadLeftStickY];
    constexpr float kTilted = 0.55f;

    const bool hadScreen = std::exchange(m_HadScreen, false);
    /// Again and again while it is held. What a player holds to walk doesn't move on in the menu that he opens.
    const auto steps = [&](Repeat& repeat, bool held) {
        const bool isNew = held && !repeat.Held;
        repeat.Held = held;
        if (isNew) repeat.Timer = kFirstRepeat;
        if (isNew || !held) return isNew;
        if (!hadScreen) repeat.Timer = FLT_MAX;
        repeat.Timer -= std::min(frame.FrameTime, kLongestFrame);
        if (repeat.Timer > 0) return false;
        repeat.Timer += 0.085f;
        return true;
    };
    const auto pressed = [&](int key) { return devices.KeyPressed[static_cast<std::size_t>(key)] != 0; };
    // A quick tap can come and go within one frame.
    const auto down = [&](int key) { return devices.KeyDown[static_cast<std::size_t>(key)] != 0 || pressed(key); };
    if (steps(m_Repeats[0], down(VK_UP) || pad.IsDown(PadUp) || stickY > kTilted)) m_Record.Vertical = -1;
    if (steps(m_Repeats[1], down(VK_DOWN) || pad.IsDown(PadDown) || stickY < -kTilted)) m_Record.Vertical = 1;
    if (steps(m_Repeats[2], down(VK_LEFT) || pad.IsDown(PadLeft) || stickX < -kTilted)) m_Record.Horizontal = -1;
    if (steps(m_Repeats[3], down(VK_RIGHT) || pad.IsDown(PadRight) || stickX > kTilted)) m_Record.Horizontal = 1;

    const bool hasModifier = down(VK_CONTROL) || down(VK_MENU);
    const auto typed = [&](int key) { return !hasModifier && pressed(key); };
    const std::uint32_t newButtons = pad.Buttons & ~m_PadButtons;
    m_PadButtons = pad.Buttons;
    const auto padPressed = [&](PadButton button) { return (newButtons >> button & 1) != 0; };

    m_Record.Activate = typed(VK_RETURN) || typed(VK_SPACE) || padPressed(PadA);
    m_Record.Clear = pressed(VK_DELETE) || padPressed(PadX);
    if (padPressed(PadRightShoulder) || pressed(VK_NEXT) || typed('E')) {
        m_Record.Tab = 1;
    } else if (padPressed(PadLeftShoulder) || pressed(VK_PRIOR) || typed('Q')) {
        m_Record.Tab = -1;
    }
}

// ---- What the screen does with it ----

void System::PlaceNewWidgets(Screen& screen) {
    Widget* root = screen.GetRoot();
    const bool isResized = std::exchange(screen.m_PlacedScale, m_Context.Scale) != m_Context.Scale;
    if (!root || (!root->IsRebuilt() && !isResized)) return;
    Layout(*root);
    // The focus may have moved out of sight. But a list doesn't slip away under the pointer for the rest of a row.
    Widget* focused = screen.GetFocus();
    if (!focused || (!m_Context.ShowFocus && !isResized && VisibleArea(*focused).Height > 0)) return;
    focused->ScrollIntoView();
    Layout(*root);
}

void System::HandleInput(Screen& screen) {
    if (!screen.GetRoot()) return;
    if (!CanBeUsed(screen, screen.m_Hovered.Get())) screen.m_Hovered = {};
    if (!CanBeUsed(screen, screen.m_Pressed.Get())) screen.m_Pressed = {};
    if (!CanBeUsed(screen, screen.GetFocus())) {
        screen.m_Focused = {};
        screen.EnsureFocus();
    }
    if (!HandlePointer(screen) && !HandleStep(screen)) HandleButtons(screen);
}

bool System::HandlePointer(Screen& screen) {
    const PointerState& pointer = m_Record.Pointer;
    if (!pointer.Valid) {
        screen.m_Hovered = {};
        if (!pointer.PrimaryDown) screen.m_Pressed = {};
        return false;
    }
    Widget* root = screen.GetRoot();
    screen.m_Hovered = root ? root->HitTest(pointer.X, pointer.Y) : nullptr;
    if (pointer.Wheel != 0 && root) {
        // Turning the wheel away from the player shows what lies above.
        if (Widget* view = root->FindScrollable(pointer.X, pointer.Y))
            view->SetScrollOffset(view->GetScrollOffset() - m_Context.Scale * kScrollStep * pointer.Wheel);
    }
    // A drag that began elsewhere only passes by.
    const bool isDragging = pointer.PrimaryDown || pointer.SecondaryDown || screen.m_Pressed.Get();
    if (m_Record.PointerMoved && !isDragging && screen.m_Hovered.Get() && screen.m_Hovered.Get() != screen.GetFocus()) {
        m_Context.ShowFocus = false;
        screen.MoveFocus(screen.m_Hovered.Get(), true);
    }

    if (pointer.PrimaryClicked && screen.m_Hovered.Get()) {
        m_Context.ShowFocus = false;
        screen.m_Pressed = screen.m_Hovered;
        screen.SetFocus(screen.m_Hovered.Get());
        Widget* widget = screen.m_Pressed.Get();
        if (!widget) return true;
        widget->PressAmount = 1;
        if (widget->TakesPointer()) widget->PointerDown(m_Context, pointer.X, pointer.Y);
        return true;
    }
    if (Widget* pressed = screen.m_Pressed.Get()) {
        if (pointer.PrimaryDown) {
            pressed->PressAmount = 1;
            pressed->PointerDrag(m_Context, pointer.X, pointer.Y);
        } else {
            screen.m_Pressed = {};
            if (pressed == screen.m_Hovered.Get() && !pressed->TakesPointer()) {
                pressed->Activate(m_Context);
                return true;
            }
        }
    }
    Widget* hovered = screen.m_Hovered.Get();
    if (!pointer.SecondaryClicked || !hovered || !hovered->OnSecondary) return false;
    const std::function<void()> action = hovered->OnSecondary;
    action();
    return true;
}

/// True when there was a step, whoever took it.
bool System::HandleStep(Screen& screen) {
    if (m_Record.Horizontal == 0 && m_Record.Vertical == 0) return false;
    m_Context.ShowFocus = true;
    Widget* focused = screen.GetFocus();
    if (!focused) {
        screen.EnsureFocus();
        return true;
    }
    if (m_Record.Horizontal != 0) {
        const WidgetPointer before = focused;
        if (focused->Step(m_Context, m_Record.Horizontal) || !before.Get()) return true;
    }

    // Up and down go through a whole list, with all that it hides, before they leave it.
    Widget* next = nullptr;
    if (Widget* list = m_Record.Vertical != 0 ? FindList(*focused) : nullptr) {
        next = FindNeighbour(focused->GetRect(), CollectPlaces(*list), 0, m_Record.Vertical);
        if (!next && ScrollOn(*list, m_Record.Vertical)) return true;
    }
    if (!next) {
        std::vector<Place> places = CollectPlaces(*screen.GetRoot());
        for (Place& place : places) place.Area = VisibleArea(*place.Target);
        next = FindNeighbour(VisibleArea(*focused), places, m_Record.Horizontal, m_Record.Vertical);
        if (m_Record.Vertical != 0 && ReadOn(screen, *focused, next)) return true;
        if (!next && m_Record.Vertical != 0) next = FindOtherEnd(places, m_Record.Vertical);
    }
    if (!next || next == focused) return true;
    m_Context.Sound("MenuTick");
    next->ScrollIntoView();
    screen.SetFocus(next);
    return true;
}

/// On the way from one widget to the next, up and down go through all that there is to read.
bool System::ReadOn(Screen& screen, const Widget& from, const Widget* next) {
    const bool isDown = m_Record.Vertical > 0;
    const Widget *above = isDown ? &from : next, *below = isDown ? next : &from;
    Widget* page = FindPage(*screen.GetRoot(), above ? above->GetRect().Bottom() : 0,
                            below ? below->GetRect().Y : m_Context.ViewHeight);
    return page && ScrollOn(*page, m_Record.Vertical);
}

bool System::ScrollOn(Widget& list, int direction) {
    const float before = list.GetScrollOffset();
    list.SetScrollOffset(before + m_Context.Scale * kScrollStep * static_cast<float>(direction));
    list.Arrange(m_Context, list.GetRect()); // no further than the content goes
    return std::abs(list.GetScrollOffset() - before) >= 1;
}

void System::HandleButtons(Screen& screen) {
    Widget* focused = screen.GetFocus();
    if (m_Record.Activate && focused) {
        m_Context.ShowFocus = true;
        focused->PressAmount = 1;
        focused->Activate(m_Context);
    } else if (m_Record.Clear && focused && focused->OnSecondary) {
        const std::function<void()> action = focused->OnSecondary;
        action();
    } else if (m_Record.Tab != 0 && screen.OnTabStep) {
        const std::function<void(int)> step = screen.OnTabStep;
        step(m_Record.Tab);
    }
}

} // namespace Engine::UI
