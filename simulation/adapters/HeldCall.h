// Lets a test do something while a call is running. Unlike a delay, the call lasts as long as the test needs.
#pragma once

#include "simulation/adapters/Faults.h"

namespace sim {

// Stops the next call that matches, in any process of the host. release() lets the call continue.
class HeldCall {
public:
    explicit HeldCall(Fault call);
    HeldCall(const HeldCall&) = delete;
    HeldCall& operator=(const HeldCall&) = delete;
    ~HeldCall() { release(); }

    void waitUntilMade() const;
    void release();

private:
    int m_fault;
};

}  // namespace sim
