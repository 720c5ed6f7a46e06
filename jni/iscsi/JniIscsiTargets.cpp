// Natives that list, add and remove the targets of an iSCSI function, log in to them, and change their settings.
#include "common/Bytes.h"
#include "jni/iscsi/JniIscsi.h"

static Method<String()> lookUpTargetNameGetter(Java& java)
{
    return java.method<String()>("IscsiTargetListEntry", "getName");
}

// ---- The list

jint Java_RmApiJni_JniIscsiGetTargetList(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject list)
{
    constexpr uint8_t THIRD_FLAG = 0x20;  // its meaning is not known; Java receives it with the other flags
    return runNative(env, {.trace = NO_TRACE, .noMemoryCode = RM_STATUS_ERROR}, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("IscsiTargetList");
        const auto getRefresh = type.method<jint()>("getRefreshTargets");
        const auto setSize = type.method<void(jint, jint)>("SetListSizeInfo");
        const auto addEntry = type.method<void(String, String, jbyte, jbyte, jbyte)>("SetListEntry");
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const auto refresh = uint8_t(getRefresh(list));

        const auto targets =
            fetchList(&_RM_ISCSI_TARGET_LIST::entries, TARGET_FETCH_OPTIONS,
                      [&](_RM_ISCSI_TARGET_LIST* buffer) { return RM_iSCSI_GetTargets(host, port, refresh, buffer); });
        if (targets.status != RM_STATUS_OK)
            return targets.status;
        setSize(list, targets.list->value, jint(targets.entries.size()));  // the meaning of `value` is not known
        for (const _RM_ISCSI_TARGET& target : targets.entries) {
            const auto hasFlag = [&](uint8_t flag) { return (target.flags & flag) != 0; };
            addEntry(list, target.name, target.alias, hasFlag(ISCSI_TARGET_CONNECTED), hasFlag(ISCSI_TARGET_SESSIONS),
                     hasFlag(THIRD_FLAG));
        }
        return RM_STATUS_OK;
    });
}

namespace {

// The data with which an iSCSI function adds a target, or logs in to a target
class TargetSettings {
public:
    TargetSettings(Java& java, const JavaClass& infoType)
        : settings(infoType, "getAuthenticationMethod"),
          m_getName(lookUpTargetNameGetter(java)),
          m_readPortal(AddressReader::checkFrontEndVersionAndCreate(infoType)),
          m_getAutoLogin(infoType.method<jbyte()>("getAutoLogin"))
    {
        // Refuse unsupported versions of the front end, which lack this method.
        java.throwIfFrontEndLacksMethod<StringOrNull()>("IscsiTargetListEntry", "getAlias");
    }

    // Reads the name of the target from `entry`, and everything else from `info`.
    void read(jobject entry, jobject info)
    {
        portal = m_readPortal(info);
        autoLogin = uint8_t(m_getAutoLogin(info));
        name = m_getName(entry).view();
        settings.read(info);
    }

    std::string name;
    RM_IP_INFO portal{};
    uint8_t autoLogin = 0;
    LoginSettings settings;

private:
    const Method<String()> m_getName;
    const AddressReader m_readPortal;
    const Method<jbyte()> m_getAutoLogin;
};

}  // namespace

// Adds a target. The user can request that the host also logs in to the target, or boots from it.
jint Java_RmApiJni_JniIscsiAddTarget(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject entry,
                                     jobject info)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("IscsiTargetInfo");
        const auto getBoot = type.method<jbyte()>("getEnableBoot");
        TargetSettings target(java, type);
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        target.read(entry, info);
        const auto add = getBoot(info) ? RM_iSCSI_AddBootTarget : RM_iSCSI_AddTarget;
        return add(host, port, target.autoLogin, target.name.c_str(), &target.portal, target.settings.login(),
                   target.settings.auth());
    });
}

jint Java_RmApiJni_JniIscsiTargetLogin(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject entry,
                                       jobject info)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        TargetSettings target(java, java.lookUpClass("IscsiTargetInfo"));
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        target.read(entry, info);
        // If the user has not entered a TCP port, the remote host chooses the portal of the target.
        return RM_iSCSI_TargetLogin(host, port, target.name.c_str(), target.autoLogin, nullIfNoTcpPort(target.portal),
                                    target.settings.login(), target.settings.auth());
    });
}

jint Java_RmApiJni_JniIscsiRemoveTarget(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject entry)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto getName = lookUpTargetNameGetter(java);
        const auto getAlias = java.method<StringOrNull()>("IscsiTargetListEntry", "getAlias");
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const JavaText target = getName(entry);
        getAlias(entry);  // the result is not used, but an exception ends the native before the change
        return RM_iSCSI_RemoveTarget(host, port, target.c_str());
    });
}

// ---- Extended timeout (ETO)

// Reads the extended timeout (ETO) of a target, and its limits.
jint Java_RmApiJni_JniIscsiGetTargetProperties(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject entry,
                                               jobject holder)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto getName = lookUpTargetNameGetter(java);
        const auto setTimeout = java.method<void(jboolean, jint, jint, jint)>("IscsiTargetInfo", "SetIscsiTargetEto");
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const JavaText target = getName(entry);

        _RM_ISCSI_TARGET_INFO info{};
        const RM_STATUS status = RM_iSCSI_GetTargetProperties(host, port, target.c_str(), &info);
        // Java expects the timeouts as signed numbers, although the management API has no negative timeouts. If the
        // target does not support the timeout, Java receives 0 for it, but still receives the limits.
        const auto toSigned = [](uint16_t timeout) { return jint(int16_t(timeout)); };
        if (status == RM_STATUS_OK)
            setTimeout(holder, info.ETO_supported, info.ETO_supported ? toSigned(info.ETO) : 0, toSigned(info.ETO_min),
                       toSigned(info.ETO_max));
        return status;
    });
}

// Sets the extended timeout (ETO) of a target.
jint Java_RmApiJni_JniIscsiSetTargetProperties(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject from)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("IscsiTargetInfo");
        const auto getName = type.method<String()>("getName");
        const auto getTimeout = type.method<jint()>("getEto");
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        _RM_ISCSI_TARGET_INFO info{};
        const JavaText target = getName(from);
        copyText(info.target.name, target.view());
        info.ETO = uint16_t(getTimeout(from));
        return RM_iSCSI_SetTargetProperties(host, port, target.c_str(), &info);
    });
}

// ---- Login options and CHAP

jint Java_RmApiJni_JniIscsiGetTargetLoginAuthProperties(JNIEnv* env, jobject, jobject hostArg, jobject portArg,
                                                        jobject entry, jobject holder)
{
    using SetLogin = void(jint, String, String, String, String, jboolean, jboolean, jboolean, jboolean, jboolean,
                          jboolean, jint, jint);
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto getName = lookUpTargetNameGetter(java);
        const auto setLogin = java.method<SetLogin>("IscsiTargetInfo", "SetIscsiTargetLoginInfo");
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const JavaText target = getName(entry);

        Wiped<_RM_ISCSI_AUTH_INFO> auth;
        _RM_ISCSI_LOGIN_INFO login{};
        const RM_STATUS status = RM_iSCSI_GetTargetLoginAuthProperties(host, port, target.c_str(), &auth, &login);
        if (status == RM_STATUS_OK)
            setLogin(holder, auth.AuthMethod, auth.TargetCHAPName, auth.InitCHAPName, auth.TargetSecret,
                     auth.InitSecret, auth.TargetNameValid, auth.InitNameValid, auth.TargetSecretValid,
                     auth.InitSecretValid, login.InitialR2T, login.ImmediateData, jint(login.HeaderDigest),
                     jint(login.DataDigest));
        return status;
    });
}

// Not supported: only checks its arguments, and stores nothing. These settings can only be changed with
// JniIscsiAddTarget() or JniIscsiTargetLogin().
jint Java_RmApiJni_JniIscsiSetTargetLoginAuthProperties(JNIEnv* env, jobject, jobject hostArg, jobject portArg,
                                                        jobject from)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto getName = java.method<StringOrNull()>("IscsiTargetInfo", "getName");
        readHostAndMac(java, hostArg, portArg);
        getName(from);
        return RM_STATUS_OK;
    });
}
