/*
 * Picks a mech's body builder by class name and, on request, adds the hatch. Both steps append to
 * a list that may already hold parts, so each remembers its length beforehand and changes only
 * what was added since.
 */
#include "Bodies/MechBody.h"

#include "Bodies/BodyParts.h"
#include "Bodies/CyclopsLegs.h"

#include "Mech/Hatch.h"
#include "Mech/MechState.h"

using namespace DirectX;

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
    const bool cyclops = mech.Class.Name == "Cyclops";
    const float armour = cyclops ? 0.27f : 0.1f; // before the opening, in units
    const std::size_t first = parts.size();
    HatchHullParts(mech, parts, options.Visible, armour * CockpitScale(mech));
    // A shut hatch adds no parts, so the lean need not be worked out.
    if (!cyclops || first == parts.size()) return;

    // Its hull leans into its walk, the cabin doesn't.
    const XMMATRIX lean = XMMatrixInverse(nullptr, CockpitCabinTransform(mech)) * CyclopsLegPose(mech).Torso;
    // The inverse takes a part out of the cabin's frame and the torso's pose sets it into the
    // leaning hull; with row vectors the left factor acts first.
    for (std::size_t i = first; i < parts.size(); ++i)
        XMStoreFloat4x4(&parts[i].World, XMLoadFloat4x4(&parts[i].World) * lean);
}
