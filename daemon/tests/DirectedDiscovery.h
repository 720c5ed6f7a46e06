// Discovery that a test directs, in place of the library's. The daemon runs in a process of its own, made by fork: what
// stands here at that moment is what it discovers.
#pragma once

#include <string>
#include <vector>

#include "common/Files.h"
#include "daemon/SocketProtocol.h"

namespace directed {

// A port may hold fewer entries than its record announces; without any address its virtual functions cannot be read.
extern std::vector<PushedPort> ports;
extern std::vector<CIMCredentials> cimHosts;
constexpr uint32_t TOO_MANY_TARGETS = 1000;  // for a port that announces so many there is not enough memory

void prepare();                  // before the daemon starts
void triggerCallback(uint32_t reason);  // has the daemon's callback called; returns when it is done
std::string waitForNextCall();          // the next control call that the daemon has made, waited for, with its arguments
bool hasCalls();                 // there is one that nextCall() has not given yet

}  // namespace directed
