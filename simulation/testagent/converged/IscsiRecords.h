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

// Offsets in a request that can contain login options and authentication settings. The bytes at the "given" offsets say
// whether the request contains them.
struct GivenOptions {
    size_t loginOffset, loginGivenOffset, authenticationOffset, authenticationGivenOffset;
};
// Applies the login options and the authentication settings that the request contains.
RM_STATUS applyGivenOptions(Node& options, const Request& request, GivenOptions offsets);

struct ListHead {
    uint32_t capacity;    // number of entries that fit into the caller's list
    uint32_t maxCount;    // highest number of entries that an adapter supports
    size_t countOffset;   // offset in the reply for the number of entries; `maxCount` is written after this number
    size_t neededOffset;  // offset in the reply for the number of entries if the caller's list is too small
};
// Writes the head of a list. If the caller's list is too small, the function returns false, and the reply becomes an
// accept with the status RM_STATUS_ERROR_MORE_DATA.
bool writeListHead(Reply& reply, size_t entries, ListHead head);

}  // namespace agent
