// The opcodes of the requests that an agent receives, as hexadecimal texts for orders to the test agent (see
// simulation/testagent/Orders.h).
//
// Tests must not use the product's own list of these numbers, because then no test would find a wrong number.
#pragma once

namespace opcodes {

// Hosts
inline constexpr char QUERY_PORT[] = "151", PORT_LIST[] = "182", HOST_ATTRIBUTES[] = "101",
                      DISCOVERY_ATTRIBUTES[] = "1b6", FEATURE[] = "200", DRIVER_LIBRARY_VERSION[] = "183",
                      REGISTER_HOST[] = "460", HOST_ADDRESSES[] = "461", CREATE_KEY[] = "441", ECHO[] = "1ff";

// Files
inline constexpr char SEND_FILE[] = "133", READ_FILE[] = "110", GENERATE_DUMP[] = "11b", DUMP_FILE_NAMES[] = "10f",
                      DUMP_RETENTION[] = "10b", DUMP_FOLDER[] = "10c", SET_DUMP_FOLDER[] = "11d";

// Ports and their adapters
inline constexpr char ADAPTER_ATTRIBUTES[] = "102", PORT_ATTRIBUTES[] = "103", PORT_STATISTICS[] = "109",
                      COMSTAR_STATISTICS[] = "106", CLEAR_PHY_COUNTERS[] = "11f", DRIVER_TYPE[] = "180",
                      PCI_REGISTERS[] = "188", FLASH_PROGRAMS[] = "189", LOOP_MAP[] = "185",
                      VITAL_PRODUCT_DATA[] = "10d", TRANSCEIVER[] = "1fe", TRUNK_TRANSCEIVERS[] = "1fd",
                      TRUNKS[] = "761", LINK_CONFIGURATIONS[] = "741", SET_LINK_CONFIGURATION[] = "740",
                      SET_PORT_ENABLED[] = "431", RESET[] = "124";

// Settings of ports
inline constexpr char DRIVER_PARAMETERS[] = "107", SET_DRIVER_PARAMETER[] = "117", SET_GLOBAL_PARAMETER[] = "11c",
                      FIRMWARE_PARAMETERS[] = "18b", SET_FIRMWARE_PARAMETER[] = "18a", PORT_NAMES[] = "1f8",
                      CAN_CHANGE_NAMES[] = "1f7", CHANGE_NAMES[] = "1f9", RESTORE_NAMES[] = "1fa",
                      BOOT_SETTINGS[] = "1e9", SET_BOOT_SETTINGS[] = "1ea", SET_NETWORK_BOOT[] = "12e",
                      SET_ADAPTER_ATTRIBUTE[] = "457", SET_VNTAG_FILE[] = "458", WAKEUP_PARAMETERS[] = "184";

// Firmware downloads and diagnostic tests
inline constexpr char DOWNLOAD[] = "123", DOWNLOAD_AS_TEST[] = "12c", UPGRADE[] = "126", START_TEST[] = "125",
                      START_TEST_ON_LANE[] = "131", TEST_RESULTS[] = "128", CANCEL_TEST[] = "129",
                      RUN_SHORT_TEST[] = "12a", SET_SPEED[] = "12d", DPORT_RESULTS[] = "720", ROUTE_OF_TEST[] = "721";

// Targets, LUNs and bindings
inline constexpr char TARGET_MAPPING[] = "161", SCSI_REPORT_LUNS[] = "162", SCSI_INQUIRY[] = "163",
                      SCSI_READ_CAPACITY[] = "164", VIRTUAL_SCSI_REPORT_LUNS[] = "165", VIRTUAL_SCSI_INQUIRY[] = "166",
                      VIRTUAL_SCSI_READ_CAPACITY[] = "167", LUN_ATTRIBUTES[] = "10a", TARGETS[] = "178",
                      BINDINGS[] = "171", SET_BINDINGS[] = "172", BINDING_SUPPORT[] = "176",
                      SET_BINDING_SUPPORT[] = "177", TARGET_ID_RANGE[] = "179", AUTOMATIC_BINDING[] = "17a",
                      SET_AUTOMATIC_BINDING[] = "17b", LUN_MASKS[] = "1e1", SET_LUN_MASK[] = "1e2",
                      RESCAN_LUNS[] = "1e5", PORT_MASK[] = "1e3", TARGET_MASK[] = "1e4", SET_LUN_STATE[] = "1e6",
                      LUN_PRIORITIES[] = "1e7", OAS_LIST[] = "1e8", PRIORITY_LEVELS[] = "750";

// Virtual ports and virtual machines
inline constexpr char VIRTUAL_PORTS[] = "1d7", VIRTUAL_PORT_TARGETS[] = "1d8", CREATE_VIRTUAL_PORT[] = "1d5",
                      REMOVE_VIRTUAL_PORT[] = "1d6", CREATE_GENERATED_VIRTUAL_PORT[] = "1dc",
                      NEXT_VIRTUAL_PORT_NAMES[] = "1db", VIRTUAL_PORT_ATTRIBUTES[] = "1dd",
                      VIRTUAL_PORT_READINESS[] = "1de", VIRTUAL_MACHINES[] = "203", VIRTUAL_MACHINE[] = "204",
                      VIRTUAL_MACHINE_PORTS[] = "206";

// Multipath
inline constexpr char ROUTES[] = "190", ROUTE_COUNT[] = "191", FREE_ROUTES[] = "192", CONTROL_TYPES[] = "198",
                      ROUTE_CONTROL[] = "19d", CREATE_ROUTE[] = "19b", DELETE_ROUTE[] = "19c", PATHS_OF_ROUTE[] = "193",
                      ADD_PATHS_TO_ROUTE[] = "199", REMOVE_PATHS_FROM_ROUTE[] = "19a", FREE_PATHS[] = "196",
                      FREE_PATH_COUNT[] = "197", EXPORTED_PATHS[] = "1a2", EXPORTED_PATHS_OF_DEVICE[] = "1ad",
                      EXPORTED_PATH_COUNT_OF_DEVICE[] = "1ac", EXPORT_PATHS[] = "1a3", IMPORT_PATHS[] = "1a4",
                      PATH_INFO[] = "1a1", MULTIPATH_DRIVER_KIND[] = "1a5", MULTIPATH_PARAMETERS[] = "1aa",
                      DEVICE_INSTANCE[] = "1a7", UDEV_NAME[] = "1a9";

// DH-CHAP
inline constexpr char DHCHAP_ENTITIES[] = "1ee", DHCHAP_SECRETS[] = "1f4", DHCHAP_STATE[] = "1f6";

// The FCoE chip
inline constexpr char CHIP_SETTINGS[] = "10e", CHIP_ADDITIONAL_SETTINGS[] = "134", CHIP_PRIORITY_GROUPS[] = "135",
                      SET_CHIP_PRIORITY_GROUPS[] = "136", CHIP_FIP[] = "137", SET_CHIP_FIP[] = "138",
                      CHIP_FORWARDERS[] = "139";

// Converged adapters
inline constexpr char DCB_SETTINGS[] = "415", DCBX_SETTINGS[] = "403", FIP_SETTINGS[] = "40b",
                      SET_FIP_SETTINGS[] = "40c", FCOE_CONNECT_LIST[] = "40d", SET_FCOE_CONNECT_LIST[] = "40e",
                      FOUND_FORWARDERS[] = "40f", EVENT_LOG[] = "432", PERSONALITIES[] = "455",
                      LOGGING_SETTINGS[] = "459", SET_LOG_MODULE[] = "45a", SET_LOG_LEVEL[] = "45b",
                      RESTORE_LOGGING[] = "45c", LOG_CAPTURE[] = "772", VIRTUAL_FUNCTIONS[] = "501",
                      VIRTUAL_FUNCTION[] = "502", CHANNEL_MODE[] = "601", CHANNELS[] = "603", SET_PROTOCOLS[] = "702",
                      PORT_CONFIGURATION[] = "703", SET_PORT_CONFIGURATION[] = "704",
                      RESTORE_PORT_CONFIGURATION[] = "705", PROFILES[] = "706";

// iSCSI ports
inline constexpr char NETWORK_SETTINGS[] = "33c", IPV4_SETTINGS[] = "303", ISCSI_LIMITS[] = "32d",
                      ROUTE_TABLE[] = "338", ARP_TABLE[] = "335", ISNS_SERVERS[] = "32f", ISNS_STATE[] = "333",
                      PING[] = "33b", ISCSI_STATISTICS[] = "32c", INITIATOR[] = "302", ISCSI_TARGETS[] = "301",
                      ISCSI_TARGET[] = "30a", TARGET_PORTALS[] = "30c", SESSIONS[] = "304", SESSION[] = "305",
                      ISCSI_LUNS[] = "306", ISCSI_LUN[] = "307";

}  // namespace opcodes
