// Data centre bridging as the management service knows it, by the tag of a port's configuration node.
//
// Flags are MalState. In what is written, MAL_UNCHANGED leaves a flag, a bitmap or a bandwidth as it is, and a flag
// that is none of the three is 21; what was written before it stays. A read leaves alone what it does not fill.
#pragma once

#include "rmapi/cna/mal/MalRows.h"

constexpr uint32_t MAL_PRIORITY_GROUPS = 8;
constexpr uint32_t MAL_MAX_APP_TLVS = 15;

// What the administrator wants of a feature.
struct MalDcbAdminFlags {
    int32_t Willing;
    int32_t Advertise;
    int32_t Enabled;
};

// What has become of it with the link partner.
struct MalDcbOperationalFlags {
    int32_t Willing;  // never filled; as the next
    int32_t Advertise;
    int32_t Synced;
    int32_t Error;
    int32_t OperationalMode;
};

// ---- LLDP and DCBX

struct MalLldpProps {
    int32_t TxState;
    int32_t RxState;
    int32_t PortDescriptionTLV;
    int32_t SystemDescriptionTLV;
    int32_t SystemNameTLV;
    int32_t SystemCapabilitiesTLV;
};

struct MalDcbxPortVars {
    int32_t OperatingVersion;  // not written; as the next
    int32_t MaxVersion;
    int32_t DCBXMode;  // 1 CEE, 0 CIN
    int32_t DCBXState;
};

RM_API RM_STATUS MAL_GetLldpProperties(int32_t port, MalLldpProps* lldp);
RM_API RM_STATUS MAL_SetLldpProperties(int32_t port, const MalLldpProps* lldp);
RM_API RM_STATUS MAL_GetDcbxPortVars(int32_t port, MalDcbxPortVars* dcbx);
RM_API RM_STATUS MAL_SetDcbxPortVars(int32_t port, const MalDcbxPortVars* dcbx);

// ---- Flow control by priority

struct MalPriorityFlowProps {
    struct {
        MalDcbAdminFlags flags;
        int32_t PriorityBitMap;
    } admin;
    struct {
        MalDcbOperationalFlags flags;
        int32_t PriorityBitMap;  // -1 when the read does not get so far
    } operational;
};

RM_API RM_STATUS MAL_GetTags_PFC(int32_t port, int32_t* admin, int32_t* operational);
RM_API RM_STATUS MAL_GetPfcProperties(int32_t port, MalPriorityFlowProps* pfc);
RM_API RM_STATUS MAL_SetPfcProperties(int32_t port, const MalPriorityFlowProps* pfc);

// ---- Priority groups

struct MalPgEntry {
    int32_t id;  // never filled
    int32_t PriorityMembership;
    int32_t Bandwidth;  // percent
};

template <typename Flags>
struct MalPgSettings {
    MalPgEntry groups[MAL_PRIORITY_GROUPS];
    Flags flags;
    int32_t NumPGSupported;
    int32_t PG15PriorityMembership;  // 0 on a port without that group
};
using MalPgAdminProps = MalPgSettings<MalDcbAdminFlags>;

struct MalPgProps {
    MalPgAdminProps admin;
    MalPgSettings<MalDcbOperationalFlags> operational;
};
static_assert(sizeof(MalPgProps) == 60 * 4);

RM_API RM_STATUS MAL_GetTags_PGSettings(int32_t port, int32_t* admin, int32_t* operational);
RM_API RM_STATUS MAL_GetPGProperties(int32_t port, MalPgProps* groups);
RM_API RM_STATUS MAL_SetPGProperties(int32_t port, const MalPgAdminProps* groups);  // the flags
// Both write memberships and bandwidths, one group after the other.
RM_API RM_STATUS MAL_SetPGPriorities(int32_t port, const MalPgAdminProps* groups);
RM_API RM_STATUS MAL_SetPGBandwidths(int32_t port, const MalPgAdminProps* groups);

// ---- Congestion notification

struct MalQcnProps {
    struct {
        int32_t Advertise;
        int32_t Enabled;
        int32_t CNPVBitMap;
        int32_t ReadyBitMap;  // never filled
        int32_t Willing;
    } admin;
    struct {
        int32_t Advertise;
        int32_t Enabled;
        int32_t Error;
        int32_t CNPVBitMap;
        int32_t ReadyBitMap;
        int32_t Willing;
    } peer;
    struct {
        int32_t Error;
        int32_t OperationalMode;
        int32_t CNPVBitMap;
        int32_t ReadyBitMap;
        int32_t Synced;
    } operational;
};

RM_API RM_STATUS MAL_GetTags_QCN(int32_t port, int32_t* admin, int32_t* operational, int32_t* peer);
RM_API RM_STATUS MAL_GetQCNProperties(int32_t port, MalQcnProps* qcn);
RM_API RM_STATUS MAL_SetQCNProperties(int32_t port, const MalQcnProps* qcn);  // the flags

// ---- Applications

struct MalAppTlvEntry {
    int32_t ProtocolSelector;
    int32_t ProtocolID;
    int32_t PriorityBitMap;
    int32_t OUI;  // not sent
};
using MalAppTlvAdd = MalAppTlvEntry;

struct MalAppTlvProps {
    struct {
        MalDcbAdminFlags flags;
        MalAppTlvEntry entries[MAL_MAX_APP_TLVS];
    } admin;
    struct {
        MalDcbOperationalFlags flags;
        MalAppTlvEntry entries[MAL_MAX_APP_TLVS];
    } operational;
};
static_assert(sizeof(MalAppTlvProps) == 128 * 4);

RM_API RM_STATUS MAL_GetAppTlvProperties(int32_t port, MalAppTlvProps* applications);
RM_API RM_STATUS MAL_SetAppTlvProperties(int32_t port, const MalAppTlvProps* applications);  // the flags
RM_API RM_STATUS MAL_AddAppTlv(int32_t port, const MalAppTlvAdd* application);
RM_API RM_STATUS MAL_DelAppTlv(int32_t port);  // all of them; 114: one is left
RM_API RM_STATUS MAL_GetTlvProperties();       // 2; as the next
RM_API RM_STATUS MAL_SetTlvProperties();
