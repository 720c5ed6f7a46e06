// The LUNs that an iSCSI function sees behind a target.
#include "jni/iscsi/JniIscsi.h"

// The front end knows a name that cannot be read by this code.
static JavaText targetName(Java& java, jstring name)
{
    return java.runStep({.code = BRIDGE_NO_CLASS}, [&] { return java.text(name, MAX_TARGET_NAME_LENGTH); });
}

jint Java_RmApiJni_JniGetIscsiLunList(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jstring targetArg,
                                      jobject listArg)
{
    return runNative(env, {.trace = "JniIscsiGetLunList"}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("IscsiLunInfo");
        const auto newLun = type.constructor<>();
        const auto setLun = type.method<void(jint, jint)>("SetIscsiLunInfo");
        const JavaList list = java.list(listArg);
        const auto [host, port] = readFunctionAddress(java, hostArg, portArg);
        const JavaText target = targetName(java, targetArg);

        const auto luns = fetchList(&_RM_ISCSI_LUN_LIST::entries, LUN_FETCH_OPTIONS, [&](_RM_ISCSI_LUN_LIST* room) {
            return RM_iSCSI_GetLuns(host, port, target.c_str(), room);
        });
        list.fill(luns.entries, [&](const RM_IscsiLun& lun) {
            const jobject info = newLun();
            setLun(info, lun.lun, lun.value);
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
        type.constructor<>();
        const auto setTexts = type.method<void(String, String, String, String, String, String)>("SetIscsiLunInfo");
        const auto getNumber = type.method<jint()>("getLunNumber");
        const auto [host, port] = readFunctionAddress(java, hostArg, portArg);
        const JavaText target = targetName(java, targetArg);

        _RM_ISCSI_LUN_PROPERTIES lun{};
        const RM_STATUS status = RM_iSCSI_GetLunProperties(host, port, target.c_str(), uint32_t(getNumber(info)), &lun);
        if (status == RM_STATUS_OK)
            setTexts(info, lun.SerialNumber, lun.BlockSize, lun.Capacity, lun.ModelNumber, lun.VendorName, lun.LunName);
        return status;
    });
}
