// Records that several iSCSI requests and replies contain. Each function reads or writes a record at an offset of the
// payload.
#pragma once

#include "simulation/testagent/converged/Functions.h"

namespace agent {

// A portal has 20 bytes: the address, the TCP port, and a byte that is 1 for IPv6.
service::Portal readPortal(const Request& request, size_t offset);
void writePortal(Reply& reply, size_t offset, const Node& node, const char* address, const char* port = "");
// An address has 16 bytes.
std::string readAddress(const Request& request, size_t offset, bool isIpv6);
bool writeAddress(Reply& reply, size_t offset, const std::string& address);  // returns whether the address is IPv6

// Login options have 4 bytes.
void writeLoginOptions(Reply& reply, size_t offset, const Node& options);
void applyLoginOptions(Node& options, const Request& request, size_t offset);

// The authentication settings have 1544 bytes. Requests contain encrypted secrets, replies contain plain ones. Fields
// that a request does not mark as valid keep their value.
void writeAuthentication(Reply& reply, size_t offset, const Node& options);
RM_STATUS applyAuthentication(Node& options, const Request& request, size_t offset);
uint32_t parseChapMethod(const std::string& word);

// Applies the login options and the authentication settings of a request. For each of them, the request has a byte
// that says whether the settings are present.
struct GivenOptions {
    size_t loginOffset, loginGivenOffset, authenticationOffset, authenticationGivenOffset;
};
RM_STATUS applyGivenOptions(Node& options, const Request& request, GivenOptions offsets);

// Writes the head of a list: the number of entries at byte `count`, followed by the highest possible number. If the
// list does not fit into the caller's capacity, the function returns false. The reply is then an accept with
// RM_STATUS_ERROR_MORE_DATA, and contains the number of entries at byte `needed`.
struct ListHead {
    uint32_t capacity, maxCount;
    size_t count, needed;
};
bool writeListHead(Reply& reply, size_t entries, ListHead head);

}  // namespace agent
