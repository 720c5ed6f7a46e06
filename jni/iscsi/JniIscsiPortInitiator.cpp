// Natives for the initiator of an iSCSI function, which is the side that connects to a target. They read and change its
// names, its login options and its CHAP settings.
#include <functional>

#include "jni/iscsi/JniIscsi.h"

namespace {

// Each function of this class looks up a Java getter. It returns a function that calls this getter, and stores the
// result in a field.
class InitiatorGetters {
public:
    using FieldReader = std::function<void(jobject from)>;

    explicit InitiatorGetters(const JavaClass& type) : m_type(type) {}

    // Names and secrets are never truncated. If a text is too long for the field, the native ends with RM_STATUS_ERROR.
    template <typename Byte, size_t SIZE>
    FieldReader createTextReader(const char* name, Byte (&field)[SIZE]) const
    {
        return [get = lookUp<String>(name, name), &field](jobject from) {
            if (!copyTextToField(field, SIZE, get(from)))
                throw JavaFailure{RM_STATUS_ERROR};
        };
    }

    FieldReader createFlagReader(const char* name, uint8_t& field) const
    {
        return [get = lookUp<jboolean>(name, name), &field](jobject from) { field = get(from); };
    }

    template <typename Number>
    FieldReader createNumberReader(const char* name, Number& field, const char* nameInMessage = nullptr) const
    {
        return [get = lookUp<jint>(name, nameInMessage ? nameInMessage : name), &field](jobject from) {
            field = Number(get(from));
        };
    }

private:
    template <typename Result>
    Method<Result()> lookUp(const char* name, const char* nameInMessage) const
    {
        return m_type.method<Result()>(
            name, formatMissingMemberMessage("JniIscsiSetInitiatorProperties", nameInMessage).c_str());
    }

    const JavaClass m_type;
};

// Misspelled names of three natives, for messages about missing methods of the Java classes Wwn and Mac. They must not
// change, because somebody may search for the messages.
constexpr char MISSPELLED_GET[] = "JniIscsiIscsiGetInitiatorProperties";
constexpr char MISSPELLED_SET[] = "JniIscsiIscsiSetInitiatorProperties";
constexpr char MISSPELLED_GET_OPTIONS[] = "JniIscsiGetIscsiInitiatorGetDefaultLoginOptions";

}  // namespace

jint Java_RmApiJni_JniIscsiGetInitiatorProperties(JNIEnv* env, jobject, jobject hostArg, jobject portArg,
                                                  jobject holder)
{
    using SetInitiator = void(String, String, String, jint, String, String, String, String, jboolean, jboolean,
                              jboolean, jboolean, jboolean, jboolean, jint, jint);
    return runNative(env, [&](Java& java) -> jint {
        constexpr char SETTER[] = "SetIscsiInitiatorProperties";
        const JavaClass type = java.lookUpClass("IscsiInitiatorProperties");
        throwIfFrontEndLacksWwnGetter(java, MISSPELLED_GET);
        throwIfFrontEndLacksMacGetter(java, MISSPELLED_GET);
        const auto setInitiator = type.method<SetInitiator>(
            SETTER, formatMissingMemberMessage("JniIscsiGetInitiatorProperties", SETTER).c_str());
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        Wiped<_RM_ISCSI_INITIATOR_PROPERTIES> initiator;
        _RM_ISCSI_DEFAULT_LOGIN_OPTIONS defaults{};
        if (const RM_STATUS failed = RM_iSCSI_GetInitiatorProperties(host, port, &initiator, &defaults))
            return failed;

        const _RM_ISCSI_AUTH_INFO& auth = initiator.auth;
        const _RM_ISCSI_LOGIN_INFO& login = initiator.login;
        setInitiator(holder, initiator.InitiatoriScsiName, initiator.InitiatorAlias, initiator.DefaultiScsiName,
                     auth.AuthMethod, auth.TargetCHAPName, auth.InitCHAPName, auth.TargetSecret, auth.InitSecret,
                     auth.TargetNameValid, auth.InitNameValid, auth.TargetSecretValid, auth.InitSecretValid,
                     login.InitialR2T, login.ImmediateData, jint(login.HeaderDigest), jint(login.DataDigest));
        return RM_STATUS_OK;
    });
}

// Copies the properties from the Java object `from` to a record, and passes the record to the management API.
jint Java_RmApiJni_JniIscsiSetInitiatorProperties(JNIEnv* env, jobject, jobject hostArg, jobject portArg, jobject from)
{
    return runNative(env, [&](Java& java) {
        const InitiatorGetters getters(java.lookUpClass("IscsiInitiatorProperties"));
        // readHostAndMac() below needs these two getters.
        throwIfFrontEndLacksWwnGetter(java, MISSPELLED_SET);
        throwIfFrontEndLacksMacGetter(java, MISSPELLED_SET);
        Wiped<_RM_ISCSI_INITIATOR_PROPERTIES> initiator;
        // Look up all getters before the first one is called. Each reader copies the result of its getter to a field.
        const InitiatorGetters::FieldReader readers[] = {
            getters.createTextReader("getInitiatorScsiName", initiator.InitiatoriScsiName),
            getters.createTextReader("getInitiatorAlias", initiator.InitiatorAlias),
            getters.createTextReader("getDefaultScsiName", initiator.DefaultiScsiName),
            // The message about this getter contains a misspelled name, which must not change.
            getters.createNumberReader("getAuthenticationMethod", initiator.auth.AuthMethod, "getAuthinticationMethod"),
            getters.createTextReader("getTargetChapName", initiator.auth.TargetCHAPName),
            getters.createTextReader("getInitiatorChapName", initiator.auth.InitCHAPName),
            getters.createTextReader("getTargetChapSecret", initiator.auth.TargetSecret),
            getters.createTextReader("getInitiatorChapSecret", initiator.auth.InitSecret),
            getters.createFlagReader("getTargetNameValid", initiator.auth.TargetNameValid),
            getters.createFlagReader("getInitiatorNameValid", initiator.auth.InitNameValid),
            getters.createFlagReader("getTargetSecretValid", initiator.auth.TargetSecretValid),
            getters.createFlagReader("getInitiatorSecretValid", initiator.auth.InitSecretValid),
            getters.createFlagReader("getInitialR2T", initiator.login.InitialR2T),
            getters.createFlagReader("getImmediateData", initiator.login.ImmediateData),
            getters.createNumberReader("getHeaderDigest", initiator.login.HeaderDigest),
            getters.createNumberReader("getDataDigest", initiator.login.DataDigest),
        };
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        for (const InitiatorGetters::FieldReader& read : readers)
            read(from);
        return RM_iSCSI_SetInitiatorProperties(host, port, &initiator);
    });
}

jint Java_RmApiJni_JniIscsiGetInitiatorDefaultLoginOptions(JNIEnv* env, jobject, jobject hostArg, jobject portArg,
                                                           jobject holder)
{
    using SetOptions = void(jint, jint, jint, jint, jint, jint, jint, jint, jint, jint, jboolean, jboolean, jint, jint);
    return runNative(env, [&](Java& java) -> jint {
        constexpr char NATIVE[] = "JniIscsiGetInitiatorDefaultLoginOptions";
        constexpr char SETTER[] = "SetIscsiInitiatorDefaultLoginOptions";
        const JavaClass type = java.lookUpClass("IscsiInitiatorDefaultLoginOptions");
        throwIfFrontEndLacksWwnGetter(java, NATIVE);
        throwIfFrontEndLacksMacGetter(java, MISSPELLED_GET_OPTIONS);
        const auto setOptions = type.method<SetOptions>(SETTER, formatMissingMemberMessage(NATIVE, SETTER).c_str());
        const auto [host, port] = readHostAndMac(java, hostArg, portArg);
        Wiped<_RM_ISCSI_INITIATOR_PROPERTIES> initiator;
        _RM_ISCSI_DEFAULT_LOGIN_OPTIONS defaults{};
        if (const RM_STATUS failed = RM_iSCSI_GetInitiatorProperties(host, port, &initiator, &defaults))
            return failed;

        const _RM_ISCSI_LOGIN_INFO& login = defaults.login;
        setOptions(holder, defaults.MaxConnections, defaults.MaxOutstandingR2T, defaults.FirstBurstLength,
                   defaults.MaxBurstLength, defaults.MaxRecvDataSegLength, jint(defaults.DefaultTime2Wait),
                   jint(defaults.DefaultTime2Retain), jint(defaults.ErrorRecoveryCycle), jint(defaults.DataPDUInOrder),
                   jint(defaults.DataSeqInOrder), login.InitialR2T, login.ImmediateData, jint(login.HeaderDigest),
                   jint(login.DataDigest));
        return RM_STATUS_OK;
    });
}
