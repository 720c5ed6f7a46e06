#include "rmapi/cna/dcb/DcbTraces.h"

#include "rmapi/cna/LogLine.h"

// False when nothing is to be logged.
static bool begin(const char* title, RM_STATUS status)
{
    if (!tracing(TRACE_DETAIL))
        return false;
    logLine("***%s***", title);
    logLine("Status=%d", status);
    return true;
}

static void logNumbers(std::initializer_list<MalFlag> numbers, const char* sign = "=")
{
    for (const MalFlag& number : numbers)
        logLine("%s%s%d", number.name, sign, number.value);
}

static constexpr char ADMIN[] = "Admin\n=====\nAdvertise", OPERATIONAL[] = "Operational\n===========\nAdvertise";

void printMALLLDP(const char* title, RM_STATUS status, const MalLldpProps* lldp)
{
    if (begin(title, status))
        logNumbers({ROWS(lldp, TxState, RxState, PortDescriptionTLV, SystemCapabilitiesTLV, SystemDescriptionTLV,
                         SystemNameTLV)});
}

void printMALDCBX(const char* title, RM_STATUS status, const MalDcbxPortVars* dcbx)
{
    if (begin(title, status))
        logNumbers({ROWS(dcbx, DCBXMode, DCBXState, MaxVersion, OperatingVersion)});
}

void printMALPFC(const char* title, RM_STATUS status, const MalPriorityFlowProps* pfc)
{
    if (!begin(title, status))
        return;
    const MalDcbAdminFlags* wishes = &pfc->admin.flags;
    logNumbers({{ADMIN, wishes->Advertise}, ROWS(wishes, Enabled)});
    logLine("PriorityBitMap=0x%X", pfc->admin.PriorityBitMap);
    logNumbers({ROWS(wishes, Willing)});

    const MalDcbOperationalFlags* outcome = &pfc->operational.flags;
    logNumbers({{OPERATIONAL, outcome->Advertise}, {"Enabled", outcome->OperationalMode}});
    logLine("PriorityBitMap=0x%X", pfc->operational.PriorityBitMap);
    logNumbers({ROWS(outcome, Willing, Error, Synced)});
}

void printMALQCN(const char* title, RM_STATUS status, const MalQcnProps* qcn)
{
    if (!begin(title, status))
        return;
    logNumbers({{ADMIN, qcn->admin.Advertise}, ROWS(&qcn->admin, Enabled)});
    logLine("CNPVBitMap=0x%X", qcn->admin.CNPVBitMap);
    logLine("ReadyBitMap=0x%X", qcn->admin.ReadyBitMap);
    logNumbers({ROWS(&qcn->admin, Willing)});
}

// ---- Groups and applications

static void logFlags(const MalDcbAdminFlags& flags)
{
    logNumbers({{ADMIN, flags.Advertise}, ROWS(&flags, Enabled, Willing)}, " = ");
}

static void logFlags(const MalDcbOperationalFlags& flags)
{
    logNumbers(
        {{OPERATIONAL, flags.Advertise}, {"Enabled", flags.OperationalMode}, ROWS(&flags, Willing, Error, Synced)},
        " = ");
}

template <typename Half>
static void logGroups(const Half& half)
{
    logFlags(half.flags);
    for (uint32_t i = 0; i < MAL_PRIORITY_GROUPS; ++i) {
        logLine("PG %d\n=====\nBandwidth = %d", i, half.groups[i].Bandwidth);
        logLine("PG ID = %d", half.groups[i].id);
        logLine("PriorityMembership = 0x%X", half.groups[i].PriorityMembership);
    }
}

void printMALGetProp(const char* title, RM_STATUS status, const MalPgProps* groups)
{
    if (!begin(title, status))
        return;
    logGroups(groups->admin);
    logGroups(groups->operational);
}

void printMALSetProp(const char* title, RM_STATUS status, const MalPgAdminProps* groups)
{
    if (begin(title, status))
        logGroups(*groups);
}

template <typename Half>
static void logFirstApplication(const Half& half)
{
    const MalAppTlvEntry* first = half.entries;
    logFlags(half.flags);
    logLine("Entry %d\n========\nOUI = %d", 0, first->OUI);
    logLine("PriorityBitMap = 0x%X", first->PriorityBitMap);
    logNumbers({ROWS(first, ProtocolID, ProtocolSelector)}, " = ");
}

void printMALTLVProp(const char* title, RM_STATUS status, const MalAppTlvProps* applications)
{
    if (!begin(title, status))
        return;
    logFirstApplication(applications->admin);
    logFirstApplication(applications->operational);
}
