// Records that several iSCSI requests carry, at an offset of the payload.
#pragma once

#include "simulation/testagent/converged/Functions.h"

namespace agent {

// 20 bytes: the address, the TCP port, and a byte that tells IPv6.
service::Portal portalAt(const Request& request, size_t offset);
void putPortal(Reply& reply, size_t offset, const Node& node, const char* address, const char* port = "");
// Its first 16.
std::string addressAt(const Request& request, size_t offset, bool isIpv6);
bool putAddress(Reply& reply, size_t offset, const std::string& address);  // whether it is IPv6

// 4 bytes of a node of login options.
void putLoginOptions(Reply& reply, size_t offset, const Node& options);
void applyLoginOptions(Node& options, const Request& request, size_t offset);

// 1544 bytes of its "Authentication". Secrets come enciphered and go back plain; what is not marked valid stays.
void putAuthentication(Reply& reply, size_t offset, const Node& options);
RM_STATUS applyAuthentication(Node& options, const Request& request, size_t offset);
uint32_t parseChapMethod(const std::string& word);

// Both, each when its byte says that it was given.
struct GivenOptions {
    size_t loginOffset, loginGivenOffset, authenticationOffset, authenticationGivenOffset;
};
RM_STATUS applyGivenOptions(Node& options, const Request& request, GivenOptions places);

// The head of a list: its count at this byte, and the most that it can have. False when the request has less room: the
// accept then has status 7, and the count at that other byte.
struct ListHead {
    uint32_t capacity, maxCount;
    size_t count, needed;
};
bool putListHead(Reply& reply, size_t entries, ListHead head);

}  // namespace agent
