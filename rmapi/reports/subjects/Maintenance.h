// Reads the driver parameters of a port, the programs in its flash, and its names (WWNs).
#pragma once

#include "RmDiag.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

// ---- Driver parameters

inline constexpr Fields parameterValues = Fields(LABELLED).repeatedForEach(List::driverParameters);
inline constexpr View DriverParametersHeader = {adapterName, portWwn, installedDriverType.as("DriverType"),
                                                parameterValues};

void HBAINFO_GetDriverParams(_FCPORT& port, _HOSTINFO& host);

// ---- Flash

Text formatTextWithoutUnprintableCharacters(Value value);
Text formatFlashProgramId(Value value);

inline constexpr Format FLASH_ADDRESS = {"0x%08X"};

inline constexpr Field FlashContentsEntry[] = {
    {"Id"},
    {"ProgramType", MEMBER(RM_FLASHLOADLIST_ENTRY, type), formattedBy(formatTextWithoutUnprintableCharacters)},
    {"Revision", MEMBER(RM_FLASHLOADLIST_ENTRY, revision), formattedBy(formatTextWithoutUnprintableCharacters)},
    {"Description", MEMBER(RM_FLASHLOADLIST_ENTRY, description), formattedBy(formatTextWithoutUnprintableCharacters)},
    {"ProgramID", MEMBER(RM_FLASHLOADLIST_ENTRY, programId), formattedBy(formatFlashProgramId)},
    {"StartAddress", MEMBER(RM_FLASHLOADLIST_ENTRY, words[2]), FLASH_ADDRESS},
    {"Length", MEMBER(RM_FLASHLOADLIST_ENTRY, words[3]), DECIMAL},
    {"Next", MEMBER(RM_FLASHLOADLIST_ENTRY, words[0]), FLASH_ADDRESS},
    {"Previous", MEMBER(RM_FLASHLOADLIST_ENTRY, words[1]), FLASH_ADDRESS},
    {"WakeupParameter", MEMBER(RM_FLASHLOADLIST_ENTRY, isWakeupImage), YES_UPPER},
};
inline constexpr View FlashContentsHeader = {
    adapterName, portWwn, {FlashContentsEntry, "ProgramType", "WakeupParameter"}};

void HBAINFO_GetWakeupParameters(_FCPORT& port, _HOSTINFO& host);

// ---- Names

inline constexpr Field sWWNN[] = {
    {"CurrentWWNN"},         {"CurrentWWPN"},     {"PendingWWNN"},     {"PendingWWPN"},  {"FactoryDefaultsWWNN"},
    {"FactoryDefaultsWWPN"}, {"NonVolatileWWNN"}, {"NonVolatileWWPN"}, {"VolatileWWNN"}, {"VolatileWWPN"},
};
inline constexpr View WWNHeader = {adapterName, portWwn, sWWNN};

// Returns false if the host runs version 1 of the management software, which could not change names.
bool supportsWwnManagement(const Record& port);

void HBAINFO_ReadWWN(_FCPORT& port, _HOSTINFO& host);

}  // namespace report
