#pragma once

#include "Tools/IssueUpload.h"
#include "Tools/ProblemReport.h"

#include <array>
#include <functional>
#include <optional>
#include <string>

namespace Engine {

/// Lets the player describe a problem and saves what is needed to look into it, as one file that he sends himself.
/// After a run that ended badly it first asks whether he wants to report that.
class ProblemReporter {
public:
    enum class State : std::uint8_t { Closed, CrashPrompt, Form, Uploading, Done, Failed };

    /// The page to which reports go, and the program that makes issues of them; both may be empty.
    explicit ProblemReporter(std::string supportPage = {}, std::string uploadProgram = {});

    /// Opens the form, with a picture of the frame before it. Does nothing while a report is on its way.
    void Open(Renderer& renderer, int type = 0);
    void OpenCrashPrompt(PreviousSession session);
    bool IsOpen() const { return m_State != State::Closed; }
    State GetState() const { return m_State; }

    /// The window of the current state, once a frame. The settings are asked for when a report is saved.
    void Draw(Renderer& renderer, const FrameStats& stats, const std::function<JsonValue()>& settings);

private:
    void Begin(int type);
    void TakePicture(const Renderer& renderer);
    void DrawCrashPrompt();
    void DrawForm(Renderer& renderer, const std::function<JsonValue()>& settings);
    void DrawAttachments();
    void DrawUpload();
    void DrawResult();
    void Save(Renderer& renderer, const std::function<JsonValue()>& settings);
    void StartUpload();
    void Close() { m_State = State::Closed; }

    const std::string m_SupportPage, m_UploadProgram;
    State m_State = State::Closed;
    std::filesystem::path m_Folder, m_Zip;  ///< Without a path, there is no archive.
    std::optional<PreviousSession> m_Crash; ///< That the report is about.

    ProblemForm m_Form;
    std::array<char, 160> m_Title{};
    std::array<char, 4096> m_Description{};
    std::array<char, 2048> m_Steps{};
    bool m_IsNew = false;                   ///< The player hasn't got the title's field yet.
    bool m_AwaitsPicture = false;           ///< Of the program without the form.
    const char* m_WhyNoPicture = nullptr;   ///< Null when there is one.
    std::optional<JsonValue> m_Performance; ///< From before the form.

    IssueUpload m_Upload;
    std::string m_Address; ///< Of the issue that was made.
    std::string m_Message; ///< What came of it.
};

} // namespace Engine
