// Functions for the LUNs behind a local port: priority (OAS), attributes, device names and SCSI commands.
//
// `initiator` is the port itself or one of its virtual ports. `fcpLun` contains the 8 bytes that REPORT LUNS returns
// for a LUN, in the order in which the target sent them. RM_STATUS_ERROR_TARGET_MODE does not occur on this platform,
// because no port is in target mode.
#pragma once

#include <map>
#include <string>

#include "RmLuns.h"
#include "RmScsi.h"

// ---- Optimised access storage (OAS): LUNs that the driver serves before all others
//
// The functions of this section return:
// - RM_STATUS_ERROR_WWN_FORMAT if the port is not local
// - RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED if its driver does not support OAS
// - RM_STATUS_ERROR_FEATURE_DISABLED if OAS is disabled
// - RM_STATUS_ERROR_INITIATOR_NOT_FOUND or RM_STATUS_ERROR_TARGET_NOT_FOUND

// These functions read the driver's current or configured list of LUNs (see OasList). If the caller's list is too
// small, they return RM_STATUS_ERROR_MORE_DATA, and set its count to the number of entries needed.
RM_STATUS RIZ_GetOASLunList(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, int selector, RM_OAS_LUN_LIST* luns);
RM_STATUS RIZ_GetOASLunListV2(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, int selector,
                              RM_OAS_LUN_LIST_V2* luns);
// Changes the state of a LUN in the running driver, in the driver's configuration, or in both (OasOption). If the
// second of two changes fails, the first one is rolled back.
//
// If `lun` is OAS_ALL_LUNS, the function can only switch OAS off. If this fails for one LUN, it is still switched off
// for the other LUNs.
RM_STATUS RIZ_SetOASLunState(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t lun, int state, int option);
// Like RIZ_SetOASLunState, but also changes the priority of the LUN.
RM_STATUS RIZ_SetOASLunInfo(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, int option,
                            const RM_OAS_LUN_INFO* info);

// ---- LUN masking and the search for new LUNs. Not supported on this platform: these functions always return
// RM_STATUS_ERROR_NOT_SUPPORTED.

RM_STATUS RIZ_GetLunList(HBA_NAME port, HBA_NAME target, int selector, RM_LUN_LIST* luns);
RM_STATUS RIZ_SetLunMask(HBA_NAME port, HBA_NAME target, uint32_t scope, uint32_t firstLun, uint32_t count,
                         uint32_t operation);
RM_STATUS RIZ_GetLunUnMaskByHba(HBA_NAME port, int selector, uint32_t* unmasked);
RM_STATUS RIZ_GetLunUnMaskByTarget(HBA_NAME port, HBA_NAME target, int selector, uint32_t* unmasked);
RM_STATUS RIZ_RescanLuns(HBA_NAME port, HBA_NAME target);

// Converts the numbers in a list of LUNs from big-endian to host byte order. The list comes from a remote host, and has
// entryCount entries.
void Swap_GLL_RM_LunList(RM_LUN_LIST* list, int entryCount);

// ---- Attributes and device names

// Builds an attribute list (see common/AttributeList.h) with the LUN's INQUIRY data, device name and capacity. Omits
// attributes that cannot be read. `size` is the capacity of the whole list in bytes, including 4 bytes for the count.
// `used` receives its final size.
//
// Returns RM_STATUS_ERROR_BUFFER_TOO_SMALL if an attribute does not fit, except for LunBlockLength and LunLastBlock,
// which only repeat values of LunCapacityData.
RM_STATUS buildLunAttributes(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, void* entries, uint32_t* count,
                             uint16_t* used, uint16_t size);

// Finds the device name of a LUN, such as "/dev/sdc", or returns RM_STATUS_ERROR_NOT_FOUND. Caches the device names of
// all LUNs of a port for five minutes, but reads them again if the cache does not contain the LUN.
RM_STATUS getOSDeviceName(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, char name[256]);
// Like getOSDeviceName, but a LUN that is missing in the cache does not cause the names to be read again. If
// forceRefresh is not 0, they are always read again.
RM_STATUS getCachedOsDeviceName(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, char name[256], int forceRefresh);

// The remote ports that a SCSI host is connected to. The values in both maps are the names of remote ports in sysfs,
// such as "rport-2:0-3".
struct SysfsTargets {
    std::map<std::string, std::string> byScsiTarget;  // the key is the sysfs name of a SCSI target, "target2:0:1"
    std::multimap<HBA_NAME, std::string> byPortName;  // empty if readSysfsTargets was called without withPortNames
};
// Reads the remote ports of a SCSI host. Set withPortNames only if byPortName is needed, because the function then
// reads an additional file for each remote port.
SysfsTargets readSysfsTargets(int host, bool withPortNames);
// These functions find the name of a target's remote port, such as "rport-2:0-3". They return 1 if there is none. The
// buffer for the name needs 256 bytes. For many targets of one host, pass the result of readSysfsTargets(). Otherwise
// each call reads all remote ports of the host.
int getSysfsTargetOSDeviceName(int host, int bus, int target, char* name, const SysfsTargets* hostTargets = nullptr);
int getSysfsNvmeTargetOSDeviceName(int host, int channel, HBA_NAME target, char* name,
                                   const SysfsTargets* hostTargets = nullptr);

// ---- SCSI commands

constexpr uint32_t MAX_SENSE_SIZE = 255;
constexpr uint32_t LAST_BLOCK_NEEDS_64_BITS = 0xFFFFFFFF;  // in lastBlock: see lastBlock64, which is 0 if unknown

// The functions below send a SCSI command and return:
// - RM_STATUS_ERROR_NULL_BUFFER if a buffer is missing
// - RM_STATUS_ERROR_BUFFER_TOO_SMALL if a buffer is too small. INQUIRY needs SCSI_INQUIRY_SIZE bytes, a capacity
//   sizeof(LunCapacity), a list of LUNs at least SCSI_LUN_LIST_LENGTH_SIZE, and the sense data SCSI_SENSE_SIZE.
// - RM_STATUS_ERROR_CHECK_CONDITION if the target refused the command. The sense data contain the reason.
// - RM_STATUS_ERROR_BAD_DATA if the response did not arrive completely
// - RM_STATUS_ERROR_WWN_FORMAT if the port is not local. The functions with "Vp" in their name, for virtual ports,
//   return RM_STATUS_ERROR_INVALID_HANDLE instead.
RM_STATUS GetScsiInquiry(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, void* response, uint32_t length, void* sense,
                         uint32_t senseLength);
RM_STATUS GetVpScsiInquiry(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t fcpLun, void* response,
                           uint32_t length, void* sense, uint32_t senseLength);
RM_STATUS GetScsiReadCapacity(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, LunCapacity* capacity, uint32_t length,
                              void* sense, uint32_t senseLength);
// Like GetScsiReadCapacity, but always returns the last block in lastBlock64.
RM_STATUS GetExtScsiReadCapacity(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, LunCapacity* capacity,
                                 uint32_t length, void* sense, uint32_t senseLength);
RM_STATUS GetVpScsiReadCapacity(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t fcpLun,
                                LunCapacity* capacity, uint32_t length, void* sense, uint32_t senseLength);
// If the list of LUNs does not fit into `response`, the function writes only the length of the list, and returns
// RM_STATUS_OK. Returns RM_STATUS_ERROR if the target has more than 2047 LUNs.
RM_STATUS GetScsiReportLUNs(HBA_NAME port, HBA_NAME target, void* response, uint32_t length, void* sense,
                            uint32_t senseLength);
// Returns RM_STATUS_ERROR_BUFFER_TOO_SMALL if the list does not fit.
RM_STATUS GetVpScsiReportLUNs(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, void* response, uint32_t length,
                              void* sense, uint32_t senseLength);

// ---- Buffers of SCSI commands, for local and remote ports

// Returns RM_STATUS_ERROR_NULL_BUFFER if one of the buffers is missing, and RM_STATUS_ERROR_BUFFER_TOO_SMALL if the
// data buffer has fewer than minSize bytes or the sense buffer fewer than SCSI_SENSE_SIZE.
RM_STATUS checkScsiBuffers(const void* data, uint32_t size, uint32_t minSize, const void* sense, uint32_t senseSize);

enum class ScsiData { Sense, Inquiry, Capacity, LunList };

// The data that a target returned. If their end was lost on the way, receivedLength is less than length.
struct ReceivedScsiData {
    const void* bytes;
    size_t receivedLength;
    size_t length;
};
struct ScsiBuffer {
    void* bytes;
    uint32_t size;
};

// Copies a reply to the caller's buffer, and fills the rest of the buffer with zeros, except after a list of LUNs.
// Returns:
// - fullStatus if the buffer is large enough for the reply
// - truncatedStatus if the buffer contains only the beginning of the reply
// - RM_STATUS_ERROR_BAD_DATA if the reply is empty, or if a part of it did not arrive, although the buffer has space
//   for this part. The buffer then does not change.
RM_STATUS copyScsiReplyToBuffer(ScsiData kind, const ReceivedScsiData& reply, const ScsiBuffer& buffer,
                                RM_STATUS fullStatus = RM_STATUS_OK,
                                RM_STATUS truncatedStatus = RM_STATUS_ERROR_BUFFER_TOO_SMALL);

// Converts the buffer size of a public function, which is signed, to an unsigned size. A negative size becomes 0.
inline uint32_t convertNegativeSizeToZero(int32_t size)
{
    return size < 0 ? 0 : uint32_t(size);
}
