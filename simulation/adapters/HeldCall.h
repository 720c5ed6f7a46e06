// For tests that do something while a call is under way. Unlike a delay, this lasts as long as the test needs.
#pragma once

#include "simulation/adapters/Faults.h"

namespace sim {

// The call that the fault names, in whichever process of the host, is carried out when it is released.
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
