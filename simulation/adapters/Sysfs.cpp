// What a kernel with the adapters' driver shows of them in /sys, as far as management software reads it:
//
//   /sys/bus/pci/drivers/frfc/0000:04:00.0/host2/    the SCSI host of a port, with
//       fc_host/host2/, scsi_host/host2/             its attributes,
//       rport-2:0-2/fc_remote_ports/rport-2:0-2/     the attributes of a remote port,
//       rport-2:0-2/target2:0:0/2:0:0:1/             one of its LUNs, in there scsi_disk/2:0:0:1/
//   /sys/class/CLASS/NAME                            links to those of each class
//   /sys/class/nvme-fabrics/ctl/nvme0/               the controller of an NVMe subsystem, with its namespaces
//   /sys/kernel/uevent_seqnum                        a number that grows with each change of these
//
// A port's part is written anew whenever something changed that it shows.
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
#include "simulation/simhost/Host.h"

namespace fs = std::filesystem;

namespace sim {
namespace {

const fs::path CLASSES = "/sys/class";
const fs::path DRIVERS = "/sys/bus/pci/drivers";
const fs::path CONTROLLERS = "/sys/class/nvme-fabrics/ctl";
constexpr char QUEUE_DEPTH[] = "30";
constexpr size_t MAX_CONTROLLERS = 2040;

struct Controller {
    uint32_t port;       // index + 1; 0: there is no such controller
    uint32_t subsystem;  // number of its first controller, kept while there is any
    uint64_t nqn;        // digest of the subsystem's name
};

// On the host as a whole.
struct SysfsState {
    uint64_t shown[MAX_PORTS];  // digest of what each port shows
    Controller controllers[MAX_CONTROLLERS];
};

// The lowest number that neither a controller nor a subsystem has.
uint32_t takeController(Controller (&controllers)[MAX_CONTROLLERS], uint32_t port, uint64_t nqn)
{
    const auto find = [&](auto matches) {
        return std::find_if(std::begin(controllers), std::end(controllers),
                            [&](const Controller& other) { return other.port && matches(other); });
    };
    uint32_t number = 0;
    while (controllers[number].port ||
           find([&](const Controller& other) { return other.subsystem == number; }) != std::end(controllers)) {
        if (++number == MAX_CONTROLLERS)
            throw std::length_error("more NVMe controllers than a host can have");
    }
    const Controller* sibling = find([&](const Controller& other) { return other.nqn == nqn; });
    controllers[number] = {port, sibling == std::end(controllers) ? number : sibling->subsystem, nqn};
    return number;
}

std::string nameText(const uint8_t (&name)[8])
{
    return formatText("0x%016llx", static_cast<unsigned long long>(loadBe<uint64_t>(name)));
}

// Who reads the file at this moment finds the old text or the new one.
void put(const fs::path& file, const std::string& text)
{
    const fs::path fresh = file.parent_path() / formatText(".%s", file.filename().c_str());
    std::ofstream(fresh) << text << '\n';
    fs::rename(fresh, file);
}

// Makes the directory of one object of a class below its device, and the class's link to it.
fs::path makeObject(const fs::path& device, const char* className, const std::string& name)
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

const char* stateText(HBA_PORTSTATE state)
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

// One port's part of the tree.
class PortView {
public:
    explicit PortView(Port& port)
        : m_port(port),
          m_name("host" + std::to_string(port->scsiHost)),
          m_device(DRIVERS / port->driverName /
                   formatText("%04x:%02x:%02x.%x", port->pciDomain, port->pciBus, port->pciDevice, port->pciFunction) /
                   m_name)
    {
        fillHbaPortAttributes(port, m_attributes);
    }

    // Tells whether anything changed that is shown.
    uint64_t digest()
    {
        uint64_t sum = 0;
        const auto add = [&](const void* data, size_t size) {
            sum = sum * 31 + std::hash<std::string_view>()({static_cast<const char*>(data), size});
        };
        add(&m_attributes, sizeof m_attributes);
        for (const Target& target : targets(m_port)) {
            add(&target, sizeof target);
            add(luns(m_port, target).data(), luns(m_port, target).size_bytes());
        }
        return sum;
    }

    void showHost() const;
    void showRemotePorts() const;
    void showControllers() const;
    void restoreQueueDepths() const;

private:
    std::string remotePortName(const Target& target) const
    {
        return formatText("rport-%d:0-%u", m_port->scsiHost, target.number);
    }
    std::string lunName(const Target& target, const Lun& lun) const
    {
        return formatText("%d:0:%d:%u", m_port->scsiHost, target.scsiId, lun.number);
    }
    void showRemotePort(const Target& target) const;
    void showController(const Target& target, uint32_t number, uint32_t subsystem) const;

    Port& m_port;
    std::string m_name;
    fs::path m_device;
    HBA_PORTATTRIBUTES m_attributes;
};

void PortView::showHost() const
{
    const fs::path fc = makeObject(m_device, "fc_host", m_name);
    put(fc / "port_name", nameText(m_attributes.PortWWN.wwn));
    put(fc / "node_name", nameText(m_attributes.NodeWWN.wwn));
    put(fc / "port_id", formatText("0x%06x", m_attributes.PortFcId));
    put(fc / "port_state", stateText(m_attributes.PortState));

    const fs::path scsi = makeObject(m_device, "scsi_host", m_name);
    put(scsi / "proc_name", m_port->driverName);
}

void PortView::showRemotePort(const Target& target) const
{
    const std::string name = remotePortName(target);
    const fs::path device = m_device / name;
    const fs::path remote = makeObject(device, "fc_remote_ports", name);
    put(remote / "port_name", nameText(target.wwpn));
    put(remote / "node_name", nameText(target.wwnn));
    put(remote / "port_id", formatText("0x%06x", target.fcId));
    if (target.scsiId < 0)
        return;
    const fs::path scsiTarget = device / formatText("target%d:0:%d", m_port->scsiHost, target.scsiId);
    fs::create_directories(scsiTarget);
    for (const Lun& lun : luns(m_port, target)) {
        if (lun.isNamespace)
            continue;
        const fs::path unit = scsiTarget / lunName(target, lun);
        fs::create_directories(unit);
        put(unit / "queue_depth", QUEUE_DEPTH);
        if (lun.type == 0)
            makeObject(unit, "scsi_disk", lunName(target, lun));
    }
}

void PortView::showRemotePorts() const
{
    std::set<std::string> seen;
    for (const Target& target : targets(m_port)) {
        seen.insert(remotePortName(target));
        // What a remote port shows stays as long as it is there.
        if (!fs::exists(m_device / remotePortName(target)))
            showRemotePort(target);
    }
    std::set<fs::path> gone;
    for (const auto& entry : fs::directory_iterator(m_device)) {
        const std::string name = entry.path().filename();
        if (name.starts_with("rport-") && !seen.count(name))
            gone.insert(entry.path());
    }
    for (const fs::path& device : gone)
        fs::remove_all(device);
    if (gone.empty())
        return;
    for (const char* className : {"fc_remote_ports", "scsi_disk"}) {
        std::set<fs::path> dangling;
        std::error_code none;
        for (const auto& link : fs::directory_iterator(CLASSES / className, none)) {
            if (!fs::exists(link))
                dangling.insert(link);
        }
        for (const fs::path& link : dangling)
            fs::remove(link);
    }
}

// As the kernel's NVMe driver shows a controller when its namespaces can have several paths.
void PortView::showController(const Target& target, uint32_t number, uint32_t subsystem) const
{
    const fs::path controller = CONTROLLERS / formatText("nvme%u", number);
    fs::create_directories(controller);
    put(controller / "transport", "fc");
    put(controller / "subsysnqn", target.nqn);
    put(controller / "address", "traddr=nn-" + nameText(target.wwnn) + ":pn-" + nameText(target.wwpn) +
                                    ",host_traddr=nn-" + nameText(m_port->wwnn) + ":pn-" + nameText(m_port->wwpn));
    for (const Lun& lun : luns(m_port, target)) {
        if (!lun.isNamespace)
            continue;
        const fs::path path = controller / formatText("nvme%uc%un%u", subsystem, number, lun.number);
        fs::create_directories(path / "queue");
        put(path / "nsid", std::to_string(lun.number));
        put(path / "hidden", "1");
        put(path / "size", std::to_string(lun.blocks * lun.blockSize / 512));  // in sectors, whatever a block is
        put(path / "queue/logical_block_size", std::to_string(lun.blockSize));
        put(path / "queue/physical_block_size", std::to_string(lun.blockSize));
    }
}

void PortView::showControllers() const
{
    Store& store = *Store::get();
    auto& controllers = store.record<SysfsState>("sysfs").controllers;
    const uint32_t owner = static_cast<uint32_t>(m_port.index()) + 1;
    // Nobody else takes the numbers before their directories are gone.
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
        const uint32_t number = takeController(controllers, owner, std::hash<std::string_view>()(target.nqn));
        const uint32_t subsystem = controllers[number].subsystem;
        lock.unlock();
        showController(target, number, subsystem);
    }
}

void PortView::restoreQueueDepths() const
{
    for (const Target& target : targets(m_port)) {
        for (const Lun& lun : luns(m_port, target)) {
            const fs::path disk = CLASSES / "scsi_disk" / lunName(target, lun);
            if (!lun.isNamespace && lun.type == 0)
                put(disk / "device/queue_depth", QUEUE_DEPTH);
        }
    }
}

// Outside a simulated host /sys is the machine's own.
bool ownsSysfs()
{
    struct statfs status;
    return statfs(CLASSES.c_str(), &status) == 0 && status.f_type == TMPFS_MAGIC;
}

void countEvent()
{
    const std::lock_guard lock(*Store::get());
    std::fstream file(DEVICE_EVENT_COUNT_FILE);
    uint64_t count = 0;
    file >> count;
    file.seekp(0) << count + 1 << '\n';
}

void show(Port& port, Change change)
{
    if (!isFcPort(port) || port->scsiHost < 0 || !ownsSysfs())
        return;
    std::lock_guard lock(port);
    PortView view(port);
    uint64_t& shown = Store::get()->record<SysfsState>("sysfs").shown[port.index()];
    const uint64_t now = view.digest();
    if (now != shown || change == Change::Driver)
        countEvent();
    if (now != shown) {
        view.showHost();
        view.showRemotePorts();
        view.showControllers();
        shown = now;
    } else if (change == Change::Created) {
        view.restoreQueueDepths();
    }
}

const OnChange listener(show);

}  // namespace
}  // namespace sim
