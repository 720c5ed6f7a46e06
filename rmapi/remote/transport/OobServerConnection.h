// A connection of the server to one client.
#pragma once

#include <deque>

#include "rmapi/remote/transport/OobConnection.h"

class OobServerConnection : public OobConnection {
public:
    OobServerConnection(Descriptor socket, const RM_IP_INFO& peer) : OobConnection(std::move(socket)), peer(peer) {}

    enum class State { NO_REQUEST, HAS_REQUEST, CLOSED };
    State handleSocketEvent(OobPoller& poller);      // writes and reads until the socket would block
    void reportRequest(OobServerCallback callback);  // calls the callback with the oldest request
    // Sends a response. Returns OOB_OK if the socket accepted the whole response. Returns OOB_PENDING if only a part
    // was sent; then handleSocketEvent() sends the rest. Returns an error if the response cannot be sent.
    int sendResponse(std::unique_ptr<OobItem> response);
    // Returns the time when handleSocketEvent() must be called even if the socket has no event, because then a response
    // times out or a dismissed connection must be closed.
    OobClock::time_point deadline();

    // Returns the time of the last message if the connection is idle, and OobClock::time_point::max() if it is not.
    OobClock::time_point getIdleStart();
    // Begins to close the connection, to make place for another client. Returns false if the connection is not idle.
    bool dismissIfIdle();
    bool isDismissed();

    const RM_IP_INFO peer;

private:
    // A dismissed connection stays open for this time, so that the client can notice that it must connect again.
    static constexpr std::chrono::seconds DISMISSAL_TIME{1};

    struct Request {
        uint32_t length = 0;
        uint32_t tag = 0;
        OobBytes payload;
    };

    bool accept(const OobFrameHeader& header) override;
    void payloadArrived() override;
    void frameWritten(OobItem& item) override;
    void connectionLost() override;
    void itemsExpired() override { closeAndFinishItems(); }  // the client does not read its responses
    size_t itemsInUse() const override;
    bool isIdle() const;

    Request m_incoming;              // the request that is being received; without a payload if there is none
    std::deque<Request> m_requests;  // complete requests that wait for the callback
    bool m_isInCallback = false;
    uint32_t m_unanswered = 0;  // number of requests that were passed to the callback but have no response yet
    OobClock::time_point m_lastUse = OobClock::now();
    bool m_dismissed = false;
};
