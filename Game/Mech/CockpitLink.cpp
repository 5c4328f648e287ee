#include "Mech/CockpitLink.h"

CockpitLink& GetCockpitLink() {
    static CockpitLink link;
    return link;
}

const CockpitSight& CockpitSightFor(std::string_view unit) {
    if (const CockpitLink& link = GetCockpitLink(); link.Sight) return link.Sight(unit);

    // The named designs carry their pilot in the torso, but for the Bulwark.
    static const CockpitSight head;
    static const CockpitSight centerTorso{.Section = MechSection::CenterTorso};
    return unit == "Cyclops" || unit == "Warden" || unit == "Paragon" ? centerTorso : head;
}
