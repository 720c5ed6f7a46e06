// Types and functions for the natives that read and change LUNs
#pragma once

#include <array>
#include <map>

#include "RmLuns.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportFetch.h"

constexpr char LUN_CLASS[] = "LunInfo";
constexpr char LUN_LIST_TRACE[] = " JNI: \tGetLunList()\n";

// The largest number of LUNs of a target whose masks and priorities (OAS) are read.
constexpr uint32_t LUN_DETAILS_CAPACITY = 1024;

// ---- LUNs, and SCSI commands to them

// A LUN as the SCSI command REPORT LUNS returns it
using FcpLun = std::array<uint8_t, 8>;

// The device types that natives distinguish, as the SCSI command INQUIRY reports them
enum DeviceType : uint8_t {
    DEVICE_DISK = 0,
    DEVICE_TAPE = 1,
    DEVICE_PROCESSOR = 3,
    DEVICE_CHANGER = 8,
    DEVICE_ARRAY_CONTROLLER = 12,
};

// The start of the data that the SCSI command INQUIRY returns
struct InquiryData {
    uint8_t peripheral;
    uint8_t other[7];
    char vendor[8], product[16], revision[4];

    DeviceType type() const { return DeviceType(peripheral & 0x1F); }
};

struct Capacity {
    uint64_t lastBlock = 0;    // the number of the last block; the first block has the number 0
    uint32_t blockLength = 0;  // in bytes
};
// Parses the reply to the SCSI command READ CAPACITY. Returns nothing if the reply is too short.
std::optional<Capacity> parseCapacity(std::span<const uint8_t> data);

// A target, and the port or virtual port through which commands reach it
struct TargetPath {
    HBA_NAME host, port;
    std::optional<HBA_NAME> virtualPort;
    HBA_NAME target;

    // Each function sends a SCSI command. If readLuns() fails, the native ends with the status of the command. If
    // readInquiryData() or readCapacity() fails, it returns nothing.
    std::vector<FcpLun> readLuns() const;
    std::optional<InquiryData> readInquiryData(const FcpLun& lun) const;
    std::optional<Capacity> readCapacity(const FcpLun& lun) const;
};

TargetPath readTargetPath(Java& java, jobject host, jobject port, jobject target);
TargetPath readTargetPath(Java& java, jobject host, jobject port, jobject virtualPort, jobject target);

// Reads the 8 bytes of a LUN from a Java object of the class LunInfo.
class FcpLunReader {
public:
    explicit FcpLunReader(const JavaClass& type) : m_getByte(type.method<jbyte(jint)>("getFcpLunByte")) {}

    FcpLun operator()(jobject lunInfo) const;

private:
    const Method<jbyte(jint)> m_getByte;
};

// ---- Masks

// The Java method LunInfo.setMasked(isMasked, list)
using MaskSetter = Method<void(jboolean, jint)>;

// The LUN masks that a remote host has for a target. A mask hides a LUN from the host. Each host decides what its two
// lists mean, so Java receives both.
class LunMaskLists {
public:
    // What happens if a list cannot be read because of RM_STATUS_ERROR or RM_STATUS_ERROR_NOT_SUPPORTED. Any other
    // failure always ends the native.
    enum IfNotSupported { END_NATIVE, USE_EMPTY_LIST };

    // Reads both lists of masks. If this ends the native, the native returns the status of the failed call.
    LunMaskLists(const TargetPath& path, IfNotSupported ifNotSupported);

    void passMaskStateToJava(const MaskSetter& setMasked, jobject lunInfo, const FcpLun& lun) const;
    bool isLunZeroMaskable() const;

private:
    // The two lists of masks. The index of a list is also the number by which RM_GetLunList() selects this list.
    const FetchedEntries<RM_LunEntry, RM_LUN_LIST> m_lists[2];
};

// ---- Optimized access storage (OAS): the driver gives priority to some LUNs

class OasSettings {
public:
    struct Setting {
        jint state;
        uint8_t priority;
    };

    // Reads the settings of all LUNs of a target. If the port does not support OAS, or if the settings cannot be read,
    // getSetting() returns the state UNKNOWN for each LUN.
    explicit OasSettings(const TargetPath& path);

    Setting getSetting(const FcpLun& lun) const;

private:
    template <typename FetchedList>
    void copySettingsFromList(const FetchedList& list);

    std::optional<std::map<FcpLun, Setting>> m_settings;
};
