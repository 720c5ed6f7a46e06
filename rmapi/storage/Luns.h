// LUNs behind a local port: priority (OAS), SCSI commands, attributes and the operating system's names.
//
// "port" is the adapter's port; the initiator is the port itself or one of its virtual ports. A LUN travels as the 8
// bytes that REPORT LUNS returns (fcpLun), in the order in which they came. A port in target mode gives 9.
#pragma once

#include <map>
#include <string>

#include "RmLuns.h"
#include "RmScsi.h"

// ---- Optimised access storage: the LUNs that the driver serves first

// All of them: 5 for a port that is not local, 251 when its driver does not offer it, 23 when it is switched off, 22
// and 27 for an unknown initiator and target.

// Fill the list; 7 when it is too short: its count then tells how many there are.
RM_STATUS RIZ_GetOASLunList(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, int list, RM_OAS_LUN_LIST* luns);
RM_STATUS RIZ_GetOASLunListV2(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, int list, RM_OAS_LUN_LIST_V2* luns);
// Change the state of a LUN, the second its priority too, in the running driver, in its configuration or in both. When
// the second of two changes fails, the first is taken back. All LUNs together (OAS_ALL_LUNS) can only be switched off;
// one that fails does not keep the others on. 4 for anything else.
RM_STATUS RIZ_SetOASLunState(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, uint32_t lun, int state, int option);
RM_STATUS RIZ_SetOASLunInfo(HBA_NAME port, HBA_NAME initiator, HBA_NAME target, int option,
                            const RM_OAS_LUN_INFO* info);

// ---- Masking, which is not offered on this platform: 2

RM_STATUS RIZ_GetLunList(HBA_NAME port, HBA_NAME target, int list, RM_LUN_LIST* luns);
RM_STATUS RIZ_SetLunMask(HBA_NAME port, HBA_NAME target, uint32_t scope, uint32_t firstLun, uint32_t count,
                         uint32_t operation);
RM_STATUS RIZ_GetLunUnMaskByHba(HBA_NAME port, int list, uint32_t* result);
RM_STATUS RIZ_GetLunUnMaskByTarget(HBA_NAME port, HBA_NAME target, int list, uint32_t* result);
RM_STATUS RIZ_RescanLuns(HBA_NAME port, HBA_NAME target);

// The list of another host, which came as big-endian numbers, becomes one of this host.
void Swap_GLL_RM_LunList(RM_LUN_LIST* list, int entries);

// ---- Attributes and names

// What a LUN tells of itself, as an attribute list (common/AttributeList.h) whose entries and count lie apart. What it
// does not tell is left out. 191 when the list is full.
RM_STATUS buildLunAttributes(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, void* entries, uint32_t* count,
                             uint16_t* used, uint16_t size);

// The LUN's device, such as "/dev/sdc"; 72 when it has none. The names of one port are kept for five minutes. The first
// reads them anew for a LUN that it does not find among them, the second only when it is forced to.
RM_STATUS getOSDeviceName(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, char name[256]);
RM_STATUS getCachedOsDeviceName(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, char name[256], int force);
// The remote ports that a SCSI host sees, such as "rport-2:0-3". Read once for all targets of the host, since it takes
// a look at each of them, and a second one for their names.
struct SysfsTargets {
    std::map<std::string, std::string> byNumber;  // of the SCSI target behind the port: "target2:0:1"
    std::multimap<HBA_NAME, std::string> byName;  // empty unless they were asked for
};
SysfsTargets readSysfsTargets(int host, bool withNames);
// 0 with the remote port of a target (room for 256 characters), or 1. Who asks for many hands in those of the host.
int getSysfsTargetOSDeviceName(int host, int bus, int target, char* name, const SysfsTargets* known = nullptr);
int getSysfsNvmeTargetOSDeviceName(int host, int channel, HBA_NAME target, char* name,
                                   const SysfsTargets* known = nullptr);

// ---- SCSI commands

constexpr uint32_t LARGEST_SENSE = 255;
constexpr uint32_t IN_64_BITS = 0xFFFFFFFF;  // the last block, when 32 bits cannot tell it

// Each needs room for the answer (INQUIRY 252 bytes, capacity 16, REPORT LUNS 4) and for 18 bytes of sense data: 186
// and 191. 187 when the target refused the command and said why in the sense data. Those with "Vp" go through a virtual
// port and give 3 for a port that is not local, the others 5.
RM_STATUS GetScsiInquiry(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, void* response, uint32_t length, void* sense,
                         uint32_t senseLength);
RM_STATUS GetVpScsiInquiry(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t fcpLun, void* response,
                           uint32_t length, void* sense, uint32_t senseLength);
RM_STATUS GetScsiReadCapacity(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, LunCapacity* capacity, uint32_t length,
                              void* sense, uint32_t senseLength);
// Always in 64 bits.
RM_STATUS GetExtScsiReadCapacity(HBA_NAME port, HBA_NAME target, uint64_t fcpLun, LunCapacity* capacity,
                                 uint32_t length, void* sense, uint32_t senseLength);
RM_STATUS GetVpScsiReadCapacity(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, uint64_t fcpLun,
                                LunCapacity* capacity, uint32_t length, void* sense, uint32_t senseLength);
// Of a list that does not fit, the first gives only the length word, with 0; it gives 1 for more than 2047 LUNs.
RM_STATUS GetScsiReportLUNs(HBA_NAME port, HBA_NAME target, void* response, uint32_t length, void* sense,
                            uint32_t senseLength);
RM_STATUS GetVpScsiReportLUNs(HBA_NAME port, HBA_NAME virtualPort, HBA_NAME target, void* response, uint32_t length,
                              void* sense, uint32_t senseLength);

// ---- What these and the commands that another host sends have in common

// The check of both buffers.
RM_STATUS checkScsiBuffers(const void* data, uint32_t size, uint32_t needed, const void* sense, uint32_t senseSize);

enum class ScsiData { Sense, Inquiry, Capacity, LunList };

// An answer as far as it arrived; its length is that of all that was sent.
struct ScsiAnswer {
    const void* bytes;
    size_t arrived;
    size_t length;
};
struct ScsiBuffer {
    void* bytes;
    uint32_t size;
};

// Hands an answer to the caller, and gives whole, or cut when the buffer took only its beginning. Behind all but a list
// the rest of the buffer is zeros. 188 for an empty answer, and for a list or a capacity in part, which leave the
// buffer as it is.
RM_STATUS deliver(ScsiData what, const ScsiAnswer& answer, const ScsiBuffer& to, RM_STATUS whole = RM_STATUS_OK,
                  RM_STATUS cut = RM_STATUS_ERROR_BUFFER_TOO_SMALL);

// The public calls for lists of LUNs take a size with a sign.
inline uint32_t roomOf(int32_t size)
{
    return size < 0 ? 0 : uint32_t(size);
}
