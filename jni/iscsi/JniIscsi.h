// Helpers for the natives of iSCSI functions: ports of a converged adapter that access disks with iSCSI. Each native
// identifies the function by a Java Wwn for the host, and a Java Mac.
#pragma once

#include <array>

#include "RmIscsi.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportFetch.h"

// ---- The function

// Reads the name of the host and the MAC address of the iSCSI function. Together they identify the function.
PortAddress readHostAndMac(Java& java, jobject hostWwn, jobject portMac);

// Returns the message that some natives print if a Java method does not exist. Keep the misspelled names of natives in
// these messages, because somebody may search for them.
std::string formatMissingMemberMessage(const char* native, const char* member);
// These functions look up the getters that readHostAndMac() needs. If a getter is missing, they print a message with
// the name of the native, which then ends with an error.
void throwIfFrontEndLacksWwnGetter(Java& java, const char* native);
void throwIfFrontEndLacksMacGetter(Java& java, const char* native);

// ---- Lists. `firstCapacity` is the number of entries that fit into the first buffer of a native. `maxEntries` is the
// largest number of entries that the native accepts.

constexpr uint32_t MAX_ISCSI_LIST_ENTRIES = 255;

// clang-format off
constexpr FetchOptions LUN_FETCH_OPTIONS           = {.firstCapacity = 256};
constexpr FetchOptions ROUTE_FETCH_OPTIONS         = {.firstCapacity = 256};
constexpr FetchOptions NEIGHBOUR_FETCH_OPTIONS     = {.firstCapacity = 256};
constexpr FetchOptions TARGET_FETCH_OPTIONS        = {.firstCapacity = 128, .maxEntries = MAX_ISCSI_LIST_ENTRIES};
constexpr FetchOptions TARGET_PORTAL_FETCH_OPTIONS = {.firstCapacity = 8,   .maxEntries = MAX_ISCSI_LIST_ENTRIES};
constexpr FetchOptions PORTAL_FETCH_OPTIONS        = {.firstCapacity = 5,   .maxEntries = MAX_ISCSI_LIST_ENTRIES};
constexpr FetchOptions NAME_SERVER_FETCH_OPTIONS   = {.firstCapacity = 2,   .maxEntries = MAX_ISCSI_LIST_ENTRIES};
constexpr FetchOptions SESSION_FETCH_OPTIONS       = {.firstCapacity = 32,  .maxEntries = MAX_ISCSI_LIST_ENTRIES};
// clang-format on

// ---- Texts

// Copies a text to a field that contains only zeros, without a terminating NUL. Returns false if the text has been
// truncated.
bool copyTextToField(void* field, size_t size, std::string_view text);

// ---- Addresses

using AddressBytes = std::array<uint8_t, sizeof RM_IP_INFO::address>;

jint getIpVersionForJava(const RM_IP_INFO& address);  // Java uses 0 for IPv4, and 1 for IPv6
// Returns the bytes of an address. An IPv4 address has 4 bytes, which are followed by zeros.
AddressBytes getAddressBytes(const uint8_t (&address)[16], bool isV6);
AddressBytes getAddressBytes(const RM_IP_INFO& address);

// Reads the IP address and the TCP port from a Java portal or session. Only the version 1 means IPv6 in these objects.
// In a Java TcpIpInfo, only 0 means IPv4.
class AddressReader {
public:
    explicit AddressReader(const JavaClass& type);
    // Like the constructor, but the native ends with an error if the class lacks the method getGroupTag(), because such
    // a front end is not supported.
    static AddressReader checkFrontEndVersionAndCreate(const JavaClass& type);

    RM_IP_INFO operator()(jobject from) const;
    RM_IP_INFO readAddressWithoutPort(jobject from) const;

private:
    Method<jint()> m_getVersion, m_getPort;
    Method<jbyte(jint)> m_getByte;
};

// Returns a pointer to the portal, or null if the user has not entered a TCP port. For the management API, null means
// that there is no portal.
const RM_IP_INFO* nullIfNoTcpPort(const RM_IP_INFO& portal);

// ---- Sessions

// Reads the identifier of a session from a Java object.
class SessionReader {
public:
    explicit SessionReader(const JavaClass& type);

    _RM_ISCSI_SESSION_ID operator()(jobject from) const;
    // Reads the identifier for RM_iSCSI_SetBootSession(). This identifier has no TCP port. For a session of type 0, it
    // also has no IP address.
    _RM_ISCSI_SESSION_ID readBootSessionId(jobject from) const;

private:
    _RM_ISCSI_SESSION_ID readSessionIdAndType(jobject from) const;

    Method<jint()> m_getType, m_getId;
    AddressReader m_portal;
};

// ---- Login options and CHAP

// Reads the login options and the CHAP names and secrets for a target, or for a portal
// that lists targets (SendTargets).
class LoginSettings {
public:
    // `chapMethodGetter` is the Java method that returns the CHAP method. Its name is not the same in all classes.
    LoginSettings(const JavaClass& type, const char* chapMethodGetter);

    void read(jobject from);
    // login() and auth() return null if the user has not entered settings. The management API then uses the settings of
    // the iSCSI function.
    const _RM_ISCSI_LOGIN_INFO* login() const { return m_hasUserSettings ? &m_login : nullptr; }
    const _RM_ISCSI_AUTH_INFO* auth() const { return m_hasUserSettings ? &m_auth : nullptr; }

private:
    struct ChapGetters {
        Method<jboolean()> hasName, hasSecret;
        Method<String()> getName, getSecret;
    };
    static ChapGetters lookUpChapGetters(const JavaClass& type, const std::string& side);
    void readTargetChap(jobject from);
    void readInitiatorChap(jobject from);

    Method<jint()> m_isUserSpecified, m_getChapMethod, m_getHeaderDigest, m_getDataDigest;
    Method<jbyte()> m_getImmediateData, m_getInitialR2T;
    ChapGetters m_target, m_initiator;

    bool m_hasUserSettings = false;
    _RM_ISCSI_LOGIN_INFO m_login{};
    Wiped<_RM_ISCSI_AUTH_INFO> m_auth;
};

// ---- Booting

// Returns 1 if booting is to be enabled, and 0 if not. In Java, these values are 2 and 1. A value below 1 ends the
// native with RM_STATUS_ERROR_PARAM_VALUE.
uint32_t readBootEnabledFlagFromJava(const IntHolder& holder);
