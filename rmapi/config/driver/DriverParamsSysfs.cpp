// Uses /sys to find the SCSI host of a port, and to set the queue depth of the port's disks.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "common/Files.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Sysfs.h"
#include "rmapi/config/driver/DriverParams.h"

static constexpr char FC_HOSTS[] = "/sys/class/fc_host";
static constexpr char DISKS[] = "/sys/class/scsi_disk";

// Returns the sorted names of the entries that begin with a prefix.
static std::vector<std::string> listDirectoryEntries(const std::string& prefix, const char* directory)
{
    std::vector<std::string> names = listDirectory(directory);
    std::erase_if(names, [&](const std::string& name) { return !name.starts_with(prefix); });
    std::sort(names.begin(), names.end());
    return names;
}

// Returns the number of the physical port's SCSI host, or -1 if there is none.
int findSysfsHostIdByWwn(HBA_NAME port)
{
    const std::string prefix = "host";
    for (const std::string& host : listDirectoryEntries(prefix, FC_HOSTS)) {
        char text[24] = "";
        readSysfsNode((std::string(FC_HOSTS) + '/' + host + "/port_name").c_str(), text, sizeof text);
        trace(TRACE_DETAIL, "[findSysfsHostIdByWwn]: strWwpn=%s", text);
        HBA_NAME name;
        if (const int status = strWwn2HbaName(&name, text))
            trace(TRACE_DETAIL, "[findSysfsHostIdByWwn]: strWwn2HbaName failure: status=%d, strWwpn=%s", status, text);
        else if (name == port && !isVirtualPortInSysfs(host))
            return atoi(host.c_str() + prefix.size());
    }
    trace(TRACE_DETAIL, "[findSysfsHostIdByWwn]: hostId could not be found");
    return -1;
}

static bool setQueueDepthOfDisk(const std::string& disk, const std::string& depth)
{
    const std::string path = std::string(DISKS) + '/' + disk + "/device/queue_depth";
    trace(TRACE_DETAIL, "[SetLunQueueDepthUnixSysfs]: setting queue depth for path=%s, value=%s", path.c_str(),
          depth.c_str());
    const Descriptor file(open(path.c_str(), O_WRONLY | O_TRUNC | O_CLOEXEC));
    if (!file) {
        trace(TRACE_DETAIL, "[SetLunQueueDepthUnixSysfs]: ERROR: unable to open file=%s", path.c_str());
        return false;
    }
    if (write(file.get(), depth.data(), depth.size()) != static_cast<ssize_t>(depth.size())) {
        LogMessage2(LogFp, "[SetLunQueueDepthUnixSysfs]: ERROR: unable to write new value (%s) to file=%s",
                    depth.c_str(), path.c_str());
        return false;
    }
    trace(TRACE_DETAIL, "[SetLunQueueDepthUnixSysfs]: QDepth set to (%s) in file=%s", depth.c_str(), path.c_str());
    return true;
}

RM_STATUS SetLunQueueDepthUnixSysfs(int board, HBA_NAME port, uint32_t depth)
{
    // BOARD_OF_PORT means that the caller has given the name of the port. Any other board determines the port, and the
    // given name is ignored.
    if (board != BOARD_OF_PORT)
        if (const int status = RizGetWwpn(board, &port))
            return static_cast<RM_STATUS>(status);
    const int host = findSysfsHostIdByWwn(port);
    trace(TRACE_DETAIL, "[SetLunQueueDepthUnixSysfs]: hostId=%d", host);
    if (host < 0)
        return RM_STATUS_ERROR_INVALID_HANDLE;

    // The name of a disk begins with the number of its SCSI host, for example "2:0:0:1".
    const std::vector<std::string> disks = listDirectoryEntries(std::to_string(host) + ':', DISKS);
    const auto changedDisks = std::count_if(disks.begin(), disks.end(), [&](const std::string& disk) {
        return setQueueDepthOfDisk(disk, std::to_string(depth));
    });
    // The call fails only if the port has disks, and none of them has accepted the value.
    return disks.empty() || changedDisks ? RM_STATUS_OK : RM_STATUS_ERROR_PARAM_IOCTL_SET;
}
