// Whether a board number still belongs to the port that had it when the board map was built.
//
// The driver numbers the ports, and does so anew when an adapter comes or goes or the driver itself is loaded again.
// The port's name alone does not tell, as ports are renamed. So a port is known by its PCI function, which the kernel
// shows beside its name. What the driver names under the number now is
//
//     the same port      by its former name, or by a name that the kernel shows at the port's own function
//     another port       by a name that the kernel shows at other functions only
//     not known yet      while the driver tells no name, the kernel shows it nowhere, or has never shown the port's own
//                        function: then the last answer holds
//
// An adapter that takes the slot of another one is a new function to the kernel.
#pragma once

#include <cstdint>

#include "RmTypes.h"

void recordBoardOwners(uint64_t events);  // as the map has them, which was built after that count of device events (Sysfs.h)

// Of a board below 256.
bool verifyBoardOwner(int board);
HBA_NAME getLastPortWwn(int board);  // what its port was last known by, or zero
uint32_t getLastPciFunction(int board);

// What tells PCI functions apart; 0: not known.
uint32_t findPciFunction(const HBA_NAME& port);  // where the kernel shows this name now
bool isPciFunctionGone(uint32_t function);     // the kernel shows ports, but none there
