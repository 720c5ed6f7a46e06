// The commands of the test console for the network settings of an iSCSI function.
#include "common/Log.h"
#include "rmapi/cna/console/Console.h"
#include "rmapi/cna/console/Listing.h"
#include "rmapi/cna/console/Routines.h"

// ---- The interface

// Prints the TCP/IP settings of an iSCSI function.
RM_STATUS MALTST_GetTcpIpConfig(int32_t tag)
{
    // An asterisk after the name of a field shows that another command can change this field.
    MAL_TcpIpConfig config{};
    if (const RM_STATUS failed = MAL_GetTcpIpConfig(tag, &config))
        return failed;
    return Listing("Tcp/Ip Configuration\n")
        .addFields(
            {WITH_ASTERISK(&config, DefaultGateway), WITH_ASTERISK(&config, DHCPEnabled),
             WITH_ASTERISK(&config, InitiatorIPAddress), WITH_ASTERISK(&config, InitiatorSubnetMask),
             WITH_ASTERISK(&config, Priority), WITH_ASTERISK(&config, VLANEnabled), WITH_ASTERISK(&config, VLANId)},
            TOP_INDENT)
        .print();
}

RM_STATUS MALTST_SetTcpIpConfig(int32_t tag, const char* name, const char* value)
{
    // Request no change, except for the member that is set below. InitiatorIPAddress and InitiatorSubnetMask are zeros,
    // which means "no change". But in DefaultGateway, zeros would delete the gateway, and 0xFF means "no change".
    MAL_TcpIpConfig config{.DefaultGateway = {0xFF, 0xFF, 0xFF, 0xFF},
                           .VLANEnabled = MAL_UNCHANGED,
                           .VLANId = MAL_UNCHANGED,
                           .Priority = MAL_UNCHANGED,
                           .DHCPEnabled = MAL_UNCHANGED};
    const RM_STATUS status = setMemberByName(name, value,
                                             {MEMBERS(&config, DHCPEnabled, Priority, VLANEnabled, VLANId,
                                                      DefaultGateway, InitiatorIPAddress, InitiatorSubnetMask)});
    return status ? status : MAL_SetTcpIpConfig(tag, &config);
}

// Prints the state of the network interface of an iSCSI function.
RM_STATUS MALTST_GetiSCSINicConfig(int32_t tag)
{
    MAL_NicConfigGroup config{};
    if (const RM_STATUS failed = MAL_GetiSCSINicConfigProperties(tag, &config))
        return failed;
    return Listing("iSCSI NIC Configuration\n")
        .addFields({MEMBERS(&config, ActivePort, LogicalLinkStatus, MaxMTUSize, PortMaxSpeed, PortSpeed, MACAddress,
                            PermanentMACAddress)},
                   TOP_INDENT)
        .print();
}

RM_STATUS MALTST_Ping(int32_t tag, const char* text)
{
    uint8_t address[4] = {};
    const RM_STATUS status = MAL_StrToIpAddress(address, text);
    return status ? status : MAL_Ping(tag, address);
}

// ---- Tables

static void printEntryHeading(uint32_t index, int32_t tag)
{
    rm_printf(" Entry=%d (Tag=%d)\n", index, tag);
}

template <size_t N>
static void printAddress(const char* label, const uint8_t (&address)[N])
{
    rm_printf("  %s = ", label);
    if constexpr (N == MAL_IPV4_BYTES)
        MALTST_PrintIpAddress(address);
    else
        MALTST_PrintMacAddress(address);
    rm_printf("\n");
}

// Reads a table, and prints its entries with `printEntry`. `selector` is the index of the only entry to print, or -1
// for all entries.
template <typename Entry, typename PrintEntry>
static RM_STATUS printTable(const char* title, RM_STATUS (*read)(int32_t, uint32_t*, Entry*), int32_t tag,
                            int32_t selector, PrintEntry printEntry)
{
    Entry entries[MAL_MAX_TABLE_ENTRIES] = {};
    uint32_t count = 0;
    if (const RM_STATUS failed = read(tag, &count, entries))
        return failed;
    if (const RM_STATUS refused = checkEntrySelector(selector, count))
        return refused;
    rm_printf("%s", title);
    for (uint32_t i = 0; i < count; ++i) {
        if (isSelected(selector, i)) {
            printEntryHeading(i, entries[i].tag);
            printEntry(entries[i]);
        }
    }
    return RM_STATUS_OK;
}

// Prints the ARP table of an iSCSI function.
RM_STATUS MALTST_GetArpTable(int32_t tag, int32_t selector)
{
    return printTable("Arp Table\n", MAL_GetArpTable, tag, selector, [](const MAL_ArpEntry& entry) {
        printAddress("IpAddress ", entry.IPAddress);
        printAddress("MacAddress", entry.MACAddress);
    });
}

RM_STATUS MALTST_AddArpTableEntry(int32_t tag, const char* address, const char* mac)
{
    MAL_ArpEntry entry{};
    const bool areAddressesValid = parseAddressIfGiven(entry.IPAddress, address) == RM_STATUS_OK &&
                                   parseAddressIfGiven(entry.MACAddress, mac) == RM_STATUS_OK;
    if (!areAddressesValid)
        return RM_STATUS_ERROR_PARAM_VALUE;
    return MAL_AddArpTableEntry(tag, &entry);
}

// Prints the routes of an iSCSI function.
RM_STATUS MALTST_GetRouteTable(int32_t tag, int32_t selector)
{
    return printTable("Route Table\n", MAL_GetRouteTable, tag, selector, [](const MAL_RouteEntry& entry) {
        printAddress("Destination", entry.Destination);
        printAddress("Subnet Mask", entry.SubnetMask);
        printAddress("Gateway    ", entry.Gateway);
    });
}

RM_STATUS MALTST_AddRouteTableEntry(int32_t tag, const char* destination, const char* mask, const char* gateway)
{
    MAL_RouteEntry entry{};
    const bool areAddressesValid = parseAddressIfGiven(entry.Destination, destination) == RM_STATUS_OK &&
                                   parseAddressIfGiven(entry.SubnetMask, mask) == RM_STATUS_OK &&
                                   parseAddressIfGiven(entry.Gateway, gateway) == RM_STATUS_OK;
    if (!areAddressesValid)
        return RM_STATUS_ERROR_PARAM_VALUE;
    return MAL_AddRouteTableEntry(tag, &entry);
}

// ---- iSNS servers

// Reads the iSNS servers of an iSCSI initiator, and whether the initiator uses them. Prints the result, and does not
// return it.
RM_STATUS MALTST_GetiSNSProperties(int32_t tag)
{
    MAL_IsnsProperties properties{};
    uint32_t count = 0;
    if (const RM_STATUS failed = MAL_GetiSNSProperties(tag, &count, &properties))
        return failed;
    rm_printf("iSNS Properties\n iSNSEnabled = %d\n", properties.iSNSEnabled);
    for (uint32_t i = 0; i < count; ++i) {
        printEntryHeading(i, properties.servers[i].tag);
        printAddress("IpAddress ", properties.servers[i].address.v4);
        rm_printf("  PortNumber = %d\n", properties.servers[i].PortNumber);
    }
    return RM_STATUS_OK;
}

// Carries out the console command that adds an iSNS server to an iSCSI initiator. All routines for console commands
// begin with "MALTST".
RM_STATUS MALTST_AddiSNSServer(int32_t tag, const char* address, const char* port)
{
    MAL_IsnsServer server{.PortNumber = parseDecimal(port)};
    const RM_STATUS status = parseAddressIfGiven(server.address.v4, address);
    return status ? status : MAL_AddiSNSServer(tag, &server);
}
