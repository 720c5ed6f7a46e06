// Checks whether a board number still belongs to the port that had this number when the board map was built.
//
// The driver numbers all ports again when an adapter is added or removed, and when the driver is loaded again. Then a
// board number can belong to another port. A new WWPN alone does not prove this, because the names of a port can be
// changed. But a port keeps its PCI function, and sysfs contains the current WWPN of each PCI function.
//
// So the PCI function of each port is stored when the board map is built, if sysfs contains the port. The check reads
// the WWPN that the driver now reports for the board number, and compares:
//
//     same port        The WWPN is still the one in the board map, or it belongs to the stored PCI function.
//     another port     The WWPN belongs only to other PCI functions.
//     unknown          The driver reports no WWPN, or sysfs does not contain the WWPN, or no PCI function is stored.
//                      Then the result of the previous check remains valid.
//
// If an adapter is replaced by another adapter in the same slot, sysfs contains a new entry for the new adapter. So the
// new adapter counts as another port.
#pragma once

#include <cstdint>

#include "RmTypes.h"

// Stores which port has which board number in the new board map. The parameter `events` is the value that
// countDeviceEvents() (Sysfs.h) returned before the map was built.
void recordPortsOfBoards(uint64_t events);

// Returns true if the board number still belongs to the same port. verifyPortOfBoard(), getLastKnownWwpn() and
// getLastKnownPciFunction() accept only the boards of the map: 0 to 255.
bool verifyPortOfBoard(int board);
// Returns the last known WWPN of the port that had this number in the board map, or zero if its name was never read.
HBA_NAME getLastKnownWwpn(int board);
// Returns the last known PCI function of the port that had this number in the board map; see findPciFunctionOfPort().
uint32_t getLastKnownPciFunction(int board);

// Returns a number that identifies the PCI function with this WWPN in sysfs, or 0 if the WWPN is not found.
uint32_t findPciFunctionOfPort(const HBA_NAME& port);
// Returns true if sysfs contains ports, but none with this PCI function.
bool isPciFunctionGone(uint32_t function);
