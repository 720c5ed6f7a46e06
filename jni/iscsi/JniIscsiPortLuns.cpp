// Natives that list the LUNs of a target, and read their attributes. The target is connected to an iSCSI function.
#include "jni/iscsi/JniIscsi.h"

// Reads the name of a target. If this fails, the native ends with BRIDGE_NO_CLASS, because the front
// end expects this code.
static JavaText readTargetName(Java& java, jstring name)
{
    return java.runStep({.code = BRIDGE_NO_CLASS}, [&] { return java.readText(name); });
}

// Traces show this native under a different name, which must not change.
jint Java_RmApiJni_JniGetIscsiLunList(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring targetArg,
                                      jobject listArg)
{
    return runNative(env, {.trace = "JniIscsiGetLunList"}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("IscsiLunInfo");
        const auto newLun = type.constructor<>();
        const auto setLun = type.method<void(jint, jint)>("SetIscsiLunInfo");
        const JavaList list = java.wrapList(listArg);
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const JavaText target = readTargetName(java, targetArg);

        const auto luns = fetchList(&_RM_ISCSI_LUN_LIST::entries, LUN_FETCH_OPTIONS, [&](_RM_ISCSI_LUN_LIST* buffer) {
            return RM_iSCSI_GetLuns(host, port, target.c_str(), buffer);
        });
        list.fill(luns.entries, [&](const RM_IscsiLun& lun) {
            const jobject info = newLun();
            setLun(info, lun.lun, lun.value);  // the meaning of `value` is not known
            return info;
        });
        return luns.status;
    });
}

jint Java_RmApiJni_JniGetIscsiLunAttributes(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring targetArg,
                                            jobject info)
{
    return runNative(env, [&](Java& java) {
        const JavaClass type = java.lookUpClass("IscsiLunInfo");
        type.throwIfFrontEndLacksConstructor();  // refuses unsupported front ends
        const auto setTexts = type.method<void(String, String, String, String, String, String)>("SetIscsiLunInfo");
        const auto getNumber = type.method<jint()>("getLunNumber");
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const JavaText target = readTargetName(java, targetArg);

        _RM_ISCSI_LUN_PROPERTIES lun{};
        const RM_STATUS status = RM_iSCSI_GetLunProperties(host, port, target.c_str(), uint32_t(getNumber(info)), &lun);
        if (status == RM_STATUS_OK)
            setTexts(info, lun.SerialNumber, lun.BlockSize, lun.Capacity, lun.ModelNumber, lun.VendorName, lun.LunName);
        return status;
    });
}
