#include "jni/iscsi/JniIscsi.h"

#include <algorithm>

#include "common/HostAddress.h"

// ---- The function

PortAddress readHostAndMac(Java& java, jobject hostWwn, jobject portMac)
{
    return {java.readWwn(hostWwn), java.readMac(portMac)};
}

std::string formatMissingMemberMessage(const char* native, const char* member)
{
    return std::string(" JNI: Java_RmApiJni_") + native + "(): no " + member + "MethodID.\n";
}

// In the messages of the next two functions, the name of the Java method begins with a capital letter. This must not
// change, because somebody may search for the messages.

void throwIfFrontEndLacksWwnGetter(Java& java, const char* native)
{
    java.lookUpClass("Wwn").throwIfFrontEndLacksMethod<jbyte(jint)>(
        "getWwnByte", formatMissingMemberMessage(native, "GetWwnByte").c_str());
}

void throwIfFrontEndLacksMacGetter(Java& java, const char* native)
{
    java.lookUpClass("Mac").throwIfFrontEndLacksMethod<jbyte(jint)>(
        "getMacByte", formatMissingMemberMessage(native, "GetMacByte").c_str());
}

// ---- Texts

// Copies the text to the field. If the text is too long, copies only its beginning, and returns false.
bool copyTextToField(void* field, size_t size, std::string_view text)
{
    const size_t maxLength = size - 1;  // the last byte of the field remains 0, as the terminating NUL
    const size_t copiedLength = text.copy(static_cast<char*>(field), maxLength);
    return copiedLength == text.size();
}

// ---- Addresses

jint getIpVersionForJava(const RM_IP_INFO& address)
{
    return (address.flags & RM_IP_V6) != 0;  // 1 for IPv6, 0 for IPv4
}

AddressBytes getAddressBytes(const uint8_t (&address)[16], bool isV6)
{
    AddressBytes bytes{};
    std::copy_n(address, addressLength(isV6), bytes.begin());
    return bytes;
}

AddressBytes getAddressBytes(const RM_IP_INFO& address)
{
    return getAddressBytes(address.address, getIpVersionForJava(address));
}

AddressReader::AddressReader(const JavaClass& type)
    : m_getVersion(type.method<jint()>("getIpVersion")),
      m_getPort(type.method<jint()>("getTcpPort")),
      m_getByte(type.method<jbyte(jint)>("getIpAddrByte"))
{
}

AddressReader AddressReader::checkFrontEndVersionAndCreate(const JavaClass& type)
{
    type.throwIfFrontEndLacksMethod<jint()>("getGroupTag");  // all supported versions have this method
    return AddressReader(type);
}

RM_IP_INFO AddressReader::readAddressWithoutPort(jobject from) const
{
    constexpr jint IPV6 = 1;
    const bool isV6 = m_getVersion(from) == IPV6;
    RM_IP_INFO address{.flags = uint8_t(isV6 ? RM_IP_V6 : 0)};
    readBytes(m_getByte, from, {address.address, addressLength(isV6)});
    return address;
}

RM_IP_INFO AddressReader::operator()(jobject from) const
{
    RM_IP_INFO address = readAddressWithoutPort(from);
    address.port = uint16_t(m_getPort(from));
    return address;
}

const RM_IP_INFO* nullIfNoTcpPort(const RM_IP_INFO& portal)
{
    return portal.port != 0 ? &portal : nullptr;
}

// ---- Sessions

SessionReader::SessionReader(const JavaClass& type)
    : m_getType(type.method<jint()>("getSessionIdType")), m_getId(type.method<jint()>("getSessionId")), m_portal(type)
{
}

_RM_ISCSI_SESSION_ID SessionReader::readSessionIdAndType(jobject from) const
{
    return {.SessionIdType = uint8_t(m_getType(from)), .SessionId = uint32_t(m_getId(from))};
}

// Reads the complete identifier of a session: its type, its number and its portal.
_RM_ISCSI_SESSION_ID SessionReader::operator()(jobject from) const
{
    _RM_ISCSI_SESSION_ID session = readSessionIdAndType(from);
    session.portal = m_portal(from);
    return session;
}

_RM_ISCSI_SESSION_ID SessionReader::readBootSessionId(jobject from) const
{
    _RM_ISCSI_SESSION_ID session = readSessionIdAndType(from);
    constexpr uint8_t WITHOUT_ADDRESS = 0;  // a type of sessions
    if (session.SessionIdType != WITHOUT_ADDRESS)
        session.portal = m_portal.readAddressWithoutPort(from);
    return session;
}

// ---- Login options and CHAP

// Looks up the getters for the CHAP name and secret of one side: "Target" or "Initiator".
LoginSettings::ChapGetters LoginSettings::lookUpChapGetters(const JavaClass& type, const std::string& side)
{
    const std::string name = "get" + side + "ChapName", secret = "get" + side + "ChapSecret";
    return {type.method<jboolean()>((name + "Valid").c_str()), type.method<jboolean()>((secret + "Valid").c_str()),
            type.method<String()>(name.c_str()), type.method<String()>(secret.c_str())};
}

// `chapMethodGetter` is the name of the Java method that returns the CHAP method.
LoginSettings::LoginSettings(const JavaClass& type, const char* chapMethodGetter)
    : m_isUserSpecified(type.method<jint()>("getUserSpecified")),
      m_getChapMethod(type.method<jint()>(chapMethodGetter)),
      m_getHeaderDigest(type.method<jint()>("getHeaderDigest")),
      m_getDataDigest(type.method<jint()>("getDataDigest")),
      m_getImmediateData(type.method<jbyte()>("getImmediateData")),
      m_getInitialR2T(type.method<jbyte()>("getInitialR2T")),
      m_target(lookUpChapGetters(type, "Target")),
      m_initiator(lookUpChapGetters(type, "Initiator"))
{
}

void LoginSettings::readTargetChap(jobject from)
{
    // read() sets TargetNameValid later, because an empty name is not valid.
    const bool hasName = m_target.hasName(from);
    m_auth.TargetSecretValid = m_target.hasSecret(from);
    if (hasName)
        copyTextToField(m_auth.TargetCHAPName, sizeof m_auth.TargetCHAPName, m_target.getName(from));
    if (m_auth.TargetSecretValid)
        copyTextToField(m_auth.TargetSecret, sizeof m_auth.TargetSecret, m_target.getSecret(from));
}

void LoginSettings::readInitiatorChap(jobject from)
{
    // read() sets InitNameValid later, because an empty name is not valid.
    const bool hasName = m_initiator.hasName(from);
    m_auth.InitSecretValid = m_initiator.hasSecret(from);
    if (m_auth.InitSecretValid)
        copyTextToField(m_auth.InitSecret, sizeof m_auth.InitSecret, m_initiator.getSecret(from));
    if (hasName)
        copyTextToField(m_auth.InitCHAPName, sizeof m_auth.InitCHAPName, m_initiator.getName(from));
}

// Reads all settings that the user has entered.
void LoginSettings::read(jobject from)
{
    constexpr uint32_t NO_CHAP = 0, MUTUAL_CHAP = 2;
    m_hasUserSettings = m_isUserSpecified(from) != 0;
    if (!m_hasUserSettings)
        return;
    m_auth.AuthMethod = uint32_t(m_getChapMethod(from));
    if (m_auth.AuthMethod != NO_CHAP)
        readTargetChap(from);
    if (m_auth.AuthMethod == MUTUAL_CHAP)
        readInitiatorChap(from);
    // An empty name means that the user has not entered a name. An empty secret is valid.
    m_auth.InitNameValid = m_auth.InitCHAPName[0] != '\0';
    m_auth.TargetNameValid = m_auth.TargetCHAPName[0] != '\0';

    m_login.HeaderDigest = uint8_t(m_getHeaderDigest(from));
    m_login.DataDigest = uint8_t(m_getDataDigest(from));
    m_login.ImmediateData = uint8_t(m_getImmediateData(from));
    m_login.InitialR2T = uint8_t(m_getInitialR2T(from));
}

// ---- Booting

uint32_t readBootEnabledFlagFromJava(const IntHolder& holder)
{
    // Java passes 1 to disable booting, and 2 to enable it.
    const jint value = holder.get();
    if (value <= 0)
        throw JavaFailure{RM_STATUS_ERROR_PARAM_VALUE};
    return uint32_t(value - 1);
}
