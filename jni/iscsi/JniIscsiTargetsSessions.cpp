// Native methods that list the sessions between an iSCSI function and a target, read their properties, and end them.
#include "jni/iscsi/JniIscsi.h"

namespace {

// Stores the properties of a session in a Java IscsiSessionInfo, which has a setter for each group of properties.
class SessionInfoWriter {
public:
    explicit SessionInfoWriter(const JavaClass& type)
        : m_setLogin(type.method<SetLogin>("SetIscsiSessionNegotiatedLoginOptions")),
          m_setStatistics(type.method<SetStatistics>("SetIscsiSessionStatistics")),
          m_setConnection(type.method<SetConnection>("SetIscsiConnNegotiatedLoginOptions")),
          m_setAddresses(type.method<SetAddresses>("SetConnectionTcpIpInfo")),
          m_setIdentity(type.method<SetIdentity>("SetIscsiSessionInfo"))
    {
    }

    void storeSession(jobject holder, const _RM_ISCSI_SESSION_INFO& session) const
    {
        setLogin(holder, session.login);
        setStatistics(holder, session.statistics);
        setConnection(holder, session.connection);
        // The meaning of the numbers `value`, `value2` and `value3` is not known. They are only passed on to Java.
        m_setIdentity(holder, session.value, session.SessionISID, session.value2, jint(session.TSIH),
                      jint(session.iScsiBoot), jint(session.value3), session.SessionInitiatorName);
    }

private:
    using SetLogin = void(jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jint);
    using SetStatistics = void(String, jint, jint, jint, jint, jint, jint, jint);
    using SetConnection = void(jint, jint, jint, jint, jint, jint, jint);
    using SetAddresses = void(jint, jint, ByteArray, jint, jint, ByteArray, jint, jint, ByteArray);
    using SetIdentity = void(jlong, jint, jint, jint, jint, jint, String);

    void setLogin(jobject holder, const RM_IscsiSessionLogin& login) const
    {
        m_setLogin(holder, login.MAXConnections, login.MAXOutstandingR2T, login.FirstBurstLength, login.MAXBurstLength,
                   jint(login.InitialR2T), jint(login.ImmediateData), jint(login.DefaultTimeToWait),
                   jint(login.DefaulttimeToRetain), jint(login.DataPDUInOrder), jint(login.ErrorRecoveryLevel),
                   jint(login.DataSequnceInOrder));
    }

    void setStatistics(jobject holder, const RM_IscsiSessionStatistics& statistics) const
    {
        m_setStatistics(holder, statistics.SessionTargetAlias, statistics.CmdPDUs, statistics.ResponsePDUs,
                        statistics.TransmitDataOctets, statistics.RecievDataOctets, statistics.DigestErrors,
                        statistics.ConnectionTimeoutErrors, statistics.SessionDirection);
    }

    void setConnection(jobject holder, const RM_IscsiConnection& connection) const
    {
        m_setConnection(holder, connection.AuthenticationMethod, connection.MaxSendDataSegmentLength, connection.TCPMSS,
                        jint(connection.HeaderDigest), jint(connection.DataDigest), connection.ConnectionStatus,
                        connection.iScsiConnectionID);
        const RM_IP_INFO& destination = connection.DestinationIPAddress;
        const RM_IP_INFO& source = connection.SourceIPAddress;
        const RM_IP_INFO& redirected = connection.RedirectedDestinationIPAddress;
        m_setAddresses(holder, getIpVersionForJava(destination), jint(destination.port), getAddressBytes(destination),
                       getIpVersionForJava(source), jint(source.port), getAddressBytes(source),
                       getIpVersionForJava(redirected), jint(redirected.port), getAddressBytes(redirected));
    }

    const Method<SetLogin> m_setLogin;
    const Method<SetStatistics> m_setStatistics;
    const Method<SetConnection> m_setConnection;
    const Method<SetAddresses> m_setAddresses;
    const Method<SetIdentity> m_setIdentity;
};

}  // namespace

jint Java_RmApiJni_JniIscsiGetSessionList(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject list)
{
    using List = _RM_ISCSI_SESSION_LIST;
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) -> jint {
        const JavaClass type = java.lookUpClass("IscsiSessionList");
        const auto getTarget = type.method<String()>("getTargetName");
        const auto setSize = type.method<void(jint, jint)>("SetListSizeInfo");
        const auto addEntry = type.method<void(jint, jint, jint, jint, ByteArray)>("SetListEntry");
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const JavaText target = getTarget(list);

        const auto sessions = fetchList(&List::entries, SESSION_FETCH_OPTIONS, [&](List* buffer) {
            return RM_iSCSI_GetSessions(host, port, target.c_str(), buffer);
        });
        if (sessions.status != RM_STATUS_OK)
            return sessions.status;
        setSize(list, sessions.list->max_entries, jint(sessions.entries.size()));
        for (const _RM_ISCSI_SESSION_ID& session : sessions.entries)
            addEntry(list, session.SessionId, jint(session.SessionIdType), getIpVersionForJava(session.portal),
                     jint(session.portal.port), getAddressBytes(session.portal));
        return RM_STATUS_OK;
    });
}

// Reads a session. `entry` contains the identifier of the session. `holder` contains the name of the target, and
// receives the result.
jint Java_RmApiJni_JniIscsiGetSessionInfo(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject entry,
                                          jobject holder)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const SessionReader readSession(java.lookUpClass("IscsiSessionListEntry"));
        const JavaClass type = java.lookUpClass("IscsiSessionInfo");
        const auto getTarget = type.method<String()>("getTargetName");
        const SessionInfoWriter writer(type);
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const JavaText target = getTarget(holder);
        const _RM_ISCSI_SESSION_ID session = readSession(entry);

        _RM_ISCSI_SESSION_INFO info{};
        const RM_STATUS status = RM_iSCSI_GetSessionInfo(host, port, target.c_str(), &session, &info);
        if (status == RM_STATUS_OK)
            writer.storeSession(holder, info);
        return status;
    });
}

// Ends one session with a target.
jint Java_RmApiJni_JniIscsiTargetLogout(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("IscsiSessionInfo");
        const auto getTarget = type.method<String()>("getTargetName");
        const SessionReader readSession(type);
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const JavaText target = getTarget(info);
        const _RM_ISCSI_SESSION_ID session = readSession(info);
        return RM_iSCSI_TargetLogout(host, port, target.c_str(), &session);
    });
}

// Sets whether the host boots from the target of this session.
jint Java_RmApiJni_JniIscsiSetSessionBootState(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject info,
                                               jobject valueArg)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        const JavaClass type = java.lookUpClass("IscsiSessionInfo");
        const auto getTarget = type.method<String()>("getTargetName");
        const SessionReader readSession(type);
        const IntHolder value = java.wrapIntHolder(valueArg);
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        const JavaText target = getTarget(info);
        const _RM_ISCSI_SESSION_ID session = readSession.readBootSessionId(info);
        return RM_iSCSI_SetBootSession(host, port, target.c_str(), &session, readBootEnabledFlagFromJava(value));
    });
}
