/*
 * Runs the dialogs with which a player reports a problem, as a small state machine drawn once a
 * frame. Open or OpenCrashPrompt starts it, Begin prepares a fresh folder and an empty form, and
 * Draw shows the window of the current state. Performance figures and the screenshot are taken
 * before the form appears, so that they show the game. Save then has the files written and zipped,
 * and the result window offers the file, the support page and, when an upload program is set, the
 * making of an issue. Closing changes just the state; the next report clears what the last one
 * left.
 */
#include "Tools/ProblemReporter.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "RHI/Device.h"
#include "Renderer/Renderer.h"
#include "Tools/ReportArchive.h"
#include "Tools/ThemedWindows.h"
#include "Tools/UserNameMask.h"

#include "Platform/Window/Clipboard.h"

#include <algorithm>

namespace Engine {

namespace {

// Upper end of the slider for earlier logs.
constexpr int kMostPreviousLogs = 5;
// Must stay one of the names that the report's collector deletes when screenshots are unticked,
// and keep its .png ending, which spares it when an earlier attempt is cleared away.
constexpr const char* kPictureName = "screenshot_ui.png";

/// Puts a text into an input field, as much as fits, without cutting a character.
template <std::size_t Size>
void Fill(std::array<char, Size>& field, std::string_view text) {
    // One byte stays free for the closing zero. If the first byte that doesn't fit continues a
    // UTF-8 character, the cut moves back to that character's start: "abéx" in a field of 4 starts
    // at length 3, finds the second byte of é there, and ends as "ab".
    std::size_t length = std::min(text.size(), Size - 1);
    while (length < text.size() && length > 0 && (static_cast<unsigned char>(text[length]) & 0xC0) == 0x80) --length;
    // Clears the whole field, which also supplies the closing zero.
    field.fill(0);
    std::copy_n(text.begin(), length, field.begin());
}

// Draws a label with a field below it over the full width; more than one line makes it a
// multi-line field.
template <std::size_t Size>
void DrawField(const char* label, const char* id, std::array<char, Size>& field, int lines) {
    Text(label);
    ImGui::SetNextItemWidth(-1);
    // What the field held before this frame's input. ImGui puts back the text from when editing
    // began if Esc is pressed, and this copy undoes that.
    const std::array<char, Size> typed = field;
    if (lines > 1)
        ImGui::InputTextMultiline(id, field.data(), Size,
                                  {-1, ImGui::GetTextLineHeight() * (static_cast<float>(lines) + 0.8f)});
    else
        ImGui::InputText(id, field.data(), Size);
    // Esc leaves the field. It would also bring back what stood there before.
    if (ImGui::IsItemDeactivated() && ImGui::IsKeyPressed(ImGui::GetKeyIndex(ImGuiKey_Escape), false)) field = typed;
}

// OpenWithSystem is used for folders as well, so the button for an address appears only if it
// starts like a web page.
bool IsWebAddress(const std::string& text) {
    return text.starts_with("https://") || text.starts_with("http://");
}

void DrawAddress(const std::string& address) {
    if (IsWebAddress(address) && ChoiceButton("Open in browser")) Platform::OpenWithSystem(address);
}

} // namespace

ProblemReporter::ProblemReporter(std::string supportPage, std::string uploadProgram)
    : m_SupportPage(std::move(supportPage)), m_UploadProgram(std::move(uploadProgram)) {}

// Just remembers the session and asks; the folder and the form are made once the player agrees.
void ProblemReporter::OpenCrashPrompt(PreviousSession session) {
    m_Crash = std::move(session);
    m_State = State::CrashPrompt;
}

void ProblemReporter::Open(Renderer& renderer, int type) {
    // A running upload still needs its folder and state, which Begin would replace.
    if (m_State == State::Uploading) return;
    // A report opened by hand isn't about the crash, even if the prompt for one was showing.
    m_Crash.reset();
    Begin(type);
    // Must follow Begin, which picks and creates the folder that the picture goes into.
    renderer.RequestScreenshot(m_Folder / kPictureName, true);
    m_AwaitsPicture = true;
}

// Leaves m_Crash alone, because a crash report calls this while it still needs the session.
void ProblemReporter::Begin(int type) {
    // Each report gets a folder named after the local time.
    m_Folder = GetReportsFolder() / "Issues" / FormatLocalTime(true);
    std::error_code ignored; // saving tells when nothing can be written there
    std::filesystem::create_directories(m_Folder, ignored);
    // The other choices return to the defaults of ProblemForm.
    m_Form = {.Type = type};
    m_Title.fill(0);
    m_Description.fill(0);
    m_Steps.fill(0);
    m_Message.clear();
    // Makes Draw measure anew for this report.
    m_Performance.reset();
    m_IsNew = true;
    m_State = State::Form;
    Log(LogLevel::Info, LogCategory::UI, "Report a problem opened ({})",
        kProblemTypes.at(static_cast<std::size_t>(type)).Name);
}

void ProblemReporter::TakePicture(const Renderer& renderer) {
    m_AwaitsPicture = false;
    std::error_code ignored;
    // The file itself tells whether the screenshot worked. Its presence also sets the tick box, so
    // a report without a picture doesn't claim one.
    m_Form.Screenshots = std::filesystem::exists(m_Folder / kPictureName, ignored);
    // The reason doubles as the label of the disabled tick box, so it must read as one.
    m_WhyNoPicture = m_Form.Screenshots                      ? nullptr
                     : renderer.GetSettings().Post.HdrOutput ? "Screenshots (none while HDR output is on)"
                                                             : "Screenshots (none could be saved)";
}

void ProblemReporter::Draw(Renderer& renderer, const FrameStats& stats, const std::function<JsonValue()>& settings) {
    switch (m_State) {
    case State::Closed:
        return;
    case State::CrashPrompt:
        return DrawCrashPrompt();
    case State::Form:
        // The figures and the picture show the game, not this form.
        if (!m_Performance)
            m_Performance = DescribePerformance(stats,
                                                {renderer.GetStatistics(), renderer.GetMemoryStatistics(),
                                                 renderer.QueryVideoMemory(), renderer.IsVsyncPaced()},
                                                renderer.GpuPassTimings());
        // Until the picture is finished nothing is drawn, which keeps the form out of it.
        // TakePicture clears the flag, so the form can show in this same frame.
        if (m_AwaitsPicture && !renderer.IsScreenshotPending()) TakePicture(renderer);
        if (!m_AwaitsPicture) DrawForm(renderer, settings);
        return;
    case State::Uploading:
        return DrawUpload();
    case State::Done:
    case State::Failed:
        return DrawResult();
    }
}

// ---- After a run that ended badly ----

void ProblemReporter::DrawCrashPrompt() {
    // This state is entered only from OpenCrashPrompt, so m_Crash is set here.
    BeginDialog("Previous session##CrashPrompt", 560);
    WrappedText(ImGui::GetStyleColorVec4(ImGuiCol_Text),
                fmt::format("The last session (started {}) {}:", m_Crash->StartTime,
                            m_Crash->Crashed ? "crashed" : "didn't end cleanly"));
    WrappedText({1, 0.7f, 0.45f, 1}, m_Crash->Reason);
    WrappedText(ImGui::GetStyleColorVec4(ImGuiCol_Text),
                fmt::format("Report it? Its log{} will be saved with the report, for you to send. Nothing is sent from "
                            "the game.",
                            m_Crash->CrashDump.empty() ? "" : " and crash dump"));
    ImGui::Spacing();
    if (ChoiceButton("Report it")) {
        // The reason goes into texts that leave with the report, so it is masked first; the prompt
        // above shows it unmasked to the player himself.
        const std::string reason = UserNameMask().Apply(m_Crash->Reason);
        // Picks Crash or Bug from kProblemTypes. It has to come before the fields are filled, as
        // it empties them.
        Begin(m_Crash->Crashed ? 1 : 0);
        // The title field would hold 159 bytes; the detour through this array cuts the reason to
        // 100, again at a whole character. The full reason goes into the description.
        std::array<char, 101> title;
        Fill(title, reason);
        Fill(m_Title, title.data());
        Fill(m_Description,
             fmt::format("The previous session (started {}) ended unexpectedly.\nReason: {}\n\nWhat I was doing: ",
                         m_Crash->StartTime, reason));
    }
    // Applies to the item drawn last, so it must stay right after the "Report it" button.
    ImGui::SetItemDefaultFocus();
    ImGui::SameLine();
    if (DismissButton("Not now")) {
        Log(LogLevel::Info, LogCategory::UI, "Crash report for the previous session dismissed");
        Close();
    }
    ImGui::End();
}

// ---- The form ----

void ProblemReporter::DrawForm(Renderer& renderer, const std::function<JsonValue()>& settings) {
    BeginDialog("Report a problem##Report", 760);
    // Read before the fields are drawn: Esc ends the editing while a field is drawn, and a later
    // check would no longer see it in that frame. It decides below which kind of button Cancel is.
    const bool isEditing = ImGui::IsAnyItemActive() || ImGui::IsPopupOpen("", ImGuiPopupFlags_AnyPopup);
    DrawField("Title", "##title", m_Title, 1);
    // A window that just appeared doesn't always take the first request.
    m_IsNew = m_IsNew && !ImGui::IsItemActive();
    // -1 means the item before, the title's field. The request is repeated each frame until the
    // field has become active.
    if (m_IsNew) ImGui::SetKeyboardFocusHere(-1);
    Text("Type");
    ImGui::SetNextItemWidth(Scaled(260));
    // Writes the index straight into the form. The callback sees indices below the size passed at
    // the end, so it needs no range check.
    ImGui::Combo(
        "##type", &m_Form.Type,
        [](void*, int index, const char** name) {
            *name = kProblemTypes[static_cast<std::size_t>(index)].Name;
            return true;
        },
        nullptr, static_cast<int>(kProblemTypes.size()));
    DrawField("What happened", "##description", m_Description, 5);
    DrawField("Steps to reproduce", "##steps", m_Steps, 3);
    DrawAttachments();

    WrappedText(kDimText, "Save report puts these files in a report.zip for you to send to the developers. Nothing is "
                          "sent from the game.");
    if (!m_Message.empty()) WrappedText(kWarningText, m_Message);
    // The first byte is zero exactly when the field is empty.
    const bool hasTitle = m_Title[0] != 0;
    ImGui::BeginDisabled(!hasTitle);
    if (ChoiceButton("Save report")) Save(renderer, settings);
    ImGui::EndDisabled();
    ImGui::SameLine();
    if (isEditing ? ChoiceButton("Cancel") : DismissButton("Cancel")) {
        Log(LogLevel::Info, LogCategory::UI, "Report a problem cancelled");
        Close();
    }
    if (!hasTitle) {
        ImGui::SameLine();
        Text(kDimText, "(needs a title)");
    }
    ImGui::End();
}

void ProblemReporter::DrawAttachments() {
    // Where the right-hand column begins, measured from the window's left edge.
    const float column = Scaled(440);
    SeparatorText("Attach");
    ImGui::Checkbox("This session's log", &m_Form.SessionLog);
    ImGui::SameLine(column);
    ImGui::SetNextItemWidth(-1);
    // The clamp also holds for a number typed in after Ctrl+click, so the count stays within 0 to
    // 5.
    ImGui::SliderInt("##previous", &m_Form.PreviousLogs, 0, kMostPreviousLogs, "Previous logs: %d",
                     ImGuiSliderFlags_AlwaysClamp);
    // No picture is asked for when reporting a crash, so this box is left out there, and "System
    // info" then begins its own row. The box for the crashed session's files follows at the end.
    if (!m_Crash) {
        ImGui::BeginDisabled(m_WhyNoPicture != nullptr);
        ImGui::Checkbox(m_WhyNoPicture ? m_WhyNoPicture : "Screenshots", &m_Form.Screenshots);
        ImGui::EndDisabled();
        ImGui::SameLine(column);
    }
    ImGui::Checkbox("System info", &m_Form.SystemInfo);
    ImGui::Checkbox("Settings, key bindings and the latest save", &m_Form.SettingsAndSave);
    ImGui::SameLine(column);
    ImGui::Checkbox("Performance snapshot", &m_Form.Performance);
    if (m_Crash)
        ImGui::Checkbox(m_Crash->CrashDump.empty() ? "The crashed session's log"
                                                   : "The crashed session's log and crash dump",
                        &m_Form.CrashFiles);
}

// Runs from the form, which Draw shows only after filling m_Performance, so that value can be read
// without a check. The settings are fetched at this moment and not when the form opened.
void ProblemReporter::Save(Renderer& renderer, const std::function<JsonValue()>& settings) {
    m_Form.Title = m_Title.data();
    m_Form.Description = m_Description.data();
    m_Form.Steps = m_Steps.data();
    const ProblemFacts facts{renderer.GetDevice().GetInfo(), settings(), *m_Performance, m_Crash};
    // A report that can't be written leaves the player his text.
    if (!SaveProblemReport(m_Folder, m_Form, facts, &m_Message)) return;

    m_State = State::Done;
    m_Address.clear();
    std::string error;
    // The archive lies in the folder that it packs; WriteReportZip leaves it out of itself.
    m_Zip = m_Folder / "report.zip";
    if (!WriteReportZip(m_Folder, m_Zip, &error)) {
        // With an empty path the result window shows the folder instead, where the loose files
        // are.
        m_Zip.clear();
        m_State = State::Failed;
        m_Message = fmt::format("The report's files were saved, but not the zip: {}", error);
        return;
    }
    m_Message = m_SupportPage.empty()
                    ? "Your report is saved as report.zip (below). Please send it to the developers with a short note. "
                      "Nothing was sent from the game."
                    : "Your report is saved as report.zip (below). To send it, open the support page and attach the "
                      "file to a new report. Nothing was sent from the game.";
    Log(LogLevel::Info, LogCategory::UI, "Problem report saved for sending: {}", ToUtf8(m_Zip));
}

// ---- What came of it ----

void ProblemReporter::StartUpload() {
    // Passes the folder and not the zip. If the program can't be started, the result window offers
    // to try again.
    if (m_Upload.Start(m_UploadProgram, m_Folder)) {
        m_State = State::Uploading;
    } else {
        m_State = State::Failed;
        m_Message = fmt::format("Can't start {}", m_UploadProgram);
    }
}

void ProblemReporter::DrawUpload() {
    // Empty while the upload runs. Once there is a result, its window is drawn in the same frame,
    // so no frame goes by without one.
    if (std::optional<IssueUpload::Result> result = m_Upload.Poll()) {
        m_State = result->IsCreated ? State::Done : State::Failed;
        m_Message = std::move(result->Text);
        m_Address = std::move(result->Address);
        return DrawResult();
    }
    constexpr std::string_view kDots = "...";
    const float seconds = m_Upload.GetSeconds();
    BeginDialog("Report a problem##Uploading", 520);
    // Goes through 0 to 3 dots, three steps a second: at 1.0 s it is 3 % 4, three dots; at 1.4 s 4
    // % 4, none.
    Text(fmt::format("Creating the issue and uploading the files{}",
                     kDots.substr(0, static_cast<std::size_t>(seconds * 3) % (kDots.size() + 1))));
    Text(kDimText, fmt::format("{:.0f} s", seconds));
    ImGui::End();
}

void ProblemReporter::DrawResult() {
    BeginDialog("Report a problem##Result", 640);
    WrappedText(m_State == State::Failed ? kWarningText : ImGui::GetStyleColorVec4(ImGuiCol_Text), m_Message);
    // Both branches are members, so this refers to one of them without a copy.
    const std::filesystem::path& file = m_Zip.empty() ? m_Folder : m_Zip;
    WrappedText(kDimText, ToUtf8(file));
    // Once an issue exists its address takes the place of the support page.
    if (!m_Address.empty()) {
        WrappedText(kDimText, m_Address);
        DrawAddress(m_Address);
    } else if (!m_SupportPage.empty()) {
        WrappedText(kDimText, "Support page: " + m_SupportPage);
        DrawAddress(m_SupportPage);
    }

    ImGui::Spacing();
    if (ChoiceButton("Open folder")) Platform::OpenWithSystem(ToUtf8(m_Folder));
    ImGui::SameLine();
    if (ChoiceButton("Copy the file's path")) Platform::SetClipboardText(ToUtf8(file));
    // Offered only while no address is known, so an issue that was made with one isn't made twice.
    if (!m_UploadProgram.empty() && m_Address.empty()) {
        ImGui::SameLine();
        if (ChoiceButton(m_State == State::Failed ? "Retry" : "Create an issue")) StartUpload();
    }
    ImGui::SameLine();
    if (DismissButton("Close")) Close();
    ImGui::End();
}

} // namespace Engine
