// The requests that a report sends to the agent of a remote host. Orders for the test agent contain these opcodes, in
// hexadecimal digits.
#pragma once

#include <string>

namespace opcodes {

inline constexpr char PORT_LIST[] = "182", DISCOVERY_ATTRIBUTES[] = "1b6", HOST_ATTRIBUTES[] = "101",
                      ADAPTER_ATTRIBUTES[] = "102", PORT_ATTRIBUTES[] = "103", FEATURE[] = "200", QUERY_HOST[] = "151";

// Fibre Channel ports
inline constexpr char PORT_STATISTICS[] = "109", DRIVER_TYPE[] = "180", COMSTAR_STATISTICS[] = "106",
                      DRIVER_PARAMETERS[] = "107", PCI_REGISTERS[] = "188", FLASH_PROGRAMS[] = "189",
                      PORT_NAMES[] = "1f8", VITAL_PRODUCT_DATA[] = "10d", TRANSCEIVER[] = "1fe";

// Targets, virtual ports and virtual machines
inline constexpr char TARGET_MAPPING[] = "161", SCSI_REPORT_LUNS[] = "162", SCSI_READ_CAPACITY[] = "164",
                      LUN_ATTRIBUTES[] = "10a", LOOP_MAP[] = "185", VIRTUAL_PORTS[] = "1d7",
                      VIRTUAL_PORT_TARGETS[] = "1d8", VIRTUAL_MACHINES[] = "203", VIRTUAL_MACHINE[] = "204";

// The FCoE chip
inline constexpr char CHIP_SETTINGS[] = "10e", CHIP_ADDITIONAL_SETTINGS[] = "134", CHIP_PRIORITY_GROUPS[] = "135",
                      CHIP_FIP[] = "137";

// Converged adapters
inline constexpr char DCB_SETTINGS[] = "415", FIP_SETTINGS[] = "40b", FCOE_FORWARDERS[] = "40d",
                      PERSONALITIES[] = "455", VIRTUAL_FUNCTIONS[] = "501", VIRTUAL_FUNCTION[] = "502",
                      CHANNEL_MODE[] = "601", CHANNELS[] = "603", PROFILES[] = "703";

// iSCSI ports
inline constexpr char NETWORK_SETTINGS[] = "33c", ISCSI_LIMITS[] = "32d", ROUTE_TABLE[] = "338", ARP_TABLE[] = "335",
                      ISNS_SERVERS[] = "32f", ISCSI_STATISTICS[] = "32c", INITIATOR[] = "302", ISCSI_TARGETS[] = "301",
                      TARGET_PORTALS[] = "30c", SESSIONS[] = "304", SESSION[] = "305", ISCSI_LUNS[] = "306",
                      ISCSI_LUN[] = "307";

}  // namespace opcodes

// Returns the order that lets the agent refuse all requests with this opcode.
inline std::string formatRefuseOrder(const std::string& opcode)
{
    const std::string reasonExplanationAndVendorCode = "ff 0 1";
    return "refuse " + opcode + ' ' + reasonExplanationAndVendorCode;
}
