// Creates the files in /sys that management software reads:
//
//     /sys/bus/pci/drivers/frfc/0000:04:00.0/host2/    the SCSI host of a port. It contains:
//         fc_host/host2/, scsi_host/host2/             the attributes of the port
//         rport-2:0-2/fc_remote_ports/rport-2:0-2/     the attributes of a remote port
//         rport-2:0-2/target2:0:0/2:0:0:1/             a LUN; a disk also has scsi_disk/2:0:0:1/
//         vport-2:0-1/host1001/                        the SCSI host of a virtual port, without its remote ports
//     /sys/class/CLASS/NAME                            links to the objects of each class
//     /sys/class/nvme-fabrics/ctl/nvme0/               the controller of an NVMe subsystem, with its namespaces
//     /sys/kernel/uevent_seqnum                        a number that grows with each change
//
// All files of a port are written again after each change that is visible in them.
#include <linux/magic.h>
#include <sys/vfs.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <functional>
#include <mutex>
#include <set>
#include <stdexcept>
#include <string>
#include <string_view>

#include "common/Bytes.h"
#include "common/FormattedText.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/adapters/Targets.h"
#include "simulation/adapters/VirtualPorts.h"
#include "simulation/simhost/Host.h"

namespace fs = std::filesystem;

namespace sim {
namespace {

const fs::path CLASSES = "/sys/class";
const fs::path DRIVERS = "/sys/bus/pci/drivers";
const fs::path CONTROLLERS = "/sys/class/nvme-fabrics/ctl";
constexpr char QUEUE_DEPTH[] = "30";
constexpr size_t MAX_CONTROLLERS = 2040;

// An NVMe controller. Several controllers can belong to the same subsystem: one for each path to the storage.
struct Controller {
    uint32_t port;  // index of the port, plus 1; 0 if the controller does not exist
    // The number of the subsystem. This is the number of its first controller, even after this controller was removed.
    uint32_t subsystem;
    uint64_t nqn;  // hash of the subsystem's name
};

// What the simulated /sys contains. All ports of the host share this record.
struct SysfsState {
    uint64_t writtenHashes[MAX_PORTS];  // for each port, the hash of the data in its files
    Controller controllers[MAX_CONTROLLERS];
};

// Adds a controller, and returns its number. This is the lowest number that no controller and no subsystem has. An
// element of `controllers` is free if its member `port` is 0.
uint32_t addNvmeController(Controller (&controllers)[MAX_CONTROLLERS], uint32_t port, uint64_t nqn)
{
    const auto find = [&](auto matches) {
        return std::find_if(std::begin(controllers), std::end(controllers),
                            [&](const Controller& other) { return other.port && matches(other); });
    };
    const auto isSubsystem = [&](uint32_t number) {
        return find([&](const Controller& other) { return other.subsystem == number; }) != std::end(controllers);
    };
    uint32_t number = 0;
    while (controllers[number].port || isSubsystem(number)) {
        ++number;
        if (number == MAX_CONTROLLERS)
            throw std::length_error("the scenario has more NVMe controllers than a host can have");
    }
    // The first controller of a subsystem determines the number of the subsystem. Later controllers use this number.
    const Controller* sibling = find([&](const Controller& other) { return other.nqn == nqn; });
    controllers[number] = {port, sibling == std::end(controllers) ? number : sibling->subsystem, nqn};
    return number;
}

std::string formatWwn(const uint8_t (&name)[8])
{
    return formatText("0x%016llx", static_cast<unsigned long long>(loadBe<uint64_t>(name)));
}

// Writes the text to a new file, which then replaces the old file. So a program that reads the attribute always gets a
// complete text.
void writeAttribute(const fs::path& file, const std::string& text)
{
    const fs::path newFile = file.parent_path() / formatText(".%s", file.filename().c_str());
    std::ofstream(newFile) << text << '\n';
    fs::rename(newFile, file);
}

// Creates the folder of an object below its device, and the link to it in /sys/class. Returns the folder.
fs::path createSysfsFolder(const fs::path& device, const char* className, const std::string& name)
{
    const fs::path object = device / className / name;
    fs::create_directories(object);
    const fs::path link = CLASSES / className / name;
    if (!fs::is_symlink(link)) {
        fs::create_directories(link.parent_path());
        fs::create_symlink(object, link);
        fs::create_symlink("../..", object / "device");
    }
    return object;
}

const char* formatPortState(HBA_PORTSTATE state)
{
    switch (state) {
        case HBA_PORTSTATE_ONLINE:
            return "Online";
        case HBA_PORTSTATE_OFFLINE:
            return "Offline";
        case HBA_PORTSTATE_LINKDOWN:
            return "Linkdown";
        case HBA_PORTSTATE_DIAGNOSTICS:
            return "Diagnostics";
        case HBA_PORTSTATE_LOOPBACK:
            return "Loopback";
        case HBA_PORTSTATE_ERROR:
            return "Error";
        default:
            return "Unknown";
    }
}

// Writes the sysfs files of one port, of its remote ports, and of the NVMe controllers of these remote ports.
class PortFiles {
public:
    explicit PortFiles(Port& port)
        : m_port(port),
          m_name("host" + std::to_string(port->scsiHost)),
          m_device(DRIVERS / port->driverName /
                   formatText("%04x:%02x:%02x.%x", port->pciDomain, port->pciBus, port->pciDevice, port->pciFunction) /
                   m_name)
    {
        fillHbaPortAttributes(port, m_attributes);
    }

    // Returns a hash of all data that the files contain. As long as the hash is the same, the files need not be
    // written.
    uint64_t calculateHash()
    {
        uint64_t hash = 0;
        const auto addToHash = [&](const void* data, size_t size) {
            hash = hash * 31 + std::hash<std::string_view>()({static_cast<const char*>(data), size});
        };
        addToHash(&m_attributes, sizeof m_attributes);
        for (const Target& target : targets(m_port)) {
            addToHash(&target, sizeof target);
            addToHash(luns(m_port, target).data(), luns(m_port, target).size_bytes());
        }
        addToHash(virtualPorts(m_port).data(), virtualPorts(m_port).size_bytes());
        return hash;
    }

    void writeScsiHostFiles() const;
    void updateRemoteAndVirtualPortFiles() const;
    void recreateNvmeControllerFiles() const;
    void resetQueueDepths() const;

private:
    std::string remotePortName(const Target& target) const
    {
        return formatText("rport-%d:0-%u", m_port->scsiHost, target.number);
    }
    std::string lunName(const Target& target, const Lun& lun) const
    {
        return formatText("%d:0:%d:%u", m_port->scsiHost, target.scsiId, lun.number);
    }
    // Writes the attributes that physical and virtual ports have. `device` is the folder of the port's SCSI host.
    void writeFcHostFiles(const fs::path& device, const uint8_t (&wwpn)[8], const uint8_t (&wwnn)[8], uint32_t fcId,
                          const char* type) const;
    void writeRemotePortFiles(const Target& target) const;
    void writeNvmeControllerFiles(const Target& target, uint32_t number, uint32_t subsystem) const;

    Port& m_port;
    std::string m_name;
    fs::path m_device;
    HBA_PORTATTRIBUTES m_attributes;
};

void PortFiles::writeFcHostFiles(const fs::path& device, const uint8_t (&wwpn)[8], const uint8_t (&wwnn)[8],
                                 uint32_t fcId, const char* type) const
{
    const fs::path fc = createSysfsFolder(device, "fc_host", device.filename());
    writeAttribute(fc / "port_name", formatWwn(wwpn));
    writeAttribute(fc / "node_name", formatWwn(wwnn));
    writeAttribute(fc / "port_id", formatText("0x%06x", fcId));
    writeAttribute(fc / "port_state", formatPortState(m_attributes.PortState));
    writeAttribute(fc / "port_type", type);

    const fs::path scsi = createSysfsFolder(device, "scsi_host", device.filename());
    writeAttribute(scsi / "proc_name", m_port->driverName);
}

void PortFiles::writeScsiHostFiles() const
{
    writeFcHostFiles(m_device, m_attributes.PortWWN.wwn, m_attributes.NodeWWN.wwn, m_attributes.PortFcId,
                     "NPort (fabric via point-to-point)");
}

void PortFiles::writeRemotePortFiles(const Target& target) const
{
    const std::string name = remotePortName(target);
    const fs::path device = m_device / name;
    const fs::path remote = createSysfsFolder(device, "fc_remote_ports", name);
    writeAttribute(remote / "port_name", formatWwn(target.wwpn));
    writeAttribute(remote / "node_name", formatWwn(target.wwnn));
    writeAttribute(remote / "port_id", formatText("0x%06x", target.fcId));
    // Without a SCSI number, the remote port is not a SCSI target, and so it has no disks.
    if (target.scsiId < 0)
        return;
    const fs::path scsiTarget = device / formatText("target%d:0:%d", m_port->scsiHost, target.scsiId);
    fs::create_directories(scsiTarget);
    for (const Lun& lun : luns(m_port, target)) {
        if (lun.isNamespace)
            continue;
        const fs::path unit = scsiTarget / lunName(target, lun);
        fs::create_directories(unit);
        writeAttribute(unit / "queue_depth", QUEUE_DEPTH);
        // The same LUN of the same storage system is the same disk, also through another port.
        const auto storageSystem = static_cast<unsigned long long>(loadBe<uint64_t>(target.wwnn));
        writeAttribute(unit / "wwid", formatText("naa.%016llx%08x", storageSystem, lun.number));
        if (lun.type == SCSI_DISK) {
            createSysfsFolder(unit, "scsi_disk", lunName(target, lun));
            createSysfsFolder(unit, "block", lun.deviceName);
        }
    }
}

void PortFiles::updateRemoteAndVirtualPortFiles() const
{
    std::set<std::string> currentNames;
    for (const Target& target : targets(m_port)) {
        currentNames.insert(remotePortName(target));
        // The files of a remote port are written only once, when the port is found.
        if (!fs::exists(m_device / remotePortName(target)))
            writeRemotePortFiles(target);
    }
    for (const VirtualPort& virtualPort : virtualPorts(m_port)) {
        // The last byte of the address differs for each virtual port of a physical port.
        const int number = virtualPort.fcId & 0xFF;
        // These numbers are higher than the numbers of all physical ports.
        const int scsiHost = 1000 + 256 * m_port.index() + number;
        const std::string name = formatText("vport-%d:0-%d", m_port->scsiHost, number);
        currentNames.insert(name);
        writeFcHostFiles(m_device / name / formatText("host%d", scsiHost), virtualPort.wwpn, virtualPort.wwnn,
                         virtualPort.fcId, "NPIV VPORT");
    }
    // The folders of removed ports are collected first, because m_device must not change while this loop lists its
    // content.
    std::set<fs::path> removedPorts;
    for (const auto& entry : fs::directory_iterator(m_device)) {
        const std::string name = entry.path().filename();
        if ((name.starts_with("rport-") || name.starts_with("vport-")) && !currentNames.count(name))
            removedPorts.insert(entry.path());
    }
    for (const fs::path& device : removedPorts)
        fs::remove_all(device);
    if (removedPorts.empty())
        return;
    // Remove the links to the removed folders.
    for (const char* className : {"fc_remote_ports", "scsi_disk", "block", "fc_host", "scsi_host"}) {
        std::set<fs::path> brokenLinks;
        std::error_code ignoredError;
        for (const auto& link : fs::directory_iterator(CLASSES / className, ignoredError)) {
            if (!fs::exists(link))
                brokenLinks.insert(link);
        }
        for (const fs::path& link : brokenLinks)
            fs::remove(link);
    }
}

// Creates the files of an NVMe controller. They have the names that the kernel uses if it combines several paths to the
// same namespace.
void PortFiles::writeNvmeControllerFiles(const Target& target, uint32_t number, uint32_t subsystem) const
{
    const fs::path controller = CONTROLLERS / formatText("nvme%u", number);
    fs::create_directories(controller);
    writeAttribute(controller / "transport", "fc");
    writeAttribute(controller / "subsysnqn", target.nqn);
    writeAttribute(controller / "address", "traddr=nn-" + formatWwn(target.wwnn) + ":pn-" + formatWwn(target.wwpn) +
                                               ",host_traddr=nn-" + formatWwn(m_port->wwnn) + ":pn-" +
                                               formatWwn(m_port->wwpn));
    for (const Lun& lun : luns(m_port, target)) {
        if (!lun.isNamespace)
            continue;
        const fs::path path = controller / formatText("nvme%uc%un%u", subsystem, number, lun.number);
        fs::create_directories(path / "queue");
        writeAttribute(path / "nsid", std::to_string(lun.number));
        writeAttribute(path / "hidden", "1");
        // The kernel reports all sizes in this unit, also for disks with larger blocks.
        constexpr uint32_t SECTOR_SIZE = 512;
        writeAttribute(path / "size", std::to_string(lun.blocks * lun.blockSize / SECTOR_SIZE));
        writeAttribute(path / "queue/logical_block_size", std::to_string(lun.blockSize));
        writeAttribute(path / "queue/physical_block_size", std::to_string(lun.blockSize));
    }
}

void PortFiles::recreateNvmeControllerFiles() const
{
    Store& store = *Store::get();
    auto& controllers = store.record<SysfsState>("sysfs").controllers;
    const uint32_t owner = static_cast<uint32_t>(m_port.index()) + 1;
    // Remove the old controllers of this port. The folder of a controller must be removed before its number is
    // released. Otherwise another process could already use the number for a new folder.
    for (uint32_t i = 0; i < MAX_CONTROLLERS; ++i) {
        if (controllers[i].port == owner) {
            fs::remove_all(CONTROLLERS / formatText("nvme%u", i));
            std::lock_guard lock(store);
            controllers[i] = {};
        }
    }
    for (const Target& target : targets(m_port)) {
        if (!target.nqn[0])
            continue;
        std::unique_lock lock(store);
        const uint32_t number = addNvmeController(controllers, owner, std::hash<std::string_view>()(target.nqn));
        const uint32_t subsystem = controllers[number].subsystem;
        lock.unlock();
        writeNvmeControllerFiles(target, number, subsystem);
    }
}

// Programs can change the queue depth of a disk by writing to its file. This function undoes such changes.
void PortFiles::resetQueueDepths() const
{
    for (const Target& target : targets(m_port)) {
        for (const Lun& lun : luns(m_port, target)) {
            const fs::path disk = CLASSES / "scsi_disk" / lunName(target, lun);
            if (!lun.isNamespace && lun.type == SCSI_DISK)
                writeAttribute(disk / "device/queue_depth", QUEUE_DEPTH);
        }
    }
}

// Returns whether /sys belongs to a simulated host. The files of a real host must not be changed.
bool isSysfsSimulated()
{
    struct statfs status;
    return statfs(CLASSES.c_str(), &status) == 0 && status.f_type == TMPFS_MAGIC;
}

// Increments the number in /sys/kernel/uevent_seqnum. Programs read this number to find out whether devices have
// changed.
void incrementDeviceEventCount()
{
    const std::lock_guard lock(*Store::get());
    std::fstream file(DEVICE_EVENT_COUNT_FILE);
    uint64_t count = 0;
    file >> count;
    file.seekp(0) << count + 1 << '\n';
}

void updateSysfs(Port& port, Change change)
{
    if (!isFcPort(port) || port->scsiHost < 0 || !isSysfsSimulated())
        return;
    std::lock_guard lock(port);
    PortFiles files(port);
    uint64_t& writtenHash = Store::get()->record<SysfsState>("sysfs").writtenHashes[port.index()];
    // The hash depends on everything that the files contain. If it has not changed, the files need not be written
    // again.
    const uint64_t currentHash = files.calculateHash();
    // Loading the driver creates all devices again, even if their files do not change.
    if (currentHash != writtenHash || change == Change::Driver)
        incrementDeviceEventCount();
    if (currentHash != writtenHash) {
        files.writeScsiHostFiles();
        files.updateRemoteAndVirtualPortFiles();
        files.recreateNvmeControllerFiles();
        writtenHash = currentHash;
    } else if (change == Change::Created) {  // a test has reset the adapters
        files.resetQueueDepths();
    }
}

const OnChange listener(updateSysfs);

}  // namespace
}  // namespace sim
