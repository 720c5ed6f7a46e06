// Natives for the EFI boot settings of a port, including the NVMe devices from which it can boot.
#include "common/Bytes.h"
#include "jni/maintenance/JniFwMaintBootParams.h"

// Refuses unsupported front ends, which lack this method. The natives do not call the method, because BootParamsFiller
// stores each setting separately.
static void throwIfFrontEndLacksEfiSetter(const JavaClass& type)
{
    using SetAll = void(jboolean, jboolean, jint, jint, jint, jint, jint, jint, jint, jint, jboolean, jboolean);
    type.throwIfFrontEndLacksMethod<SetAll>("setBootParamsEfiV2");
}

// Reads the EFI boot settings, including the NVMe devices from which the port can boot.
jint Java_RmApiJni_JniGetBootParamsV2(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject params, jint kind)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const BootParamsFiller filler(java, params);
        const JavaClass type = java.lookUpClass("BootParams");
        throwIfFrontEndLacksEfiSetter(type);
        const auto getEnabled = type.method<Object<"BootParam">()>("getNvmeBfsEnabled");
        const auto getNvmeDevices = type.method<ArrayList()>("getNvmeBootDevices");
        const auto setNvmeDevice =
            java.method<void(Wwn, Wwn, jint, String)>("NvmeBootDeviceParams", "setNVMeBootDeviceParams");

        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        RM_BOOT_PARAMS_EFI_V2 settings{};
        if (const RM_STATUS failed = RM_GetBootParamsEFI_V2(host, port, &settings))
            return failed;

        const BootRecord record{.kind = BOOT_EFI, .efi = settings.Efi};
        filler.fillCommonBootSettings(record);
        constexpr bool IS_BOOLEAN = true;
        filler.setBootParam(getEnabled, {.Value = settings.Nvme.NVME_Enable == 1}, IS_BOOLEAN);
        filler.fillBootKindSpecificSettings(record);

        // First fill the boot devices that the port reaches with SCSI commands. `kind` only determines how many of
        // these devices Java expects. The number of NVMe devices is always the same.
        filler.fillBootDevices(getBootDeviceCount(kind), [&](jobject device, size_t index) {
            filler.copyBootDeviceToJava(device, settings.Efi.BootDevices[index]);
        });
        forEachBootDevice(java, getNvmeDevices(params), BOOT_DEVICE_COUNT, [&](jobject device, size_t index) {
            const EFI_NVME_BOOT_DEVICE& from = settings.Nvme.BootDevices[index];
            setNvmeDevice(device, from.NVME_WWPN, from.NVME_WWNN, from.NameSpaceID, from.SubNQN);
        });
        return RM_STATUS_OK;
    });
}

// Reads the NVMe settings that the user has entered. Fields that the front end does not support are 0. Throws a
// JavaFailure if an NQN (the name of an NVMe subsystem) is too long.
static EFI_NVME_STRUCT readNvmeBootParams(Java& java, jobject params)
{
    const JavaClass type = java.lookUpClass("BootParams"), deviceType = java.lookUpClass("NvmeBootDeviceParams");
    const auto isEnabled = type.method<jboolean(jboolean)>("isNvmeBfsEnabled");
    const auto getDevices = type.method<ArrayList()>("getNvmeBootDevices");
    const auto getWwpn = deviceType.method<Wwn(jboolean)>("getNvmeWwpn");
    const auto getWwnn = deviceType.method<Wwn(jboolean)>("getNvmeWwnn");
    const auto getNamespace = deviceType.method<jint(jboolean)>("getNameSpaceID");
    const auto getNqn = deviceType.method<String(jboolean)>("getSubsysNQNString");

    EFI_NVME_STRUCT nvme{.NVME_Enable = isEnabled(params, ENTERED_VALUE)};
    forEachBootDevice(java, getDevices(params), BOOT_DEVICE_COUNT, [&](jobject device, size_t index) {
        EFI_NVME_BOOT_DEVICE& to = nvme.BootDevices[index];
        to.NVME_WWPN = java.readWwn(getWwpn(device, ENTERED_VALUE));
        to.NVME_WWNN = java.readWwn(getWwnn(device, ENTERED_VALUE));
        to.NameSpaceID = uint32_t(getNamespace(device, ENTERED_VALUE));
        const JavaText nqn = getNqn(device, ENTERED_VALUE);
        if (nqn.view().size() >= sizeof to.SubNQN)
            throw JavaFailure{RM_STATUS_ERROR_PARAM_VALUE};
        copyText(to.SubNQN, nqn.view());
    });
    return nvme;
}

// Replaces the address of a boot device if the user has changed it. Also clears the device number and the UUID, which
// belong to the previous device.
static void replaceNvmeBootDeviceIfChanged(EFI_NVME_BOOT_DEVICE& present, const EFI_NVME_BOOT_DEVICE& entered)
{
    if (present.NVME_WWPN == entered.NVME_WWPN && present.NVME_WWNN == entered.NVME_WWNN &&
        present.NameSpaceID == entered.NameSpaceID && getTextView(present.SubNQN) == getTextView(entered.SubNQN))
        return;
    present.NVME_WWPN = entered.NVME_WWPN;
    present.NVME_WWNN = entered.NVME_WWNN;
    present.NameSpaceID = entered.NameSpaceID;
    memcpy(present.SubNQN, entered.SubNQN, sizeof present.SubNQN);
    present.NVME_DeviceId = 0;
    memset(present.UUID, 0, sizeof present.UUID);
}

// Writes the EFI boot settings, including the NVMe devices from which the port can boot. `kind` has no effect, because
// this native always writes EFI settings.
jint Java_RmApiJni_JniSetBootParamsV2(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject params,
                                      jint /*kind*/)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const BootParamsReader reader(java, params);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const EFI_NVME_STRUCT entered = readNvmeBootParams(java, params);
        const RM_BOOT_PARAMS_EFI efi = reader.read(BOOT_EFI).efi;

        // RM_SetBootParamsEFI_V2() replaces the whole record. But the front end does not support all fields of the
        // record. So read the present record first, and change only the fields that the front end supports.
        RM_BOOT_PARAMS_EFI_V2 present{};
        if (const RM_STATUS failed = RM_GetBootParamsEFI_V2(host, port, &present))
            return failed;
        RM_BOOT_PARAMS_EFI_V2 record{.Efi = efi, .Nvme = present.Nvme};
        record.Nvme.NVME_Enable = entered.NVME_Enable;
        for (size_t i = 0; i < BOOT_DEVICE_COUNT; ++i)
            replaceNvmeBootDeviceIfChanged(record.Nvme.BootDevices[i], entered.BootDevices[i]);
        return RM_SetBootParamsEFI_V2(host, port, &record);
    });
}
