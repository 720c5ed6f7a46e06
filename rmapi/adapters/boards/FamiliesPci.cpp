// Reads the PCI ids, the configuration space and the PCI domain of a port.
#include <linux/pci_regs.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "common/Bytes.h"
#include "common/Files.h"
#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/inventory/Capabilities.h"

namespace fs = std::filesystem;

// ---- PCI ids

namespace {
// The output parameters of ReadHbaPciIds() and GetPciIds(). All of them are required.
struct PciIdOutputs {
    uint16_t* device;
    uint16_t* vendor;
    uint16_t* subsystem;
    uint16_t* subsystemVendor;
    uint8_t* revision;
    uint8_t* singleFunction;

    bool isComplete() const { return device && vendor && subsystem && subsystemVendor && revision && singleFunction; }
    void fill(const PciIds& ids) const
    {
        *device = ids.device;
        *vendor = ids.vendor;
        *subsystem = ids.subsystem;
        *subsystemVendor = ids.subsystemVendor;
        *revision = ids.revision;
        *singleFunction = ids.singleFunction;
    }
};
}  // namespace

int readPciIds(int board, PciIds& ids)
{
    // If the device does not reply, the driver library can still report success.
    // The vendor id then has one of these values.
    constexpr uint16_t NO_DATA = 0, NO_DEVICE = 0xFFFF;
    uint8_t config[PCI_CFG_SPACE_SIZE] = {};
    int status = KDL_ReadPciCfg(board, config, 0, sizeof config);
    const auto vendor = loadLe<uint16_t>(config + PCI_VENDOR_ID);
    if (status == KDL_OK && (vendor == NO_DATA || vendor == NO_DEVICE))
        status = KDL_FAILED;
    if (status == KDL_OK)
        ids = {
            .device = loadLe<uint16_t>(config + PCI_DEVICE_ID),
            .vendor = vendor,
            .subsystem = loadLe<uint16_t>(config + PCI_SUBSYSTEM_ID),
            .subsystemVendor = loadLe<uint16_t>(config + PCI_SUBSYSTEM_VENDOR_ID),
            .revision = config[PCI_REVISION_ID],
            .singleFunction = config[PCI_HEADER_TYPE] != MULTI_FUNCTION_HEADER,
        };
    // In the trace, HeaderType is not the PCI header type, but 1 for a device with a single function.
    trace(TRACE_ADAPTER,
          "[ReadHbaPciIds] Board(%d). returnStat=%d. DeviceID=0x%x, VendorID=0x%x, SubVendorID=0x%x, "
          "SubSystemID=0x%x, HeaderType=0x%x\n",
          board, status, ids.device, ids.vendor, ids.subsystemVendor, ids.subsystem, ids.singleFunction);
    return status;
}

// Gets the PCI ids from the inventory. If the inventory does not have them, reads them from the configuration space.
static int findPciIds(int board, PciIds& ids)
{
    int status = int(RizGetPciIds(board, &ids.device, &ids.vendor, &ids.subsystem, &ids.subsystemVendor, &ids.revision,
                                  &ids.singleFunction));
    if (status == RM_STATUS_OK) {
        trace(TRACE_ADAPTER, "[GetPciIds] Using Cached data\n");
    } else if (isFCorFCoEAdapterByBoardNum(board)) {
        trace(TRACE_ADAPTER, "[GetPciIds] Failed to retrieve cached data.  Calling ReadHbaPciIds\n");
        status = readPciIds(board, ids);
    }
    // In the trace, HeaderType is not the PCI header type, but 1 for a device with a single function.
    trace(TRACE_ADAPTER,
          "[GetPciIds] rmStatus=0x%x. Board(%d). DeviceID=0x%x, VendorID=0x%x, SubVendorID=0x%x, SubSystemID=0x%x, "
          "RevisionID=0x%x, HeaderType=0x%x\n",
          status, board, ids.device, ids.vendor, ids.subsystemVendor, ids.subsystem, ids.revision, ids.singleFunction);
    return status;
}

int ReadHbaPciIds(int board, uint16_t* device, uint16_t* vendor, uint16_t* subsystem, uint16_t* subsystemVendor,
                  uint8_t* revision, uint8_t* singleFunction)
{
    const PciIdOutputs outputs{device, vendor, subsystem, subsystemVendor, revision, singleFunction};
    if (!isFCorFCoEAdapterByBoardNum(board) || !outputs.isComplete())
        return -1;
    PciIds ids{};
    const int status = readPciIds(board, ids);
    if (status == KDL_OK)
        outputs.fill(ids);
    return status;
}

int GetPciIds(int board, uint16_t* device, uint16_t* vendor, uint16_t* subsystem, uint16_t* subsystemVendor,
              uint8_t* revision, uint8_t* singleFunction)
{
    const PciIdOutputs outputs{device, vendor, subsystem, subsystemVendor, revision, singleFunction};
    if (!outputs.isComplete())
        return -1;
    PciIds ids{};
    const int status = findPciIds(board, ids);
    if (status == RM_STATUS_OK)
        outputs.fill(ids);
    return status;
}

bool getOrReadPciIds(int board, PciIds& ids)
{
    ids = {};
    return findPciIds(board, ids) == RM_STATUS_OK;
}

// ---- Configuration space

namespace {
// The place of a PCI capability in a PcieConfigRecord.
struct Place {
    uint8_t capability;
    uint16_t offset;
    uint16_t length;
};

struct ConfigSpace {
    const uint8_t* bytes;
    uint32_t size;

    bool containsWord(uint32_t offset) const { return offset + sizeof(uint32_t) <= size; }
    uint32_t word(uint32_t offset) const { return loadLe<uint32_t>(bytes + offset); }
};
}  // namespace

// Offsets in a PcieConfigRecord.
static constexpr uint16_t FIRST_DEVICE_REGISTER = 64;
static constexpr uint16_t EXPRESS_CAPABILITY = 148;
static constexpr Place CAPABILITIES[] = {
    {PCI_CAP_ID_PM, 88, 8},
    {PCI_CAP_ID_MSI, 96, 24},
    {PCI_CAP_ID_MSIX, 120, 12},
    {PCI_CAP_ID_VPD, 132, 8},
    {PCI_CAP_ID_EXP, EXPRESS_CAPABILITY, 60},
};
static constexpr Place EXTENDED_CAPABILITIES[] = {
    {PCI_EXT_CAP_ID_ERR, 256, 44},
    {PCI_EXT_CAP_ID_PWR, 300, 12},
};

// Copies the capability at this offset into the record, if there is a place for it. An adapter can report wrong
// offsets, so the copy must not exceed the configuration space.
template <size_t N>
static void copyCapability(const Place (&places)[N], const ConfigSpace& space, uint32_t offset,
                           PcieConfigRecord* record)
{
    const uint8_t id = space.bytes[offset];
    for (const Place& place : places)
        if (place.capability == id)
            std::copy_n(space.bytes + offset, std::min<uint32_t>(place.length, space.size - offset),
                        record->bytes + place.offset);
}

static void copyPciCapabilities(const ConfigSpace& space, PcieConfigRecord* record)
{
    // A valid list is shorter. The limit prevents an endless loop if the entries form a circle.
    constexpr int MAX_ENTRIES = 16;
    uint32_t offset = space.bytes[PCI_CAPABILITY_LIST];
    for (int i = 0; i < MAX_ENTRIES && offset != 0 && space.containsWord(offset); ++i) {
        copyCapability(CAPABILITIES, space, offset, record);
        offset = space.bytes[offset + PCI_CAP_LIST_NEXT];
    }
}

static void copyExtendedCapabilities(const ConfigSpace& space, PcieConfigRecord* record)
{
    // The limit prevents an endless loop if the entries form a circle. A valid list is much shorter, because each entry
    // takes several bytes of the extended configuration space.
    constexpr int MAX_ENTRIES = PCI_CFG_SPACE_EXP_SIZE - PCI_CFG_SPACE_SIZE - 1;
    uint32_t offset = PCI_CFG_SPACE_SIZE;
    for (int i = 0; i < MAX_ENTRIES && offset != 0 && space.containsWord(offset); ++i) {
        copyCapability(EXTENDED_CAPABILITIES, space, offset, record);
        offset = PCI_EXT_CAP_NEXT(space.word(offset));
    }
}

int CopyToPcieConfig(int board, PcieConfigRecord* record, const uint8_t* config, uint32_t length)
{
    // The configuration space consists of 32-bit registers, and begins with the standard header.
    if (!record || !config || length < PCI_STD_HEADER_SIZEOF || length > PCI_CFG_SPACE_EXP_SIZE || length % 4)
        return RM_STATUS_ERROR_INVALID_ARG;
    std::fill_n(record->bytes, std::min<size_t>(length, sizeof record->bytes), 0);
    std::copy_n(config, PCI_STD_HEADER_SIZEOF, record->bytes);
    if (length < PCI_CFG_SPACE_SIZE)
        return RM_STATUS_OK;

    const uint32_t firstCapability = config[PCI_CAPABILITY_LIST];
    if (firstCapability < PCI_STD_HEADER_SIZEOF)
        return RM_STATUS_ERROR;
    const auto bus = BusKind(IsPCIExpressUsingBoardNum(board));
    // Caskel and Pellix adapters have an additional register between the standard header and the first capability.
    if ((bus == BUS_CASKEL || bus == BUS_PELLIX) && firstCapability > PCI_STD_HEADER_SIZEOF)
        std::copy_n(config + PCI_STD_HEADER_SIZEOF, sizeof(uint32_t), record->bytes + FIRST_DEVICE_REGISTER);
    const ConfigSpace space{config, length};
    copyPciCapabilities(space, record);
    // Extended capabilities begin at byte 256. They are copied only if `config` is at least as long as the record.
    if (length >= sizeof record->bytes)
        copyExtendedCapabilities(space, record);
    return RM_STATUS_OK;
}

int ReadPCIELinkStatusCtl(int board, uint32_t* linkStatus)
{
    uint8_t config[PCI_CFG_SPACE_SIZE];
    if (!linkStatus || KDL_ReadPciCfg(board, config, 0, sizeof config) != KDL_OK)
        return RM_STATUS_ERROR;
    PcieConfigRecord record;
    const int status = CopyToPcieConfig(board, &record, config, sizeof config);
    if (status == RM_STATUS_OK)
        *linkStatus = loadLe<uint32_t>(record.bytes + EXPRESS_CAPABILITY + PCI_EXP_LNKCTL);
    return status;
}

// ---- PCI domain

static constexpr char DRIVER_DIR[] = "/sys/bus/pci/drivers/frfc";

// Reads the WWPN of a SCSI host, such as "0x10000002d0f00001". The path in sysfs depends on the version of the kernel.
static std::string readPortName(const fs::path& function, const std::string& host)
{
    const fs::path paths[] = {
        function / host / "fc_host" / host / "port_name",
        function / host / ("fc_host:" + host) / "port_name",
        fs::path("/sys/class/fc_host") / host / "port_name",
        fs::path("/sys/class/scsi_host") / host / "port_name",
    };
    std::string name;
    for (const fs::path& path : paths)
        if (readWholeFile(path.c_str(), name))
            break;
    return name;
}

// Returns true if the port with this WWPN belongs to the PCI function with this folder in sysfs.
static bool hasPort(const fs::path& functionFolder, const std::string& portName)
{
    const auto names = listDirectory(functionFolder.c_str());
    return std::any_of(names.begin(), names.end(), [&](const std::string& name) {
        // In the file that readPortName() reads, a line end follows the WWPN.
        return name.starts_with("host") && readPortName(functionFolder, name).starts_with(portName);
    });
}

// Returns the number of the PCI domain to which the adapter of a port belongs.
int GetDomainNumber(HBA_NAME port)
{
    return GetDomainNumUsingSysDir(port);  // GetDomainNumUsingLibSysFS() never finds a domain on Linux
}

int GetDomainNumUsingLibSysFS(HBA_NAME)
{
    return -1;  // Linux does not have the library that this function needs
}

int GetDomainNumUsingSysDir(HBA_NAME port)
{
    char portName[19];
    snprintf(portName, sizeof portName, "0x%016llx", static_cast<unsigned long long>(loadBe<uint64_t>(port.wwn)));
    for (const std::string& function : listDirectory(DRIVER_DIR))
        if (hasPort(fs::path(DRIVER_DIR) / function, portName))
            return int(strtol(function.c_str(), nullptr, 16));  // the domain comes first, as in "0000:3b:00.1"
    return -1;
}

// Reads `count` bytes of the PCI configuration space, beginning at the offset. The parameter without a name is not
// used.
RM_STATUS CRM_GetPCIConfigInfo(HBA_NAME port, void* buffer, int, int offset, int count)
{
    const int board = RizGetBoardNumber(&port);
    PortLock lock(board, __func__);
    if (!lock)
        return lock.status();
    const int failed = KDL_ReadPciCfg(board, buffer, static_cast<uint32_t>(offset), static_cast<uint32_t>(count));
    return failed ? RM_STATUS_ERROR : RM_STATUS_OK;
}
