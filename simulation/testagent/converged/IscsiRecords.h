// Records that several iSCSI requests and replies contain. `offset` is where the record begins.
#pragma once

#include "simulation/testagent/converged/Functions.h"

namespace agent {

// The record of a portal has 20 bytes: the IP address, the TCP port, and 1 for IPv6. `address` and `port` are names of
// properties.
service::Portal readPortal(const Request& request, size_t offset);
void writePortal(Reply& reply, size_t offset, const Node& node, const char* address, const char* port);
// Writes an IP address without a TCP port. Most records contain such an address in the format of a portal, with the TCP
// port 0.
void writeAddressAsPortal(Reply& reply, size_t offset, const Node& node, const char* address);
// In a record, an IP address has 16 bytes, even if it is an IPv4 address.
std::string readAddress(const Request& request, size_t offset, bool isIpv6);
bool writeIpAddressAndCheckIfIpv6(Reply& reply, size_t offset, const std::string& address);

// The record of the login options has 4 bytes.
void writeLoginOptions(Reply& reply, size_t offset, const Node& options);
void applyLoginOptions(Node& options, const Request& request, size_t offset);

// The record of the authentication settings has 1544 bytes. Secrets are encrypted only in requests. A request changes
// only the names and secrets that it marks as valid, and that are not empty.
void writeAuthentication(Reply& reply, size_t offset, const Node& options);
RM_STATUS applyAuthentication(Node& options, const Request& request, size_t offset);
// Returns the number that stands for this authentication method in requests and replies. `word` is the name of the
// method in the description of the adapter, for example "Mutual CHAP".
uint32_t parseChapMethod(const std::string& word);

// Offsets of the login options and the authentication settings in a request, and of the bytes that say whether the
// request contains them.
struct GivenOptions {
    size_t loginOffset, loginGivenOffset, authenticationOffset, authenticationGivenOffset;
};
// Applies the login options and the authentication settings that the request contains.
RM_STATUS applyGivenIscsiOptions(Node& options, const Request& request, GivenOptions offsets);

struct ListHead {
    uint32_t capacity;   // number of entries that fit into the caller's list
    uint32_t maxCount;   // highest number of entries that an adapter supports
    size_t countOffset;  // offset in the reply for the number of entries; `maxCount` is written after this number
    size_t neededCapacityOffset;  // the reply has the number of entries here even if the caller's list is too small
};
// Writes the head of a list. If the caller's list is too small, the function returns false. Then the reply contains the
// status RM_STATUS_ERROR_MORE_DATA, and the caller must not write the entries.
bool writeListHeadAndCheckCapacity(Reply& reply, size_t entries, ListHead head);

}  // namespace agent
