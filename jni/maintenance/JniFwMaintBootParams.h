// Between the records of boot settings and the front end's BootParams. Each class makes its look-ups when it is made.
#pragma once

#include "RmBoot.h"
#include "jni/support/JniSupport.h"

enum BootKind : jint { BOOT_X86 = 0, BOOT_EFI = 1, BOOT_OPEN_BOOT = 2 };

// The record of its kind counts. A kind that is none of these has only the settings that all have.
struct BootRecord {
    jint kind;
    RM_BOOT_PARAMS_X86 x86{};
    RM_BOOT_PARAMS_EFI efi{};
    RM_BOOT_PARAMS_OB openBoot{};

    bool isOfKnownKind() const { return kind >= BOOT_X86 && kind <= BOOT_OPEN_BOOT; }
    bool isConfigured() const { return x86.Configured || efi.Configured || openBoot.Configured; }
};

constexpr size_t getBootDeviceCount(jint kind)
{
    return kind == BOOT_OPEN_BOOT ? 1 : BOOT_DEVICE_COUNT;
}

// Calls visit(element, index) for the first elements of a list of devices.
void forEachBootDevice(Java& java, jobject list, size_t count, Callback<void(jobject device, size_t index)> visit);

class BootParamsFiller {
public:
    using GetHolder = Method<Object<"BootParam">()>;

    BootParamsFiller(Java& java, jobject params);

    // First the settings that all kinds have, with whether they are configured; then those of the record's kind.
    void fillCommon(BootRecord record) const;
    void fillKindSpecific(BootRecord record) const;
    void setBootParam(const GetHolder& getHolder, const RM_BOOT_PARAM& entry, bool isBoolean) const;

    void forEachDevice(size_t count, Callback<void(jobject device, size_t index)> fill) const;
    void fillDevice(jobject device, const RM_BOOT_DEVICE_EFI& from) const;

private:
    void fillSettings(BootRecord& record, size_t first, size_t end) const;

    Java& m_java;
    const jobject m_params;
    std::vector<GetHolder> m_getHolders;  // of all settings
    Method<void(jboolean)> m_setConfigured;
    Method<ArrayList()> m_getDevices;
    Method<void(jboolean, jboolean)> m_setBoolean;
    Method<void(jint, jint, jint, jint)> m_setNumber;
    Method<void(Wwn, jint, jlong)> m_setEfiDevice;
};

// The getters take whether the changed value is wanted, or the one that was read.
constexpr bool CHANGED_VALUE = true;

class BootParamsReader {
public:
    BootParamsReader(Java& java, jobject params);

    BootRecord read(jint kind) const;  // the values of the settings, and the devices

private:
    struct GetValue {  // one of the two
        Method<jboolean(jboolean)> boolean;
        Method<jint(jboolean)> number;
    };

    template <typename Device>
    void readAddress(jobject device, Device& to) const;
    void readDevice(jobject device, size_t index, BootRecord& record) const;

    Java& m_java;
    const jobject m_params;
    std::vector<GetValue> m_getValues;  // of all settings
    Method<ArrayList()> m_getDevices;
    Method<Wwn(jboolean)> m_getWwpn;
    Method<jint(jboolean)> m_getDid, m_getLun, m_getTargetId;
    Method<jbyte(jint, jboolean)> m_getLunByte;
};
