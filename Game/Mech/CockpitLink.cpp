/*
 * Holds the game's one CockpitLink, made on the first call.
 */
#include "Mech/CockpitLink.h"

CockpitLink& GetCockpitLink() {
    static CockpitLink link;
    return link;
}
