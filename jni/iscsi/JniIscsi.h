// What the natives of iSCSI functions share. Each begins with a Wwn that names the host and a Mac that names the
// function. The readers below look their members up when they are made, in whichever class has them.
#pragma once

#include <array>

#include "RmIscsi.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportRoom.h"

// ---- The function

PortAddress readFunctionAddress(Java& java, jobject hostWwn, jobject portMac);

// Some natives tell which member they lack, under a name that is not always their own.
std::string noMemberMessage(const char* native, const char* member);
void requireByteGetters(Java& java, const char* nativeForWwn, const char* nativeForMac);

// ---- Lists

constexpr uint32_t MAX_ISCSI_LIST_ENTRIES = 255;

// clang-format off
constexpr FetchOptions LUN_FETCH_OPTIONS           = {.first = 256};
constexpr FetchOptions ROUTE_FETCH_OPTIONS         = {.first = 256};
constexpr FetchOptions NEIGHBOUR_FETCH_OPTIONS     = {.first = 256};
constexpr FetchOptions TARGET_FETCH_OPTIONS        = {.first = 128, .maxEntries = MAX_ISCSI_LIST_ENTRIES};
constexpr FetchOptions TARGET_PORTAL_FETCH_OPTIONS = {.first = 8,   .maxEntries = MAX_ISCSI_LIST_ENTRIES};
constexpr FetchOptions PORTAL_FETCH_OPTIONS        = {.first = 5,   .maxEntries = MAX_ISCSI_LIST_ENTRIES};
constexpr FetchOptions NAME_SERVER_FETCH_OPTIONS   = {.first = 2,   .maxEntries = MAX_ISCSI_LIST_ENTRIES};
constexpr FetchOptions SESSION_FETCH_OPTIONS       = {.first = 32,  .maxEntries = MAX_ISCSI_LIST_ENTRIES};
// clang-format on

// ---- Texts

constexpr size_t MAX_TARGET_NAME_LENGTH = 255;  // no more of it reaches another host

// Into a cleared field of names or of secrets. False when the text had to be cut.
bool copyTextToField(void* field, size_t size, std::string_view text);

// ---- Addresses

using AddressBytes = std::array<uint8_t, sizeof RM_IP_INFO::address>;

jint getIpVersion(const RM_IP_INFO& address);                      // 0 for IPv4, 1 for IPv6
AddressBytes getAddressBytes(const uint8_t (&address)[16], bool isV6);  // with zeros behind an IPv4 address
AddressBytes getAddressBytes(const RM_IP_INFO& address);

// Of portals and sessions. Unlike in a TcpIpInfo, no version but 1 is IPv6.
class AddressReader {
public:
    explicit AddressReader(const JavaClass& type);
    static AddressReader createRequiringGroupTag(const JavaClass& type);  // which the class must have, although it is never read

    RM_IP_INFO operator()(jobject from) const;
    RM_IP_INFO readWithoutPort(jobject from) const;

private:
    Method<jint()> m_getVersion, m_getPort;
    Method<jbyte(jint)> m_getByte;
};

// Some calls take no portal at all in place of one without a TCP port.
const RM_IP_INFO* nullIfPortless(const RM_IP_INFO& portal);

// ---- Sessions

class SessionReader {
public:
    explicit SessionReader(const JavaClass& type);

    _RM_ISCSI_SESSION_ID operator()(jobject from) const;
    _RM_ISCSI_SESSION_ID readForBooting(jobject from) const;  // no TCP port, and no portal at all for an id of type 0

private:
    _RM_ISCSI_SESSION_ID readWithoutPortal(jobject from) const;

    Method<jint()> m_getType, m_getId;
    AddressReader m_portal;
};

// ---- Login options and CHAP, of a target or of a portal that is asked for targets

class LoginSettings {
public:
    LoginSettings(const JavaClass& type, const char* methodGetter);

    void read(jobject from);
    // Both are null unless the user has chosen settings: the function's own hold then.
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

    Method<jint()> m_isUserSpecified, m_getMethod, m_getHeaderDigest, m_getDataDigest;
    Method<jbyte()> m_getImmediateData, m_getInitialR2T;
    ChapGetters m_target, m_initiator;

    bool m_hasUserSettings = false;
    _RM_ISCSI_LOGIN_INFO m_login{};
    Wiped<_RM_ISCSI_AUTH_INFO> m_auth;
};

// ---- Booting

// The front end counts 1 for off and 2 for on. Anything below ends the native with 21.
uint32_t readBootValue(const IntHolder& holder);
