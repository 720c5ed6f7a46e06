// The protocol between the discovery daemon and its clients, over the daemon's local socket.
//
// A client connects, then writes a request code (int32_t) and the fields of the request. The daemon writes its reply,
// and closes the connection. Only a registration keeps its connection open. Numbers and structs are sent as they are in
// memory.
//
// The daemon stores a new interval before it closes the connection. Clients wait for this.
//
//     request code                   fields of the request         reply of the daemon
//     DISC_REQ_GET_LIST              -                             the list of ports
//     DISC_REQ_ON_DEMAND             -                             int32_t: 1 = cycle started, 0 = one is running
//     DISC_REQ_REGISTER              -                             RegistrationId, then pushes
//     DISC_REQ_UNREGISTER            RegistrationId                -
//     DISC_REQ_CHANGE_INTERVAL       int32_t seconds               -
//     DISC_REQ_CHANGE_OOB_INTERVAL   int32_t seconds               -
//     DISC_REQ_ADD_OOB_HOST          int32_t n, n bytes of text    int32_t status
//     DISC_REQ_REMOVE_OOB_HOST       int32_t n, n bytes of text    int32_t status
//     DISC_REQ_GET_CIM_LIST          -                             the list of CIM hosts
//     DISC_REQ_ADD_CIM_HOST          CIMCredentials                int32_t status
//     DISC_REQ_REMOVE_CIM_HOST       CIMCredentials                int32_t status
//     DISC_REQ_DIRECTED_DISCOVERY    HBA_NAME port, int32_t items  -
//
// The length n of a text includes its NUL. Each status is the result of a function of hbadisc.h, for example of
// HBADisc_AddOOBHostA(). For `items`, see HBADisc_DirectedDiscoveryUpdate().
//
// The daemon closes the connection without a reply if it cannot read the request, does not support it, or does not
// accept requests from the client's user.
//
// The list of ports consists of:
//   - the reason (uint32_t, HbaDiscReason bits)
//   - the number of ports (uint32_t)
//   - the ports, each in the layout that readOrWritePort() defines
//
// A push is a list of ports that a registered client receives after each discovery callback, and after a directed
// discovery of an unknown port. For a slow client, one push combines the reasons of several callbacks. In the reply to
// DISC_REQ_GET_LIST, the reason is that of the latest callback, or 0 before the first callback.
//
// The list of CIM hosts consists of this same reason, the number of hosts (uint32_t), and a CIMCredentials record for
// each host.
#pragma once

#include <sys/socket.h>
#include <sys/un.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "hbadisc.h"

constexpr char DAEMON_NAME[] = "varezuderozuv";
constexpr char DAEMON_SOCKET[] = "/tmp/varezuderozuv_sock";

enum DaemonRequest : int32_t {
    DISC_REQ_GET_LIST = 1,
    DISC_REQ_ON_DEMAND = 2,
    DISC_REQ_REGISTER = 3,
    DISC_REQ_UNREGISTER = 4,
    DISC_REQ_CHANGE_INTERVAL = 5,
    DISC_REQ_CHANGE_OOB_INTERVAL = 6,
    DISC_REQ_ADD_OOB_HOST = 7,
    DISC_REQ_REMOVE_OOB_HOST = 8,
    DISC_REQ_GET_CIM_LIST = 10,
    DISC_REQ_ADD_CIM_HOST = 11,
    DISC_REQ_REMOVE_CIM_HOST = 12,
    DISC_REQ_DIRECTED_DISCOVERY = 13,
};

using RegistrationId = uint64_t;

constexpr int32_t MAX_HOST_TEXT_SIZE = 1024;  // in bytes, with the NUL; the daemon rejects longer texts

struct PushedVport {
    discovery_vport_info info{};
    std::vector<RM_NodeInfoEntry> targets;
};

// A port with all data that the daemon sends to its clients.
struct PushedPort {
    hba_discovery_info_V3 info{};
    discovery_iscsi_names iscsiNames{};  // sent only if hasIscsiNames()
    std::vector<RM_NodeInfoEntry> targets;
    std::vector<PushedVport> vports;
    uint32_t addressCount = 0;        // the number of valid entries in addresses
    std::vector<HBA_NAME> addresses;  // one for each virtual function; sent only if hasVirtualFunctions()
};

inline bool hasIscsiNames(const hba_discovery_info_V3& port)
{
    constexpr uint32_t needed = FUNCTION_CNA | FUNCTION_ISCSI;
    return (port.specialFeatures & needed) == needed;
}

inline bool hasVirtualFunctions(const hba_discovery_info_V3& port)
{
    constexpr uint32_t needed = FUNCTION_CNA | FUNCTION_NIC;
    return (port.specialFeatures & needed) == needed && port.virtualFunctionCount;
}

enum class PushPiece { PORT, ISCSI_NAMES, TARGET, VPORT, VPORT_TARGET, ADDRESS_COUNT, ADDRESSES };

// Writes or reads one port of the list of ports. The daemon and the clients both use this function, so it defines the
// layout.
//
// For each piece of the port, transfer(PushPiece, void* data, size_t size) writes or reads the data. It returns false
// on failure.
//
// The counts in the records, such as targetCount, determine how many pieces follow. Vectors that are too short are
// extended with zeros.
template <typename Transfer>
bool readOrWritePort(PushedPort& port, Transfer&& transfer)
{
    const auto transferAll = [&](auto& list, size_t count, auto&& transferEntry) {
        for (size_t i = 0; i < count; ++i) {
            if (i == list.size())
                list.emplace_back();
            if (!transferEntry(list[i]))
                return false;
        }
        return true;
    };
    const auto transferTarget = [&](RM_NodeInfoEntry& entry) {
        return transfer(PushPiece::TARGET, &entry, sizeof entry);
    };
    const auto transferVport = [&](PushedVport& entry) {
        return transfer(PushPiece::VPORT, &entry.info, sizeof entry.info);
    };
    const auto transferVportTarget = [&](RM_NodeInfoEntry& entry) {
        return transfer(PushPiece::VPORT_TARGET, &entry, sizeof entry);
    };

    if (!transfer(PushPiece::PORT, &port.info, sizeof port.info))
        return false;
    if (hasIscsiNames(port.info) && !transfer(PushPiece::ISCSI_NAMES, &port.iscsiNames, sizeof port.iscsiNames))
        return false;
    if (!transferAll(port.targets, port.info.targetCount, transferTarget) ||
        !transferAll(port.vports, port.info.vportCount, transferVport))
        return false;
    for (PushedVport& vport : port.vports) {
        if (!transferAll(vport.targets, vport.info.targetCount, transferVportTarget))
            return false;
    }
    if (!hasVirtualFunctions(port.info))
        return true;
    // addressCount says how many addresses are valid. But an entry is sent for each virtual function.
    if (!transfer(PushPiece::ADDRESS_COUNT, &port.addressCount, sizeof port.addressCount))
        return false;
    // virtualFunctionCount can be wrong, and very large. So allocate memory only for the entries that follow next.
    constexpr size_t STEP = 512;
    for (size_t transferred = 0; transferred < port.info.virtualFunctionCount;) {
        const size_t stepCount = std::min<size_t>(STEP, port.info.virtualFunctionCount - transferred);
        port.addresses.resize(std::max(port.addresses.size(), transferred + stepCount));
        if (!transfer(PushPiece::ADDRESSES, &port.addresses[transferred], stepCount * sizeof(HBA_NAME)))
            return false;
        transferred += stepCount;
    }
    return true;
}

// Returns the bytes that the daemon sends for this port, in the layout of readOrWritePort().
std::string serializePushedPort(PushedPort& port);

// Returns the address of the daemon's socket, and its length in `length`. `root` is the daemon's root directory, if it
// differs from that of this process.
sockaddr_un getDaemonAddress(socklen_t& length, const std::string& root = "");

// Sets user to the user id of the process at the other end of a connected local socket. Returns false if the system
// does not provide the user id.
bool getPeerUser(int socket, uid_t& user);

// Reads size bytes, and returns size. Returns a smaller number if the peer has closed the connection too early, and a
// negative number if a read failed.
int readn(int socket, void* buffer, size_t size);

// Writes the whole buffer and returns its size, or prints an error and returns a negative number. Writing also fails if
// the peer accepts nothing for limitMs milliseconds. A negative limitMs means no limit.
int writen(int socket, const void* buffer, size_t size, int limitMs = -1);

// Reads a line of up to size - 1 bytes into the buffer, with its newline, and adds a NUL. Returns:
//   - the number of bytes before the NUL, if they end with a newline
//   - this number plus 1, if the line is incomplete
//   - 0 if the peer closed the connection before the first byte
//   - -1 if a read failed
int readline(int socket, char* buffer, int size);
