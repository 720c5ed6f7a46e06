// The out-of-band transport: frames with requests and replies over TCP, between this library and the agents of other
// hosts.
//
//    0  16  "!!!TVXOBSTART!!!"
//   16   4  version 00 01 00 00
//   20   4  payload length, big-endian
//   24   4  tag, big-endian: a response carries that of its request
//   28      payload
//
// The client holds up to 32 connections with 20 requests outstanding on each; the server, which an agent starts, up to
// 30. The server has two threads, the client none: whoever waits for a reply sleeps on the socket. Calls return 0 or a
// code of OobStatus.
#pragma once

#include <memory>

#include "RmHost.h"

constexpr size_t OOB_HEADER_SIZE = 28;
constexpr int OOB_MAX_CONNECTIONS = 32;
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
    OOB_NO_ITEM = 1003,
    OOB_TABLE_FULL = 1004,
    OOB_UNRESOLVED = 1005,
    OOB_BIND = 1006,
    OOB_SOCKET = 1007,
    OOB_CONNECT = 1008,
    OOB_DEADLINE = 1009,
    OOB_RUNNING = 1010,
    OOB_NOT_RUNNING = 1011,
    OOB_RESET = 1016,
    OOB_QUEUED = 1017,
    OOB_LOST = 1018,
    OOB_CLOSING = 1019,
    OOB_HANDLE = 1020,
    OOB_THREAD = 1022,
    OOB_CONNECT_TIMEOUT = 1023,
    OOB_REFUSED = 1024,
};

// Client.
int RizOBTcpSockInit();
int RizOBTcpSockUninit();
int RizOBTcpSockOpenRemoteHost(uint32_t* handle, uint16_t localPort, RM_IP_INFO peer);
int RizOBTcpSockOpenRemoteHostIPv6(uint32_t* handle, uint16_t localPort, RM_IP_INFO peer);
int RizOBTcpSockCloseRemoteHost(uint32_t handle);
int RizOBHostStr2Net(const char* host, uint8_t address[4]);
int RizOBHostStr2Net6(const char* host, RM_IP_INFO* info);
constexpr int OOB_MAX_LOCAL_ADDRESSES = 32;
int RizGetLocalHostAddrs(int unused, RM_IP_INFO addresses[OOB_MAX_LOCAL_ADDRESSES]);  // how many there are

class OobConnection;
struct OobItem;

// One request from being queued to its end. The buffers belong to the caller until wait() has returned.
class OobRequest {
public:
    OobRequest();
    ~OobRequest();  // withdraws a request that is still under way
    OobRequest(const OobRequest&) = delete;
    OobRequest& operator=(const OobRequest&) = delete;

    // replyLength: the room on the way in, the whole length of the reply on the way out. OOB_QUEUED or an error.
    int send(uint32_t handle, const void* request, uint32_t length, void* reply, uint32_t* replyLength,
             uint32_t timeoutSeconds);
    int respond(uint32_t serverHandle, uint32_t tag, const void* response, uint32_t length, uint32_t timeoutSeconds);
    // The outcome, as soon as it is known. At the deadline the request is withdrawn: OOB_DEADLINE.
    int wait();

private:
    int submit(std::shared_ptr<OobConnection> connection, std::unique_ptr<OobItem> item);
    void withdraw();

    std::shared_ptr<OobConnection> m_connection;
    std::unique_ptr<OobItem> m_item;
};

// Server. The callback gets (payload, length, tag, handle) on the transport's thread; the payload is gone when it
// returns. A result of OOB_NO_MEMORY asks for another call, three in all.
using OobServerCallback = int (*)(void* payload, uint32_t length, uint32_t tag, uint32_t handle);
int RizOBTcpSockStartServer(uint16_t port, OobServerCallback callback);
int RizOBTcpSockStopServer();
int RizOBGetConnIpAddress(uint32_t handle, RM_IP_INFO* peer);

// Connections kept open between requests, and the entry points that the rest of the library and the agent use.
constexpr int OOB_CACHE_KEEP_OPEN = 0x1;
constexpr int OOB_CACHE_FLUSH = 0x2;

RM_API int OOB_RizOBTcpSockInit(void);
RM_API int OOB_RizOBTcpSockUninit(void);
int OOB_RizOBHostStr2Net(const char* host, uint8_t address[4]);
// With the reopen flag the handle that failed comes in and is dropped.
int OOB_RizOBTcpSockOpenRemoteHost(uint32_t* handle, uint16_t localPort, int reopen, RM_IP_INFO peer);
int OOB_RizOBTcpSockCloseRemoteHost(uint32_t handle);
int OOB_RizOBTcpSockOpenCacheControl(int control);  // -1: read only
int OOB_RizIpInfoEqual(const RM_IP_INFO* a, const RM_IP_INFO* b);
int OOB_SendMgmtCommand(uint32_t handle, const HBA_NAME* unused, const void* request, uint32_t length, void* reply,
                        uint32_t* replyLength, uint32_t timeoutSeconds);
RM_API int OOB_SendMgmtResponseCommandFunc(int unused, const void* response, uint32_t length, uint32_t tag,
                                           uint32_t handle);
RM_API int OOB_RegisterForCTEventsFunc(uint32_t port, uint16_t unused, void* unused2, OobServerCallback callback,
                                       int32_t* status);
RM_API int OOB_UnregisterForCTEventsFunc(void);
RM_API int OOB_GetConnIpAddress(uint32_t handle, RM_IP_INFO* peer);

// Message queues of the system.
RM_API int CreateMsgQueue(int* key, int* queue);  // the queue, or -1
RM_API int WaitForMessage(int queue);             // drops all messages but the awaited one
RM_API int CloseMsgQueue(int queue);
