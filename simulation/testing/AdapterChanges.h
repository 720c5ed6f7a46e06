// Helpers that change an adapter while the program under test is running.
#pragma once

#include <filesystem>
#include <string>

#include "common/Bytes.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/Names.h"
#include "simulation/testing/TestAccounts.h"

// Writes a new WWPN into the flash of the port. The port uses this name after the next load of the driver.
inline void changeWwpnInFlash(const sim::Port& port, uint64_t wwpn)
{
    sim::NvParameters names{.wwnn = {0x20, 0, 1}};
    storeBe(names.wwpn, wwpn);
    sim::writeNvParametersToFlash(port, names);
}

// Simulates that somebody removes the adapter and inserts it again. The library must notice this: the folder of the PCI
// function in sysfs is created again, so it gets a different inode number.
inline void replugAdapter(sim::Port& port)
{
    const std::string host = "/sys/class/fc_host/host" + std::to_string(port->scsiHost);
    std::filesystem::remove_all(std::filesystem::canonical(host + "/device/.."));
    runShell("find /sys/class -xtype l -delete");  // removes the links to the removed folders

    // The simulation creates the folder when the link state changes. So this function unplugs the cable, and restores
    // the former link state.
    const sim::LinkState currentLink = port->link;
    sim::setLink(port, sim::LinkState::Unplugged);
    sim::setLink(port, currentLink);
}
