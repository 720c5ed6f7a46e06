#include "rmapi/remote/requests/cna/NetworkRequests.h"

#include "rmapi/remote/ct/ByteOrder.h"
#include "rmapi/remote/requests/cna/Styles.h"

// The settings for the ARP table and the routing table. `accepted` names RRM_Ini_GetARPTable for both, because texts in
// the log must not change. "%.0s" skips the name of the calling function.
constexpr RequestStyle TABLE = {
    .rule = rule::getVendorByteIfAcceptedElse<rule::getVendorByteOrError>,
    .otherHostStatus = ISCSI.otherHostStatus,
    .traceFormats = {
        .before = nullptr, .after = ISCSI_LINES.after, .accepted = "\n%.0sRRM_Ini_GetARPTable: rSize=%08x"}};

// Each format lists its style, opcode, request size, reply capacity, offsets of the port and the host, and timeout in
// seconds (see RequestFormat).
// clang-format off
constexpr RequestFormat PING           = {ISCSI, 0x33B, 148, CT_REPLY_SIZE, PORT_ONLY, 20};
constexpr RequestFormat GET_SETTINGS   = {
    ISCSI, 0x33C, 128, CT_REPLY_SIZE, {8, 16}, 30, "RRM_iSCSI_GetNetworkProperties"};
constexpr RequestFormat SET_SETTINGS   = {
    ISCSI, 0x319, 292, CT_REPLY_SIZE, {8, 16}, 60, "RRM_iSCSI_SetNetworkProperties"};
constexpr RequestFormat GET_SERVERS    = {ISCSI, 0x32F, 124, CT_REPLY_SIZE, {12, NO_OFFSET}, 20};
constexpr RequestFormat ADD_SERVER     = {ISCSI, 0x330, 148, CT_REPLY_SIZE, PORT_ONLY, 60};
constexpr RequestFormat REMOVE_SERVER  = {ISCSI, 0x331, 148, CT_REPLY_SIZE, PORT_ONLY, 60};
constexpr RequestFormat SET_ISNS_STATE = {ISCSI, 0x332, 132, CT_REPLY_SIZE, PORT_ONLY, 20};
constexpr RequestFormat GET_ISNS_STATE = {ISCSI, 0x333, 128, CT_REPLY_SIZE, PORT_ONLY, 20};
constexpr RequestFormat FIND_SERVERS   = {ISCSI, 0x334, 128, CT_REPLY_SIZE, PORT_ONLY, 20};
constexpr RequestFormat GET_QOS        = {ISCSI, 0x32D, 120, CT_REPLY_SIZE, PORT_ONLY, 30};
constexpr RequestFormat SET_QOS        = {ISCSI, 0x32E, 132, CT_REPLY_SIZE, PORT_ONLY, 30};
constexpr RequestFormat GET_ARP_TABLE  = {TABLE, 0x335, 156, CT_REPLY_SIZE, PORT_ONLY, 30};
constexpr RequestFormat ADD_ARP        = {ISCSI, 0x336, 148, CT_REPLY_SIZE, PORT_ONLY, 30};
constexpr RequestFormat DELETE_ARP     = {ISCSI, 0x337, 148, CT_REPLY_SIZE, PORT_ONLY, 30};
constexpr RequestFormat GET_ROUTES     = {TABLE, 0x338, 180, CT_REPLY_SIZE, PORT_ONLY, 30};
constexpr RequestFormat ADD_ROUTE      = {ISCSI, 0x339, 172, CT_REPLY_SIZE, PORT_ONLY, 30};
constexpr RequestFormat DELETE_ROUTE   = {ISCSI, 0x33A, 172, CT_REPLY_SIZE, PORT_ONLY, 30};
// clang-format on
// Agents without support for IPv6 do not support GET_SETTINGS. They support only this older request.
constexpr RequestFormat GET_IPV4_SETTINGS = GET_SETTINGS.withOpcode(0x303);

// ---- Addresses

constexpr uint32_t SENT_RECORD_OFFSET = 24, RECEIVED_RECORD_OFFSET = 8;  // offsets in the payload

RM_STATUS RRM_Ping(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* address, uint8_t* result)
{
    Request request(PING, host, port);
    if (const RM_STATUS failed =
            request.markFailedIfNull(result).writeRecord(SENT_RECORD_OFFSET, address, swap_IpInfo).status())
        return failed;
    // Send the request. If the reply is too short to contain the result, request.status() becomes an error.
    request.findReplyBytes(RECEIVED_RECORD_OFFSET, sizeof(uint32_t));
    // The reply contains the result even if the agent has rejected the request.
    *result = uint8_t(request.readReplyPayloadFrom(RECEIVED_RECORD_OFFSET).u32be());
    return request.status();
}

// Converts the settings that an agent has sent. If the port does not support IPv6, swap_NicConfigIPv6() does not change
// the IPv6 settings. So Ipv6Available must be cleared first.
static void convertReceivedNetworkSettings(_RM_NIC_CONFIG* config, const _RM_NIC_CONFIG* wire)
{
    config->Ipv6Available = 0;
    swap_NicConfigIPv6(config, wire);
}

static RM_STATUS readIpv4Settings(HBA_NAME host, HBA_NAME port, _RM_NIC_CONFIG* config, const char* callerName)
{
    // The record in the reply ends before the field Ipv4Available. All fields for IPv6 follow this field.
    constexpr size_t SIZE_WITHOUT_IPV6 = offsetof(_RM_NIC_CONFIG, Ipv4Available);
    _RM_NIC_CONFIG wire{};
    if (const RM_STATUS failed = Request(GET_IPV4_SETTINGS, host, port, callerName)
                                     .readBytes(RECEIVED_RECORD_OFFSET, &wire, SIZE_WITHOUT_IPV6))
        return failed;
    convertReceivedNetworkSettings(config, &wire);
    return RM_STATUS_OK;
}

RM_STATUS RRM_Ini_GetNetworkProperties(HBA_NAME host, HBA_NAME port, _RM_NIC_CONFIG* config)
{
    constexpr uint32_t HAS_IPV6 = offsetof(_RM_NIC_CONFIG, Ipv6Available);  // offset in the record
    Request request(GET_SETTINGS, host, port);
    uint8_t hasIpv6 = 0;
    // If the port has no IPv6 settings, the reply can be shorter. So first read the byte that says whether the port has
    // them.
    request.markFailedIfNull(config).readBytes(RECEIVED_RECORD_OFFSET + HAS_IPV6, &hasIpv6, sizeof hasIpv6);
    request.readRecord(RECEIVED_RECORD_OFFSET, config, convertReceivedNetworkSettings,
                       hasIpv6 ? sizeof *config : HAS_IPV6 + sizeof hasIpv6);
    // Older agents support only the request for the IPv4 settings.
    return request.isUnknownCommand() ? readIpv4Settings(host, port, config, __func__) : request.status();
}

RM_STATUS RRM_Ini_SetNetworkProperties(HBA_NAME host, HBA_NAME port, const _RM_NIC_CONFIG* config)
{
    return Request(SET_SETTINGS, host, port).writeRecord(SENT_RECORD_OFFSET, config, swap_NicConfig).send();
}

// ---- Storage name servers (iSNS)

RM_STATUS RRM_iSCSI_GetiSNSServers(HBA_NAME host, HBA_NAME port, _RM_ISNS_SERVER_LIST* list)
{
    Request request(GET_SERVERS, host, port);
    if (const RM_STATUS failed = request.markFailedIfNull(list).status())
        return failed;
    trace(TRACE_DETAIL, "\n%s: EntryCount=%d", __func__, list->num_entries);
    constexpr uint32_t CAPACITY = 8;  // offset in the payload
    return request.writeWord(CAPACITY, list->num_entries)
        .readList({.count = 8, .entries = 16}, list->entries, &list->num_entries, swap_IpInfo);
}

RM_STATUS RRM_iSCSI_AddiSNSServer(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* server)
{
    return Request(ADD_SERVER, host, port).writeRecord(SENT_RECORD_OFFSET, server, swap_IpInfo).send();
}

RM_STATUS RRM_iSCSI_RemoveiSNSServer(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* server)
{
    return Request(REMOVE_SERVER, host, port).writeRecord(SENT_RECORD_OFFSET, server, swap_IpInfo).send();
}

RM_STATUS RRM_iSCSI_SetiSNSState(HBA_NAME host, HBA_NAME port, uint8_t enabled)
{
    return Request(SET_ISNS_STATE, host, port).writeByte(SENT_RECORD_OFFSET, enabled).send();
}

RM_STATUS RRM_iSCSI_GetiSNSState(HBA_NAME host, HBA_NAME port, uint8_t* enabled)
{
    return Request(GET_ISNS_STATE, host, port).readRecord(RECEIVED_RECORD_OFFSET, enabled, copyUnchanged);
}

RM_STATUS RRM_iSCSI_DiscoveriSNSServersViaDHCP(HBA_NAME host, HBA_NAME port)
{
    return Request(FIND_SERVERS, host, port).send();
}

// ---- Quality of service

// Offset of the record in the requests for quality of service, the ARP table and the routing table. These requests
// contain no host, so the record follows the port.
constexpr uint32_t RECORD_AFTER_PORT = 16;

RM_STATUS RRM_GetQoS(HBA_NAME host, HBA_NAME port, _RM_QOS_INFO* qos)
{
    // swap_QoSInfo() converts the record. It needs two of the fields in host byte order, to find out which limits the
    // record contains.
    return Request(GET_QOS, host, port)
        .readRecord(RECEIVED_RECORD_OFFSET, qos, [](_RM_QOS_INFO* to, const _RM_QOS_INFO* wire) {
            const uint16_t valid = byteSwap(wire->valid), kind = byteSwap(wire->kind);
            swap_QoSInfo(to, wire, valid, kind);
        });
}

// Changes the bandwidth limits of an iSCSI port.
RM_STATUS RRM_SetQoS(HBA_NAME host, HBA_NAME port, const _RM_QOS_INFO* qos)
{
    // swap_QoSInfo() also needs two fields in host byte order, which the caller's record already has.
    const auto convert = [](auto* wire, auto* from) { swap_QoSInfo(wire, from, from->valid, from->kind); };
    return Request(SET_QOS, host, port).writeRecord(RECORD_AFTER_PORT, qos, convert).send();
}

// ---- The ARP table and the routing table

// At this offset in its payload, the reply contains the largest number of entries that the table can have.
constexpr uint32_t MAX_ENTRIES_OFFSET = 12;

// Reads the ARP table or the routing table. table->max_entries receives the largest number of entries that the port
// supports.
template <typename Table, typename Convert>
static RM_STATUS readArpOrRoutingTable(Request& request, Table* table, Convert convert)
{
    if (const RM_STATUS failed = request.markFailedIfNull(table).status())
        return failed;
    constexpr uint32_t CAPACITY = RECORD_AFTER_PORT;  // the request contains the capacity in place of a record
    request.writeWord(CAPACITY, table->num_entries);
    // If the caller's table is too small, the reply contains the needed capacity in place of the number of entries.
    constexpr uint32_t COUNT = 8, ENTRIES = 16;  // offsets in the payload of the reply
    constexpr ListOffsets OFFSETS = {.count = COUNT, .entries = ENTRIES, .neededCount = COUNT};
    readListAndNumber(request, OFFSETS, table, MAX_ENTRIES_OFFSET, &table->max_entries, convert);
    // This line also contains RRM_Ini_GetARPTable for the routing table, because texts in the log must not change.
    if (request.hasReply() && request.exchange().isAccepted())
        trace(TRACE_DETAIL, "\nRRM_Ini_GetARPTable: num_entries=%d", table->num_entries);
    return request.status();
}

static void convertArpEntryByteOrder(_RM_ARP_TABLE_ENTRY* to, const _RM_ARP_TABLE_ENTRY* from)
{
    swap_IpInfo(&to->IPAddress, &from->IPAddress);
    to->MACAddress = from->MACAddress;  // a sequence of bytes, which are not converted
}

// Reads the ARP table of an iSCSI initiator.
RM_STATUS RRM_Ini_GetARPTable(HBA_NAME host, HBA_NAME port, _RM_ARP_TABLE* table)
{
    Request request(GET_ARP_TABLE, host, port);
    return readArpOrRoutingTable(request, table, convertArpEntryByteOrder);
}

RM_STATUS RRM_Ini_AddARPTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry)
{
    return Request(ADD_ARP, host, port).writeRecord(RECORD_AFTER_PORT, entry, convertArpEntryByteOrder).send();
}

RM_STATUS RRM_Ini_DeleteARPTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ARP_TABLE_ENTRY* entry)
{
    return Request(DELETE_ARP, host, port).writeRecord(RECORD_AFTER_PORT, entry, convertArpEntryByteOrder).send();
}

RM_STATUS RRM_Ini_GetRouteTable(HBA_NAME host, HBA_NAME port, _RM_ROUTE_TABLE* table)
{
    Request request(GET_ROUTES, host, port);
    // readArpOrRoutingTable() stores table->max_entries only after a success. The caller also needs this number if the
    // table is too small.
    if (readArpOrRoutingTable(request, table, swap_RouteTableEntry) == RM_STATUS_ERROR_MORE_DATA &&
        request.hasReply() && request.exchange().isAccepted())
        table->max_entries = request.readReplyPayloadFrom(MAX_ENTRIES_OFFSET).u32be();
    return request.status();
}

RM_STATUS RRM_Ini_AddRouteTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry)
{
    return Request(ADD_ROUTE, host, port).writeRecord(RECORD_AFTER_PORT, entry, swap_RouteTableEntry).send();
}

RM_STATUS RRM_Ini_DeleteRouteTableEntry(HBA_NAME host, HBA_NAME port, const _RM_ROUTE_TABLE_ENTRY* entry)
{
    return Request(DELETE_ROUTE, host, port).writeRecord(RECORD_AFTER_PORT, entry, swap_RouteTableEntry).send();
}
