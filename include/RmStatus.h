/**
 * @file
 * The status codes that functions return, and their texts.
 *
 * RM_StatusString() copies the text of a code (see RmLibrary.h). RmHost.h explains the codes that most functions share.
 *
 * The codes and texts must not change, because hosts exchange the codes, and users read the texts.
 *
 * In C++, the codes are unsigned numbers. So compare status codes only with == and !=. In an expression such as
 * `condition ? RM_STATUS_OK : -1`, the -1 becomes 4294967295.
 */
#ifndef RM_STATUS_H
#define RM_STATUS_H

#include <stdint.h>

typedef uint32_t RM_STATUS;

/* clang-format off */
/* The codes that have a text. Each entry is X(name, code, text). */
#define RM_STATUS_TABLE(X) \
    X(RM_STATUS_OK, 0, "OK") \
    X(RM_STATUS_ERROR, 1, "Error") \
    X(RM_STATUS_ERROR_NOT_SUPPORTED, 2, "Not Supported") \
    X(RM_STATUS_ERROR_INVALID_HANDLE, 3, "Invalid Handle") \
    X(RM_STATUS_ERROR_INVALID_ARG, 4, "Invalid Argument") \
    X(RM_STATUS_ERROR_WWN_FORMAT, 5, "Invalid WWN detected.\n\nA valid WWN must have one of the following formats:\n10:00:xx:xx:xx:xx:xx:xx\n\nor\n\nYx:xx:xx:xx:xx:xx:xx:xx\n\nwhere x is any hexadecimal character and Y is the hexadecimal value of 3, 5, C, D, E, or F.") \
    X(RM_STATUS_ERROR_ILLEGAL_INDEX, 6, "Illegal Index") \
    X(RM_STATUS_ERROR_MORE_DATA, 7, "More Data") \
    X(RM_STATUS_ERROR_TARGET_MODE, 9, "Not Supported for Target Mode Adapters") \
    X(RM_STATUS_ERROR_BAD_PERSONALITY, 10, "Bad or unsupported personality name") \
    X(RM_STATUS_ERROR_LIBKDL, 12, "LibKdl Error") \
    X(RM_STATUS_ERROR_NO_SWITCH_CONNECTION, 15, "There is no connection from the port to the switch") \
    X(RM_STATUS_ERROR_BAD_BUS, 17, "Bad Local Bus Number") \
    X(RM_STATUS_ERROR_BAD_TARGET, 18, "Bad Local Target Number") \
    X(RM_STATUS_ERROR_BAD_LUN, 19, "Bad Local LUN") \
    X(RM_STATUS_ERROR_LOCAL_SCSI_ID_BOUND, 20, "Local SCSI ID Already Bound") \
    X(RM_STATUS_ERROR_PARAM_VALUE, 21, "Parameter Value Invalid") \
    X(RM_STATUS_ERROR_FEATURE_DISABLED, 23, "Feature not enabled") \
    X(RM_STATUS_ERROR_FW_NOT_FOR_MODEL, 24, "This firmware version is not supported on this board model") \
    X(RM_STATUS_ERROR_PORT_SYNC, 25, "Port synchronization error. Please reset all ports on this adapter, then retry the download operation.") \
    X(RM_STATUS_ERROR_NO_SUCH_BINDING, 26, "No Such Binding") \
    X(RM_STATUS_ERROR_TARGET_NOT_FOUND, 27, "Target Not Found") \
    X(RM_STATUS_ERROR_INITIATOR_NOT_FOUND, 22, "Initiator Not Found") \
    X(RM_STATUS_ERROR_INTERNAL_CALL, 28, "Internal Call Failed") \
    X(RM_STATUS_ERROR_SMALL_BUFFER, 29, "Insufficient Buff") \
    X(RM_STATUS_ERROR_NO_INSTALL_DIR, 30, "Install Dir Not Found") \
    X(RM_STATUS_ERROR_PATH_LENGTH, 31, "Path Length") \
    X(RM_STATUS_ERROR_PARTIAL_DATA, 32, "Partial data returned") \
    X(RM_STATUS_ERROR_CREATE_DUMP, 33, "Failed to create dump directory or dump file(s)") \
    X(RM_STATUS_ERROR_BUFFER_OVERFLOW, 255, "Buffer Overflow") \
    X(RM_STATUS_ERROR_RESPONSE_TIMEOUT, 254, "Response Timeout") \
    X(RM_STATUS_ERROR_LINK_UNAVAILABLE, 253, "Link Unavailable. The adapter is either remote and currently unreachable by any of the local adapters or not a compatible Dovove product.") \
    X(RM_STATUS_ERROR_RESOURCES, 252, "Insufficient Resources") \
    X(RM_STATUS_ERROR_INVALID_TAG, 250, "Invalid Tag") \
    X(RM_STATUS_ERROR_INVALID_WWN, 249, "Invalid WWN") \
    X(RM_STATUS_ERROR_BIND_REBOOT, 230, "Node Bind Reboot") \
    X(RM_STATUS_ERROR_BIND_IMMEDIATE, 229, "Node Bind Immediate Failed") \
    X(RM_STATUS_ERROR_SET_PBIND, 228, "Set PBind Failed") \
    X(RM_STATUS_ERROR_BOUND_ELSEWHERE, 227, "Bount to Diff SCSI ID") \
    X(RM_STATUS_ERROR_RESOURCE_ALLOCATION, 226, "Resource Allocation") \
    X(RM_STATUS_ERROR_NO_DCB, 222, "DCB not available") \
    X(RM_STATUS_ERROR_BIND_TYPE, 225, "Wrong Bind Type") \
    X(RM_STATUS_ERROR_SCSI_ID_BOUND, 224, "SCSI ID Already Bound") \
    X(RM_STATUS_ERROR_RSC_TYPE, 207, "RSC Type") \
    X(RM_STATUS_ERROR_AUTHENTICATION, 206, "Authentication Failed") \
    X(RM_STATUS_ERROR_OPENING_RESOURCE, 200, "Error Opening Resource") \
    X(RM_STATUS_ERROR_READING_RESOURCE, 199, "Reading Resource") \
    X(RM_STATUS_ERROR_FW_IMAGE_BASE, 198, "Invalid FW Image Base") \
    X(RM_STATUS_ERROR_SHORT_FWIMAGE, 197, "Short FW Image") \
    X(RM_STATUS_ERROR_LONG_FWIMAGE, 196, "Long FW Image") \
    X(RM_STATUS_ERROR_CHECKSUM, 195, "Bad Checksum") \
    X(RM_STATUS_ERROR_INCOMP_IMAGE, 194, "Incompatible Image") \
    X(RM_STATUS_ERROR_FW_SIGNATURE, 245, "Firmware signature missing or incorrect") \
    X(RM_STATUS_ERROR_FW_SIGNATURE_INVALID, 203, "Firmware digital signature invalid") \
    X(RM_STATUS_ERROR_FW_SIGNATURE_MISSING, 209, "Firmware digital signature missing") \
    X(RM_STATUS_ERROR_BUFFER_ALLOC, 193, "Buffer Allocation") \
    X(RM_STATUS_ERROR_NO_LOCAL_HBA, 192, "No Local HBA") \
    X(RM_STATUS_ERROR_BUFFER_TOO_SMALL, 191, "Insufficient Buffer Size") \
    X(RM_STATUS_ERROR_NOT_DOVOVE_PORT, 190, "Not an Dovove Port") \
    X(RM_STATUS_ERROR_DOWNLOAD_IN_PROGRESS, 189, "Download In Progress") \
    X(RM_STATUS_ERROR_BAD_DATA, 188, "Bad Data") \
    X(RM_STATUS_ERROR_CHECK_CONDITION, 187, "SCSI Check Condition") \
    X(RM_STATUS_ERROR_NULL_BUFFER, 186, "Null Buffer") \
    X(RM_STATUS_ERROR_DRIVER_TYPE, 185, "Get Driver Type") \
    X(RM_STATUS_ERROR_CREDENTIALS, 165, "Authentication credentials bad") \
    X(RM_STATUS_ERROR_CT_CONVERSION, 166, "FC-CT GS3 / GS4 conversion error") \
    X(RM_STATUS_ERROR_CT_FORMAT, 167, "Invalid FC-CT format") \
    X(RM_STATUS_ERROR_REPLAY_DIGEST, 168, "Security anti-replay digest mismatch") \
    X(RM_STATUS_ERROR_INT_REBOOT_REQ, 169, "This special firmware release requires the firmware download process to be\nperformed twice. You must reboot the system and download the same firmware\nfile again to complete the download process") \
    X(RM_STATUS_ERROR_WRITING_FILE, 179, "Error writing File") \
    X(RM_STATUS_ERROR_FILE_NOT_FOUND, 178, "File not found.") \
    X(RM_STATUS_ERROR_READING_FILE, 177, "Error reading file") \
    X(RM_STATUS_ERROR_ENCRYPTION, 176, "Encryption") \
    X(RM_STATUS_ERROR_DECRYPTION, 175, "Decryption") \
    X(RM_STATUS_ERROR_CREATING_FILE, 174, "Error creating file") \
    X(RM_STATUS_ERROR_HEADER_DATA, 173, "Header Data") \
    X(RM_STATUS_ERROR_DOMAIN_CONTROLLER, 172, "Cannot access the domain controller") \
    X(RM_STATUS_ERROR_FILE_EXISTS, 171, "File exists") \
    X(RM_STATUS_ERROR_RESPONSE_SIZE, 170, "Bad Size for Rsp Buf") \
    X(RM_STATUS_ERROR_UNKNOWN_USER, 180, "Authentication: User unknown") \
    X(RM_STATUS_ERROR_INSUFFICIENT_CREDENTIALS, 181, "Authentication: Insufficient credentials") \
    X(RM_STATUS_ERROR_PAM, 182, "Error returned from PAM auth routine") \
    X(RM_STATUS_ERROR_NOT_IN_GROUP, 183, "Secure Mgmt: user not a member of VTM group") \
    X(RM_STATUS_ERROR_NO_REQUEST_KEY, 184, "Secure Mgmt: anti-replay key unavailable from server") \
    X(RM_STATUS_ERROR_PARAM_IOCTL_GET, 164, "Driver Params: IOCTL Get") \
    X(RM_STATUS_ERROR_PARAM_IOCTL_SET, 163, "Driver Params: IOCTL Set") \
    X(RM_STATUS_ERROR_PARAM_FILE_OPEN, 160, "Driver Params: Conf File Open") \
    X(RM_STATUS_ERROR_PARAM_FILE_WRITE, 159, "Driver Params: Conf File Write") \
    X(RM_STATUS_ERROR_PARAM_INTERNAL, 158, "Driver Params: Internal") \
    X(RM_STATUS_ERROR_PARAM_NOT_DYNAMIC, 157, "Driver Params: Not Dynamic") \
    X(RM_STATUS_ERROR_PARAM_RANGE, 156, "Driver Params: Parameter value out of range") \
    X(RM_STATUS_ERROR_FW_LOG_ON_OTHER_PORT, 161, "Driver Params: Another port on this adapter already has firmware logging enabled") \
    X(RM_STATUS_ERROR_PARAM_NAME, 208, "Driver Params: Bad Param Name") \
    X(RM_STATUS_ERROR_LUN_MASK_MOVE, 66, "LUN Mask: Move Configuration Failed") \
    X(RM_STATUS_ERROR_LUN_MASK_SETTINGS, 67, "LUN Mask: Configuration Settings Unavailable") \
    X(RM_STATUS_ERROR_LUN_MASK_ACCESS, 68, "LUN Mask: Error Accessing configuration Settings") \
    X(RM_STATUS_ERROR_LUN_MASK_SET, 69, "LUN Mask: Set Lun Mask Failed") \
    X(RM_STATUS_ERROR_LUN_NOT_FOUND, 45, "LUN not found") \
    X(RM_STATUS_ERROR_NO_BOOT_BIOS, 155, "Boot BIOS Not Present") \
    X(RM_STATUS_ERROR_READ_WAKEUP, 154, "Read Wakeup Parms") \
    X(RM_STATUS_ERROR_UPDATE_WAKEUP, 153, "Update Wakeup Parms") \
    X(RM_STATUS_ERROR_DISABLE_BOOT_BIOS, 152, "Disable Boot BIOS") \
    X(RM_STATUS_ERROR_BAD_PARAMETER_NAME, 215, "Bad Parameter Name") \
    X(RM_STATUS_ERROR_REGION_NOT_INITIALIZED, 217, "Config Region Not Initialized") \
    X(RM_STATUS_ERROR_WWN_NOT_SUPPORTED, 89, "WWN Management: operation NOT SUPPORTED") \
    X(RM_STATUS_ERROR_WWN_NOT_VALID, 90, "WWN Management: the supplied WWNs NOT VALID") \
    X(RM_STATUS_ERROR_WWN_DUPLICATE, 91, "WWN Management: the supplied WWPN ALREADY EXISTS.\nPlease check your SAN for name duplication.") \
    X(RM_STATUS_ERROR_WWN_MGMT_NOT_AVAIL, 92, "WWN Management: feature NOT AVAILABLE.\n") \
    X(RM_STATUS_ERROR_WWN_MGMT_IN_PROGRESS, 97, "WWN Management: operation in progress") \
    X(RM_STATUS_ERROR_LOCAL_ONLY, 122, "Supported on local adapters only.") \
    X(RM_STATUS_ERROR_HOST_UNREACHABLE, 301, "Host not found or unreachable.") \
    X(RM_STATUS_ERROR_MAILBOX_BUSY, 150, "Mailbox Busy Retry") \
    X(RM_STATUS_ERROR_MAILBOX_TIMEOUT, 149, "Mailbox Timed Out") \
    X(RM_STATUS_ERROR_MAILBOX_FAILED, 148, "Mailbox failed; Internal Driver Error") \
    X(RM_STATUS_ERROR_HBA_BUSY, 64, "Adapter Busy running another critical operation. Please try again later") \
    X(RM_STATUS_ERROR_HBA_OVERHEAT, 231, "Exceeded operational range - Adapter stopped. See the product documentation.") \
    X(RM_STATUS_ERROR_VIRTUAL_WWPN, 126, "Invalid or Unavailable Virtual WWPN") \
    X(RM_STATUS_ERROR_ACCESS_KEY, 211, "Invalid Access Key") \
    X(RM_STATUS_ERROR_VPORT_LINK_DOWN, 212, "Link Down. Link must be up in order to create or delete vports.") \
    X(RM_STATUS_ERROR_VPORT_TARGET_NOT_FOUND, 134, "Target Not Found") \
    X(RM_STATUS_ERROR_MOUNT_POINT, 213, "Invalid Mount Point") \
    X(RM_STATUS_ERROR_MOUNT_POINT_EXISTS, 214, "Mount Point Already Exists") \
    X(RM_STATUS_ERROR_HBA_OR_FABRIC_RESOURCES, 127, "Not enough HBA or fabric resources") \
    X(RM_STATUS_ERROR_READ_AUTOGEN_REGION, 232, "Could not read VPort AutoGen region") \
    X(RM_STATUS_ERROR_WRITE_AUTOGEN_REGION, 233, "Could not write to VPort AutoGen region") \
    X(RM_STATUS_ERROR_AUTOGEN_VPORTS_FULL, 234, "Maximum number of auto-generated vports reached") \
    X(RM_STATUS_ERROR_AUTOGEN_VPORT_EXISTS, 235, "Auto-Generated VPort Already Exists in SAN") \
    X(RM_STATUS_ERROR_VPORT_EXISTS, 237, "VPort Already Exists") \
    X(RM_STATUS_ERROR_VPORTS_DEFINED, 242, "The Vports currently defined for this physical port must be deleted before attempting this operation") \
    X(RM_STATUS_ERROR_VPORT_MOUNTED_LUN, 238, "VPort has mounted LUN(s)") \
    X(RM_STATUS_ERROR_LUN_UNALLOCATED, 239, "No volumes found on LUN. LUN is unallocated.") \
    X(RM_STATUS_ERROR_LUN_OFFLINE, 240, "LUN is offline or not ready") \
    X(RM_STATUS_ERROR_VDS_STARTING, 130, "VDS is still starting. Please try again.") \
    X(RM_STATUS_ERROR_LUN_NOT_A_DISK, 236, "LUN is not a disk type") \
    X(RM_STATUS_ERROR_HBA_WITHOUT_VPORTS, 128, "HBA does not support vports.") \
    X(RM_STATUS_ERROR_NPIV_DISABLED, 100, "NPIV driver parameter is not set.") \
    X(RM_STATUS_ERROR_SLI3_IN_USE, 101, "SLI-3 is currently being used on port.") \
    X(RM_STATUS_ERROR_NO_FABRIC, 102, "Not connected to a fabric.") \
    X(RM_STATUS_ERROR_FABRIC_WITHOUT_VPORTS, 103, "Fabric switch does not support vports.") \
    X(RM_STATUS_ERROR_FABRIC_RESOURCES, 104, "Not enough fabric resources.") \
    X(RM_STATUS_ERROR_HBA_RESOURCES, 105, "Not enough HBA resources.") \
    X(RM_STATUS_ERROR_FOREIGN_VPORT, 99, "Vport was created by a third party and cannot be deleted.") \
    X(RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED, 251, "Hardware or firmware does not support command.") \
    X(RM_STATUS_ERROR_HW_NOT_SUPPORTED, 248, "Hardware does not support command.") \
    X(RM_STATUS_ERROR_FW_NOT_SUPPORTED, 14, "Firmware does not support command.") \
    X(RM_STATUS_ERROR_SFP_NOT_SUPPORTED, 16, "SFP does not support command.") \
    X(RM_STATUS_ERROR_SWITCH_NOT_SUPPORTED, 204, "Switch does not support command.") \
    X(RM_STATUS_ERROR_NO_VIRTUAL_WWPN, 110, "Virtual WWPN was not found.") \
    X(RM_STATUS_ERROR_NO_VIRTUAL_MACHINE, 111, "Virtual Machine ID was not found.") \
    X(RM_STATUS_ERROR_FORMAT_WWN, 112, "Unable to format WWN.") \
    X(RM_STATUS_ERROR_VM_SERVER, 113, "Unable to retrieve data from the virtual machine server.") \
    X(RM_STATUS_ERROR_MAL, 114, "MAL or DIZA error") \
    X(RM_STATUS_ERROR_ILLEGAL_MAC, 106, "MAC address is not valid or does not exist.") \
    X(RM_STATUS_ERROR_CNA_MAXIMUM, 107, "Action will exceed maximum allowed by CNA. ") \
    X(RM_STATUS_ERROR_NO_ENTITY, 108, "Entity does not exist.") \
    X(RM_STATUS_ERROR_STATE_VALUE, 109, "The specified state does not have a valid value.") \
    X(RM_STATUS_ERROR_INCOMPATIBLE_OBJECT, 98, "Incompatible object") \
    X(RM_STATUS_ERROR_DOWNLOAD_PROHIBITED, 115, "Firmware downloads have been prohibited by a system configuration setting.") \
    X(RM_STATUS_ERROR_FLASH_PART, 116, "Firmware image incompatible with flash part") \
    X(RM_STATUS_ERROR_ASIC_VERSION, 117, "Incorrect ASIC version") \
    X(RM_STATUS_ERROR_INCOMPATIBLE_OBJECT_GENERAL, 201, "Incompatible object - general error") \
    X(RM_STATUS_ERROR_TRUNKING_ENABLED, 118, "Transceiver data is not available when trunking is enabled.") \
    X(RM_STATUS_ERROR_OOB_TIMEOUT, 302, "Timeout: the request was not completed in time on the remote host.") \
    X(RM_STATUS_ERROR_HOST_NOT_RESPONDING, 303, "The remote host isn't responding to requests. Check connectivity to host.") \
    X(RM_STATUS_ERROR_SERVICE_NOT_RESPONDING, 304, "The Dovove Quellon remote management service on the remote host is not responding.") \
    X(RM_STATUS_ERROR_LOCAL_HOST_ADDRESS, 305, "Address is for local host (not allowed).") \
    X(RM_STATUS_ERROR_MANAGEMENT_HOST_ONLY, 306, "The remote host can only be managed by the management host.") \
    X(RM_STATUS_ERROR_REMOTE_NOT_ALLOWED, 307, "Remote management not allowed on management host.") \
    X(RM_STATUS_ERROR_NIC_FUNCTION, 119, "Operation not allowed for this NIC function.") \
    X(RM_STATUS_ERROR_DUPLICATE, 120, "Duplicate - the item has already been added.") \
    X(RM_STATUS_ERROR_CIM_OK, 400, "OK") \
    X(RM_STATUS_ERROR_CIM_UNKNOWN, 401, "Unknown CIM Exception") \
    X(RM_STATUS_ERROR_CIM_ALREADY_CONNECTED, 402, "Connection between the client and CIM server is already established") \
    X(RM_STATUS_ERROR_CIM_ADDRESS, 403, "Specified address is improperly formed") \
    X(RM_STATUS_ERROR_CIM_SOCKET, 404, "Socket cannot be created") \
    X(RM_STATUS_ERROR_CIM_CONNECT, 405, "Cannot connect") \
    X(RM_STATUS_ERROR_CIM_CONNECTION_FAILED, 406, "Client connection failed") \
    X(RM_STATUS_ERROR_CIM_TIMEOUT, 407, "Connection timeout") \
    X(RM_STATUS_ERROR_CIM_ACCESS, 408, "Access to a CIM resource was not available to the client") \
    X(RM_STATUS_ERROR_CIM_NAMESPACE, 409, "The target namespace does not exist.") \
    X(RM_STATUS_ERROR_CIM_PARAMETER, 410, "One or more parameter values passed to the method were invalid.") \
    X(RM_STATUS_ERROR_CIM_NO_CLASS, 411, "The specified class does not exist.") \
    X(RM_STATUS_ERROR_CIM_NOT_FOUND, 412, "The requested object could not be found") \
    X(RM_STATUS_ERROR_CIM_NOT_SUPPORTED, 413, "The requested operation is not supported.") \
    X(RM_STATUS_ERROR_CIM_HAS_SUBCLASSES, 414, "Operation cannot be carried out on this class since it has subclasses.") \
    X(RM_STATUS_ERROR_CIM_HAS_INSTANCES, 415, "Operation cannot be carried out on this class since it has instances") \
    X(RM_STATUS_ERROR_CIM_NO_SUPERCLASS, 416, "Operation cannot be carried out since the specified superClass does not exist.") \
    X(RM_STATUS_ERROR_CIM_EXISTS, 417, "Operation cannot be carried out because an object already exists.") \
    X(RM_STATUS_ERROR_CIM_NO_PROPERTY, 418, "The specified property does not exist:") \
    X(RM_STATUS_ERROR_CIM_TYPE, 419, "The value supplied is incompatible with the type.") \
    X(RM_STATUS_ERROR_CIM_QUERY_LANGUAGE, 420, "The query language is not recognized or supported.") \
    X(RM_STATUS_ERROR_CIM_QUERY, 421, "The query is not valid for the specified query language.") \
    X(RM_STATUS_ERROR_CIM_METHOD_FAILED, 422, "The extrinsic method could not be executed.") \
    X(RM_STATUS_ERROR_CIM_NO_METHOD, 423, "The specified extrinsic method does not exist.") \
    X(RM_STATUS_ERROR_AVAILABLE_PERSONALITIES, 311, "Failed to get the available personalities for the controller. Please check diza2d.log file for more information.") \
    X(RM_STATUS_ERROR_CONFIGURED_PERSONALITY, 312, "Failed to get the configured personality for the controller. Please check diza2d.log file for more information.") \
    X(RM_STATUS_ERROR_CONFIGURATION_ERASED, 319, "Erased the Configuration. Please reboot your system for the changes to take effect.") \
    X(RM_STATUS_ERROR_PERSONALITY, 320, "The personality is invalid or not supported on this adapter.") \
    X(RM_STATUS_ERROR_RIZSEC_MODULE, 501, "Failed to load RizSec Module.") \
    X(RM_STATUS_ERROR_INVALID_FILE, 428, "Invalid file for the operation.") \
    X(RM_STATUS_ERROR_SPEED_REQUIRED, 430, "Speed required for force or auto-negotiate mode.") \
    X(RM_STATUS_ERROR_CABLE_LENGTH_REQUIRED, 431, "Cable length required for force mode and interface type.") \
    X(RM_STATUS_ERROR_PHY_VALUES, 432, "Invalid or unsupported value specified for mode, speed or length parameters.") \
    X(RM_STATUS_ERROR_SET_PORT_SPEED, 433, "Failed to set port speed. Check diza2d.log file for more information.") \
    X(RM_STATUS_ERROR_PORT_SPEED_NOT_SUPPORTED, 434, "The requested port speed is not supported for this port.") \
    X(RM_STATUS_ERROR_DHCP_NO_ADDRESS, 121, "DHCP was enabled, but an IP address was not acquired. Check the port's link status and the DCHP server configuration.") \
    X(RM_STATUS_ERROR_NO_VIRTUAL_FUNCTION, 260, "The virtual function was not found on the port.") \
    X(RM_STATUS_ERROR_VERSION, 261, "The version is bad or unsupported.") \
    X(RM_STATUS_ERROR_ON_VIRTUAL_MACHINE, 262, "This command is restricted from running on a virtual machine.") \
    X(RM_STATUS_ERROR_VERSION_TYPE, 11, "The version type is bad or unsupported") \
    X(RM_STATUS_ERROR_FW_FILE, 244, "The specified firmware file is invalid or corrupted.") \
    X(RM_STATUS_ERROR_NOT_FOUND, 72, "The specified WWN or MAC could not be found.") \
    X(RM_STATUS_ERROR_LUN_MASKING_WITH_OAS, 375, "Lun masking and OAS cannot co-exist on a LUN. ") \
    X(RM_STATUS_ERROR_BEACON_ONE_PORT, 147, "Beacon operation is only allowed on one port at a time for this adapter.\nBeaconing has to be turned off on the other port before it can be turned on for\nthis port.") \
    X(RM_STATUS_ERROR_VEPA, 223, "VEPA is only settable on NIC ports when the reboot configuration is non-multichannel and SR-IOV is enabled.") \
    X(RM_STATUS_ERROR_LINK_DOWN, 351, "The link is down.") \
    X(RM_STATUS_ERROR_IPV4_ZERO, 445, "IPv4 cannot be set to all zeroes.") \
    X(RM_STATUS_ERROR_LEVEL_PRIORITY_BY_SWITCH, 376, "Level Prioritization capability is not supported by the switch.") \
    X(RM_STATUS_ERROR_QUORVAL_DISABLED, 377, "Quorval is disabled.") \
    X(RM_STATUS_ERROR_SAME_VALUES, 378, "Both Current and Specified values are same") \
    X(RM_STATUS_ERROR_NVME_INTERNAL, 800, "NVMe internal error.") \
    X(RM_STATUS_ERROR_NVME_NAMESPACE, 801, "NVMe Namespace error.") \
    X(RM_STATUS_ERROR_NVME_OPCODE, 802, "Invalid NVMe opcode.") \
    X(RM_STATUS_ERROR_NVME_ABORTED, 803, "The NVMe command was aborted.") \
    X(RM_STATUS_ERROR_NVME_NAMESPACE_ID, 804, "Bad NVMe Namespace ID.") \
    X(RM_STATUS_ERROR_NVME_DISABLED, 805, "NVMe support not enabled.") \
    X(RM_STATUS_ERROR_NVME_FEATURE_ENTRY, 806, "NVMe feature entry failure.") \
    X(RM_STATUS_ERROR_NVME_CAPACITY, 807, "NVMe namespace capcity error.") \
    X(RM_STATUS_ERROR_NVME_ID_UNAVAILABLE, 808, "NVMe namespace ID unavailable.") \
    X(RM_STATUS_ERROR_NVME_NOT_ATTACHED, 809, "The controller is not currently attached to the namespace.") \
    X(RM_STATUS_ERROR_NVME_ALREADY_ATTACHED, 810, "The controller is already attached to the namespace.") \
    X(RM_STATUS_ERROR_NVME_CONTROLLER_LIST, 811, "The provided controller list is invalid.") \
    X(RM_STATUS_ERROR_NVME_THIN_PROVISIONING, 812, "Thin provisioning is not supported by the controller.") \
    X(RM_STATUS_ERROR_NVME_WRITE, 813, "NVMe write error.") \
    X(RM_STATUS_ERROR_NVME_READ, 814, "NVMe read error.") \
    X(RM_STATUS_ERROR_NVME_CHECK, 815, "NVMe check error.") \
    X(RM_STATUS_ERROR_NVME_COMPARE, 816, "NVMe compare failure.") \
    X(RM_STATUS_ERROR_NVME_ACCESS_DENIED, 817, "NVMe access denied.") \
    X(RM_STATUS_ERROR_NVME_DEALLOCATION, 818, "NVMe deallocation error.") \
    X(RM_STATUS_ERROR_NVME_SUBSYSTEMS_FULL, 819, "The subsystem management table is full.") \
    X(RM_STATUS_ERROR_NVME_SUBSYSTEM_EXISTS, 820, "The Specified subsystem already exists.") \
    X(RM_STATUS_ERROR_NVME_NO_SUBSYSTEM, 821, "The specified subsystem was not found.") \
    X(RM_STATUS_ERROR_NVME_NO_ENTRIES, 823, "No subsystem entries were found for the specified initiator port.") \
    X(RM_STATUS_ERROR_NVME_NO_TARGET, 824, "The specified target was not found.") \
    X(RM_STATUS_ERROR_NVME_NAMESPACE_SETTINGS, 825, "Invalid namespace settings.") \
    X(RM_STATUS_ERROR_NVME_FIELD, 826, "Invalid or unsupported NVMe field.") \
    X(RM_STATUS_ERROR_TRUNKING_SAME_MODE, 870, "The specified trunking mode is already configured.") \
    X(RM_STATUS_ERROR_BOOT_SYNC, 880, "EFI/X86 boot configuration synchronization error.") \
    X(RM_STATUS_ERROR_NO_CONGESTION_STATISTICS, 891, "Congestion statistics not supported.") \
    X(RM_STATUS_ERROR_FW_LOG_STARTED, 900, "The firmware log capture already started.") \
    X(RM_STATUS_ERROR_FW_LOG_NOT_STARTED, 901, "The firmware log capture is not started.") \
    X(RM_STATUS_END, 9999, "LAST ERR MARKER")

/* Codes that have no text: display their names instead. Each entry is X(name, code). Other headers define more. */
#define RM_STATUS_UNLISTED(X) \
    X(RM_STATUS_ERROR_NO_RESOURCE, 8) \
    X(RM_STATUS_ERROR_TRANSCEIVER_UNREADABLE, 13) \
    X(RM_STATUS_ERROR_DUMP_NOT_CLOSED, 34) \
    X(RM_STATUS_ERROR_MEMORY, 35) \
    X(RM_STATUS_ERROR_DUMP_NO_TABLE, 36) \
    X(RM_STATUS_ERROR_DUMP_FAILED, 37) \
    X(RM_STATUS_ERROR_TEST_RUNNING, 60) \
    X(RM_STATUS_ERROR_NO_SUCH_TEST, 61) \
    X(RM_STATUS_ERROR_TOO_MANY_TESTS, 62) \
    X(RM_STATUS_ERROR_NO_DIAGNOSTICS, 63) \
    X(RM_STATUS_ERROR_NOT_PRIVILEGED, 65) \
    X(RM_STATUS_ERROR_NOT_CONFIGURED, 70) \
    X(RM_STATUS_ERROR_SECURE_MODE_OFF, 143) \
    X(RM_STATUS_ERROR_FIRMWARE_DOWNLOAD, 151) \
    X(RM_STATUS_ERROR_DYNAMIC_DPORT, 205) \
    X(RM_STATUS_ERROR_REGION_UNREADABLE, 216) \
    X(RM_STATUS_ERROR_REGION_MISSING, 218) \
    X(RM_STATUS_ERROR_REGION_UPDATE, 219) \
    X(RM_STATUS_ERROR_BOOT_ENABLED, 221) \
    X(RM_STATUS_ERROR_REBOOT_REQUIRED, 247) \
    X(RM_STATUS_ERROR_NO_FCF_ENTRY, 350) \
    X(RM_STATUS_ERROR_NO_MANAGEMENT_GROUP, 701) \
    X(RM_STATUS_ERROR_PORT_TOO_SLOW, 710)

/* clang-format on */

#ifdef __cplusplus
#define RM_STATUS_NAME(name, code, text) constexpr RM_STATUS name = code;
#define RM_STATUS_UNLISTED_NAME(name, code) constexpr RM_STATUS name = code;
RM_STATUS_TABLE(RM_STATUS_NAME)
RM_STATUS_UNLISTED(RM_STATUS_UNLISTED_NAME)
#else
#define RM_STATUS_NAME(name, code, text) name = code,
#define RM_STATUS_UNLISTED_NAME(name, code) name = code,
enum { RM_STATUS_TABLE(RM_STATUS_NAME) RM_STATUS_UNLISTED(RM_STATUS_UNLISTED_NAME) };
#endif
#undef RM_STATUS_NAME
#undef RM_STATUS_UNLISTED_NAME

#endif
