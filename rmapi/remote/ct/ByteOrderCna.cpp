#include <algorithm>
#include <cstring>

#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/ct/CtFrame.h"
#include "rmapi/remote/ct/RecordFields.h"

// SENT_FIELDS() and FIELD_LIST() list the fields of a record that are sent, and so must be converted. RecordFields.h
// explains these macros and their arguments.

// ---- Data centre bridging

SENT_FIELDS(RM_CEE_FEATURE, FIELD_RANGE(nFeatureId, bSync))
SENT_FIELDS(RM_CEE_LLDP, FIELD_RANGE(TxState, SystemCapabilitiesTLV))
SENT_FIELDS(RM_CEE_DCBX, FIELD_RANGE(DCBXState, DCBXMode))
SENT_FIELDS(RM_CEE_PFC, FIELD(PriorityBitMap), FIELD(feature))
SENT_FIELDS(RM_CEE_PG_SETTINGS, FIELD(feature), FIELD_RANGE(Bandwidth, PG15PriorityMembership))
SENT_FIELDS(RM_CEE_APP_ENTRY, FIELD_RANGE(ProtocolSelector, PriorityBitMap))
SENT_FIELDS(RM_CEE_APP_TLV, FIELD(feature), FIELD(entries))
// Members whose names end with "Third" are reserved (see RmDcb.h), but they are sent too.
SENT_FIELDS(RM_CEE_PARAMS, FIELD(lldp), FIELD(dcbx), FIELD(pfcAdministered), FIELD(pfcThird), FIELD(pfcOperational),
            FIELD(pgOperational), FIELD(pgThird), FIELD(pgAdministered), FIELD(tlvOperational), FIELD(tlvThird),
            FIELD(tlvAdministered))

void swap_CnaCeePgBandwidth(uint32_t* to, const uint32_t* from)
{
    // The whole array is one field. It begins at offset 0, because `from` and `to` point to the array itself.
    static constexpr RecordField GROUPS[] = {makeRecordField<uint32_t[CEE_PRIORITY_GROUP_COUNT]>(0)};
    convertFieldsByteOrder(to, from, GROUPS);
}

// Converts the bitmaps ("Bmp") of priorities, one for each priority group.
void swap_CnaCeePriorityBmp(uint32_t* to, const uint32_t* from)
{
    swap_CnaCeePgBandwidth(to, from);  // both arrays consist of one 32-bit word for each priority group
}

namespace {
// There are three sets of settings for congestion notification, each with different fields: the values in force, the
// configured values, and the values of the link partner (CEE_THIRD).
FIELD_LIST(QcnOperational, RM_QCN_SETTING, FIELD(feature.nFeatureId), FIELD(feature.bEnabled), FIELD(feature.bError),
           FIELD(feature.bSync), FIELD(CNPVBitMap), FIELD(ReadyBitMap))
FIELD_LIST(QcnAdministered, RM_QCN_SETTING, FIELD_RANGE(feature.nFeatureId, feature.bAdvertise), FIELD(CNPVBitMap))
FIELD_LIST(QcnOfLinkPartner, RM_QCN_SETTING, FIELD_RANGE(feature.nFeatureId, feature.bError), FIELD(CNPVBitMap),
           FIELD(ReadyBitMap))
}  // namespace
SENT_FIELDS(RM_QCN_PARAMS, FIELD(version), FIELD_PART(administered, QcnAdministered),
            FIELD_PART(third, QcnOfLinkPartner), FIELD_PART(operational, QcnOperational))

// Converts the byte order of one set of settings for congestion notification (QCN): from the order of this host to
// big-endian, or back. `selector` says which set it is.
void swap_CnaQCNConfiguration(RM_QCN_SETTING* to, const RM_QCN_SETTING* from, uint32_t selector)
{
    switch (selector) {
        case CEE_OPERATIONAL:
            return convertFieldsByteOrder(to, from, QcnOperational::FIELDS);
        case CEE_ADMINISTERED:
            return convertFieldsByteOrder(to, from, QcnAdministered::FIELDS);
        case CEE_THIRD:
            return convertFieldsByteOrder(to, from, QcnOfLinkPartner::FIELDS);
    }
}

// ---- FCoE forwarders

SENT_FIELDS(RM_FCF_CONNECT_ENTRY, FIELD(flags), FIELD(vlan_id), FIELD(spare), FIELD(fabric_name), FIELD(switch_name),
            FIELD(spare2))
SENT_FIELDS(RM_FCF_ENTRY, FIELD(fabric_name), FIELD(switch_name), FIELD(Mac), FIELD(State), FIELD(data), FIELD(FCMap),
            FIELD(spare), FIELD(LKA_Period), FIELD(spare2), FIELD(Priority), FIELD(spare3))

// Converts a list of FCoE forwarders (FCF).
void swap_FcoeFcfConnectList(RM_FCF_CONNECT_LIST* to, const RM_FCF_CONNECT_LIST* from)
{
    // The first entry is always copied, because callers may depend on this. It is not converted if the list is empty.
    memmove(to, from, sizeof *from + sizeof from->entries[0]);
    for (uint8_t entry = 0; entry < from->numberOfEntries; ++entry)
        convertRecordByteOrder(&to->entries[entry], &from->entries[entry]);
}

// ---- Event log

SENT_FIELDS(RM_EVENTLOG_DEST, FIELD_RANGE(PortMask, traceLevel), TEXT_OF(Mode, sizeof(Record::Mode)))
SENT_FIELDS(RM_EVENTLOG_MODULE, FIELD(destinations), TEXT_OF(ModuleString, sizeof(Record::ModuleString)))
SENT_FIELDS(RM_EVENTLOG_CONFIG_ALL, FIELD_RANGE(MaxLogEntries, destinations),
            TEXT_OF(LoggingType, sizeof(Record::LoggingType)), FIELD(modules))

// Define the functions that ByteOrder.h lists, for example swap_CeeLldp(). Each converts one type of record or list.
SWAP_CNA_RECORDS(SWAP_RECORD)
SWAP_CNA_LISTS(SWAP_LIST)

// ---- Profiles of ports and functions

namespace {
FIELD_LIST(FunctionToSet, RM_FUNCTION_CONFIG, FIELD(protocol), BITS_OF(flags, SRIOV_Enabled))
FIELD_LIST(PortToSet, RM_PORT_CONFIG, FIELD(mcType), FIELD(functionCount),
           FIELD_PART(funcConfig.Function, FunctionToSet))
// This list does not contain the ports, because only the existing ports are sent.
FIELD_LIST(ConfigToSet, RM_ADAPTER_CONFIG_INFO, FIELD_RANGE(portCount, capabilities), FIELD(Configured.profileId),
           FIELD(Configured.flags))

constexpr uint16_t SET_ADAPTER_PORT_CONFIG = 0x704;

struct SetConfigRequest {
    CtGs4Header header;
    uint32_t mark;    // CT_REQUEST_MARK, the first word of all payloads
    uint32_t unused;  // other requests have a parameter here
    HBA_NAME adapter;
    HBA_NAME host;
    RM_ADAPTER_CONFIG_INFO config;
};
static_assert(sizeof(SetConfigRequest) == 11196);
}  // namespace

// Writes a request that sets the profile of an adapter: the opcode and the payload. The rest of the header must already
// be in the buffer.
void prep_CTRequest_SetAdaptrPortConfig(HBA_NAME host, HBA_NAME adapter, CT_Req* request, const void*,
                                        const RM_ADAPTER_CONFIG_INFO* config)
{
    SetConfigRequest& to = *reinterpret_cast<SetConfigRequest*>(request);
    to.header.preamble.command = SET_ADAPTER_PORT_CONFIG;
    to.mark = CT_REQUEST_MARK;
    to.adapter = adapter;
    to.host = host;
    convertFieldsByteOrder(&to.config, config, ConfigToSet::FIELDS);
    // The caller can pass a number of ports that is larger than the list in its record.
    const uint32_t ports = std::min<uint32_t>(config->portCount, ADAPTER_CONFIG_MAX_PORTS);
    for (uint32_t port = 0; port < ports; ++port)
        convertFieldsByteOrder(&to.config.Configured.PortList.Port[port], &config->Configured.PortList.Port[port],
                               PortToSet::FIELDS);
}
