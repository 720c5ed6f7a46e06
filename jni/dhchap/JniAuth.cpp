// Natives for the login of a management user, and for the DH-CHAP authentication of a port.
#include "jni/dhchap/JniAuth.h"

#include "RmServices.h"
#include "jni/support/JniSupportFetch.h"

// ---- Login of a user

// Checks the login of a user. If it is correct, Java receives the number of the management group to which the user
// belongs.
jint Java_RmApiJni_JniAuthenticateUser(JNIEnv* env, jobject, jstring userArg, jstring passwordArg, jobject result)
{
    return runNative(env, {.trace = NO_TRACE}, [&](Java& java) {
        jniTrace(" JNI: JniAuthenticateUser()\n");
        const auto setGroup = java.method<void(jint)>("SecureManagement", "setSecureMgmtGroup");
        const JavaText user = java.readText(userArg), password = java.readText(passwordArg);
        java.throwIfNull(result);

        jniTrace(" JNI: JniAuthenticateUser(): username = <%s>\n", user.c_str());
        uint32_t group = 0;
        const RM_STATUS status = RM_AuthenticateUser(user.c_str(), password.c_str(), &group);
        jniTrace(" JNI: JniAuthenticateUser(): RM_AuthenticateUser returned %d, group ID = %d\n", status, group);
        if (status == RM_STATUS_OK)
            setGroup(result, group);
        else
            jniTrace(" JNI: JniAuthenticateUser(): Error: RM_AuthenticateUser failed. Returning %d\n", status);
        return status;
    });
}

// ---- Reading entries from Java

EntityPairReader::EntityPairReader(Java& java)
    : m_java(java),
      m_getLocal(java.method<ByteArray()>(ENTRY_CLASS, "getLocalEntityWwn")),
      m_getRemote(java.method<ByteArray()>(ENTRY_CLASS, "getRemoteEntityWwn"))
{
}

EntityPair EntityPairReader::operator()(jobject entry) const
{
    return {m_java.readWwnFromBytes(m_getLocal(entry)), m_java.readWwnFromBytes(m_getRemote(entry))};
}

jobject getEntryOrThrow(const JavaList& entries, jint index)
{
    if (index >= entries.size() || index < 0)
        throw JavaFailure{RM_STATUS_ERROR};
    return entries.at(index);
}

// ---- Authentication of a port

// Lets the port and a remote entity authenticate each other now.
jint Java_RmApiJni_JniInitiateAuthentication(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                             jbyteArray remoteEntity)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_InitiateAuthentication(host, port, java.readWwnFromBytes(remoteEntity));
    });
}

// Deletes the whole DH-CHAP configuration of the port.
jint Java_RmApiJni_JniDeleteAuthenticationCfgObj(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_DeleteAuthConfigObject(host, port);
    });
}

jint Java_RmApiJni_JniPersistAuthConfig(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg)
{
    return runNative(env, [&](Java& java) {
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        return RM_PersistAuthenticationConfig(host, port);
    });
}

// Reads the names of all remote entities for which the port has an entry. The buffer has space for the largest possible
// number of names, so the call is never repeated.
static auto readDhchapRemoteEntities(const PortAddress& address)
{
    return runAndPrintIfOutOfMemory(
        "\nError: Unable to allocate (malloc) memory for authentication configuration list.", [&] {
            return fetchList(
                &_RM_DHCHAP_ENTITY_LIST::entities, {.firstCapacity = DHCHAP_MAX_ENTITIES, .retryCodes = {}},
                [&](_RM_DHCHAP_ENTITY_LIST* list) { return RM_GetAuthConfigList(address.host, address.port, list); });
        });
}

static auto lookUpNameListSetter(Java& java)
{
    return java
        .lookUpClass("HbaAuthenticateTemplate", "\nError: debug Unable to allocate (malloc) memory for authTemplate.")
        .method<void(jint, ByteArray)>("setAuthConfigList",
                                       "\nError: debug Unable to get method ID for auth object set config list.");
}

static jbyteArray createNameArray(Java& java, std::span<const HBA_NAME> names)
{
    return jbyteArray(
        java.runStep({"\nError: JNIRMAPI: GetAuthConfig: Error exception on method GetByteArrayElements."},
                     [&] { return java.make<ByteArray>(std::as_bytes(names)); }));
}

// Reads for which remote entities the port has a DH-CHAP entry, and passes the names of these entities to Java.
jint Java_RmApiJni_JniGetAuthConfigList(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg, jobject result)
{
    return runNative(env, DHCHAP_OPTIONS, [&](Java& java) -> jint {
        const auto setNames = lookUpNameListSetter(java);
        const auto entities = readDhchapRemoteEntities(java.readHostAndWwpn(hostArg, portArg));
        constexpr size_t MAX_NAMES = 255;  // the front end does not accept more names
        if (entities.entries.size() > MAX_NAMES) {
            printToStdout("\nError: too may targets returned from RMAPI call = %d.\n", entities.list->count);
            return RM_STATUS_ERROR;
        }

        // After a failure, the front end expects an array with one empty name, but the count 0.
        constexpr HBA_NAME EMPTY_NAME[1] = {};
        const std::span<const HBA_NAME> names =
            entities.status ? EMPTY_NAME : std::span<const HBA_NAME>(entities.entries);
        const jbyteArray array = createNameArray(java, names);
        if (java.tryCallingJava([&] { setNames(result, jint(entities.entries.size()), array); }))
            return entities.status;
        printToStdout("\nError: JNIRMAPI: GetAuthConfigList: Error exception on method call; status = %d.\n",
                      BRIDGE_EXCEPTION);
        return BRIDGE_EXCEPTION;
    });
}

// Reads whether the two entities of an entry have authenticated each other. If `ignoresLocalEntity` is set, the native
// does not use the local entity of the Java entry, and sends zeros instead.
jint Java_RmApiJni_JniGetAuthState(JNIEnv* env, jobject, jbyteArray hostArg, jbyteArray portArg,
                                   jboolean ignoresLocalEntity, jobject entries, jint index)
{
    return runNative(env, [&](Java& java) {
        const JavaClass type = java.lookUpClass(ENTRY_CLASS);
        type.throwIfFrontEndLacksConstructor();  // refuses unsupported front ends
        const auto setState =
            type.method<void(jint, jint, jint, jint, jint, jint, jint, jint, jint)>("setAuthenticateEntryState");
        const EntityPairReader readEntities(java);
        const auto [host, port] = java.readHostAndWwpn(hostArg, portArg);
        const jobject entry = getEntryOrThrow(java.wrapList(entries), index);
        const auto [local, remote] = readEntities(entry);

        _RM_DHCHAP_STATE state{ignoresLocalEntity ? HBA_NAME{} : local, remote};
        const RM_STATUS status = RM_GetAuthenticationState(host, port, &state);
        if (status != RM_STATUS_OK)
            state.state = DHCHAP_INACTIVE;
        const jint localFlag = bool(state.flags & DHCHAP_STATE_LOCAL);
        const jint remoteFlag = bool(state.flags & DHCHAP_STATE_REMOTE);
        // Java receives `details` and `values` unchanged. The driver defines their meaning.
        setState(entry, jint(state.state), jint(state.failureReason), jint(state.details[0]), jint(state.details[1]),
                 jint(state.details[2]), localFlag, remoteFlag, state.values[0], state.values[1]);
        return status;
    });
}
