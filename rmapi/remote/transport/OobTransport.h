// The out-of-band transport: frames with requests and replies over TCP, between this library and the agents of other
// hosts.
//
//    0  16  "!!!TVXOBSTART!!!"
//   16   4  version 00 01 00 00
//   20   4  payload length, big-endian
//   24   4  tag, big-endian: a response carries that of its request
//   28      payload
//
// The client holds up to 256 connections with 20 requests outstanding on each; the server, which an agent starts, up to
// 30. When all are taken, a newcomer gets the place of a station that has nothing under way. The server has two
// threads, the client none: whoever waits for a reply sleeps on the socket. Calls return 0 or a code of OobStatus.
#pragma once

#include <memory>

#include "RmHost.h"

constexpr size_t OOB_HEADER_SIZE = 28;
constexpr int OOB_MAX_CONNECTIONS = 256;
constexpr int OOB_MAX_SERVER_CONNECTIONS = 30;
constexpr int OOB_MAX_REQUESTS = 20;
constexpr uint32_t OOB_MAX_SERVER_PAYLOAD = 0xFFFF;

extern const uint8_t rizOB_msg_start[16];
extern const uint8_t rizOB_msg_ver[4];

enum OobStatus : int {
    OOB_OK = 0,
    OOB_PENDING = 115,
    OOB_FAILED = 1001,
    OOB_NO_MEMORY = 1002,  // from a server callback: busy, call again
    OOB_TOO_MANY_REQUESTS = 1003,
    OOB_TABLE_FULL = 1004,
    OOB_UNRESOLVED = 1005,
    OOB_BIND_FAILED = 1006,
    OOB_SOCKET_FAILED = 1007,
    OOB_CONNECT_FAILED = 1008,
    OOB_TIMED_OUT = 1009,
    OOB_ALREADY_RUNNING = 1010,
    OOB_NOT_RUNNING = 1011,
    OOB_RESET = 1016,
    OOB_QUEUED = 1017,
    OOB_CONNECTION_LOST = 1018,
    OOB_CLOSING = 1019,
    OOB_BAD_HANDLE = 1020,
    OOB_THREAD_FAILED = 1022,
    OOB_CONNECT_TIMEOUT = 1023,
    OOB_REFUSED = 1024,
};

// ---- Client

int RizOBTcpSockInit();    // OOB_RUNNING when it runs already
int RizOBTcpSockUninit();  // closes all connections; their requests end with OOB_LOST

// Connects to an agent, at most 400 ms long (IPv6: 800 ms). localPort 0: any. The handle is good until it is closed;
// in a forked process requests on it are refused with OOB_LOST.
int RizOBTcpSockOpenRemoteHost(uint32_t* handle, uint16_t localPort, RM_IP_INFO peer);
int RizOBTcpSockOpenRemoteHostIPv6(uint32_t* handle, uint16_t localPort, RM_IP_INFO peer);
int RizOBTcpSockCloseRemoteHost(uint32_t handle);  // requests under way end with OOB_LOST

// The first address of a host, given by its name or as text: OOB_OK or OOB_UNRESOLVED.
int RizOBHostStr2Net(const char* host, uint8_t address[4]);    // IPv4
int RizOBHostStr2Net6(const char* host, RM_IP_INFO* address);  // either kind; the port stays 0

// The addresses to which this host's own name resolves. Returns how many there are.
constexpr int OOB_MAX_LOCAL_ADDRESSES = 32;
int RizGetLocalHostAddrs(int unused, RM_IP_INFO addresses[OOB_MAX_LOCAL_ADDRESSES]);

class OobConnection;
struct OobItem;

// One request from being queued to its end. Its buffers are the caller's and must last until wait() has returned, or
// the object is gone.
class OobRequest {
public:
    OobRequest();
    ~OobRequest();  // withdraws a request that is still under way
    OobRequest(const OobRequest&) = delete;
    OobRequest& operator=(const OobRequest&) = delete;

    // replyLength: the room on the way in, the whole length of the reply on the way out. OOB_QUEUED or an error.
    int send(uint32_t handle, const void* request, uint32_t length, void* reply, uint32_t* replyLength,
             uint32_t timeoutSeconds);
    // The outcome, as soon as it is known. At the deadline the request is withdrawn: OOB_DEADLINE.
    int wait();

private:
    void cancel();

    std::shared_ptr<OobConnection> m_connection;
    std::unique_ptr<OobItem> m_item;
};

// ---- Server

// Called with one request at a time. The payload is gone when it returns; the response may follow later, with the same
// tag and handle. A result of OOB_NO_MEMORY means busy and asks for another call, three in all.
using OobServerCallback = int (*)(void* payload, uint32_t length, uint32_t tag, uint32_t handle);

int RizOBTcpSockStartServer(uint16_t port, OobServerCallback callback);  // on IPv4, and on IPv6 where there is one
int RizOBTcpSockStopServer();  // waits for the callback; responses under way are lost
// Does not wait: what the station has not taken yet is copied, and written as it reads. When that takes longer than the
// time-out, its connection is closed. An error when nothing will be written.
int RizOBTcpSockSendResp(uint32_t handle, uint32_t tag, const void* response, uint32_t length, uint32_t timeoutSeconds);
int RizOBGetConnIpAddress(uint32_t handle, RM_IP_INFO* peer);  // the port in network order

// ---- What the rest of the library uses: connections stay open between requests

RM_API int OOB_RizOBTcpSockInit(void);
RM_API int OOB_RizOBTcpSockUninit(void);
int OOB_RizOBHostStr2Net(const char* host, uint8_t address[4]);

// A connection, new or from the cache: for one user alone, unless there are 16 to this peer in use already. With the
// reopen flag the handle that failed comes in; it is dropped, and the connection is a new one.
int OOB_RizOBTcpSockOpenRemoteHost(uint32_t* handle, uint16_t localPort, int reopen, RM_IP_INFO peer);
int OOB_RizOBTcpSockCloseRemoteHost(uint32_t handle);  // gives it back to the cache, or closes it

// Sets the control bits and returns the former ones; -1 only reads. Without KEEP_OPEN nothing is cached; FLUSH closes
// the idle connections once.
int OOB_RizOBTcpSockOpenCacheControl(int control);

int OOB_RizIpInfoEqual(const RM_IP_INFO* a, const RM_IP_INFO* b);  // 1 for the same address and port

// Sends a request and waits for the reply. replyLength: see OobRequest; 0 when the request fails on its way.
int OOB_SendMgmtCommand(uint32_t handle, const HBA_NAME* unused, const void* request, uint32_t length, void* reply,
                        uint32_t* replyLength, uint32_t timeoutSeconds);

// ---- What an agent uses

// Starts the server; a port below 1024 means the default one. Always 0: the outcome goes to status.
RM_API int OOB_RegisterForCTEventsFunc(uint32_t port, uint16_t unused, void* unused2, OobServerCallback callback,
                                       int32_t* status);
RM_API int OOB_UnregisterForCTEventsFunc(void);
// Returns at once; a station has a minute to take the response. An error when it will not be written.
RM_API int OOB_SendMgmtResponseCommandFunc(int unused, const void* response, uint32_t length, uint32_t tag,
                                           uint32_t handle);
RM_API int OOB_GetConnIpAddress(uint32_t handle, RM_IP_INFO* peer);

// ---- Message queues of the system

RM_API int CreateMsgQueue(int* key, int* queue);  // a new one with a key of its own: the queue, or -1
RM_API int WaitForMessage(int queue);             // drops messages until one of type 45 comes: its length, or -1
RM_API int CloseMsgQueue(int queue);              // removes it: 0 or -1
