// The kernel's NVMe driver has a directory below /sys/class/nvme-fabrics/ctl for each controller that it is connected
// to. This directory contains the WWNs of both ends of the connection, and the controller's namespaces.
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

constexpr char CONTROLLER_DIRECTORY[] = "/sys/class/nvme-fabrics/ctl/";
constexpr char FC_HOST_DIRECTORY[] = "/sys/class/fc_host/";

bool readAttribute(const std::string& path, std::string& text)
{
    char buffer[256] = "";
    const int failed = readSysfsNode(path.c_str(), buffer, sizeof buffer);
    text = buffer;
    return !failed;
}

std::vector<std::string> listSortedEntries(const std::string& directory)
{
    std::vector<std::string> names = listDirectory(directory.c_str());
    std::sort(names.begin(), names.end());
    return names;
}

// Returns the entries whose names consist of the prefix and a number, such as "nvme12". An entry is left out if
// its device has been removed since the directory was listed.
std::vector<std::string> listNumberedEntries(const std::string& directory, std::string_view prefix)
{
    std::vector<std::string> names = listSortedEntries(directory);
    std::erase_if(names, [&](const std::string& name) {
        return !name.starts_with(prefix) || name.size() == prefix.size() ||
               name.find_first_not_of("0123456789", prefix.size()) != std::string::npos ||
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
    std::string nqn;  // identifies the controller's subsystem
    HBA_NAME targetNode, targetPort, localNode, localPort;
};

struct SysfsInfo {
    ~SysfsInfo() { trace(TRACE_ENTRY, "EPT: freeSysfsInfo"); }

    size_t controllerCount = 0;           // all controllers in CONTROLLER_DIRECTORY
    std::vector<FcPort> ports;            // only the ports of the frfc driver
    std::vector<Controller> controllers;  // only those that are connected through Fibre Channel
};

// Parses a WWN. After a failure, writes a line with nameInLog to the log. The line begins with the former name of
// parseConnectionEndpoint(), because texts in the log must not change.
bool parseWwn(const char* nameInLog, const char* text, HBA_NAME& name)
{
    const int failed = strWwn2HbaName(&name, text);
    if (failed)
        trace(TRACE_DETAIL, "[getTargetWwnsFromConnectionAddress]: strWwn2HbaName - failed: status=%d, %s=%s", failed,
              nameInLog, text);
    return !failed;
}

// In the address of a controller, one of these keys stands before each end of the connection. Without the comma, the
// first key would also be found in "host_traddr=".
constexpr char TARGET_KEY[] = ",traddr=", LOCAL_PORT_KEY[] = ",host_traddr=";

// Reads the WWNs of one end of a connection from a controller's address. `key` is TARGET_KEY (",traddr=") or
// LOCAL_PORT_KEY (",host_traddr="). The address has this form:
// "traddr=nn-0x20..:pn-0x21..,host_traddr=nn-0x20..:pn-0x10.."
bool parseConnectionEndpoint(const std::string& address, const char* key, HBA_NAME& node, HBA_NAME& port)
{
    char nodeText[24], portText[24];
    // The keys begin with a comma, so that the search for "traddr=" does not find "host_traddr=". The first key in the
    // address has no comma, so add one.
    const std::string searchedText = ',' + address;
    const size_t keyPosition = searchedText.find(key);
    return keyPosition != std::string::npos &&
           sscanf(searchedText.c_str() + keyPosition + strlen(key), "nn-%23[^:]:pn-%23[^,]", nodeText, portText) == 2 &&
           parseWwn("wwpn", portText, port) && parseWwn("wwnn", nodeText, node);
}

// Reads the name and the state of a local Fibre Channel port. `host` is its directory in sysfs, such as "host3".
bool readPortFromSysfs(const std::string& host, FcPort& port)
{
    std::string name, state;
    for (auto [attribute, text] : {std::pair{"/port_name", &name}, {"/port_state", &state}}) {
        const std::string path = FC_HOST_DIRECTORY + host + attribute;
        if (readAttribute(path, *text))
            continue;
        trace(TRACE_DETAIL, "[findSysfsInfo]: readSysfsNode - failed: status=%d,path=%s", RM_STATUS_ERROR,
              path.c_str());
        return false;
    }
    strWwn2HbaName(&port.name, name.c_str());  // if this fails, the name is zero and matches no port
    port.online = strcasecmp(state.c_str(), "Online") == 0;
    return true;
}

// Adds the controller to the list if it is connected through Fibre Channel. Returns false if sysfs cannot be read.
bool readAndAddFcController(const std::string& name, std::vector<Controller>& controllers)
{
    Controller controller{.directory = CONTROLLER_DIRECTORY + name + '/'};
    std::string address, transport;
    if (!readAttribute(controller.directory + "subsysnqn", controller.nqn))
        return false;
    // If a subsystem has no name, sysfs contains a text with "null" instead. Such a subsystem is not listed.
    if (controller.nqn.find("null") != std::string::npos)
        return true;
    if (!readAttribute(controller.directory + "address", address) ||
        !readAttribute(controller.directory + "transport", transport))
        return false;
    if (transport.find("fc") == std::string::npos)
        return true;
    if (parseConnectionEndpoint(address, TARGET_KEY, controller.targetNode, controller.targetPort) &&
        parseConnectionEndpoint(address, LOCAL_PORT_KEY, controller.localNode, controller.localPort))
        controllers.push_back(controller);
    else
        // The texts in the log must not change. This one names findSysfsInfo(), which calls this function, and uses
        // another name for parseConnectionEndpoint().
        trace(TRACE_DETAIL, "[findSysfsInfo]: getTargetWwnsFromConnectionAddress: status=%d, address=%s",
              RM_STATUS_ERROR, address.c_str());
    return true;
}

// Reads the local Fibre Channel ports and the NVMe controllers from sysfs.
RM_STATUS findSysfsInfo(SysfsInfo& info)
{
    trace(TRACE_ENTRY, "EPT: findSysfsInfo");
    const std::vector<std::string> controllers = listNumberedEntries(CONTROLLER_DIRECTORY, "nvme");
    info.controllerCount = controllers.size();
    if (controllers.empty()) {
        trace(TRACE_DETAIL, "[findSysfsInfo]: No NVMe-fabric device(s) detected");
        return RM_STATUS_ERROR;
    }
    const std::vector<std::string> hosts = listNumberedEntries(FC_HOST_DIRECTORY, "host");
    if (hosts.empty()) {
        trace(TRACE_DETAIL, "[findSysfsInfo]: no FC host device(s) detected.");
        return RM_STATUS_ERROR;
    }
    for (const std::string& host : hosts) {
        std::string driver;
        // Skip the ports of other drivers.
        if (!readAttribute(FC_HOST_DIRECTORY + host + "/device/scsi_host/" + host + "/proc_name", driver) ||
            !driver.starts_with("frfc"))
            continue;
        if (!readPortFromSysfs(host, info.ports.emplace_back()))
            return RM_STATUS_ERROR;
    }
    if (info.ports.empty()) {
        trace(TRACE_DETAIL, "[findSysfsInfo]: no Dovove FC host device(s) detected.");
        return RM_STATUS_ERROR;
    }
    const bool allRead = std::all_of(controllers.begin(), controllers.end(), [&](const std::string& name) {
        return readAndAddFcController(name, info.controllers);
    });
    return allRead ? RM_STATUS_OK : RM_STATUS_ERROR;
}

const FcPort* findPort(const SysfsInfo& info, const HBA_NAME& name)
{
    const auto port = std::find_if(info.ports.begin(), info.ports.end(),
                                   [&](const FcPort& candidate) { return candidate.name == name; });
    return port == info.ports.end() ? nullptr : &*port;
}

}  // namespace

// Keeps only the connections to one target.
static void eraseConnectionsToOtherTargets(std::vector<Controller>& connections, const HBA_NAME& target, bool isLogged)
{
    std::erase_if(connections, [&](const Controller& controller) { return !(controller.targetPort == target); });
    if (isLogged)
        trace(TRACE_DETAIL,
              "[RIZ_GetNVMeSubsystemListLinux]: getConnectionCountByTargetWwpn: status=%d, filteredConnectCount=%d",
              RM_STATUS_OK, int(connections.size()));
}

// Lists the NVMe subsystems that the port is connected to, through one target or through all targets.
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
    // If this host has no NVMe controllers, findSysfsInfo() returns a failure. But for the caller, this is only an
    // empty list.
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

    std::vector<Controller>& connections = info.controllers;
    std::erase_if(connections, [&](const Controller& controller) { return !(controller.localPort == port); });
    if (!(target == EVERY_TARGET)) {
        // The log contains the new number only if the list is too small for the connections to all targets.
        const bool isLogged = connections.size() > list->count;
        eraseConnectionsToOtherTargets(connections, target, isLogged);
        if (connections.empty())
            return RM_STATUS_ERROR_NVME_NO_TARGET;
    }
    const bool fits = connections.size() <= list->count;
    list->count = uint32_t(connections.size());
    if (!fits)
        return RM_STATUS_ERROR_MORE_DATA;
    RM_NvmeSubsystemEntry* entry = list->entries;
    for (const Controller& controller : connections) {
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

// Returns the name of the device that users see for a namespace. With multipathing, each path has a hidden device, such
// as "nvme0c1n1". The visible device "nvme0n1" combines all paths.
std::string convertToVisibleDeviceName(const std::string& directory, const std::string& name)
{
    // The letter "c" begins the number of the path, and the letter "n" after it begins the number of the namespace.
    // Capital letters are accepted too, but the kernel uses small ones.
    std::string hiddenAttribute;
    const size_t pathPosition = name.find_first_of("cC");
    const size_t numberPosition = name.find_first_of("nN", pathPosition);
    if (pathPosition == std::string::npos || numberPosition == std::string::npos ||
        !readAttribute(directory + "hidden", hiddenAttribute) || hiddenAttribute != "1")
        return name;
    return name.substr(0, pathPosition) + 'n' + name.substr(numberPosition + 1);
}

bool readNvmeNamespace(const std::string& controller, const std::string& name, Namespace& found)
{
    constexpr uint64_t SECTOR_SIZE = 512;  // the unit of the size in sysfs, for any block size
    const std::string directory = controller + name + '/';
    std::string id, physical, logical, sectors;
    if (!readAttribute(directory + "nsid", id) || !readAttribute(directory + "queue/physical_block_size", physical) ||
        !readAttribute(directory + "queue/logical_block_size", logical) || !readAttribute(directory + "size", sectors))
        return false;
    found.device =
        convertToVisibleDeviceName(directory, name);  // never a hidden device, which stands for a single path
    found.id = uint32_t(strtoul(id.c_str(), nullptr, 10));
    found.size = strtoull(sectors.c_str(), nullptr, 10) * SECTOR_SIZE;
    // The API reports the physical block size. If this is unknown (0), it reports the logical size, or else
    // SECTOR_SIZE. So the loop ends with the physical size, which replaces the others.
    found.blockSize = SECTOR_SIZE;
    for (const std::string& text : {logical, physical})
        if (const uint64_t blockSize = strtoull(text.c_str(), nullptr, 10))
            found.blockSize = blockSize;
    return true;
}

std::vector<std::string> listNvmeNamespaceEntries(const std::string& controller)
{
    std::vector<std::string> names = listSortedEntries(controller);
    std::erase_if(names, [&](const std::string& name) {
        std::error_code ignoredError;
        return name.find("nvme") == std::string::npos ||
               !std::filesystem::is_directory(controller + name, ignoredError);
    });
    return names;
}

}  // namespace

// Lists the namespaces of the subsystem map->nqn that the port reaches through the target.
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
    const auto controller =
        std::find_if(info.controllers.begin(), info.controllers.end(), [&](const Controller& candidate) {
            return candidate.localPort == port && candidate.targetPort == target && candidate.nqn == nqn;
        });
    if (!local || controller == info.controllers.end()) {
        trace(TRACE_DETAIL, "[RIZ_GetNvmeNamespaceListLinux]: The specified subsystem could not be found. NQN = %s",
              nqn.c_str());
        return RM_STATUS_ERROR_NVME_NO_SUBSYSTEM;
    }

    // map->count is the capacity of the list.
    const std::vector<std::string> names = listNvmeNamespaceEntries(controller->directory);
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
        if (!readNvmeNamespace(controller->directory, name, found))
            return RM_STATUS_ERROR;
        entry->namespaceId = found.id;
        entry->blockSize = found.blockSize;
        entry->blockCount = found.size / found.blockSize;
        copyText(entry->osDeviceName, found.device);
        ++entry;
    }
    return RM_STATUS_OK;
}
