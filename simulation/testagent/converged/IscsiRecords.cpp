/*
 * Converts between the property nodes that describe an adapter and the fixed byte layouts inside
 * iSCSI requests and replies. The write functions take properties from a node and place them at an
 * offset in a reply, while the read and apply functions go the other way. Both directions of the
 * authentication record share one table of fields, so a change of the layout there affects both.
 * Authentication changes are collected first and handed over in one call, whereas login options
 * are set on the node directly.
 */
#include "simulation/testagent/converged/IscsiRecords.h"

#include <arpa/inet.h>

#include <cstring>

#include "common/security/Cipher.h"

namespace agent {

// ---- Addresses

std::string readAddress(const Request& request, size_t offset, bool isIpv6)
{
    // All 16 bytes are fetched for either family; for IPv4, inet_ntop uses just the first 4. The
    // buffer has the size for the longest IPv6 text, which also covers IPv4.
    const Bytes address = request.zeroPaddedBytes(offset, sizeof(in6_addr));
    char text[INET6_ADDRSTRLEN];
    return inet_ntop(isIpv6 ? AF_INET6 : AF_INET, address.data(), text, sizeof text);
}

bool writeIpAddressAndCheckIfIpv6(Reply& reply, size_t offset, const std::string& address)
{
    // An IPv4 address fills only the first 4 bytes, so the initial zeros give the other 12 a
    // defined value in the reply.
    uint8_t bytes[16] = {};
    const bool isIpv6 = address.find(':') != std::string::npos;
    inet_pton(isIpv6 ? AF_INET6 : AF_INET, address.c_str(), bytes);
    reply.writeBytes(offset, bytes, sizeof bytes);
    return isIpv6;
}

service::Portal readPortal(const Request& request, size_t offset)
{
    constexpr size_t TCP_PORT = 16, IS_IPV6 = 18;  // offsets in the record
    const bool isIpv6 = request.byte(offset + IS_IPV6) & 1;
    return {readAddress(request, offset, isIpv6), request.halfWord(offset + TCP_PORT)};
}

void writePortal(Reply& reply, size_t offset, const Node& node, const char* address, const char* port)
{
    // For port 3260 and an IPv6 address, the last word is 0x0CBC0100: the port is in bytes 16 and
    // 17, and the flag in byte 18, where readPortal expects it.
    const bool isIpv6 = writeIpAddressAndCheckIfIpv6(reply, offset, node.text(address));
    // The last word consists of the TCP port (2 bytes), the flag for IPv6, and an unused byte.
    reply.writeNumber(offset + 16, uint32_t(node.number(port)) << 16 | uint32_t(isIpv6) << 8);
}

void writeAddressAsPortal(Reply& reply, size_t offset, const Node& node, const char* address)
{
    constexpr char NO_TCP_PORT[] = "";  // the name of a property that does not exist, so 0 is written
    writePortal(reply, offset, node, address, NO_TCP_PORT);
}

// ---- Login options

void writeLoginOptions(Reply& reply, size_t offset, const Node& options)
{
    // The order of these bytes must match the offsets in applyLoginOptions.
    const uint8_t bytes[] = {options.flag("InitialR2T"), options.flag("ImmediateData"),
                             options.text("HeaderDigest") == "CRC32C", options.text("DataDigest") == "CRC32C"};
    reply.writeBytes(offset, bytes, sizeof bytes);
}

void applyLoginOptions(Node& options, const Request& request, size_t offset)
{
    options.set("InitialR2T", request.byte(offset) ? "Yes" : "No");
    options.set("ImmediateData", request.byte(offset + 1) ? "Yes" : "No");
    options.set("HeaderDigest", request.byte(offset + 2) ? "CRC32C" : "None");
    options.set("DataDigest", request.byte(offset + 3) ? "CRC32C" : "None");
}

// ---- Authentication

// The authentication methods. Messages contain the index in this list.
static constexpr const char* METHODS[] = {"None", "One-Way CHAP", "Mutual CHAP"};

// One text in the authentication record, whose first 4 bytes hold the method. The texts follow
// without gaps: 4 + 512 = 516, 516 + 512 = 1028, 1028 + 256 = 1284, and 1284 + 256 = 1540, where
// the validity bytes begin.
static constexpr struct ChapField {
    const char* property;
    // Lets the loop in applyAuthentication fill the matching member without a separate branch for
    // each field.
    std::string service::Chap::*member;
    size_t offset, width, validityOffset;  // the byte at `validityOffset` says whether the field is valid
    bool isSecret;
} CHAP_FIELDS[] = {
    {"InitiatorCHAPName", &service::Chap::initiatorName, 4, 512, 1540, false},
    {"TargetCHAPName", &service::Chap::targetName, 516, 512, 1541, false},
    {"InitiatorSecret", &service::Chap::initiatorSecret, 1028, 256, 1542, true},
    {"TargetSecret", &service::Chap::targetSecret, 1284, 256, 1543, true},
};

uint32_t parseChapMethod(const std::string& word)
{
    return uint32_t(findWordIndex(word, METHODS));
}

void writeAuthentication(Reply& reply, size_t offset, const Node& options)
{
    const Node& authentication = options.at("Authentication");
    reply.writeNumber(offset, parseChapMethod(authentication.text("AuthenticationMethod")));
    for (const ChapField& field : CHAP_FIELDS) {
        reply.writeText(offset + field.offset, authentication.text(field.property), field.width);
        reply.writeNumberOfWidth(offset + field.validityOffset, !authentication.text(field.property).empty(), 1);
    }
}

// Decrypts in place the first 16 bytes of the field, which are two 3DES blocks. An empty optional
// means that decryption failed, while an empty string is a valid result that makes the caller keep
// the present secret.
static std::optional<std::string> decryptSecret(const Request& request, size_t offset)
{
    constexpr size_t SIZE = 16;
    Bytes secret = request.zeroPaddedBytes(offset, SIZE);
    if (RM_3DES_Crypt(CIPHER_KEY_CHAP, CIPHER_DECRYPT, SIZE, secret.data(), secret.data()) != RM_STATUS_OK)
        return std::nullopt;
    const auto* text = reinterpret_cast<const char*>(secret.data());
    // A secret of 16 characters leaves no room for a terminating zero, so the length must be
    // bounded.
    return std::string(text, strnlen(text, SIZE));
}

// Gathers every value in a local object before calling configureChap, so a failed decryption
// returns before any new setting is passed on. Method number 7, for example, is limited to index
// 2, "Mutual CHAP".
RM_STATUS applyAuthentication(Node& options, const Request& request, size_t offset)
{
    Node& authentication = options.at("Authentication");
    // The agent treats an invalid method number like the last method, and does not refuse it.
    service::Chap chap{METHODS[std::min<size_t>(request.number(offset), std::size(METHODS) - 1)]};
    for (const ChapField& field : CHAP_FIELDS) {
        std::string& value = chap.*field.member;
        const bool isChanged = request.byte(offset + field.validityOffset);
        if (isChanged && !field.isSecret) {
            value = request.text(offset + field.offset, field.width);
        } else if (isChanged) {
            const std::optional<std::string> secret = decryptSecret(request, offset + field.offset);
            if (!secret)
                return RM_STATUS_ERROR_DECRYPTION;
            value = *secret;
        }
        // This also covers fields that the request does not mark as valid. Consequently, a request
        // cannot clear a name or secret by sending an empty one.
        if (value.empty())  // the agent keeps the present name or secret
            value = authentication.text(field.property);
    }
    return service::configureChap(authentication, chap) ? RM_STATUS_ERROR_PARAM_VALUE : RM_STATUS_OK;
}

RM_STATUS applyGivenIscsiOptions(Node& options, const Request& request, GivenOptions offsets)
{
    // Authentication comes first because it can be refused; the login options then stay as they
    // were.
    if (request.byte(offsets.authenticationGivenOffset))
        if (const RM_STATUS refused = applyAuthentication(options, request, offsets.authenticationOffset))
            return refused;
    if (request.byte(offsets.loginGivenOffset))
        applyLoginOptions(options, request, offsets.loginOffset);
    return RM_STATUS_OK;
}

// ---- Lists

bool writeListHeadAndCheckCapacity(Reply& reply, size_t entries, ListHead head)
{
    reply.writeCount(head.neededCapacityOffset, uint32_t(entries));
    // A list that fits exactly is accepted: 4 entries pass with capacity 4, but 5 do not.
    if (entries > head.capacity) {
        // The status travels inside the reply, which is why the list handlers return RM_STATUS_OK
        // after a false result.
        reply.acceptAndReportStatus(RM_STATUS_ERROR_MORE_DATA);
        return false;
    }
    reply.writeCount(head.countOffset, uint32_t(entries));
    reply.writeNumber(head.countOffset + 4, head.maxCount);
    return true;
}

}  // namespace agent
