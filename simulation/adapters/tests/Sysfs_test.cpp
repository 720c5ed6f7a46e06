// CTest runs this file on a simulated host.
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "common/Bytes.h"
#include "simulation/adapters/Restart.h"
#include "simulation/adapters/Targets.h"
#include "simulation/adapters/VirtualPorts.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

namespace fs = std::filesystem;

namespace {

constexpr char DEFAULT_QUEUE_DEPTH[] = "30";  // the driver uses this value for each new disk

std::string readLine(const fs::path& file)
{
    std::string line;
    std::getline(std::ifstream(file), line);
    return line;
}

// Returns the name as sysfs shows it.
std::string formatWwn(const uint8_t (&name)[8])
{
    char text[19];
    snprintf(text, sizeof text, "0x%016llx", static_cast<unsigned long long>(loadBe<uint64_t>(name)));
    return text;
}

// Returns the folder in which sysfs describes the port.
fs::path findHostFolder(const sim::Port& port)
{
    return "/sys/class/fc_host/host" + std::to_string(port->scsiHost);
}

size_t countEntries(const fs::path& directory, const std::string& prefix)
{
    size_t found = 0;
    for (const auto& entry : fs::directory_iterator(directory))
        found += entry.path().filename().string().starts_with(prefix);
    return found;
}

}  // namespace

using Sysfs = AdapterTest;

TEST_F(Sysfs, ContainsEachPortByItsHostAndByItsPciAddress)
{
    // sysfs contains the files of a port under two paths. One path contains the number of the SCSI host, and the other
    // one the PCI address.
    const sim::Port& port = this->port(ZEVUDE, 1);
    const std::string host = "host" + std::to_string(port->scsiHost);
    char pciAddress[16];
    snprintf(pciAddress, sizeof pciAddress, "%04x:%02x:%02x.%x", port->pciDomain, port->pciBus, port->pciDevice,
             port->pciFunction);
    const fs::path folderOfDriver = "/sys/bus/pci/drivers/frfc";
    for (const fs::path& directory : {findHostFolder(port), folderOfDriver / pciAddress / host / "fc_host" / host}) {
        SCOPED_TRACE(directory);
        EXPECT_EQ(readLine(directory / "port_name"), formatWwn(port->wwpn));
        EXPECT_EQ(readLine(directory / "node_name"), formatWwn(port->wwnn));
        EXPECT_EQ(readLine(directory / "port_state"), "Online");
        EXPECT_EQ(readLine(directory / "device/scsi_host" / host / "proc_name"), "frfc");
    }
}

TEST_F(Sysfs, ShowsChangesOfLinkAndNamesByAnotherProcess)
{
    sim::Port& port = this->port(DIREZOV_G6);
    const std::string hostNumber = std::to_string(port->scsiHost);
    const auto countRemotePorts = [&] {
        return countEntries("/sys/class/fc_remote_ports", "rport-" + hostNumber + ":0-");
    };
    const auto countDisks = [&] { return countEntries("/sys/class/scsi_disk", hostNumber + ":"); };
    EXPECT_EQ(countRemotePorts(), 2u) << "the port finds two targets";

    // Another process brings the link down, and changes the name of the port. Without a link, the port has no address
    // in the fabric, no remote ports and no disks.
    ASSERT_TRUE(runInOtherProcess([&] {
        sim::setLink(port, sim::LinkState::Down);
        port->wwpn[7] = 0xAB;
        sim::notifyChange(port, sim::Change::Names);
        return true;
    }));
    EXPECT_EQ(readLine(findHostFolder(port) / "port_state"), "Linkdown");
    EXPECT_EQ(readLine(findHostFolder(port) / "port_id"), "0x000000");
    EXPECT_EQ(readLine(findHostFolder(port) / "port_name"), formatWwn(port->wwpn));
    EXPECT_EQ(countRemotePorts(), 0u);
    EXPECT_EQ(countDisks(), 0u);

    // When the link comes up, the port finds its two targets again.
    sim::setLink(port, sim::LinkState::Up);
    EXPECT_EQ(readLine(findHostFolder(port) / "port_state"), "Online");
    EXPECT_EQ(countRemotePorts(), 2u);
}

TEST_F(Sysfs, ShowsThePortAsOnlineWhileItsAdapterRestarts)
{
    sim::Port& port = this->port(DIREZOV_G6);
    const fs::path state = findHostFolder(port) / "port_state";

    sim::setAdapterState(port, sim::AdapterState::Offline);
    EXPECT_EQ(readLine(state), "Offline");
    sim::setAdapterState(port, sim::AdapterState::Online);
    EXPECT_EQ(readLine(state), "Online");

    // The link is down, and a restart brings it up. While the adapter is still restarting, sysfs already shows that the
    // port is online and has found its two targets.
    constexpr bool HAS_SELF_TEST = false;
    sim::setLink(port, sim::LinkState::Down);
    sim::restartAdapter(port, HAS_SELF_TEST);
    EXPECT_EQ(readLine(state), "Online");
    EXPECT_EQ(countEntries("/sys/class/fc_remote_ports", "rport-" + std::to_string(port->scsiHost) + ":"), 2u);

    // A port that is out of service is shown as offline, even if its cable is unplugged.
    sim::setLink(port, sim::LinkState::Unplugged);
    sim::setAdapterState(port, sim::AdapterState::Offline);
    EXPECT_EQ(readLine(state), "Offline");
}

TEST_F(Sysfs, ContainsTheDisksOfAddedTargetsOnly)
{
    sim::Port& port = this->port(DIREZOV_G6);
    const std::string host = std::to_string(port->scsiHost);

    // The port already has the targets 0 and 1. A new target with a disk and a tape becomes target 2. A target cannot
    // be added twice.
    constexpr uint8_t TAPE = 1;  // the SCSI device type
    const sim::Lun disk{.number = 5, .blockSize = 512, .blocks = 100};
    const sim::Lun tape{.number = 6, .type = TAPE};
    const sim::Target target{.wwpn = {0x51}};
    ASSERT_TRUE(sim::addTarget(port, target, {disk, tape}));
    EXPECT_FALSE(sim::addTarget(port, target, {disk}));
    const uint32_t remoteNumber = sim::findTarget(port, target.wwpn)->number;
    const fs::path remote = "/sys/class/fc_remote_ports/rport-" + host + ":0-" + std::to_string(remoteNumber);
    EXPECT_EQ(readLine(remote / "port_name"), "0x5100000000000000");
    EXPECT_TRUE(fs::exists(remote / "device" / ("target" + host + ":0:2")));

    // The class "scsi_disk" contains the disk (target 2, LUN 5), but not the tape (target 2, LUN 6).
    const fs::path queueDepth = "/sys/class/scsi_disk/" + host + ":0:2:5/device/queue_depth";
    EXPECT_EQ(readLine(queueDepth), DEFAULT_QUEUE_DEPTH);
    EXPECT_FALSE(fs::exists("/sys/class/scsi_disk/" + host + ":0:2:6"));

    // A program changes the queue depth. The new value remains when another target is added.
    std::ofstream(queueDepth) << "64";
    ASSERT_TRUE(sim::addTarget(port, {.wwpn = {0x52}}, {}));
    EXPECT_EQ(readLine(queueDepth), "64");

    // If target 0 is removed, its disks disappear. The disk and the LUNs of target 2 do not change.
    const uint8_t first[8] = {0x50, 0x2A, 0x5A, 0x50, 0, 0, 0, 1};  // the WWPN that target 0 always has
    ASSERT_TRUE(sim::removeTarget(port, first));
    EXPECT_FALSE(sim::removeTarget(port, first));
    EXPECT_FALSE(fs::exists("/sys/class/scsi_disk/" + host + ":0:0:0"));
    EXPECT_EQ(readLine(queueDepth), "64");
    EXPECT_EQ(sim::luns(port, *sim::findTarget(port, target.wwpn))[0].number, 5u);
}

TEST_F(Sysfs, ShowsTheSameIdentityForADiskBehindTwoPorts)
{
    // Two ports of the host reach the same storage system, which has two disks, through different target ports.
    const sim::Lun firstDisk{.number = 0, .blockSize = 512, .blocks = 100};
    const sim::Lun secondDisk{.number = 300, .blockSize = 512, .blocks = 100};
    const sim::Target targets[] = {{.wwpn = {0x51}, .wwnn = {0x54}}, {.wwpn = {0x52}, .wwnn = {0x54}}};
    std::string identities[2][2];
    for (const int i : {0, 1}) {
        sim::Port& port = this->port(ZEVUDE, i);
        ASSERT_TRUE(sim::addTarget(port, targets[i], {firstDisk, secondDisk}));
        for (const int disk : {0, 1}) {
            const std::string name = sim::luns(port, *sim::findTarget(port, targets[i].wwpn))[disk].deviceName;
            identities[i][disk] = readLine("/sys/class/block/" + name + "/device/wwid");
        }
    }
    EXPECT_NE(identities[0][0], "");
    EXPECT_EQ(identities[0][0], identities[1][0]);
    EXPECT_EQ(identities[0][1], identities[1][1]);
    EXPECT_NE(identities[0][0], identities[0][1]);
}

TEST_F(Sysfs, ContainsTheTargetsOfTheScenarioAfterAReset)
{
    sim::Port& port = this->port(DIREZOV_G6);
    const std::string host = std::to_string(port->scsiHost);

    // The first target has the number 2 among the remote ports, because the numbers 0 and 1 belong to the fabric.
    const fs::path remote = "/sys/class/fc_remote_ports/rport-" + host + ":0-2/port_name";
    const fs::path queueDepth = "/sys/class/scsi_disk/" + host + ":0:0:0/device/queue_depth";
    const std::string firstTarget = readLine(remote);

    // A program changes the queue depth. The reset restores its default value.
    std::ofstream(queueDepth) << "64";
    simulatedAdapters().restoreInitialState();
    EXPECT_EQ(readLine(queueDepth), DEFAULT_QUEUE_DEPTH);

    // The first target is removed. The reset restores this target, also with the default queue depth.
    const sim::Target target = sim::targets(port)[0];
    ASSERT_TRUE(sim::removeTarget(port, target.wwpn));
    EXPECT_FALSE(fs::exists(remote));
    simulatedAdapters().restoreInitialState();
    EXPECT_EQ(readLine(remote), firstTarget);
    EXPECT_EQ(readLine(queueDepth), DEFAULT_QUEUE_DEPTH);
}

TEST_F(Sysfs, ListsVirtualPortsAsAdditionalHostsBelowTheirPort)
{
    sim::Port& port = this->port(DIREZOV_G6);
    const auto countHosts = [] { return countEntries("/sys/class/fc_host", "host"); };
    const size_t physicalPorts = countHosts();
    const uint8_t first[8] = {0x10, 1}, second[8] = {0x10, 2};
    {
        const std::lock_guard lock(port);
        ASSERT_TRUE(sim::addVirtualPort(port, {.wwpn = {0x10, 1}}));
        ASSERT_TRUE(sim::addVirtualPort(port, {.wwpn = {0x10, 2}}));
        EXPECT_EQ(countHosts(), physicalPorts + 2);
        ASSERT_TRUE(sim::removeVirtualPort(port, first));
        EXPECT_EQ(countHosts(), physicalPorts + 1);
    }
    for (const auto& host : fs::directory_iterator("/sys/class/fc_host")) {
        const bool isVirtual = readLine(host.path() / "port_type") == "NPIV VPORT";
        EXPECT_EQ(isVirtual, readLine(host.path() / "port_name") == formatWwn(second));
        if (isVirtual) {
            EXPECT_TRUE(fs::equivalent(host.path() / "device/../..", findHostFolder(port) / "device"));
        }
    }

    // The driver forgets the virtual ports when it is loaded again.
    sim::reloadDriver();
    EXPECT_EQ(countHosts(), physicalPorts);
}

TEST_F(Sysfs, NvmeControllersOfOneSubsystemShareTheirNamespaces)
{
    // Two ports find the same NVMe subsystem, which has one namespace.
    const sim::Lun nvmeNamespace{.number = 1, .isNamespace = 1, .blockSize = 4096, .blocks = 1000};
    const sim::Target target{.wwpn = {0x53}, .wwnn = {0x54}, .nqn = "nqn.2026-01.test:one"};
    sim::Port& first = port(ZEVUDE, 0);
    sim::Port& second = port(ZEVUDE, 1);
    ASSERT_TRUE(sim::addTarget(first, target, {nvmeNamespace}));
    ASSERT_TRUE(sim::addTarget(second, target, {nvmeNamespace}));

    // Each port has its own controller: nvme0 and nvme1.
    const fs::path controllers = "/sys/class/nvme-fabrics/ctl";
    EXPECT_EQ(readLine(controllers / "nvme1/subsysnqn"), target.nqn);
    EXPECT_EQ(readLine(controllers / "nvme1/transport"), "fc");
    EXPECT_EQ(readLine(controllers / "nvme1/address"),
              "traddr=nn-0x5400000000000000:pn-0x5300000000000000,host_traddr=nn-" + formatWwn(second->wwnn) + ":pn-" +
                  formatWwn(second->wwpn));

    // Both controllers have the namespace 1. Its folders are named after the first controller: nvme0c1n1 is the path
    // through controller 1. The size is a number of sectors with 512 bytes.
    EXPECT_EQ(readLine(controllers / "nvme0/nvme0c0n1/nsid"), "1");
    EXPECT_EQ(readLine(controllers / "nvme1/nvme0c1n1/size"), std::to_string(1000 * 4096 / 512));
    EXPECT_EQ(readLine(controllers / "nvme1/nvme0c1n1/queue/logical_block_size"), "4096");

    // If one port loses its link, only its controller disappears.
    sim::setLink(first, sim::LinkState::Down);
    EXPECT_FALSE(fs::exists(controllers / "nvme0"));
    EXPECT_TRUE(fs::exists(controllers / "nvme1"));
}
