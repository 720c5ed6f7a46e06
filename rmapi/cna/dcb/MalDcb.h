// Reads and writes the settings for data centre bridging (DCB) in the management service. `port` is the tag of a port's
// configuration node.
//
// All flags are values of MalState. A flag, bitmap or bandwidth with the value MAL_UNCHANGED is not written. After a
// failure, earlier writes are not rolled back.
#pragma once

#include "rmapi/cna/mal/MalRows.h"

constexpr uint32_t MAL_PRIORITY_GROUPS = 8;
constexpr uint32_t MAL_MAX_APP_TLVS = 15;

// The flags of a feature that the administrator has set.
struct MalDcbAdminFlags {
    int32_t Willing;
    int32_t Advertise;
    int32_t Enabled;
};

// The flags of a feature that result from the negotiation with the link partner.
struct MalDcbOperationalFlags {
    int32_t Willing;    // never filled
    int32_t Advertise;  // never filled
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
    int32_t OperatingVersion;  // read-only
    int32_t MaxVersion;        // read-only
    int32_t DCBXMode;          // the version of the DCBX protocol: 1 is CEE, and 0 is CIN
    int32_t DCBXState;
};

RM_API RM_STATUS MAL_GetLldpProperties(int32_t port, MalLldpProps* lldp);
RM_API RM_STATUS MAL_SetLldpProperties(int32_t port, const MalLldpProps* lldp);
RM_API RM_STATUS MAL_GetDcbxPortVars(int32_t port, MalDcbxPortVars* dcbx);
RM_API RM_STATUS MAL_SetDcbxPortVars(int32_t port, const MalDcbxPortVars* dcbx);

// ---- Priority flow control (PFC)

struct MalPriorityFlowProps {
    struct {
        MalDcbAdminFlags flags;
        int32_t PriorityBitMap;
    } admin;
    struct {
        MalDcbOperationalFlags flags;
        int32_t PriorityBitMap;  // -1 if MAL_GetPfcProperties() has failed before it could read this member
    } operational;
};

RM_API RM_STATUS MAL_GetTags_PFC(int32_t port, int32_t* admin, int32_t* operational);
RM_API RM_STATUS MAL_GetPfcProperties(int32_t port, MalPriorityFlowProps* pfc);
RM_API RM_STATUS MAL_SetPfcProperties(int32_t port, const MalPriorityFlowProps* pfc);

// ---- Priority groups

struct MalPgEntry {
    int32_t id;  // never filled
    int32_t PriorityMembership;
    int32_t Bandwidth;  // in percent
};

template <typename Flags>
struct MalPgSettings {
    MalPgEntry groups[MAL_PRIORITY_GROUPS];
    Flags flags;
    int32_t NumPGSupported;
    int32_t PG15PriorityMembership;  // the priorities of group 15; 0 if the port does not have this group
};
using MalPgAdminProps = MalPgSettings<MalDcbAdminFlags>;

struct MalPgProps {
    MalPgAdminProps admin;
    MalPgSettings<MalDcbOperationalFlags> operational;
};
static_assert(sizeof(MalPgProps) == 60 * 4);

RM_API RM_STATUS MAL_GetTags_PGSettings(int32_t port, int32_t* admin, int32_t* operational);
RM_API RM_STATUS MAL_GetPGProperties(int32_t port, MalPgProps* groups);
// Writes only `groups->flags`. The two functions below write the groups.
RM_API RM_STATUS MAL_SetPGProperties(int32_t port, const MalPgAdminProps* groups);
// These two functions do the same: they write the priorities and the bandwidths of all groups, one group after the
// other. Both are exported, so programs outside this library can use both names.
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
// Writes only the flags in `qcn->admin`, and not the bitmaps in this record.
RM_API RM_STATUS MAL_SetQCNProperties(int32_t port, const MalQcnProps* qcn);

// ---- Applications

struct MalAppTlvEntry {
    int32_t ProtocolSelector;
    int32_t ProtocolID;
    int32_t PriorityBitMap;
    int32_t OUI;  // read-only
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
// Writes only `applications->admin.flags`. MAL_AddAppTlv() and MAL_DelAppTlv() change the list of applications.
RM_API RM_STATUS MAL_SetAppTlvProperties(int32_t port, const MalAppTlvProps* applications);
RM_API RM_STATUS MAL_AddAppTlv(int32_t port, const MalAppTlvAdd* application);
// Deletes all applications. Returns RM_STATUS_ERROR_MAL if an application could not be deleted.
RM_API RM_STATUS MAL_DelAppTlv(int32_t port);
RM_API RM_STATUS MAL_GetTlvProperties();  // not supported
RM_API RM_STATUS MAL_SetTlvProperties();  // not supported
