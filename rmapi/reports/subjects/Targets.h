// Reads the targets of a Fibre Channel port with their LUNs, and the ports of its loop.
#pragma once

#include "RmDiag.h"
#include "RmScsi.h"
#include "rmapi/reports/subjects/Identity.h"

namespace report {

Text formatWwnIfKnown(Value value);

inline constexpr Field sTargetInfo[] = {
    {"TargetPortWWN", MEMBER(RM_FcpScsiEntry, PortWWN), formattedBy(formatWwnIfKnown), "PortWWN"},
    {"NodeWWN", MEMBER(RM_FcpScsiEntry, NodeWWN), formattedBy(formatWwnIfKnown)},
    {"FCId", MEMBER(RM_FcpScsiEntry, FcId), {"%0X", {{-2, NOT_AVAILABLE}}}},
    {"SCSIBusNumber", MEMBER(RM_FcpScsiEntry, ScsiBusNumber), DECIMAL_IF_KNOWN},
    {"SCSITargetNumber", MEMBER(RM_FcpScsiEntry, ScsiTargetNumber), DECIMAL_IF_KNOWN},
};
inline constexpr Fields targetPortWwn{sTargetInfo, "TargetPortWWN"};
inline constexpr View TargtInfoHeader = {adapterName, portWwn, sTargetInfo};

inline constexpr Field sLunInfo[] = {
    // The two numbers are the offset and the size of the text in the reply to the SCSI command INQUIRY.
    {"VendorName", {size_t(8), 8}},
    {"ProductName", {size_t(16), 16}},
    {"Revision", {size_t(32), 4}},
    {"FcpLun"},
    {"ScsiOsLun"},
    {"OSDeviceName", LunOSDeviceName},
    {"LunCapacity", {}, TEXT, "Capacity"},
    {"BlockSize"},
};
inline constexpr View LunInfoHeader = {adapterName, portWwn, targetPortWwn, sLunInfo};

inline constexpr Field sLoopMapEntry[] = {
    {"AL_PA", MEMBER(RM_LOOPMAP_ENTRY, alpa), {"%02X"}},
    {"Description",
     MEMBER(RM_LOOPMAP_ENTRY, kind),
     {"Unknown", {{RM_LOOPMAP_THIS_PORT, "Local Adapter"}, {RM_LOOPMAP_OTHER_PORT, "Not Local Adapter"}}}},
};

// These functions format the size of a LUN, such as "1.00 GB", from the replies to SCSI commands (NA if the size is
// unknown) or from attributes. They change to the next unit at slightly different sizes.
std::string formatLunSizeWithUnit(const LunCapacity& capacity);
std::string formatCapacity(uint64_t lastBlock, uint32_t blockLength);

void HBAINFO_GetTargetMapping(_FCPORT& port, _HOSTINFO& host);
void HBAINFO_GetLoopMap(_FCPORT& port, _HOSTINFO& host);

}  // namespace report
