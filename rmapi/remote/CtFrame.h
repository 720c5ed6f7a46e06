// CT requests: the payload of the out-of-band transport.
//
// A request is a header (see common/CtHeader.h) and its own payload. In memory the words of the header, and the payload
// words that ByteOrder.h lists for the opcode, are in host order; names, addresses and texts are as on the wire. A
// reply has the same preamble.
#pragma once

#include "RmHost.h"
#include "common/CtHeader.h"

constexpr uint32_t CT_GS3_REPLY_DATA = 108;
constexpr uint32_t CT_GS4_REPLY_DATA = 240;
constexpr uint32_t CT_REPLY_SIZE = 9216;    // room for most replies
constexpr uint32_t CT_REQUEST_MARK = 0xC9;  // first word of each payload

enum CtResponse : uint16_t { CT_REJECT = 0x8001, CT_ACCEPT = 0x8002 };
enum CtReason : uint8_t { CT_REASON_UNKNOWN_COMMAND = 0x01, CT_REASON_VENDOR = 0xFF };

// Kinds of request of CT_Prep.
enum CtRequestType : uint8_t {
    CT_GS3 = 1,
    CT_PLAIN = 2,
    CT_GS3_FDMI = 3,
    CT_NAME_SERVER = 4,
    CT_GS4 = 5,
    CT_FABRIC_OBJECT = 6,
    CT_TRACE_ROUTE = 7,
};

struct CT_Req;
struct CT_Rsp;

// A zeroed pair of buffers with the preamble of the type. 0 or 193.
RM_STATUS CT_Prep(CT_Req** request, CT_Rsp** reply, uint32_t requestSize, uint32_t replySize, uint8_t type);
RM_STATUS CT_Cleanup(CT_Req* request, CT_Rsp* reply);

// Sends a request and waits for its reply; secures it when secure management is on and the opcode changes state.
// replySize: the room on the way in, the whole length of the reply on the way out, which may exceed the room.
RM_STATUS IssueMgmtCmd(HBA_NAME host, HBA_NAME port, CT_Req* request, uint32_t requestSize, CT_Rsp* reply,
                       uint32_t* replySize, uint32_t timeoutSeconds);
RM_STATUS RequestAntiReplayKeyFromServer(HBA_NAME host, HBA_NAME port, int unused, uint8_t key[4]);
RM_STATUS SetOOBTimeout(uint32_t seconds);  // stores nothing
uint32_t GetOOBTimeout();

extern uint32_t gTransactionId;
extern uint32_t gOOB_Timeout;

// A request with its reply, as the builders use it: both buffers are freed when it goes.
class CtExchange {
public:
    CtExchange(uint16_t opcode, uint32_t requestSize, uint32_t replySize, uint8_t type = CT_GS3);
    ~CtExchange() { CT_Cleanup(m_request, m_reply); }
    CtExchange(const CtExchange&) = delete;
    CtExchange& operator=(const CtExchange&) = delete;

    explicit operator bool() const { return m_request != nullptr; }
    uint8_t* request() const { return reinterpret_cast<uint8_t*>(m_request); }
    uint8_t* payload() const { return request() + m_headerSize; }
    // The common head of a payload: 0xC9, a parameter word, the port and the host.
    void address(HBA_NAME host, HBA_NAME port, uint32_t parameter = 0);

    RM_STATUS issue(HBA_NAME host, HBA_NAME port, uint32_t timeoutSeconds);

    // Of the reply, after a good issue(): what arrived and fits the buffer, and what the agent announced.
    const uint8_t* reply() const { return reinterpret_cast<const uint8_t*>(m_reply); }
    uint32_t received() const { return m_received < m_replySize ? m_received : m_replySize; }
    uint32_t announced() const { return m_received; }
    bool accepted() const;
    uint8_t reason() const;
    uint8_t explanation() const;
    uint8_t vendorUnique() const;

private:
    CT_Req* m_request = nullptr;
    CT_Rsp* m_reply = nullptr;
    uint32_t m_requestSize;
    uint32_t m_replySize;
    uint32_t m_received = 0;
    uint32_t m_headerSize;
};
