#include "Bodies/MechBody.h"

#include "Bodies/BodyParts.h"

#include "Mech/Hatch.h"
#include "Mech/MechState.h"

namespace {

using namespace MechSection;
using BodyBuilder = void (*)(const MechState&, GreyboxParts&, const BodyDrawOptions&);

BodyBuilder BuilderFor(std::string_view className) {
    if (className == "Paragon") return BuildParagonGreybox;
    if (className == "Warden") return BuildWardenGreybox;
    if (className == "Bulwark") return BuildBulwarkGreybox;
    if (className == "Cyclops") return BuildCyclopsGreybox;
    return BuildStandardBody;
}

} // namespace

void BuildGreybox(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options) {
    const std::size_t first = parts.size();
    BuilderFor(mech.Class.Name)(mech, parts, options);
    for (std::size_t i = first; i < parts.size(); ++i) parts[i].VisibleToCamera = options.Visible;
}

void BuildGreyboxWithHatch(const MechState& mech, GreyboxParts& parts, const BodyDrawOptions& options) {
    BuildGreybox(mech, parts, options);
    HatchHullParts(mech, parts, options.Visible);
}
