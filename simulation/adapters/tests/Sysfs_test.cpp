// run: simhost
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "common/Bytes.h"
#include "simulation/adapters/Restart.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Processes.h"

namespace fs = std::filesystem;

namespace {

std::string readLine(const fs::path& file)
{
    std::string line;
    std::getline(std::ifstream(file), line);
    return line;
}

std::string formatWwn(const uint8_t (&name)[8])
{
    char text[19];
    snprintf(text, sizeof text, "0x%016llx", static_cast<unsigned long long>(loadBe<uint64_t>(name)));
    return text;
}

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
    const sim::Port& port = this->port(0xF400, 1);
    const std::string host = "host" + std::to_string(port->scsiHost);
    char place[16];
    snprintf(place, sizeof place, "%04x:%02x:%02x.%x", port->pciDomain, port->pciBus, port->pciDevice,
             port->pciFunction);
    for (const fs::path& directory :
         {findHostFolder(port), "/sys/bus/pci/drivers/frfc" / fs::path(place) / host / "fc_host" / host}) {
        EXPECT_EQ(readLine(directory / "port_name"), formatWwn(port->wwpn));
        EXPECT_EQ(readLine(directory / "node_name"), formatWwn(port->wwnn));
        EXPECT_EQ(readLine(directory / "port_state"), "Online");
        EXPECT_EQ(readLine(directory / "device/scsi_host" / host / "proc_name"), "frfc");
    }
}

TEST_F(Sysfs, ShowsChangesOfLinkAndNamesByAnotherProcess)
{
    sim::Port& port = this->port(0xE300);
    const std::string remote = "rport-" + std::to_string(port->scsiHost) + ":0-";
    EXPECT_EQ(countEntries("/sys/class/fc_remote_ports", remote), 2u);

    // Without a link, a port has no address in the fabric, no remote ports and no disks.
    ASSERT_TRUE(runInOtherProcess([&] {
        sim::setLink(port, sim::LinkState::Down);
        port->wwpn[7] = 0xAB;
        sim::notifyChange(port, sim::Change::Names);
        return true;
    }));
    EXPECT_EQ(readLine(findHostFolder(port) / "port_state"), "Linkdown");
    EXPECT_EQ(readLine(findHostFolder(port) / "port_id"), "0x000000");
    EXPECT_EQ(readLine(findHostFolder(port) / "port_name"), formatWwn(port->wwpn));
    EXPECT_EQ(countEntries("/sys/class/fc_remote_ports", remote), 0u);
    EXPECT_EQ(countEntries("/sys/class/scsi_disk", std::to_string(port->scsiHost) + ":"), 0u);

    sim::setLink(port, sim::LinkState::Up);
    EXPECT_EQ(readLine(findHostFolder(port) / "port_state"), "Online");
    EXPECT_EQ(countEntries("/sys/class/fc_remote_ports", remote), 2u);
}

TEST_F(Sysfs, ShowsTheStateAfterARestartDuringTheRestart)
{
    sim::Port& port = this->port(0xE300);
    const fs::path state = findHostFolder(port) / "port_state";

    // Out of service, and back into service
    sim::setEnvironment(port, sim::AdapterState::Offline);
    EXPECT_EQ(readLine(state), "Offline");
    sim::setEnvironment(port, sim::AdapterState::Online);
    EXPECT_EQ(readLine(state), "Online");

    // A restart brings the link up.
    constexpr bool HAS_SELF_TEST = false;
    sim::setLink(port, sim::LinkState::Down);
    sim::restartAdapter(port, HAS_SELF_TEST);
    EXPECT_EQ(readLine(state), "Online");
    EXPECT_EQ(countEntries("/sys/class/fc_remote_ports", "rport-" + std::to_string(port->scsiHost) + ":"), 2u);

    // A port that is out of service is shown as offline, even if its cable is unplugged.
    sim::setLink(port, sim::LinkState::Unplugged);
    sim::setEnvironment(port, sim::AdapterState::Offline);
    EXPECT_EQ(readLine(state), "Offline");
}

TEST_F(Sysfs, ContainsTheDisksOfAddedTargetsOnly)
{
    sim::Port& port = this->port(0xE300);
    const std::string host = std::to_string(port->scsiHost);

    // A target with a disk and a tape gets the third target number. A target cannot be added twice.
    const sim::Lun disk{.number = 5, .blockSize = 512, .blocks = 100};
    const sim::Lun tape{.number = 6, .type = 1};
    const sim::Target target{.wwpn = {0x51}};
    ASSERT_TRUE(sim::addTarget(port, target, {disk, tape}));
    EXPECT_FALSE(sim::addTarget(port, target, {disk}));
    const uint32_t number = sim::findTarget(port, target.wwpn)->number;
    const fs::path remote = "/sys/class/fc_remote_ports/rport-" + host + ":0-" + std::to_string(number);
    EXPECT_EQ(readLine(remote / "port_name"), "0x5100000000000000");
    EXPECT_TRUE(fs::exists(remote / "device" / ("target" + host + ":0:2")));

    // Only the disk has a queue depth. It does not change when another target is added.
    const fs::path queueDepth = "/sys/class/scsi_disk/" + host + ":0:2:5/device/queue_depth";
    EXPECT_EQ(readLine(queueDepth), "30");
    EXPECT_FALSE(fs::exists("/sys/class/scsi_disk/" + host + ":0:2:6"));
    std::ofstream(queueDepth) << "64";
    ASSERT_TRUE(sim::addTarget(port, {.wwpn = {0x52}}, {}));
    EXPECT_EQ(readLine(queueDepth), "64");

    // If the first target is removed, its LUNs disappear, and the LUNs of later targets do not change.
    const uint8_t first[8] = {0x50, 0x2A, 0x5A, 0x50, 0, 0, 0, 1};
    ASSERT_TRUE(sim::removeTarget(port, first));
    EXPECT_FALSE(sim::removeTarget(port, first));
    EXPECT_FALSE(fs::exists("/sys/class/scsi_disk/" + host + ":0:0:0"));
    EXPECT_EQ(readLine(queueDepth), "64");
    EXPECT_EQ(sim::luns(port, *sim::findTarget(port, target.wwpn))[0].number, 5u);
}

TEST_F(Sysfs, ContainsTheTargetsOfTheScenarioAfterAReset)
{
    sim::Port& port = this->port(0xE300);
    const std::string host = std::to_string(port->scsiHost);
    const fs::path remote = "/sys/class/fc_remote_ports/rport-" + host + ":0-2/port_name";
    const fs::path queueDepth = "/sys/class/scsi_disk/" + host + ":0:0:0/device/queue_depth";
    const std::string firstTarget = readLine(remote);

    // A reset restores a queue depth that a program has changed ...
    std::ofstream(queueDepth) << "64";
    store().reset();
    EXPECT_EQ(readLine(queueDepth), "30");

    // ... and a target that was removed.
    const sim::Target target = sim::targets(port)[0];
    ASSERT_TRUE(sim::removeTarget(port, target.wwpn));
    EXPECT_FALSE(fs::exists(remote));
    store().reset();
    EXPECT_EQ(readLine(remote), firstTarget);
    EXPECT_EQ(readLine(queueDepth), "30");
}

TEST_F(Sysfs, NvmeControllersOfOneSubsystemShareTheirNamespaces)
{
    // Two ports find the same subsystem.
    const sim::Lun nvmeNamespace{.number = 1, .isNamespace = 1, .blockSize = 4096, .blocks = 1000};
    const sim::Target target{.wwpn = {0x53}, .wwnn = {0x54}, .nqn = "nqn.2026-01.test:one"};
    sim::Port& first = port(0xF400, 0);
    sim::Port& second = port(0xF400, 1);
    ASSERT_TRUE(sim::addTarget(first, target, {nvmeNamespace}));
    ASSERT_TRUE(sim::addTarget(second, target, {nvmeNamespace}));

    // Each port has its own controller. The names of the namespaces begin with the number of the first controller.
    const fs::path controllers = "/sys/class/nvme-fabrics/ctl";
    EXPECT_EQ(readLine(controllers / "nvme1/subsysnqn"), target.nqn);
    EXPECT_EQ(readLine(controllers / "nvme1/transport"), "fc");
    EXPECT_EQ(readLine(controllers / "nvme1/address"),
              "traddr=nn-0x5400000000000000:pn-0x5300000000000000,host_traddr=nn-" + formatWwn(second->wwnn) + ":pn-" +
                  formatWwn(second->wwpn));
    EXPECT_EQ(readLine(controllers / "nvme0/nvme0c0n1/nsid"), "1");
    EXPECT_EQ(readLine(controllers / "nvme1/nvme0c1n1/size"), "8000");  // in sectors of 512 bytes
    EXPECT_EQ(readLine(controllers / "nvme1/nvme0c1n1/queue/logical_block_size"), "4096");

    // If one port loses its link, only its controller disappears.
    sim::setLink(first, sim::LinkState::Down);
    EXPECT_FALSE(fs::exists(controllers / "nvme0"));
    EXPECT_TRUE(fs::exists(controllers / "nvme1"));
}
