// What the natives of iSCSI functions share. Each begins with a Wwn that names the host and a Mac that names the
// function. The readers below look their members up when they are made, in whichever class has them.
#pragma once

#include <array>

#include "RmIscsi.h"
#include "jni/support/JniSupport.h"
#include "jni/support/JniSupportRoom.h"

// ---- The function

PortAddress functionOf(Java& java, jobject hostWwn, jobject portMac);

// Some natives tell which member they lack, under a name that is not always their own.
std::string noMemberMessage(const char* native, const char* member);
void lookUpByteGetters(Java& java, const char* nativeForWwn, const char* nativeForMac);

// ---- Lists

constexpr uint32_t LONGEST_LIST = 255;

// clang-format off
constexpr Retry ROOM_FOR_LUNS           = {.first = 256};
constexpr Retry ROOM_FOR_ROUTES         = {.first = 256};
constexpr Retry ROOM_FOR_NEIGHBOURS     = {.first = 256};
constexpr Retry ROOM_FOR_TARGETS        = {.first = 128, .limit = LONGEST_LIST};
constexpr Retry ROOM_FOR_TARGET_PORTALS = {.first = 8,   .limit = LONGEST_LIST};
constexpr Retry ROOM_FOR_PORTALS        = {.first = 5,   .limit = LONGEST_LIST};
constexpr Retry ROOM_FOR_NAME_SERVERS   = {.first = 2,   .limit = LONGEST_LIST};
constexpr Retry ROOM_FOR_SESSIONS       = {.first = 32,  .limit = LONGEST_LIST};
// clang-format on

// ---- Texts

constexpr size_t LONGEST_TARGET_NAME = 255;  // no more of it reaches another host

// Into a cleared field of names or of secrets. False when the text had to be cut.
bool storeText(void* field, size_t size, std::string_view text);

// ---- Addresses

using AddressBytes = std::array<uint8_t, sizeof RM_IP_INFO::address>;

jint versionOf(const RM_IP_INFO& address);                      // 0 for IPv4, 1 for IPv6
AddressBytes bytesOf(const uint8_t (&address)[16], bool isV6);  // with zeros behind an IPv4 address
AddressBytes bytesOf(const RM_IP_INFO& address);

// Of portals and sessions. Unlike in a TcpIpInfo, no version but 1 is IPv6.
class AddressReader {
public:
    explicit AddressReader(const JavaClass& type);
    static AddressReader withGroupTag(const JavaClass& type);  // which the class must have, although it is never read

    RM_IP_INFO operator()(jobject from) const;
    RM_IP_INFO withoutPort(jobject from) const;

private:
    Method<jint()> m_getVersion, m_getPort;
    Method<jbyte(jint)> m_getByte;
};

// Some calls take no portal at all in place of one without a TCP port.
const RM_IP_INFO* unlessPortless(const RM_IP_INFO& portal);

// ---- Sessions

class SessionReader {
public:
    explicit SessionReader(const JavaClass& type);

    _RM_ISCSI_SESSION_ID operator()(jobject from) const;
    _RM_ISCSI_SESSION_ID forBooting(jobject from) const;  // no TCP port, and no portal at all for an id of type 0

private:
    _RM_ISCSI_SESSION_ID withoutPortal(jobject from) const;

    Method<jint()> m_getType, m_getId;
    AddressReader m_portal;
};

// ---- Login options and CHAP, of a target or of a portal that is asked for targets

class LoginSettings {
public:
    LoginSettings(const JavaClass& type, const char* methodGetter);

    void read(jobject from);
    // Both are null unless the user has chosen settings: the function's own hold then.
    const _RM_ISCSI_LOGIN_INFO* login() const { return m_isGiven ? &m_login : nullptr; }
    const _RM_ISCSI_AUTH_INFO* auth() const { return m_isGiven ? &m_auth : nullptr; }

private:
    struct Side {
        Method<jboolean()> hasName, hasSecret;
        Method<String()> getName, getSecret;
    };
    static Side lookUpSide(const JavaClass& type, const std::string& side);
    void readTargetSide(jobject from);
    void readInitiatorSide(jobject from);

    Method<jint()> m_isChosen, m_getMethod, m_getHeaderDigest, m_getDataDigest;
    Method<jbyte()> m_getImmediateData, m_getInitialR2T;
    Side m_target, m_initiator;

    bool m_isGiven = false;
    _RM_ISCSI_LOGIN_INFO m_login{};
    Wiped<_RM_ISCSI_AUTH_INFO> m_auth;
};

// ---- Booting

// The front end counts 1 for off and 2 for on. Anything below ends the native with 21.
uint32_t bootValueOf(const IntHolder& holder);
