/*
 * Picks one upscaler per frame and adds the pass that brings the scene to the picture's size, or
 * smooths edges at the same size. LoadModules fills the list of entries, the built-in ones first
 * and then those from libraries. Each frame, Choose comes first, then ChooseJitter, then
 * AddPasses, because each relies on the choice or the jitter stored before it. A module that fails
 * is marked, and the next Choose falls back to a built-in upscaler. AddPasses also settles the
 * sharpening that the final pass reads.
 */
#include "Renderer/UpscalePasses.h"

#include "Core/Files.h"
#include "Core/Log.h"
#include "Core/Paths.h"
#include "Renderer/PipelineQueue.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace Engine {

namespace {

constexpr D3D12_RESOURCE_STATES kShaderRead = D3D12_RESOURCE_STATE_ALL_SHADER_RESOURCE;

// Given to modules as their log callback. Levels of 2 and above are errors, 1 is a warning, and
// everything below is information; a null text is logged as an empty one.
void LogFromModule(std::int32_t level, const char* text) {
    const LogLevel severity = level >= 2 ? LogLevel::Error : level == 1 ? LogLevel::Warn : LogLevel::Info;
    Log(severity, LogCategory::Renderer, "Upscaler module: {}", text ? text : "");
}

} // namespace

// ---- Modules -----------------------------------------------------------------------------------------------------

void UpscalePasses::LoadModules() {
    // Clearing the modules destroys their instances and closes their libraries. The entries start
    // again from the built-in ones, so that entry 2 + i keeps belonging to module i.
    m_Upscalers.Modules.clear();
    m_Upscalers.Entries = BuiltInUpscalers();
    const std::filesystem::path folder = GetExecutableFolder() / "Upscalers";
    std::vector<std::filesystem::path> files;
    // Walking the folder can throw. The list then stays empty and the engine goes on with the
    // built-in upscalers.
    try {
        files = ListUpscalerModuleFiles(folder);
    } catch (const std::filesystem::filesystem_error& error) {
        Log(LogLevel::Warn, LogCategory::Renderer, "Upscaler modules not listed: {}", error.what());
    }
    for (const std::filesystem::path& file : files) AddModule(file);

    std::string names;
    for (const UpscalerEntry& entry : m_Upscalers.Entries) names += (names.empty() ? "" : ", ") + entry.Id;
    const std::size_t count = m_Upscalers.Modules.size();
    Log(LogLevel::Info, LogCategory::Renderer, "Upscalers: {} ({} module{} from {})", names, count,
        count == 1 ? "" : "s", ToUtf8(folder));
}

// Takes a module into the lists only if it loads, has an Id of its own and creates an instance.
// Otherwise it logs the reason, and leaving the function unloads the library through the module's
// destructor.
void UpscalePasses::AddModule(const std::filesystem::path& file) {
    std::string reason;
    std::unique_ptr<UpscalerModule> module = LoadUpscalerModule(file, reason);
    if (module) {
        const UpscalerEntry& entry = module->Entry;
        const auto isSame = [&](const UpscalerEntry& other) { return other.Id == entry.Id; };
        // Choices are made by Id, so of two modules with the same one the first file stays. The
        // built-in names can't clash here, as loading already refuses them.
        if (std::any_of(m_Upscalers.Entries.begin(), m_Upscalers.Entries.end(), isSame)) {
            reason = fmt::format("another module is called '{}'", entry.Id);
        } else {
            UpscalerInterface::CreateArgs arguments;
            arguments.Device = m_Context.Device();
            arguments.Log = LogFromModule;
            module->Instance = module->Api->Create(&arguments);
            if (!module->Instance) reason = fmt::format("'{}' failed to create its instance", entry.Id);
        }
    }
    // An empty reason is the sign of success for all the steps above.
    if (!reason.empty()) {
        Log(LogLevel::Warn, LogCategory::Renderer, "Upscaler module {} not used: {}", ToUtf8(file.filename()), reason);
        return;
    }
    const UpscalerEntry& entry = module->Entry;
    Log(LogLevel::Info, LogCategory::Renderer, "Upscaler module {}: '{}' ({}), render scales {:.0f}-{:.0f}%{}{}{}",
        ToUtf8(file.filename()), entry.Id, entry.DisplayName, 100 * entry.MinScale, 100 * entry.MaxScale,
        entry.Temporal ? ", temporal" : ", spatial", entry.AntiAliasesAtNative ? ", anti-aliases at 100%" : "",
        entry.SharpensItself ? ", sharpens itself" : "");
    // Both lists grow together; an entry without its module would shift every later index. The
    // reference stays valid through the move, since only the pointer moves and not the module.
    m_Upscalers.Entries.push_back(entry);
    m_Upscalers.Modules.push_back(std::move(module));
}

// Plain TAA and the temporal upscaler are one shader file compiled twice, the second time with
// TAA_UPSCALER defined.
void UpscalePasses::CreatePipelines(PipelineQueue& queue) {
    const auto add = [&](ComPtr<ID3D12PipelineState>& pipeline, const char* name, const char* file,
                         std::vector<RHI::ShaderDefine> defines = {}) {
        queue.Add(pipeline, ComputePipelineDesc{name,
                                                {file, "CSMain", "cs_5_1", std::move(defines)},
                                                m_Context.PassRootSignature.Get()});
    };
    add(m_Taa, "TAA PSO", "Post/Taa.hlsl");
    add(m_TemporalUpscale, "Temporal Upscaler PSO", "Post/Taa.hlsl", {{"TAA_UPSCALER", "1"}});
    add(m_SpatialUpscale, "Spatial Upscaler PSO", "Post/SpatialUpscale.hlsl");
}

// ---- The frame's upscaler ----------------------------------------------------------------------------------------

void UpscalePasses::Choose(bool postEnabled) {
    const RenderSettings& post = m_Context.Settings.Post;
    // With dynamic resolution active this stays true even while both sizes happen to match.
    m_Upscalers.Upscaling = m_Context.Targets.Output != m_Context.Targets.Render || m_DynamicResolution.Active;
    UpscalerChoice& choice = m_Upscalers.Choice;
    // With post effects off the choice stays empty, and AddPasses returns the scene's colour
    // untouched.
    choice = {};
    if (postEnabled) {
        // Not of the sizes, which are whole and even: half of 854 pixels would count as less than half.
        const float scale = static_cast<float>(m_DynamicResolution.Percent) / 100;
        const auto select = [&](const std::string& requested) {
            return SelectUpscaler(m_Upscalers.Entries, requested, post.Taa, m_Upscalers.Upscaling, scale);
        };
        choice = select(post.Upscaler);
        // Failures are found after the choice, in AddPasses or while recording, so they count from
        // the next frame on. Asking for "temporal" still gives the spatial upscaler if the scene
        // is scaled and TAA is off.
        if (const UpscalerModule* module = m_Upscalers.ChosenModule(); module && module->Failed) {
            choice = select("temporal");
            // Replaces whatever reason the second choice gave, so that the log names the module
            // that failed.
            choice.Reason = fmt::format("'{}' failed", module->Entry.Id);
        }
    }

    // Index may lie one past the last entry when nothing is in use, so InUse has to be tested
    // first.
    const std::string id = choice.InUse ? m_Upscalers.Entries[choice.Index].Id : "";
    // Only a change of these three is logged. The sizes aren't among them, or dynamic resolution
    // could write a line for each new size. LastLogged starts without a value, so the first choice
    // is logged in any case.
    std::string state = fmt::format("{}\n{}\n{}", id, m_Upscalers.Upscaling, choice.Reason);
    if (m_Upscalers.LastLogged == state) return;
    m_Upscalers.LastLogged = std::move(state);
    std::string description = "none (native size, TAA off)";
    if (choice.InUse) {
        description = m_Upscalers.Entries[choice.Index].DisplayName + " ";
        if (m_Upscalers.Upscaling)
            description +=
                fmt::format("from {}x{} to {}x{}{}", m_Context.Targets.Render.Width, m_Context.Targets.Render.Height,
                            m_Context.Targets.Output.Width, m_Context.Targets.Output.Height,
                            m_DynamicResolution.Active ? " (dynamic resolution)" : "");
        else
            description += "at native size (anti-aliasing)";
    }
    if (!choice.Reason.empty())
        Log(LogLevel::Warn, LogCategory::Renderer, "Upscaler '{}' not used ({}): {} instead", post.Upscaler,
            choice.Reason, description);
    else
        Log(LogLevel::Info, LogCategory::Renderer, "Upscaler: {}", description);
}

// The result is also kept for DescribeFrame, which tells a module the offset the scene was drawn
// with. It is zero without a temporal upscaler.
DirectX::XMFLOAT2 UpscalePasses::ChooseJitter(std::uint32_t frame) {
    m_Jitter = {};
    if (!m_Upscalers.IsTemporal()) return m_Jitter;
    const float scale =
        static_cast<float>(m_Context.Targets.Render.Width) / static_cast<float>(m_Context.Targets.Output.Width);
    // The built-in sequence takes the inverse scale: a scene at half the picture's width passes 2.
    m_Jitter = TemporalJitter(frame, 1 / scale);
    if (const UpscalerModule* module = m_Upscalers.ChosenModule(); module && module->Api->Jitter) {
        float x = 0, y = 0;
        module->Api->Jitter(module->Instance, frame, scale, &x, &y);
        // A module's own offset replaces the built-in one only if both numbers are finite, and is
        // held within half a pixel on each axis.
        if (std::isfinite(x) && std::isfinite(y)) m_Jitter = {std::clamp(x, -0.5f, 0.5f), std::clamp(y, -0.5f, 0.5f)};
    }
    return m_Jitter;
}

/// From the scene's size to the picture's, or smoother edges at the same size. Also settles how much the final pass
/// sharpens what this blurs.
Target UpscalePasses::AddPasses(FrameContext& frame) {
    // Must be reset before the early return below, or the final pass would sharpen by an earlier
    // frame's amount.
    m_SharpenAmount = 0;
    const Target normalDepth = m_Context.CurrentNormalDepth();
    const bool particles = m_Context.Statistics.ParticlesDrawn > 0, cameraCut = m_Context.View.HistoryReset;
    const UpscalerChoice& choice = m_Upscalers.Choice;
    if (!choice.InUse) {
        // The chain of history pictures breaks here, so the next TAA frame must not blend with
        // what is left in the targets.
        m_Context.History.HasTaa = false;
        return Target::SceneColor;
    }
    const RenderSettings& settings = m_Context.Settings.Post;
    // The two history targets swap roles each frame: frame 6 writes the first and reads the
    // second, frame 7 the reverse. The spatial upscaler and the modules write to the same output.
    const Target output = Target::TaaHistory0 + (m_Context.FrameNumber & 1),
                 history = Target::TaaHistory0 + (~m_Context.FrameNumber & 1);
    const PostPass spatial{"Spatial upscale", m_SpatialUpscale.Get(), {Target::SceneColor}, {output}};
    bool sharpensItself = false;

    if (choice.Index == Upscalers::kTemporal) {
        // Besides a camera cut, any frame without the built-in TAA leads to a reset, because it
        // clears HasTaa.
        const std::uint32_t reset = !m_Context.History.HasTaa || cameraCut;
        PostPass pass{"TAA", m_Taa.Get(), {Target::SceneColor, Target::Motion, normalDepth, history}, {output}};
        pass.Constants[0] = reset;
        // The constants are whole 32-bit words, so the float's bits are passed on unchanged; a
        // normal conversion would cut 0.5 to 0.
        pass.Constants[2] = std::bit_cast<std::uint32_t>(m_Context.View.BackdropChange);
        // A thread takes all rows of the result that lie on eight of the scene.
        pass.Columns = (m_Context.Targets.Output.Width + 7) / 8;
        // A 1280x720 scene in a 1920x1080 picture gives 240 columns and 90 rows.
        pass.Rows = (m_Context.Targets.Render.Height + 7) / 8;
        const bool testDepth = m_Context.History.HasDepth && !cameraCut;
        // None is pushed in place of a missing target, so that the reads after it keep their
        // positions.
        pass.Reads.push_back(testDepth ? m_Context.PreviousNormalDepth() : Target::None);
        // Constants[1] holds flags: 2 for a usable previous depth, and 1, added below, for
        // particles.
        pass.Constants[1] = testDepth ? 2 : 0;
        // Compares the real sizes rather than Upscaling, so dynamic resolution at full size runs
        // plain TAA.
        if (m_Context.Targets.Render != m_Context.Targets.Output && !settings.PlainTaaWhenUpscaling) {
            pass.Name = "Temporal upscale";
            pass.Pipeline = m_TemporalUpscale.Get();
            pass.Reads.push_back(particles ? Target::Particles : Target::None);
            pass.Constants[1] |= particles ? 1 : 0;
        }
        m_Context.AddPostPass(frame, pass);
        m_Context.History.HasTaa = true;
    } else {
        m_Context.History.HasTaa = false;
        // The order of the test matters: the spatial upscaler's index is below kFirstModule, and
        // subtracting would wrap around.
        const bool module = choice.Index >= Upscalers::kFirstModule &&
                            AddModulePass(choice.Index - Upscalers::kFirstModule, normalDepth, m_Context.Shared.Depth,
                                          particles, cameraCut, output);
        sharpensItself = module && m_Upscalers.Entries[choice.Index].SharpensItself;
        // Serves both the chosen spatial upscaler and a module that couldn't be resized, so the
        // output is still written in that frame.
        if (!module) m_Context.AddPostPass(frame, spatial);
    }

    // A module that sharpens itself gets the strength through its frame record instead; doing both
    // would sharpen twice.
    if (settings.Sharpen && !sharpensItself) {
        const float scale = m_Upscalers.Upscaling && !settings.PlainTaaWhenUpscaling
                                ? static_cast<float>(m_Context.Targets.Render.Width) /
                                      static_cast<float>(m_Context.Targets.Output.Width)
                                : 1;
        m_SharpenAmount = std::clamp(settings.SharpenStrength, 0.0f, 1.0f);
        // Smaller scenes get up to 0.15 more: strength 0.5 at half size gives 0.5 + 0.3 * 0.5 =
        // 0.65. A strength of zero stays zero.
        if (m_SharpenAmount > 0 && scale < 1)
            m_SharpenAmount = std::min(1.0f, m_SharpenAmount + 0.3f * (1 - std::clamp(scale, 0.5f, 1.0f)));
    }
    return output;
}

bool UpscalePasses::AddModulePass(std::uint32_t index, Target normalDepth, std::uint32_t depth, bool particles,
                                  bool cameraCut, Target output) {
    UpscalerModule& module = *m_Upscalers.Modules[index];
    // The allocated size, not the rendered one, so a scene that changes size within its textures
    // doesn't resize the module.
    const RenderSize input = m_Context.Targets.Allocated;
    // A gap in the frames means the module's history is out of date. The signed 64-bit subtraction
    // gives -1 for frame 0 instead of wrapping.
    bool reset = cameraCut || module.LastFrame != std::int64_t{m_Context.FrameNumber} - 1;
    if (input != RenderSize{module.InputWidth, module.InputHeight} ||
        m_Context.Targets.Output != RenderSize{module.OutputWidth, module.OutputHeight}) {
        // Frames still in flight may use the resources that Resize replaces. A module that was
        // never used has none there to wait for.
        if (module.LastFrame >= 0) m_Context.WaitForGpu();
        if (!module.Instance || !module.Api->Resize(module.Instance, input.Width, input.Height,
                                                    m_Context.Targets.Output.Width, m_Context.Targets.Output.Height)) {
            module.Failed = true;
            Log(LogLevel::Warn, LogCategory::Renderer,
                "Upscaler module '{}' failed to resize to {}x{} -> {}x{}: not used again", module.Entry.Id, input.Width,
                input.Height, m_Context.Targets.Output.Width, m_Context.Targets.Output.Height);
            return false;
        }
        // Stored only after success, as these sizes decide whether the next frame resizes.
        module.InputWidth = input.Width;
        module.InputHeight = input.Height;
        module.OutputWidth = m_Context.Targets.Output.Width;
        module.OutputHeight = m_Context.Targets.Output.Height;
        reset = true;
    }
    // Reset is optional for modules, and the frame record carries the same flag.
    if (reset && module.Api->Reset) module.Api->Reset(module.Instance);
    module.LastFrame = m_Context.FrameNumber;

    const Target color = Target::SceneColor, particleTarget = particles ? Target::Particles : Target::None;
    // The lambda runs after this method has returned, so it copies the locals. The module is held
    // by reference, and its PassName by pointer; both live on the heap behind a unique_ptr and
    // stay in place.
    m_Context.Graph
        .AddPass(
            module.PassName.c_str(),
            [=, this, &module](ID3D12GraphicsCommandList4* list) {
                if (module.Failed) return;
                const UpscalerInterface::FrameRecord record =
                    DescribeFrame(normalDepth, particleTarget, cameraCut, reset, output);
                if (!module.Instance || !module.Api->Record(module.Instance, list, &record)) {
                    // The pass is already in the graph by now, so the replacement comes only with
                    // the next Choose.
                    module.Failed = true;
                    Log(LogLevel::Warn, LogCategory::Renderer,
                        "Upscaler module '{}' failed to record a frame: not used again", module.Entry.Id);
                }
                m_Context.Heaps.Bound = nullptr; // The module may have bound its own.
            },
            RenderGraph::Timed)
        .Use(m_Context.GraphOf(color), kShaderRead, RenderGraph::Read)
        .Use(depth, kShaderRead, RenderGraph::Read)
        .Use(m_Context.GraphOf(normalDepth), kShaderRead, RenderGraph::Read)
        .Use(m_Context.GraphOf(Target::Motion), kShaderRead, RenderGraph::Read)
        .Use(m_Context.GraphOf(particleTarget), kShaderRead, RenderGraph::Read)
        .Use(m_Context.GraphOf(Target::Exposure), kShaderRead, RenderGraph::Read)
        .Use(m_Context.GraphOf(output), D3D12_RESOURCE_STATE_UNORDERED_ACCESS, RenderGraph::Write);
    // Says only that the pass was added; recording it can still fail.
    return true;
}

// Gathers what a module gets for one frame. The states named here must match those AddModulePass
// declares to the graph, because the module relies on them for its own barriers.
UpscalerInterface::FrameRecord UpscalePasses::DescribeFrame(Target normalDepth, Target particles, bool cameraCut,
                                                            bool reset, Target output) {
    const auto describe = [this](Target target, std::uint32_t state = kShaderRead) {
        // An empty resource tells the module that there is none, as in frames without particles.
        if (target == Target::None) return UpscalerInterface::FrameResource{};
        return UpscalerInterface::FrameResource{m_Context.GetTarget(target).Resource, state,
                                                static_cast<std::uint32_t>(GetTargetInfo(target).Format)};
    };
    // After a cut no earlier picture relates to this one, so the current size stands in for the
    // previous.
    const RenderSize previous = cameraCut ? m_Context.Targets.Render : m_Context.Targets.PreviousRender;
    UpscalerInterface::FrameRecord record;
    record.Frame = m_Context.FrameNumber;
    record.RenderWidth = m_Context.Targets.Render.Width;
    record.RenderHeight = m_Context.Targets.Render.Height;
    // The textures' full size; the scene fills only RenderWidth by RenderHeight of it.
    record.InputWidth = m_Context.Targets.Allocated.Width;
    record.InputHeight = m_Context.Targets.Allocated.Height;
    record.PreviousRenderWidth = previous.Width;
    record.PreviousRenderHeight = previous.Height;
    record.OutputWidth = m_Context.Targets.Output.Width;
    record.OutputHeight = m_Context.Targets.Output.Height;
    record.JitterX = m_Jitter.x;
    record.JitterY = m_Jitter.y;
    record.Exposure = m_Context.History.Exposure[0];
    record.Near = m_Context.View.Near;
    record.Far = m_Context.View.Far;
    record.FieldOfView = m_Context.View.FieldOfView;
    record.DeltaTime = m_Context.View.DeltaTime;
    record.ResetHistory = reset;
    record.Sharpness =
        m_Context.Settings.Post.Sharpen ? std::clamp(m_Context.Settings.Post.SharpenStrength, 0.0f, 1.0f) : 0;
    record.Color = describe(Target::SceneColor);
    // Depth is no Target, so its resource and format are given by hand.
    record.Depth = {m_Context.Targets.Depth.Texture.Get(), kShaderRead, DXGI_FORMAT_R32_FLOAT};
    record.NormalDepth = describe(normalDepth);
    record.Motion = describe(Target::Motion);
    record.Particles = describe(particles);
    record.ExposureTexture = describe(Target::Exposure);
    record.Output = describe(output, D3D12_RESOURCE_STATE_UNORDERED_ACCESS);
    return record;
}

} // namespace Engine
