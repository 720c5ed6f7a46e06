// What the natives of LUNs share.
#pragma once

#include <array>
#include <map>

#include "RmLuns.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportRoom.h"

constexpr char LUN_CLASS[] = "LunInfo";
constexpr char LUN_LIST_TRACE[] = " JNI: \tGetLunList()\n";

// The lists that say more of a target's LUNs are read once, into this room.
constexpr uint32_t LUN_DETAILS_CAPACITY = 1024;

// ---- LUNs, and the way to them

// The 8 bytes that REPORT LUNS gives.
using FcpLun = std::array<uint8_t, 8>;

enum DeviceType : uint8_t {
    DEVICE_DISK = 0,
    DEVICE_TAPE = 1,
    DEVICE_PROCESSOR = 3,
    DEVICE_CHANGER = 8,
    DEVICE_ARRAY_CONTROLLER = 12,
};

// What the standard data of INQUIRY begin with.
struct InquiryData {
    uint8_t peripheral;
    uint8_t other[7];
    char vendor[8], product[16], revision[4];

    DeviceType type() const { return DeviceType(peripheral & 0x1F); }
};

struct Capacity {
    uint64_t lastBlock = 0;
    uint32_t blockLength = 0;
};
std::optional<Capacity> parseCapacity(std::span<const uint8_t> data);  // of READ CAPACITY

// A target as a port sees it, or one of its virtual ports.
struct TargetPath {
    HBA_NAME host, port;
    std::optional<HBA_NAME> virtualPort;
    HBA_NAME target;

    std::vector<FcpLun> readLuns() const;  // a failure ends the native
    std::optional<InquiryData> readInquiryData(const FcpLun& lun) const;
    std::optional<Capacity> readCapacity(const FcpLun& lun) const;
};

TargetPath readTargetPath(Java& java, jobject host, jobject port, jobject target);
TargetPath readTargetPath(Java& java, jobject host, jobject port, jobject virtualPort, jobject target);

class FcpLunReader {
public:
    explicit FcpLunReader(const JavaClass& type) : m_getByte(type.method<jbyte(jint)>("getFcpLunByte")) {}

    FcpLun operator()(jobject lunInfo) const;

private:
    const Method<jbyte(jint)> m_getByte;
};

// ---- Masks

using MaskSetter = Method<void(jboolean, jint)>;

// Both lists of a target.
class LunMaskLists {
public:
    // A status above the tolerated one ends the native; up to that the list is empty.
    LunMaskLists(const TargetPath& path, RM_STATUS tolerated);

    void fillLunInfo(const MaskSetter& setMasked, jobject lunInfo, const FcpLun& lun) const;
    bool isLunZeroMaskable() const;

private:
    const FetchedEntries<RM_LunEntry, RM_LUN_LIST> m_lists[2];  // by their selectors
};

// ---- Priorities (OAS)

class OasSettings {
public:
    struct Setting {
        jint state;
        uint8_t priority;
    };

    explicit OasSettings(const TargetPath& path);  // none are known when the port has none, or does not tell

    Setting getSetting(const FcpLun& lun) const;

private:
    template <typename Read>
    void storeSettings(const Read& read);

    std::optional<std::map<FcpLun, Setting>> m_settings;
};
