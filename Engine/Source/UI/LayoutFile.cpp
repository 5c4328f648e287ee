/*
 * Builds a screen's widget tree from a JSON layout file. LoadLayoutFile reads and checks the
 * document, ParseWidget turns the root object into a widget and calls itself for the children, and
 * the Read functions each copy one group of fields. Unknown fields and child types are collected
 * as text but don't stop the load; an unreadable or invalid file, a failed version check or an
 * unusable root does. The tree reaches the screen last, so a failed load leaves the old one in
 * place.
 */
#include "UI/LayoutFile.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "UI/Screen.h"
#include "UI/Widgets.h"

#include <algorithm>

namespace Engine::UI {

namespace {

// Serves only to report unknown fields, so a field that a Read function learns has to be added
// here too. The list holds for all types: "aspect" on a panel passes without a word, though
// nothing reads it there. "comment" is for the layout's author and isn't read.
constexpr std::string_view kKnownKeys[] = {"type",
                                           "id",
                                           "class",
                                           "visible",
                                           "enabled",
                                           "focusable",
                                           "opacity",
                                           "width",
                                           "height",
                                           "widthPercent",
                                           "heightPercent",
                                           "minWidth",
                                           "minHeight",
                                           "maxWidth",
                                           "maxHeight",
                                           "maxWidthPercent",
                                           "maxHeightPercent",
                                           "grow",
                                           "shrink",
                                           "margin",
                                           "padding",
                                           "anchor",
                                           "pivot",
                                           "offset",
                                           "fill",
                                           "alignSelf",
                                           "direction",
                                           "gap",
                                           "align",
                                           "justify",
                                           "columns",
                                           "scroll",
                                           "clip",
                                           "wrapChildren",
                                           "children",
                                           "text",
                                           "wrap",
                                           "textAlign",
                                           "label",
                                           "labelWidth",
                                           "aspect",
                                           "comment"};

template <typename Type>
std::unique_ptr<Widget> Make() {
    return std::make_unique<Type>();
}
// For types that differ only in their Kind and need no class of their own.
template <WidgetKind Kind>
std::unique_ptr<Widget> MakePlain() {
    return std::make_unique<Widget>(Kind);
}

using Maker = std::unique_ptr<Widget> (*)();
// Plain function pointers let the table be constant. The names are matched exactly, including
// case.
constexpr std::pair<std::string_view, Maker> kTypes[] = {
    {"panel", MakePlain<WidgetKind::Panel>},
    {"stack", MakePlain<WidgetKind::Stack>},
    {"grid", MakePlain<WidgetKind::Grid>},
    {"spacer", MakePlain<WidgetKind::Spacer>},
    {"text", Make<TextWidget>},
    {"image", Make<ImageWidget>},
    {"button", Make<ButtonWidget>},
    {"checkbox", Make<CheckboxWidget>},
    {"slider", Make<SliderWidget>},
    {"choice", Make<ChoiceWidget>},
    {"progress", Make<ProgressWidget>},
    {"separator", Make<SeparatorWidget>},
    {"custom", Make<CustomWidget>},
};

void ReadPoint(const JsonValue& object, const char* key, Point& point) {
    const JsonValue* value = object.Find(key);
    // Anything but two elements leaves the point as it was.
    if (value && value->AsArray().size() == 2) point = {value->AsArray()[0].AsFloat(), value->AsArray()[1].AsFloat()};
}

// Returns whether a known name was given; otherwise align is left alone, so that callers keep
// their default.
bool ReadAlign(const JsonValue& object, const char* key, Align& align) {
    constexpr std::pair<std::string_view, Align> kNames[] = {
        {"start", Align::Start}, {"center", Align::Centre}, {"end", Align::End}, {"stretch", Align::Stretch}};
    const JsonValue* value = object.Find(key);
    if (!value) return false;
    const auto name =
        std::ranges::find(kNames, std::string_view(value->AsString()), [](const auto& entry) { return entry.first; });
    if (name == std::end(kNames)) return false;
    align = name->second;
    return true;
}

void ReadSize(const JsonValue& object, Widget& widget) {
    GetJsonFloat(object, "width", widget.Width);
    GetJsonFloat(object, "height", widget.Height);
    GetJsonFloat(object, "widthPercent", widget.WidthPercent);
    GetJsonFloat(object, "heightPercent", widget.HeightPercent);
    GetJsonFloat(object, "minWidth", widget.MinWidth);
    GetJsonFloat(object, "minHeight", widget.MinHeight);
    GetJsonFloat(object, "maxWidth", widget.MaxWidth);
    GetJsonFloat(object, "maxHeight", widget.MaxHeight);
    GetJsonFloat(object, "maxWidthPercent", widget.MaxWidthPercent);
    GetJsonFloat(object, "maxHeightPercent", widget.MaxHeightPercent);
    GetJsonFloat(object, "grow", widget.Grow);
    JsonGetBool(object, "shrink", widget.Shrink);
    if (const JsonValue* margin = object.Find("margin")) ReadInsets(*margin, widget.Margin);
    // Read into a local first, so that the widget's padding is replaced only if reading succeeds.
    Insets padding;
    if (const JsonValue* value = object.Find("padding"); value && ReadInsets(*value, padding)) widget.Padding = padding;
}

void ReadPlace(const JsonValue& object, Widget& widget) {
    ReadPoint(object, "anchor", widget.Anchor);
    // The pivot follows the anchor unless the file sets it: an anchor of [1, 1] alone gives the
    // pivot [1, 1] as well. This has to stand between the two reads, or it would miss the file's
    // anchor or overwrite its pivot.
    widget.Pivot = widget.Anchor;
    ReadPoint(object, "pivot", widget.Pivot);
    ReadPoint(object, "offset", widget.Offset);
    JsonGetBool(object, "fill", widget.Fill);
    Align align = Align::Stretch;
    if (ReadAlign(object, "alignSelf", align)) widget.AlignSelf = align;
}

void ReadContainer(const JsonValue& object, Widget& widget) {
    std::string direction;
    GetJsonString(object, "direction", direction);
    // Set in any case, so a missing or unknown direction means vertical, whatever the widget began
    // with.
    widget.Horizontal = direction == "horizontal";
    GetJsonFloat(object, "gap", widget.Gap);
    ReadAlign(object, "align", widget.Align);
    ReadAlign(object, "justify", widget.Justify);
    JsonGetInt(object, "columns", widget.Columns);
    // Zero or a negative number from the file becomes one column.
    widget.Columns = std::max(1, widget.Columns);
    JsonGetBool(object, "wrapChildren", widget.WrapChildren);
    JsonGetBool(object, "clip", widget.Clip);
    JsonGetBool(object, "scroll", widget.Scroll);
    const JsonValue* shrink = object.Find("shrink");
    // Scrolling turns shrinking on unless the file decides it with a bool: "shrink": false, which
    // ReadSize has read, is kept, while a number there counts as absent.
    if (widget.Scroll && !(shrink && shrink->IsBool())) widget.Shrink = true;
}

void ReadContent(const JsonValue& object, Widget& widget) {
    if (auto* text = dynamic_cast<TextWidget*>(&widget)) {
        GetJsonString(object, "text", text->Text);
        JsonGetBool(object, "wrap", text->Wrap);
        if (const JsonValue* align = object.Find("textAlign"); align && align->IsString()) {
            text->Alignment = align->AsString() == "center"  ? TextAlign::Centre
                              : align->AsString() == "right" ? TextAlign::Right
                                                             : TextAlign::Left;
        }
    } else if (auto* row = dynamic_cast<RowWidget*>(&widget)) {
        GetJsonString(object, "label", row->Label);
        // The file gives a percentage, the widget keeps a share: 30 becomes 0.3. Starting from the
        // present share keeps it when the field is missing.
        float percent = row->LabelShare * 100;
        GetJsonFloat(object, "labelWidth", percent);
        row->LabelShare = std::clamp(percent / 100, 0.0f, 1.0f);
    } else if (auto* progress = dynamic_cast<ProgressWidget*>(&widget)) {
        GetJsonString(object, "label", progress->Label);
    } else if (auto* image = dynamic_cast<ImageWidget*>(&widget)) {
        GetJsonFloat(object, "aspect", image->Aspect);
    }
}

// Appends, so that one string gathers the problems of the whole tree. Callers that don't want them
// pass null.
void Report(std::string* error, const std::string& problem) {
    if (!error) return;
    if (!error->empty()) *error += "; ";
    *error += problem;
}

} // namespace

std::unique_ptr<Widget> CreateWidget(std::string_view type) {
    const auto entry = std::ranges::find(kTypes, type, [](const auto& known) { return known.first; });
    return entry == std::end(kTypes) ? nullptr : entry->second();
}

// Returns null only for an unknown type, which drops the widget with its children; its siblings
// are still read. The error text can be filled even when a widget is returned, so callers have to
// test the pointer.
std::unique_ptr<Widget> ParseWidget(const JsonValue& value, std::string* error) {
    std::string type = "panel";
    GetJsonString(value, "type", type);
    std::unique_ptr<Widget> widget = CreateWidget(type);
    if (!widget) {
        Report(error, fmt::format("unknown widget type '{}'", type));
        return nullptr;
    }
    for (const auto& [key, member] : value.AsObject())
        if (std::ranges::find(kKnownKeys, std::string_view(key)) == std::end(kKnownKeys))
            Report(error, fmt::format("unknown field '{}' on a {}", key, type));

    GetJsonString(value, "id", widget->Id);
    GetJsonString(value, "class", widget->StyleClass);
    JsonGetBool(value, "visible", widget->Visible);
    JsonGetBool(value, "enabled", widget->Enabled);
    JsonGetBool(value, "focusable", widget->Focusable);
    GetJsonFloat(value, "opacity", widget->Opacity);
    ReadSize(value, *widget);
    ReadPlace(value, *widget);
    ReadContainer(value, *widget);
    ReadContent(value, *widget);
    const bool hasSize = value.Find("grow") || value.Find("width") || value.Find("height");
    // Only the presence of a field counts: a spacer with "grow": 0 stays at 0, while one with just
    // a "minWidth" still gets 1.
    if (widget->Kind == WidgetKind::Spacer && !hasSize) widget->Grow = 1;

    if (const JsonValue* children = value.Find("children")) {
        for (const JsonValue& child : children->AsArray())
            if (std::unique_ptr<Widget> parsed = ParseWidget(child, error)) widget->AddChild(std::move(parsed));
    }
    return widget;
}

bool LoadLayoutFile(Screen& screen, const std::filesystem::path& path, std::string* error) {
    screen.m_Path = path;
    std::error_code ignored;
    // Taken before reading, so that a file written in between carries a newer time than the one
    // kept. Path and time are set even if the load then fails, and the error code keeps a missing
    // file from throwing.
    screen.m_FileTime = std::filesystem::last_write_time(path, ignored);

    const std::string name = ToUtf8(path);
    const auto fail = [error](std::string message) {
        if (error) *error = std::move(message);
        return false;
    };
    const std::optional<std::string> text = ReadFile(path);
    if (!text) return fail("can't read " + name);
    std::string problem;
    const std::optional<JsonValue> document = JsonValue::Parse(*text, &problem);
    if (!document || !CheckJsonVersion(*document, "layout file", 1, &problem).Ok) return fail(name + ": " + problem);

    const JsonValue* root = document->Find("root");
    std::string problems;
    std::unique_ptr<Widget> tree = root ? ParseWidget(*root, &problems) : nullptr;
    if (!tree) return fail(name + ": " + (root ? problems : "no \"root\" widget"));
    // What ParseWidget collected goes only to the log here; the caller's error stays untouched on
    // success.
    if (!problems.empty()) Log(LogLevel::Warn, LogCategory::UI, "Layout {}: {}", name, problems);
    screen.SetRoot(std::move(tree));
    return true;
}

} // namespace Engine::UI
