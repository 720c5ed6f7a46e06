// A station's connection to the server.
#pragma once

#include <deque>

#include "rmapi/remote/transport/OobConnection.h"

class OobServerConnection : public OobConnection {
public:
    OobServerConnection(Descriptor socket, const RM_IP_INFO& peer) : OobConnection(std::move(socket)), peer(peer) {}

    enum class State { NO_REQUEST, HAS_REQUEST, CLOSED };
    State handleSocketEvent(OobPoller& poller);            // reads and writes
    void reportRequest(OobServerCallback callback);  // with the oldest request
    // Writes what the socket takes: OOB_OK, or why not. OOB_PENDING when attend() is to write the rest.
    int sendResponse(std::unique_ptr<OobItem> response);
    OobClock::time_point deadline();  // when attend() has something to end

    // The time of its last message; the latest there is while it has something under way.
    OobClock::time_point getIdleStart();
    bool dismissIfIdle();  // to make room for another; false when it is not at rest
    bool isDismissed();

    const RM_IP_INFO peer;

private:
    static constexpr std::chrono::seconds GRACE{1};  // for a station to see that it is dismissed

    struct Request {
        uint32_t length = 0;
        uint32_t tag = 0;
        OobBytes payload;
    };

    bool accept(const OobFrameHeader& header) override;
    void payloadArrived() override;
    void frameWritten(OobItem& item) override;
    void connectionLost() override;
    void itemsExpired() override { closeAndFinishItems(); }  // the station does not read
    size_t itemsInUse() const override;
    bool isIdle() const;

    Request m_incoming;  // has a payload while one comes in
    std::deque<Request> m_requests;
    bool m_isInCallback = false;
    uint32_t m_unanswered = 0;  // requests that the callback had: their responses may follow later
    OobClock::time_point m_lastUse = OobClock::now();
    bool m_dismissed = false;
};
