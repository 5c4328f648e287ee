/*
 * Declares the entry of the faction suite and the sections it calls, so that they can be defined
 * in more than one source file. Sections take the Checker that counts their failures, and those
 * that need the factions get the loaded book as const.
 */
#pragma once

#include "Checks/CheckDispatcher.h"
#include "Checks/Checker.h"

// A forward declaration is enough, as the book is only passed by reference.
class FactionBook;

/// Factions, their relations and who fights whom; then what makes a neutral faction fight.
int RunFactionChecks(const CheckRun& run);

// The suite's sections.
void CheckFactionBook(Checker& checker, const FactionBook& book, std::span<const MechClass> classes);
void CheckDefaultTable(Checker& checker, const FactionBook& book);
void CheckMissionSides(Checker& checker);
void CheckFactionTags(Checker& checker);

// These four put mechs into play, so they also need a class to build them from.
void CheckOldMaps(Checker& checker, const FactionBook& book, const MechClass& mechClass);
void CheckDoctrine(Checker& checker, const FactionBook& book, const MechClass& mechClass);
void CheckFactionPaint(Checker& checker, const FactionBook& book, const MechClass& mechClass);
void CheckThreeWay(Checker& checker, const FactionBook& book, const MechClass& mechClass);

void CheckProvocation(Checker& checker, const FactionBook& book);
void CheckPeaceCourse(Checker& checker);
void CheckLiveProvocation(Checker& checker, const FactionBook& book, const MechClass& mechClass);
