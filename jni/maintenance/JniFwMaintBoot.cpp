// Natives for booting from a port. They read and change the settings of its boot code (x86 BIOS, EFI driver or
// OpenBoot), and enable and disable booting.
#include "RmServices.h"
#include "jni/maintenance/JniFwMaintBootParams.h"

// ---- Settings

// Reads the boot settings of the kind `record.kind`. An unknown kind has no settings, so the function then reads
// nothing, and returns RM_STATUS_OK.
static RM_STATUS readBootSettings(const PortAddress& address, BootRecord& record)
{
    switch (record.kind) {
        case BOOT_X86:
            return RM_GetBootParamsX86(address.host, address.port, &record.x86);
        case BOOT_EFI:
            return RM_GetBootParamsEFI(address.host, address.port, &record.efi);
        case BOOT_OPEN_BOOT:
            return RM_GetBootParamsOB(address.host, address.port, &record.openBoot);
        default:
            return RM_STATUS_OK;
    }
}

// Writes the boot settings of the kind `record.kind`. An unknown kind has no settings, so the function then writes
// nothing, and returns RM_STATUS_OK.
static RM_STATUS writeBootSettings(const PortAddress& address, const BootRecord& record)
{
    switch (record.kind) {
        case BOOT_X86:
            return RM_SetBootParamsX86(address.host, address.port, &record.x86);
        case BOOT_EFI:
            return RM_SetBootParamsEFI(address.host, address.port, &record.efi);
        case BOOT_OPEN_BOOT:
            return RM_SetBootParamsOB(address.host, address.port, &record.openBoot);
        default:
            return RM_STATUS_OK;
    }
}

// Returns true if the port has boot settings of this kind.
jboolean Java_RmApiJni_JniIsBootTypeConfigured(JNIEnv* env, jobject, jobject host, jobject port, jint kind)
{
    return runNativeReturningBool(env, {.trace = NO_TRACE}, [&](Java& java) {
        BootRecord record{kind};
        return readBootSettings(java.readHostAndWwpn(host, port), record) == RM_STATUS_OK && record.isConfigured();
    });
}

// Ends the native with an error if the Java class lacks a method below, because such a front end is not supported. The
// natives do not call these methods.
static void throwIfFrontEndLacksBootSetters(Java& java)
{
    using Z = jboolean;
    using I = jint;
    const JavaClass type = java.lookUpClass("BootParams");
    type.throwIfFrontEndLacksMethod<void(Z, Z, I, I, I, I, Z, I, Z, Z, Z, Z)>("setBootParamsX86");
    type.throwIfFrontEndLacksMethod<void(Z, Z, I, I, I, I, I, I, I, I, Z)>("setBootParamsEfi");
    type.throwIfFrontEndLacksMethod<void(Z, Z, I, I, I, I, Z)>("setBootParamsOpenBoot");
}

jint Java_RmApiJni_JniGetBootParams(JNIEnv* env, jobject, jobject host, jobject port, jobject params, jint kind)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const BootParamsFiller filler(java, params);
        throwIfFrontEndLacksBootSetters(java);
        const JavaClass deviceType = java.lookUpClass("BootDeviceParams");
        const auto setX86 = deviceType.method<void(Wwn, jint, jint)>("setBootDeviceParamsX86");
        const auto setOpenBoot =
            deviceType.method<void(Wwn, jint, jint, ByteArray, jint)>("setBootDeviceParamsOpenBoot");

        BootRecord record{kind};
        if (const RM_STATUS failed = readBootSettings(java.readHostAndWwpn(host, port), record))
            return failed;
        filler.fillCommonBootSettings(record);
        filler.fillBootKindSpecificSettings(record);
        filler.fillBootDevices(getBootDeviceCount(kind), [&](jobject device, size_t index) {
            const RM_BOOT_DEVICE_X86& x86 = record.x86.BootDevices[index];
            const RM_BOOT_PARAMS_OB& openBoot = record.openBoot;
            if (kind == BOOT_X86)
                setX86(device, x86.TargetWwpn, x86.TargetDid, x86.Lun);
            else if (kind == BOOT_EFI)
                filler.copyBootDeviceToJava(device, record.efi.BootDevices[index]);
            else if (kind == BOOT_OPEN_BOOT)
                setOpenBoot(device, openBoot.TargetWwpn, openBoot.TargetDid, openBoot.Lun, openBoot.EightByteLun,
                            openBoot.TargetId);
        });
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniSetBootParams(JNIEnv* env, jobject, jobject host, jobject port, jobject params, jint kind)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const BootParamsReader reader(java, params);
        const PortAddress address = java.readHostAndWwpn(host, port);
        return writeBootSettings(address, reader.read(kind));
    });
}

// ---- Enabling and disabling

jint Java_RmApiJni_JniSetBootBiosState(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jboolean enable)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_SetBootBiosState(host, port, enable != 0);
    });
}

jint Java_RmApiJni_JniSetNetbootParams(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint enable,
                                       jstring method)
{
    constexpr size_t MAX_METHOD_NAME_LENGTH = 255;
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_SetNetbootParams(host, port, uint32_t(enable),
                                   enable ? java.readText(method, MAX_METHOD_NAME_LENGTH).c_str() : nullptr);
    });
}
