#include "rmapi/cna/dcb/DcbTraces.h"

#include "rmapi/cna/LogLine.h"

// Logs the title and the status. If TRACE_DETAIL is not enabled, logs nothing and returns false. The caller then does
// not log the record either.
static bool logHeadingIfTracing(const char* title, RM_STATUS status)
{
    if (!isTracing(TRACE_DETAIL))
        return false;
    logLine("***%s***", title);
    logLine("Status=%d", status);
    return true;
}

static void logNumbers(std::initializer_list<MalFlag> numbers, const char* separator = "=")
{
    for (const MalFlag& number : numbers)
        logLine("%s%s%d", number.name, separator, number.value);
}

static constexpr char ADMIN_HEADING[] = "Admin\n=====", OPERATIONAL_HEADING[] = "Operational\n===========";
// The operational settings have the flag OperationalMode in place of the administrator's flag Enabled. The log uses the
// name "Enabled" for both flags.
static constexpr char OPERATIONAL_MODE_LABEL[] = "Enabled";

// Logs a heading and the flag "Advertise", which is the first flag below it. One entry of the log contains both.
static void logHeadingAndAdvertiseFlag(const char* heading, int32_t advertise, const char* separator = "=")
{
    logLine("%s\nAdvertise%s%d", heading, separator, advertise);
}

void printMALLLDP(const char* title, RM_STATUS status, const MalLldpProps* lldp)
{
    if (logHeadingIfTracing(title, status))
        logNumbers({MEMBERS(lldp, TxState, RxState, PortDescriptionTLV, SystemCapabilitiesTLV, SystemDescriptionTLV,
                            SystemNameTLV)});
}

void printMALDCBX(const char* title, RM_STATUS status, const MalDcbxPortVars* dcbx)
{
    if (logHeadingIfTracing(title, status))
        logNumbers({MEMBERS(dcbx, DCBXMode, DCBXState, MaxVersion, OperatingVersion)});
}

// Writes the settings of a port for priority flow control (PFC) to the log.
void printMALPFC(const char* title, RM_STATUS status, const MalPriorityFlowProps* pfc)
{
    if (!logHeadingIfTracing(title, status))
        return;
    const MalDcbAdminFlags* adminFlags = &pfc->admin.flags;
    logHeadingAndAdvertiseFlag(ADMIN_HEADING, adminFlags->Advertise);
    logNumbers({MEMBERS(adminFlags, Enabled)});
    logLine("PriorityBitMap=0x%X", pfc->admin.PriorityBitMap);
    logNumbers({MEMBERS(adminFlags, Willing)});

    const MalDcbOperationalFlags* operationalFlags = &pfc->operational.flags;
    logHeadingAndAdvertiseFlag(OPERATIONAL_HEADING, operationalFlags->Advertise);
    logNumbers({{OPERATIONAL_MODE_LABEL, operationalFlags->OperationalMode}});
    logLine("PriorityBitMap=0x%X", pfc->operational.PriorityBitMap);
    logNumbers({MEMBERS(operationalFlags, Willing, Error, Synced)});
}

// Writes the settings of the administrator for congestion notification (QCN) to the log, but not the operational ones.
void printMALQCN(const char* title, RM_STATUS status, const MalQcnProps* qcn)
{
    if (!logHeadingIfTracing(title, status))
        return;
    logHeadingAndAdvertiseFlag(ADMIN_HEADING, qcn->admin.Advertise);
    logNumbers({MEMBERS(&qcn->admin, Enabled)});
    logLine("CNPVBitMap=0x%X", qcn->admin.CNPVBitMap);
    logLine("ReadyBitMap=0x%X", qcn->admin.ReadyBitMap);
    logNumbers({MEMBERS(&qcn->admin, Willing)});
}

// ---- Groups and applications

static void logDcbFlags(const MalDcbAdminFlags& flags)
{
    logHeadingAndAdvertiseFlag(ADMIN_HEADING, flags.Advertise, " = ");
    logNumbers({MEMBERS(&flags, Enabled, Willing)}, " = ");
}

static void logDcbFlags(const MalDcbOperationalFlags& flags)
{
    logHeadingAndAdvertiseFlag(OPERATIONAL_HEADING, flags.Advertise, " = ");
    logNumbers({{OPERATIONAL_MODE_LABEL, flags.OperationalMode}, MEMBERS(&flags, Willing, Error, Synced)}, " = ");
}

template <typename Settings>
static void logDcbFlagsAndPriorityGroups(const Settings& settings)
{
    logDcbFlags(settings.flags);
    for (uint32_t i = 0; i < MAL_PRIORITY_GROUPS; ++i) {
        logLine("PG %d\n=====\nBandwidth = %d", i, settings.groups[i].Bandwidth);
        logLine("PG ID = %d", settings.groups[i].id);
        logLine("PriorityMembership = 0x%X", settings.groups[i].PriorityMembership);
    }
}

// Logs the priority groups that have been read from a port.
void printMALGetProp(const char* title, RM_STATUS status, const MalPgProps* groups)
{
    if (!logHeadingIfTracing(title, status))
        return;
    logDcbFlagsAndPriorityGroups(groups->admin);
    logDcbFlagsAndPriorityGroups(groups->operational);
}

// Logs the priority groups that are written to a port.
void printMALSetProp(const char* title, RM_STATUS status, const MalPgAdminProps* groups)
{
    if (logHeadingIfTracing(title, status))
        logDcbFlagsAndPriorityGroups(*groups);
}

// Logs the flags of the settings, and the first application as an example.
template <typename Settings>
static void logDcbFlagsAndFirstApplication(const Settings& settings)
{
    const MalAppTlvEntry* first = settings.entries;
    logDcbFlags(settings.flags);
    logLine("Entry %d\n========\nOUI = %d", 0, first->OUI);
    logLine("PriorityBitMap = 0x%X", first->PriorityBitMap);
    logNumbers({MEMBERS(first, ProtocolID, ProtocolSelector)}, " = ");
}

// Writes the flags for the applications of a port, and the first application, to the log.
void printMALTLVProp(const char* title, RM_STATUS status, const MalAppTlvProps* applications)
{
    if (!logHeadingIfTracing(title, status))
        return;
    logDcbFlagsAndFirstApplication(applications->admin);
    logDcbFlagsAndFirstApplication(applications->operational);
}
