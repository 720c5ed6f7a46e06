// What happens to adapters under a running program.
#pragma once

#include <filesystem>
#include <string>

#include "common/Bytes.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/Names.h"
#include "simulation/testing/TestAccounts.h"

// From the next load of the driver on.
inline void renamePort(const sim::Port& port, uint64_t name)
{
    sim::NvParameters names{.wwnn = {0x20, 0, 1}};
    storeBe(names.wwpn, name);
    sim::writeFlashNames(port, names);
}

// The adapter is pulled and plugged in again, and the kernel shows the port at a new PCI function.
inline void replugAdapter(sim::Port& port)
{
    const std::string host = "/sys/class/fc_host/host" + std::to_string(port->scsiHost);
    std::filesystem::remove_all(std::filesystem::canonical(host + "/device/.."));
    runShell("find /sys/class -xtype l -delete");
    const sim::LinkState link = port->link;
    for (const sim::LinkState state : {sim::LinkState::Unplugged, link})
        sim::setLink(port, state);
}
