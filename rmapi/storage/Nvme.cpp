// The kernel's NVMe driver shows each controller that it is connected to below /sys/class/nvme-fabrics/ctl, with the
// names at both ends of the connection and the namespaces.
#include "rmapi/storage/Nvme.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "common/Bytes.h"
#include "common/FieldText.h"
#include "common/Files.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Sysfs.h"
#include "rmapi/config/driver/DriverParams.h"

namespace {

constexpr char CONTROLLERS[] = "/sys/class/nvme-fabrics/ctl/";
constexpr char FC_HOSTS[] = "/sys/class/fc_host/";

bool readText(const std::string& path, std::string& text)
{
    char buffer[256] = "";
    const int failed = readSysfsNode(path.c_str(), buffer, sizeof buffer);
    text = buffer;
    return !failed;
}

std::vector<std::string> sortedEntries(const std::string& directory)
{
    std::vector<std::string> names = directoryEntries(directory.c_str());
    std::sort(names.begin(), names.end());
    return names;
}

// The entries that are the word and a number: "nvme12".
std::vector<std::string> numberedEntries(const std::string& directory, std::string_view word)
{
    std::vector<std::string> names = sortedEntries(directory);
    std::erase_if(names, [&](const std::string& name) {
        return !name.starts_with(word) || name.size() == word.size() ||
               name.find_first_not_of("0123456789", word.size()) != std::string::npos ||
               access((directory + name).c_str(), F_OK) != 0;
    });
    return names;
}

// ---- Ports and controllers

struct FcPort {
    HBA_NAME name;
    bool online;
};

struct Controller {
    std::string directory;
    std::string nqn;  // of its subsystem
    HBA_NAME targetNode, targetPort, localNode, localPort;
};

struct SysfsInfo {
    ~SysfsInfo() { trace(TRACE_ENTRY, "EPT: freeSysfsInfo"); }

    size_t controllerCount = 0;
    std::vector<FcPort> ports;  // of our driver
    std::vector<Controller> controllers;
};

bool readName(const char* kind, const char* text, HBA_NAME& name)
{
    const int failed = strWwn2HbaName(&name, text);
    if (failed)
        trace(TRACE_DETAIL, "[getTargetWwnsFromConnectionAddress]: strWwn2HbaName - failed: status=%d, %s=%s", failed,
              kind, text);
    return !failed;
}

// One end of "traddr=nn-0x20..:pn-0x21..,host_traddr=nn-0x20..:pn-0x10..".
bool readEnd(const std::string& address, const char* key, HBA_NAME& node, HBA_NAME& port)
{
    char nodeText[24], portText[24];
    const size_t at = (',' + address).find(key);
    return at != std::string::npos &&
           sscanf(address.c_str() + at + strlen(key) - 1, "nn-%23[^:]:pn-%23[^,]", nodeText, portText) == 2 &&
           readName("wwpn", portText, port) && readName("wwnn", nodeText, node);
}

bool readPort(const std::string& host, FcPort& port)
{
    std::string name, state;
    for (auto [attribute, text] : {std::pair{"/port_name", &name}, {"/port_state", &state}}) {
        const std::string path = FC_HOSTS + host + attribute;
        if (readText(path, *text))
            continue;
        trace(TRACE_DETAIL, "[findSysfsInfo]: readSysfsNode - failed: status=%d,path=%s", RM_STATUS_ERROR,
              path.c_str());
        return false;
    }
    strWwn2HbaName(&port.name, name.c_str());  // zero, which is no port's name, when it cannot be read
    port.online = strcasecmp(state.c_str(), "Online") == 0;
    return true;
}

// Leaves out what is not connected through Fibre Channel.
bool readController(const std::string& name, std::vector<Controller>& controllers)
{
    Controller controller{.directory = CONTROLLERS + name + '/'};
    std::string address, transport;
    if (!readText(controller.directory + "subsysnqn", controller.nqn))
        return false;
    if (controller.nqn.find("null") != std::string::npos)
        return true;
    if (!readText(controller.directory + "address", address) ||
        !readText(controller.directory + "transport", transport))
        return false;
    if (transport.find("fc") == std::string::npos)
        return true;
    if (readEnd(address, ",traddr=", controller.targetNode, controller.targetPort) &&
        readEnd(address, ",host_traddr=", controller.localNode, controller.localPort))
        controllers.push_back(controller);
    else
        trace(TRACE_DETAIL, "[findSysfsInfo]: getTargetWwnsFromConnectionAddress: status=%d, address=%s",
              RM_STATUS_ERROR, address.c_str());
    return true;
}

RM_STATUS findSysfsInfo(SysfsInfo& info)
{
    trace(TRACE_ENTRY, "EPT: findSysfsInfo");
    const std::vector<std::string> controllers = numberedEntries(CONTROLLERS, "nvme");
    info.controllerCount = controllers.size();
    if (controllers.empty()) {
        trace(TRACE_DETAIL, "[findSysfsInfo]: No NVMe-fabric device(s) detected");
        return RM_STATUS_ERROR;
    }
    const std::vector<std::string> hosts = numberedEntries(FC_HOSTS, "host");
    if (hosts.empty()) {
        trace(TRACE_DETAIL, "[findSysfsInfo]: no FC host device(s) detected.");
        return RM_STATUS_ERROR;
    }
    for (const std::string& host : hosts) {
        std::string driver;
        if (!readText(FC_HOSTS + host + "/device/scsi_host/" + host + "/proc_name", driver) ||
            !driver.starts_with("frfc"))
            continue;
        if (!readPort(host, info.ports.emplace_back()))
            return RM_STATUS_ERROR;
    }
    if (info.ports.empty()) {
        trace(TRACE_DETAIL, "[findSysfsInfo]: no Dovove FC host device(s) detected.");
        return RM_STATUS_ERROR;
    }
    const bool read = std::all_of(controllers.begin(), controllers.end(),
                                  [&](const std::string& name) { return readController(name, info.controllers); });
    return read ? RM_STATUS_OK : RM_STATUS_ERROR;
}

const FcPort* findPort(const SysfsInfo& info, const HBA_NAME& name)
{
    const auto port =
        std::find_if(info.ports.begin(), info.ports.end(), [&](const FcPort& each) { return each.name == name; });
    return port == info.ports.end() ? nullptr : &*port;
}

}  // namespace

RM_STATUS RIZ_GetNVMeSubsystemListLinux(HBA_NAME port, HBA_NAME target, RM_NvmeSubsystemList* list)
{
    constexpr HBA_NAME EVERY_TARGET = {{0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
    trace(TRACE_ENTRY, "EPT: RIZ_GetNVMeSubsystemListLinux");
    if (!list)
        return RM_STATUS_ERROR;
    if (RizGetBoardNumber(&port) < 0)
        return RM_STATUS_ERROR_NOT_FOUND;

    SysfsInfo info;
    const RM_STATUS status = findSysfsInfo(info);
    trace(TRACE_DETAIL, "[RIZ_GetNVMeSubsystemListLinux]: findSysfsInfo: status=%d, fcDevices=%d, nvmeDevices=%d",
          status, int(info.ports.size()), int(info.controllerCount));
    if (info.controllerCount == 0) {
        list->count = 0;
        return RM_STATUS_OK;
    }
    if (status != RM_STATUS_OK)
        return status;
    const FcPort* local = findPort(info, port);
    if (!local)
        return RM_STATUS_ERROR_NOT_FOUND;
    if (!local->online)
        return RM_STATUS_ERROR_LINK_DOWN;

    std::vector<Controller>& reached = info.controllers;
    std::erase_if(reached, [&](const Controller& controller) { return !(controller.localPort == port); });
    if (!(target == EVERY_TARGET)) {
        const bool allFit = reached.size() <= list->count;
        std::erase_if(reached, [&](const Controller& controller) { return !(controller.targetPort == target); });
        if (!allFit)
            trace(TRACE_DETAIL,
                  "[RIZ_GetNVMeSubsystemListLinux]: getConnectionCountByTargetWwpn: status=%d, filteredConnectCount=%d",
                  RM_STATUS_OK, int(reached.size()));
        if (reached.empty())
            return RM_STATUS_ERROR_NVME_NO_TARGET;
    }
    const bool fits = reached.size() <= list->count;
    list->count = uint32_t(reached.size());
    if (!fits)
        return RM_STATUS_ERROR_MORE_DATA;
    RM_NvmeSubsystemEntry* entry = list->entries;
    for (const Controller& controller : reached) {
        copyText(entry->nqn, controller.nqn);
        entry->targetPort = controller.targetPort;
        entry->targetNode = controller.targetNode;
        ++entry;
    }
    return RM_STATUS_OK;
}

// ---- Namespaces

namespace {

struct Namespace {
    std::string device;
    uint32_t id;
    uint64_t blockSize;
    uint64_t size;  // in bytes
};

// A controller has a hidden device for each of its paths to a namespace; users see the one of all paths together:
// "nvme0c1n1" belongs to "nvme0n1".
std::string deviceName(const std::string& directory, const std::string& name)
{
    std::string hidden;
    const size_t path = name.find_first_of("cC");
    const size_t number = name.find_first_of("nN", path);
    if (path == std::string::npos || number == std::string::npos || !readText(directory + "hidden", hidden) ||
        hidden != "1")
        return name;
    return name.substr(0, path) + 'n' + name.substr(number + 1);
}

bool readNamespace(const std::string& controller, const std::string& name, Namespace& found)
{
    constexpr uint64_t SECTOR = 512;  // whatever the size of a block is
    const std::string directory = controller + name + '/';
    std::string id, physical, logical, sectors;
    if (!readText(directory + "nsid", id) || !readText(directory + "queue/physical_block_size", physical) ||
        !readText(directory + "queue/logical_block_size", logical) || !readText(directory + "size", sectors))
        return false;
    found.device = deviceName(directory, name);
    found.id = uint32_t(strtoul(id.c_str(), nullptr, 10));
    found.size = strtoull(sectors.c_str(), nullptr, 10) * SECTOR;
    found.blockSize = SECTOR;
    for (const std::string& size : {logical, physical})
        if (const uint64_t known = strtoull(size.c_str(), nullptr, 10))
            found.blockSize = known;
    return true;
}

std::vector<std::string> namespaceEntries(const std::string& controller)
{
    std::vector<std::string> names = sortedEntries(controller);
    std::erase_if(names, [&](const std::string& name) {
        std::error_code none;
        return name.find("nvme") == std::string::npos || !std::filesystem::is_directory(controller + name, none);
    });
    return names;
}

}  // namespace

RM_STATUS RIZ_GetNvmeNamespaceListLinux(HBA_NAME port, HBA_NAME target, RM_NvmeSubsystemNsMap* map)
{
    trace(TRACE_ENTRY, "EPT: RIZ_GetNvmeNamespaceListLinux");
    if (!map)
        return RM_STATUS_ERROR;
    if (RizGetBoardNumber(&port) < 0)
        return RM_STATUS_ERROR_NOT_FOUND;
    SysfsInfo info;
    if (const RM_STATUS failed = findSysfsInfo(info)) {
        trace(TRACE_DETAIL, "[RIZ_GetNvmeNamespaceListLinux]: findSysfsInfo: status=%d", failed);
        return failed;
    }
    const FcPort* local = findPort(info, port);
    if (local && !local->online)
        return RM_STATUS_ERROR_LINK_DOWN;

    const std::string nqn(fieldText(map->nqn));
    const auto controller = std::find_if(info.controllers.begin(), info.controllers.end(), [&](const Controller& each) {
        return each.localPort == port && each.targetPort == target && each.nqn == nqn;
    });
    if (!local || controller == info.controllers.end()) {
        trace(TRACE_DETAIL, "[RIZ_GetNvmeNamespaceListLinux]: The specified subsystem could not be found. NQN = %s",
              nqn.c_str());
        return RM_STATUS_ERROR_NVME_NO_SUBSYSTEM;
    }

    const std::vector<std::string> names = namespaceEntries(controller->directory);
    if (map->count < names.size()) {
        trace(TRACE_DETAIL,
              "[RIZ_GetNvmeNamespaceListLinux]: A bigger buffer is required. numNsEntries=%d, required numNsEntries=%d",
              map->count, int(names.size()));
        map->count = uint32_t(names.size());
        return RM_STATUS_ERROR_MORE_DATA;
    }
    RM_NvmeNamespaceEntry* entry = map->entries;
    for (const std::string& name : names) {
        Namespace found;
        if (!readNamespace(controller->directory, name, found))
            return RM_STATUS_ERROR;
        entry->namespaceId = found.id;
        entry->blockSize = found.blockSize;
        entry->blockCount = found.size / found.blockSize;
        copyText(entry->osDeviceName, found.device);
        ++entry;
    }
    return RM_STATUS_OK;
}
