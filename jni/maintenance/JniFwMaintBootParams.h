// Converts between the boot settings of the management API and the Java class BootParams. The constructors look up all
// Java methods, so a missing method ends the native before it accesses the adapter.
#pragma once

#include "RmBoot.h"
#include "jni/support/JniSupport.h"

// The kinds of boot settings. There is one kind for each type of boot code: the x86 BIOS, the EFI driver and OpenBoot.
enum BootKind : jint { BOOT_X86 = 0, BOOT_EFI = 1, BOOT_OPEN_BOOT = 2 };

// Boot settings of one kind. Only the member for `kind` is used. For an unknown kind, Java receives only the settings
// that all kinds have, such as the link speed.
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

// Calls `visit` for the first `count` elements of a Java list of boot devices.
void forEachBootDevice(Java& java, jobject list, size_t count, Callback<void(jobject device, size_t index)> visit);

class BootParamsFiller {
public:
    using GetHolder = Method<Object<"BootParam">()>;

    BootParamsFiller(Java& java, jobject params);

    // Stores the settings that all kinds of boot code have, such as the link speed. Also stores whether the port has
    // settings for this kind of boot code at all.
    void fillCommonBootSettings(BootRecord record) const;
    // Stores the settings that only some kinds of boot code have. For example, only the x86 BIOS has a spin-up delay.
    void fillBootKindSpecificSettings(BootRecord record) const;
    // Stores one setting. `getHolder` returns the Java object that contains it.
    void setBootParam(const GetHolder& getHolder, const RM_BOOT_PARAM& entry, bool isBoolean) const;

    void fillBootDevices(size_t count, Callback<void(jobject device, size_t index)> fill) const;
    void copyBootDeviceToJava(jobject device, const RM_BOOT_DEVICE_EFI& from) const;

private:
    void storeSettingsInJava(BootRecord& record, size_t firstRow, size_t endRow) const;

    Java& m_java;
    const jobject m_params;
    std::vector<GetHolder> m_getHolders;  // in the order of the table SETTINGS in JniFwMaintBootParams.cpp
    Method<void(jboolean)> m_setConfigured;
    Method<ArrayList()> m_getDevices;
    Method<void(jboolean, jboolean)> m_setBoolean;
    Method<void(jint, jint, jint, jint)> m_setNumber;
    Method<void(Wwn, jint, jlong)> m_setEfiDevice;
};

// An argument for the getters of BootParams. They then return the value that the user has entered, and not the value
// that the front end has read.
constexpr bool ENTERED_VALUE = true;

// Reads a Java object of the class BootParams. The result contains the settings that the user has entered.
class BootParamsReader {
public:
    BootParamsReader(Java& java, jobject params);

    BootRecord read(jint kind) const;

private:
    struct GetValue {  // the getter of a setting; only one member is set, depending on the type of the setting
        Method<jboolean(jboolean)> boolean;
        Method<jint(jboolean)> number;
    };

    template <typename Device>
    void readTargetAddressFromJava(jobject device, Device& to) const;
    void readBootDeviceFromJava(jobject device, size_t index, BootRecord& record) const;

    Java& m_java;
    const jobject m_params;
    std::vector<GetValue> m_getValues;  // in the order of the table SETTINGS in JniFwMaintBootParams.cpp
    Method<ArrayList()> m_getDevices;
    Method<Wwn(jboolean)> m_getWwpn;
    Method<jint(jboolean)> m_getDid, m_getLun, m_getTargetId;
    Method<jbyte(jint, jboolean)> m_getLunByte;
};
