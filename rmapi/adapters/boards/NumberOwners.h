// Checks whether a board number still belongs to the port that had this number when the board map was built.
//
// The driver numbers the ports. It numbers them again when an adapter is added or removed, and when the driver is
// loaded again. The WWPN is not enough to identify a port, because it can be changed. So a port is identified by its
// PCI function: sysfs shows the WWPN of each PCI function. The check reads the WWPN that the driver now reports for the
// board number, and looks it up in sysfs:
//
//     same port        The WWPN has not changed, or sysfs shows it for the PCI function of the port.
//     another port     Sysfs shows the WWPN only for other PCI functions.
//     not known yet    The driver reports no WWPN, sysfs does not contain it, or sysfs has never shown the PCI function
//                      of the port. Then the result of the previous check remains valid.
//
// An adapter that replaces another one in the same slot gets a new entry in sysfs, and so counts as another port.
#pragma once

#include <cstdint>

#include "RmTypes.h"

// Stores the port of each board number, as the new board map contains it. The parameter events is the value of
// countDeviceEvents() (Sysfs.h) before the map was built.
void recordBoardOwners(uint64_t events);

// Returns true if the board number still belongs to the same port. The three functions below accept only the boards of
// the map: 0 to 255.
bool verifyBoardOwner(int board);
// Returns the last known WWPN of the port that had this number in the board map, or zero if its name was never read.
HBA_NAME getLastPortWwn(int board);
// Returns the last known PCI function of this port; see findPciFunction().
uint32_t getLastPciFunction(int board);

// Returns a number that identifies the PCI function with this WWPN in sysfs, or 0 if the WWPN is not found.
uint32_t findPciFunction(const HBA_NAME& port);
// Returns true if sysfs contains ports, but none with this PCI function.
bool isPciFunctionGone(uint32_t function);
