// Lets a test do something while a program is calling the simulated driver library or HBA API. The call waits until the
// test releases it.
#pragma once

#include "simulation/adapters/Faults.h"

namespace sim {

// Blocks the next call that matches `call`, in any process of the host. release() lets the blocked call continue.
class HeldCall {
public:
    explicit HeldCall(Fault call);
    HeldCall(const HeldCall&) = delete;
    HeldCall& operator=(const HeldCall&) = delete;
    ~HeldCall() { release(); }

    void waitUntilCallIsMade() const;
    void release();

private:
    int m_fault;
};

}  // namespace sim
