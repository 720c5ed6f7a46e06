// Natives for three kinds of IP addresses: the portals of a target, the portals that list targets (SendTargets), and
// the iSNS servers (name servers for iSCSI).
#include <utility>

#include "jni/iscsi/JniIscsi.h"

namespace {

// Fills a Java IscsiIpEntityList.
class JavaAddressList {
public:
    JavaAddressList(Java& java, jobject list)
        : m_setSize(java.method<void(jint, jint, jint)>("IscsiIpEntityList", "SetListSizeInfo")),
          m_addEntry(java.method<void(jint, jint, jint, ByteArray)>("IscsiIpEntityList", "SetListEntry")),
          m_list(list)
    {
    }

    // `maxEntries` is the capacity of the list on the remote host. For iSNS servers, this capacity is not known (see
    // JniIscsiGetSnsList()).
    template <typename Entry>
    void fill(uint32_t maxEntries, std::span<Entry> entries, uint8_t isnsState = 0) const
    {
        m_setSize(m_list, maxEntries, jint(entries.size()), jint(isnsState));
        for (const Entry& entry : entries)
            add(entry);
    }

private:
    void add(const RM_IP_INFO& address, jint groupTag = 0) const
    {
        m_addEntry(m_list, groupTag, getIpVersionForJava(address), jint(address.port), getAddressBytes(address));
    }
    void add(const _RM_ISCSI_TARGET_PORTAL& portal) const { add(portal.portal, portal.group_tag); }

    const Method<void(jint, jint, jint)> m_setSize;
    const Method<void(jint, jint, jint, ByteArray)> m_addEntry;
    const jobject m_list;
};

// Runs a native that reads one address from a Java IscsiIpEntity, and passes it to a function of the management API.
jint callApiWithIpAddressFromJava(JNIEnv* env, jobject hostArg, jobject portArg, jobject entity,
                                  RM_STATUS (*call)(HBA_NAME host, HBA_NAME port, const RM_IP_INFO* address))
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto readAddress = AddressReader::checkFrontEndVersionAndCreate(java.lookUpClass("IscsiIpEntity"));
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const RM_IP_INFO address = readAddress(entity);
        return call(host, port, &address);
    });
}

}  // namespace

// ---- Portals of a target

jint Java_RmApiJni_JniIscsiGetTargetPortalList(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info,
                                               jobject listArg)
{
    using List = _RM_ISCSI_TARGET_PORTAL_LIST;
    return runNative(env, {.trace = NO_TRACE, .noMemoryCode = RM_STATUS_ERROR}, [&](Java& java) {
        const auto getName = java.method<String()>("IscsiTargetInfo", "getName");
        const JavaAddressList list(java, listArg);
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const JavaText target = getName(info);

        const auto portals = fetchList(&List::entries, TARGET_PORTAL_FETCH_OPTIONS, [&](List* buffer) {
            return RM_iSCSI_GetTargetPortals(host, port, target.c_str(), buffer);
        });
        // Java also receives how many portals a target can have (`max_entries`).
        if (portals.status == RM_STATUS_OK)
            list.fill(portals.list->max_entries, portals.entries);
        return portals.status;
    });
}

// Not supported: changes nothing, because remote hosts cannot store these properties. Always returns RM_STATUS_OK.
jint Java_RmApiJni_JniIscsiSetTargetPortalProperties(JNIEnv*, jobject, jobject, jobject, jobject, jobject)
{
    return RM_STATUS_OK;
}

// ---- Portals that list targets (SendTargets)

// Lists the portals from which the iSCSI function reads its list of targets (SendTargets).
jint Java_RmApiJni_JniIscsiGetSendTargetPortalList(JNIEnv* env, jobject, jobject hostArg, jobject portArg,
                                                   jobject listArg)
{
    using List = _RM_ISCSI_SEND_TARGET_PORTAL_LIST;
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaAddressList list(java, listArg);
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const auto portals = fetchList(&List::entries, PORTAL_FETCH_OPTIONS,
                                       [&](List* buffer) { return RM_iSCSI_GetSendTargetPortals(host, port, buffer); });
        // Java also receives how many portals the iSCSI function can have (`max_entries`).
        if (portals.status == RM_STATUS_OK)
            list.fill(portals.list->max_entries, portals.entries);
        return portals.status;
    });
}

// Adds a portal from which the iSCSI function reads its list of targets (SendTargets).
jint Java_RmApiJni_JniIscsiAddSendTargetPortal(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject entity,
                                               jobject properties)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto readPortal = AddressReader::checkFrontEndVersionAndCreate(java.lookUpClass("IscsiIpEntity"));
        const JavaClass type = java.lookUpClass("IscsiSendTargetPortalProperties");
        const auto getPersist = type.method<jint()>("getPersist");
        LoginSettings settings(type, "getAuthMethod");

        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const RM_IP_INFO portal = readPortal(entity);
        const auto persists = uint8_t(getPersist(properties));
        settings.read(properties);
        // If the user has not entered a TCP port, the management library receives null, and returns
        // RM_STATUS_ERROR_NULL_BUFFER.
        return RM_iSCSI_AddSendTargetPortal(host, port, nullIfNoTcpPort(portal), persists, settings.login(),
                                            settings.auth());
    });
}

jint Java_RmApiJni_JniIscsiRemoveSendTargetPortal(JNIEnv* env, jobject, jobject host, jobject port, jobject entity)
{
    return callApiWithIpAddressFromJava(env, host, port, entity, RM_iSCSI_RemoveSendTargetPortal);
}

// Not supported: always reports that the portal uses neither authentication nor digests, whatever its settings are.
jint Java_RmApiJni_JniIscsiGetSendTargetPortalProperties(JNIEnv* env, jobject, jobject hostArg, jobject portArg,
                                                         jobject entity, jobject holder)
{
    using SetProperties = void(jint, jint, String, String, String, String, jboolean, jboolean, jint, jint);
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto readPortal = AddressReader::checkFrontEndVersionAndCreate(java.lookUpClass("IscsiIpEntity"));
        const auto setProperties =
            java.method<SetProperties>("IscsiSendTargetPortalProperties", "SetIscsiSendTargetPortalProperties");
        readHostAndMac(java, hostArg, portArg);  // like readPortal(), only checks that the arguments are valid
        readPortal(entity);
        // Only zeros and empty texts: no authentication, no CHAP names or secrets, and no login options.
        setProperties(holder, 0, 0, "", "", "", "", false, false, 0, 0);
        return RM_STATUS_OK;
    });
}

// Not supported: changes nothing, and always returns RM_STATUS_OK. The properties of a portal can only be set with
// JniIscsiAddSendTargetPortal().
jint Java_RmApiJni_JniIscsiSetSendTargetPortalProperties(JNIEnv*, jobject, jobject, jobject, jobject, jobject)
{
    return RM_STATUS_OK;
}

// ---- iSNS

// Lists the iSNS servers, and reads whether iSNS is enabled. If it cannot read whether iSNS is enabled, the native
// still lists the servers, and returns the status of the failed read.
jint Java_RmApiJni_JniIscsiGetSnsList(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject listArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaAddressList list(java, listArg);
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        // As the largest number of entries, Java receives 4, or 0 if the first buffer was too small, and fetchList()
        // has repeated the call. The reason is not known. Remote hosts return the field `reserved` unchanged.
        constexpr uint32_t MAX_ENTRIES_IN_FIRST_CALL = 4, MAX_ENTRIES_IN_SECOND_CALL = 0;
        bool isSecondCall = false;
        const auto servers =
            fetchList(&_RM_ISNS_SERVER_LIST::entries, NAME_SERVER_FETCH_OPTIONS, [&](_RM_ISNS_SERVER_LIST* buffer) {
                buffer->reserved = isSecondCall ? MAX_ENTRIES_IN_SECOND_CALL : MAX_ENTRIES_IN_FIRST_CALL;
                isSecondCall = true;
                return RM_iSCSI_GetiSNSServers(host, port, buffer);
            });
        if (servers.status != RM_STATUS_OK)
            return servers.status;

        uint8_t state = 0;
        const RM_STATUS status = RM_iSCSI_GetiSNSState(host, port, &state);
        if (status != RM_STATUS_OK) {
            printToStdout("\nJniIscsi: error calling RMAPI RM_iSCSI_GetiSnsState function.");
            state = 0;
        }
        const uint32_t maxEntries = servers.list->reserved;
        list.fill(maxEntries, servers.entries, state);
        return status;
    });
}

jint Java_RmApiJni_JniIscsiAddSns(JNIEnv* env, jobject, jobject host, jobject port, jobject entity)
{
    return callApiWithIpAddressFromJava(env, host, port, entity, RM_iSCSI_AddiSNSServer);
}

jint Java_RmApiJni_JniIscsiRemoveSns(JNIEnv* env, jobject, jobject host, jobject port, jobject entity)
{
    return callApiWithIpAddressFromJava(env, host, port, entity, RM_iSCSI_RemoveiSNSServer);
}

// Reads whether iSNS is enabled. Stores the result in `portArg`, the Java Mac object of the iSCSI function.
jint Java_RmApiJni_JniIscsiGetSnsState(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto setState = java.method<void(jint)>("Mac", "setSnsEnabled");
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        uint8_t state = 0;
        const RM_STATUS status = RM_iSCSI_GetiSNSState(host, port, &state);
        if (status == RM_STATUS_OK)
            setState(portArg, jint(state));
        return status;
    });
}

// Enables or disables iSNS, a name service for iSCSI.
jint Java_RmApiJni_JniIscsiSetSnsState(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jint state)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        return RM_iSCSI_SetiSNSState(host, port, uint8_t(state));
    });
}

jint Java_RmApiJni_JniIscsiDiscoveriSNSServersViaDHCP(JNIEnv* env, jobject, jobject hostArg, jobject portArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        return RM_iSCSI_DiscoveriSNSServersViaDHCP(host, port);
    });
}

// ---- Ping

// Checks whether the iSCSI function can reach an IP address. Returns 1 if it can, 0 if it cannot, or -1 if this could
// not be checked.
jint Java_RmApiJni_JniIscsiPingIpAddress(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject entity)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const AddressReader readAddress(java.lookUpClass("IscsiIpEntity"));
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const RM_IP_INFO address = readAddress(entity);
        constexpr jint NOT_CHECKED = -1;
        uint8_t isReachable = 0;
        return RM_Ping(host, port, &address, &isReachable) == RM_STATUS_OK ? jint(isReachable != 0) : NOT_CHECKED;
    });
}
