// Booting from a port: the settings of its x86 BIOS, its EFI driver and its OpenBoot code, and the switches.
#include "RmServices.h"
#include "jni/maintenance/JniFwMaintBootParams.h"

// ---- Settings. For a kind that is not known the library is not asked.

static RM_STATUS load(const PortAddress& address, BootRecord& record)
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

static RM_STATUS store(const PortAddress& address, const BootRecord& record)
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

jboolean Java_RmApiJni_JniIsBootTypeConfigured(JNIEnv* env, jobject, jobject host, jobject port, jint kind)
{
    return runBoolNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        BootRecord record{kind};
        return load(java.address(host, port), record) == RM_STATUS_OK && record.isConfigured();
    });
}

// The front end has to have them, though each setting goes into a holder of its own.
static void lookUpWholeSetters(Java& java)
{
    using Z = jboolean;
    using I = jint;
    const JavaClass type = java.lookUpClass("BootParams");
    type.method<void(Z, Z, I, I, I, I, Z, I, Z, Z, Z, Z)>("setBootParamsX86");
    type.method<void(Z, Z, I, I, I, I, I, I, I, I, Z)>("setBootParamsEfi");
    type.method<void(Z, Z, I, I, I, I, Z)>("setBootParamsOpenBoot");
}

jint Java_RmApiJni_JniGetBootParams(JNIEnv* env, jobject, jobject host, jobject port, jobject params, jint kind)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const BootParamsFiller filler(java, params);
        lookUpWholeSetters(java);
        const JavaClass deviceType = java.lookUpClass("BootDeviceParams");
        const auto setX86 = deviceType.method<void(Wwn, jint, jint)>("setBootDeviceParamsX86");
        const auto setOpenBoot =
            deviceType.method<void(Wwn, jint, jint, ByteArray, jint)>("setBootDeviceParamsOpenBoot");

        BootRecord record{kind};
        if (const RM_STATUS failed = load(java.address(host, port), record))
            return failed;
        filler.fillCommon(record);
        filler.fillKindSpecific(record);
        filler.forEachDevice(getBootDeviceCount(kind), [&](jobject device, size_t index) {
            const RM_BOOT_DEVICE_X86& x86 = record.x86.BootDevices[index];
            const RM_BOOT_PARAMS_OB& only = record.openBoot;
            if (kind == BOOT_X86)
                setX86(device, x86.TargetWwpn, x86.TargetDid, x86.Lun);
            else if (kind == BOOT_EFI)
                filler.fillDevice(device, record.efi.BootDevices[index]);
            else if (kind == BOOT_OPEN_BOOT)
                setOpenBoot(device, only.TargetWwpn, only.TargetDid, only.Lun, only.EightByteLun, only.TargetId);
        });
        return RM_STATUS_OK;
    });
}

jint Java_RmApiJni_JniSetBootParams(JNIEnv* env, jobject, jobject host, jobject port, jobject params, jint kind)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const BootParamsReader reader(java, params);
        const PortAddress address = java.address(host, port);
        return store(address, reader.read(kind));
    });
}

// ---- Switches

jint Java_RmApiJni_JniSetBootBiosState(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jboolean enable)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        return RM_SetBootBiosState(host, port, enable != 0);
    });
}

jint Java_RmApiJni_JniSetNetbootParams(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint enable,
                                       jstring setting)
{
    constexpr size_t LONGEST_SETTING = 255;
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.address(hostArg, portArg);
        return RM_SetNetbootParams(host, port, uint32_t(enable),
                                   enable ? java.text(setting, LONGEST_SETTING).c_str() : nullptr);
    });
}
