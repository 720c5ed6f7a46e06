// The server's end of a connection. Keeps the requests of a client until the callback handles them, and sends the
// responses.
#pragma once

#include <deque>

#include "rmapi/remote/transport/OobConnection.h"

class OobServerConnection : public OobConnection {
public:
    OobServerConnection(Descriptor socket, const RM_IP_INFO& peer) : OobConnection(std::move(socket)), peer(peer) {}

    enum class State { NO_REQUEST, HAS_REQUEST, CLOSED };
    State handleSocketEvent(OobPoller& poller);            // writes and reads until the socket would block
    void reportOldestRequest(OobServerCallback callback);  // calls the callback with the oldest request
    // Sends a response. Returns OOB_OK if the socket accepted the whole response, OOB_PENDING if handleSocketEvent()
    // will send the rest, or an error.
    int sendResponse(std::unique_ptr<OobMessage> response);
    // Returns the time at which handleSocketEvent() must be called even if the socket has no event. At this time, a
    // response times out, or the server must finish closing the connection (see startClosingIfIdle()).
    OobClock::time_point getNextDeadline();

    // Returns the time of the last message if the connection is idle, and OobClock::time_point::max() if it is not.
    OobClock::time_point getIdleStart();
    // Starts to close an idle connection, to make space for another client. The connection sends nothing more, and is
    // closed a second later. Returns false if it is not idle.
    bool startClosingIfIdle();
    bool isClosing();  // returns true after startClosingIfIdle() has returned true

    const RM_IP_INFO peer;

private:
    // The time between startClosingIfIdle() and the complete end of the connection. During this time, the client can
    // notice that it must connect again.
    static constexpr std::chrono::seconds CLOSING_TIME{1};

    struct Request {
        uint32_t length = 0;
        uint32_t tag = 0;
        OobBytes payload;
    };

    bool acceptFrame(const OobFrameHeader& header) override;
    void handleReceivedPayload() override;
    void handleSentMessage(OobMessage& message) override;
    void handleClosedConnection() override;
    // Closes the connection, because a response has timed out: the client does not read its responses.
    void handleExpiredMessages() override { closeAndFailMessages(); }
    size_t countUnfinishedMessages() const override;
    bool isIdle() const;

    Request m_incoming;  // the request that is being received; its payload is null if there is no such request
    std::deque<Request> m_requests;  // complete requests that wait for the callback
    bool m_isInCallback = false;
    uint32_t m_unanswered = 0;  // number of requests that were passed to the callback but have no response yet
    OobClock::time_point m_lastUse = OobClock::now();
    bool m_isClosing = false;
};
