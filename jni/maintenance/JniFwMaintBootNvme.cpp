// The EFI settings of a port together with the NVMe devices that it boots from.
#include "common/Bytes.h"
#include "jni/maintenance/JniFwMaintBootParams.h"

jint Java_RmApiJni_JniGetBootParamsV2(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject params, jint kind)
{
    using Z = jboolean;
    using I = jint;
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const BootParamsFiller filler(java, params);
        const JavaClass type = java.lookUpClass("BootParams");
        type.method<void(Z, Z, I, I, I, I, I, I, I, I, Z, Z)>("setBootParamsEfiV2");
        const auto getEnabled = type.method<Object<"BootParam">()>("getNvmeBfsEnabled");
        const auto getDevices = type.method<ArrayList()>("getNvmeBootDevices");
        const auto setDevice =
            java.method<void(Wwn, Wwn, jint, String)>("NvmeBootDeviceParams", "setNVMeBootDeviceParams");

        const auto [host, port] = java.address(hostArg, portArg);
        RM_BOOT_PARAMS_EFI_V2 held{};
        if (const RM_STATUS failed = RM_GetBootParamsEFI_V2(host, port, &held))
            return failed;
        const BootRecord record{.kind = BOOT_EFI, .efi = held.Efi};
        filler.fillCommon(record);
        filler.setBootParam(getEnabled, {.Value = held.Nvme.NVME_Enable}, true);
        filler.fillKindSpecific(record);
        filler.forEachDevice(getBootDeviceCount(kind), [&](jobject device, size_t index) {
            filler.fillDevice(device, held.Efi.BootDevices[index]);
        });
        forEachBootDevice(java, getDevices(params), BOOT_DEVICE_COUNT, [&](jobject device, size_t index) {
            const EFI_NVME_BOOT_DEVICE& from = held.Nvme.BootDevices[index];
            setDevice(device, from.NVME_WWPN, from.NVME_WWNN, from.NameSpaceID, from.SubNQN);
        });
        return RM_STATUS_OK;
    });
}

// What the front end has of the adapter's object; the rest is zero. 21 for an NQN that is too long.
static EFI_NVME_STRUCT readNvme(Java& java, jobject params)
{
    const JavaClass type = java.lookUpClass("BootParams"), deviceType = java.lookUpClass("NvmeBootDeviceParams");
    const auto isEnabled = type.method<jboolean(jboolean)>("isNvmeBfsEnabled");
    const auto getDevices = type.method<ArrayList()>("getNvmeBootDevices");
    const auto getWwpn = deviceType.method<Wwn(jboolean)>("getNvmeWwpn");
    const auto getWwnn = deviceType.method<Wwn(jboolean)>("getNvmeWwnn");
    const auto getNamespace = deviceType.method<jint(jboolean)>("getNameSpaceID");
    const auto getNqn = deviceType.method<String(jboolean)>("getSubsysNQNString");

    EFI_NVME_STRUCT nvme{.NVME_Enable = isEnabled(params, CHANGED_VALUE)};
    forEachBootDevice(java, getDevices(params), BOOT_DEVICE_COUNT, [&](jobject device, size_t index) {
        EFI_NVME_BOOT_DEVICE& to = nvme.BootDevices[index];
        to.NVME_WWPN = java.wwn(getWwpn(device, CHANGED_VALUE));
        to.NVME_WWNN = java.wwn(getWwnn(device, CHANGED_VALUE));
        to.NameSpaceID = uint32_t(getNamespace(device, CHANGED_VALUE));
        const JavaText nqn = getNqn(device, CHANGED_VALUE);
        if (nqn.view().size() >= sizeof to.SubNQN)
            throw JavaFailure{RM_STATUS_ERROR_PARAM_VALUE};
        copyText(to.SubNQN, nqn.view());
    });
    return nvme;
}

// What the boot code has noted of a device does not hold for another one.
static void update(EFI_NVME_BOOT_DEVICE& held, const EFI_NVME_BOOT_DEVICE& wanted)
{
    if (held.NVME_WWPN == wanted.NVME_WWPN && held.NVME_WWNN == wanted.NVME_WWNN &&
        held.NameSpaceID == wanted.NameSpaceID && textOf(held.SubNQN) == textOf(wanted.SubNQN))
        return;
    held.NVME_WWPN = wanted.NVME_WWPN;
    held.NVME_WWNN = wanted.NVME_WWNN;
    held.NameSpaceID = wanted.NameSpaceID;
    memcpy(held.SubNQN, wanted.SubNQN, sizeof held.SubNQN);
    held.NVME_DeviceId = 0;
    memset(held.UUID, 0, sizeof held.UUID);
}

jint Java_RmApiJni_JniSetBootParamsV2(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject params, jint)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const BootParamsReader reader(java, params);
        const auto [host, port] = java.address(hostArg, portArg);
        const EFI_NVME_STRUCT wanted = readNvme(java, params);
        const RM_BOOT_PARAMS_EFI efi = reader.read(BOOT_EFI).efi;

        // The object is written whole, and holds more than the front end knows of.
        RM_BOOT_PARAMS_EFI_V2 held{};
        if (const RM_STATUS failed = RM_GetBootParamsEFI_V2(host, port, &held))
            return failed;
        RM_BOOT_PARAMS_EFI_V2 record{.Efi = efi, .Nvme = held.Nvme};
        record.Nvme.NVME_Enable = wanted.NVME_Enable;
        for (size_t i = 0; i < BOOT_DEVICE_COUNT; ++i)
            update(record.Nvme.BootDevices[i], wanted.BootDevices[i]);
        return RM_SetBootParamsEFI_V2(host, port, &record);
    });
}
