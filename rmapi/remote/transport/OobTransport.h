// Sends requests to the agents of remote hosts over TCP, and receives the replies. Also contains a server, which agents
// can use.
//
// "OOB" in the names means "out of band": the messages do not travel through the storage network.
//
// A request or a reply is sent as a frame. The numbers on the left are offsets and lengths in bytes:
//
//    0  16  "!!!TVXOBSTART!!!"
//   16   4  version 00 01 00 00
//   20   4  payload length, big-endian
//   24   4  tag, big-endian: a number that is the same in a request and its reply
//   28      payload
//
// The client has no threads: the threads of its callers read the sockets while they wait for their replies. The server
// has two threads. If it has no free connection for another client, it closes an unused connection.
//
// Unless a comment says otherwise, the functions return a value of OobStatus.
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
    OOB_NO_MEMORY = 1002,  // if a server callback returns this code, the server calls it again later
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

// Starts the client. Returns OOB_ALREADY_RUNNING if the client is already running.
int RizOBTcpSockInit();
// Stops the client and closes all its connections. Unfinished requests fail with OOB_CONNECTION_LOST.
int RizOBTcpSockUninit();
bool isOobClientRunning();

// Connects to an agent, within 400 ms, or 800 ms with IPv6. If localPort is 0, the system chooses the port. A forked
// child cannot use its parent's connections.
int RizOBTcpSockOpenRemoteHost(uint32_t* handle, uint16_t localPort, RM_IP_INFO peer);
int RizOBTcpSockOpenRemoteHostIPv6(uint32_t* handle, uint16_t localPort, RM_IP_INFO peer);
// Closes a connection. Its unfinished requests fail with OOB_CONNECTION_LOST.
int RizOBTcpSockCloseRemoteHost(uint32_t handle);

// These two functions find the first IP address of a host. `host` is a name or an IP address as text. They return
// OOB_OK or OOB_UNRESOLVED.
int RizOBHostStr2Net(const char* host, uint8_t address[4]);    // only IPv4
int RizOBHostStr2Net6(const char* host, RM_IP_INFO* address);  // IPv4 or IPv6; the TCP port of the result is 0

constexpr int OOB_MAX_LOCAL_ADDRESSES = 32;
// Finds the IP addresses that belong to the name of the local host. Returns the number of addresses.
int RizGetLocalHostAddrs(int unused, RM_IP_INFO addresses[OOB_MAX_LOCAL_ADDRESSES]);

class OobConnection;
struct OobMessage;

// Sends one request and receives its reply. The caller must keep the buffers of the request and of the reply until
// wait() has returned or this object is deleted.
class OobRequest {
public:
    OobRequest();
    ~OobRequest();  // cancels an unfinished request
    OobRequest(const OobRequest&) = delete;
    OobRequest& operator=(const OobRequest&) = delete;

    // Sends the request without waiting for the reply. *replyLength is the buffer size, and after wait() the whole
    // length of the reply, which can be larger. Returns OOB_QUEUED or an error.
    int send(uint32_t handle, const void* request, uint32_t length, void* reply, uint32_t* replyLength,
             uint32_t timeoutSeconds);
    // Waits for the reply. Returns OOB_OK, OOB_TIMED_OUT if no reply arrives in time, or another error.
    int wait();

private:
    void cancel();

    std::shared_ptr<OobConnection> m_connection;
    std::unique_ptr<OobMessage> m_message;
};

// ---- Server

// The server calls this function for one request at a time. The payload is only valid during the call. The response can
// be sent later, with the same tag and handle. After OOB_NO_MEMORY, the server repeats the call up to two times.
using OobServerCallback = int (*)(void* payload, uint32_t length, uint32_t tag, uint32_t handle);

// Starts the server for IPv4, and also for IPv6 if the host supports it.
int RizOBTcpSockStartServer(uint16_t port, OobServerCallback callback);
// Stops the server. Waits until the callback has returned. Responses that are not completely sent are lost.
int RizOBTcpSockStopServer();
// Sends a response, and does not wait for the client. If necessary, the server sends a copy of the rest later. If the
// client has not read the whole response after timeoutSeconds, the server closes the connection.
int RizOBTcpSockSendResp(uint32_t handle, uint32_t tag, const void* response, uint32_t length, uint32_t timeoutSeconds);
// Finds the address of the client. The TCP port of the result is in network order.
int RizOBGetConnIpAddress(uint32_t handle, RM_IP_INFO* peer);

// ---- Client with a cache
//
// The cache keeps connections open between requests. The rest of the library uses the functions below, and not the
// functions above, which work without a cache.

RM_API int OOB_RizOBTcpSockInit(void);
RM_API int OOB_RizOBTcpSockUninit(void);
int OOB_RizOBHostStr2Net(const char* host, uint8_t address[4]);

// Finds an unused connection in the cache, or opens a new one. If 16 connections to this peer are being used, shares
// one of them.
//
// After a connection was lost, pass reopen = 1, and the old handle in *handle. Then the function closes the old
// connection, and opens a new one.
int OOB_RizOBTcpSockOpenRemoteHost(uint32_t* handle, uint16_t localPort, int reopen, RM_IP_INFO peer);
// Releases a connection. The cache decides whether the connection stays open for later requests.
int OOB_RizOBTcpSockCloseRemoteHost(uint32_t handle);

// Sets the flags of the cache, unless control is -1. Returns the old flags. Without OOB_CACHE_KEEP_OPEN, each
// connection is closed after its use. OOB_CACHE_FLUSH closes all unused connections once.
int OOB_RizOBTcpSockOpenCacheControl(int control);

int OOB_RizIpInfoEqual(const RM_IP_INFO* a, const RM_IP_INFO* b);  // returns 1 if address and TCP port are the same

// Sends a request and waits for the reply. *replyLength is the buffer size, and afterwards the whole length of the
// reply, or 0 if the request was sent but no reply arrived.
int OOB_SendMgmtCommand(uint32_t handle, const HBA_NAME* unused, const void* request, uint32_t length, void* reply,
                        uint32_t* replyLength, uint32_t timeoutSeconds);

// ---- Server. Agents use these functions.

// Starts the server. If port is below 1024, the server uses the default port. Always returns OOB_OK; *status says
// whether the server was started.
RM_API int OOB_RegisterForCTEventsFunc(uint32_t port, uint16_t unused, void* unused2, OobServerCallback callback,
                                       int32_t* status);
RM_API int OOB_UnregisterForCTEventsFunc(void);
// Sends a response, and does not wait until the client has read it. The client must read the response within a minute.
// Returns an error if the response cannot be sent.
RM_API int OOB_SendMgmtResponseCommandFunc(int unused, const void* response, uint32_t length, uint32_t tag,
                                           uint32_t handle);
RM_API int OOB_GetConnIpAddress(uint32_t handle, RM_IP_INFO* peer);

// ---- Message queues of the operating system
//
// The library exports these functions for other programs, and does not use them itself.

// Creates a message queue with an unused key. Returns the id of the queue, and also stores it in *queue. After a
// failure, the id is -1.
RM_API int CreateMsgQueue(int* key, int* queue);
// Waits for a message whose type is 45. All senders must use this type. Messages of other types are discarded. Returns
// the length of the message, or -1 if this fails.
RM_API int WaitForMessage(int queue);
// Deletes the queue, so that no other process can use it any more either. Returns 0, or -1 if this fails.
RM_API int CloseMsgQueue(int queue);
