// Checks whether a board number still belongs to the port that had this number when the board map was built.
//
// The driver numbers all ports again when an adapter is added or removed, and when the driver is loaded again. A new
// WWPN alone does not prove that the port is another one, because the names of a port can be changed. But a port keeps
// its PCI function.
//
// So the PCI function of each port is stored with the board map. The check reads the WWPN that the driver now reports
// for the board number, and searches for it in sysfs:
//
//     same port        The WWPN is still the one in the board map, or it belongs to the stored PCI function.
//     another port     The WWPN belongs only to other PCI functions.
//     unknown          The WWPN, its PCI function or the stored one is not known. The result of the previous check
//                      remains valid.
//
// A new adapter in the same slot counts as another port, because it gets a new entry in sysfs.
#pragma once

#include <cstdint>

#include "RmTypes.h"

// Stores which port has which board number in the new board map. The parameter `events` is the value that
// countDeviceEvents() (Sysfs.h) returned before the map was built.
void storePortsForLaterBoardChecks(uint64_t events);

// Returns true if the board number still belongs to the same port. verifyBoardIsStillSamePort(), getLastKnownWwpn() and
// getLastKnownPciFunction() accept only the boards of the map: 0 to 255.
bool verifyBoardIsStillSamePort(int board);
// Returns the last known WWPN of the port that had this number in the board map, or zero if its name was never read.
HBA_NAME getLastKnownWwpn(int board);
// Returns the last known PCI function of the port that had this number in the board map; see findPciFunctionOfPort().
uint32_t getLastKnownPciFunction(int board);

// Returns a number that identifies the PCI function with this WWPN in sysfs, or 0 if the WWPN is not found.
uint32_t findPciFunctionOfPort(const HBA_NAME& port);
// Returns true if sysfs contains ports, but none with this PCI function.
bool isPciFunctionGone(uint32_t pciFunction);
