// The driver of a port, and the names of all ports.
#include <algorithm>
#include <cstdlib>
#include <string>
#include <utility>
#include <vector>

#include "common/AttributeList.h"
#include "common/Log.h"
#include "rmapi/adapters/AdapterUtil.h"
#include "rmapi/adapters/AttributeBlocks.h"
#include "rmapi/adapters/BoardMap.h"

namespace {

enum DriverType : uint32_t { LEGACY_DRIVER = 4, DRIVER_8 = 5 };

// One attribute block of a port, to look something up in.
class PortBlock {
public:
    using Builder = RM_STATUS (*)(const HBA_NAME* port, void* entries, uint32_t* count, uint16_t* used, uint16_t size);

    PortBlock(Builder build, const HBA_NAME& port)
        : m_status(build(&port, m_list.entries, &m_list.count, &m_used, sizeof m_list))
    {
    }

    RM_STATUS status() const { return m_status; }
    bool find(uint16_t tag, Attribute& entry) const { return AttributeReader(&m_list, m_used).find(tag, entry); }

private:
    struct {
        uint32_t count = 0;
        uint8_t entries[4092];
    } m_list;
    uint16_t m_used = 0;
    RM_STATUS m_status;
};

}  // namespace

// ---- Driver type

RM_STATUS GetDriverType(HBA_NAME port, HBA_HANDLE handle, uint32_t* type)
{
    return GetLinuxDriverType(port, handle, type);
}

RM_STATUS GetLinuxDriverType(HBA_NAME port, HBA_HANDLE, uint32_t* type)
{
    constexpr size_t VERSION_LIMIT = 64;
    constexpr int LAST_LEGACY_MAJOR = 7;
    *type = LEGACY_DRIVER;
    const PortBlock block(buildDriverVersion, port);
    if (block.status() != RM_STATUS_OK) {
        trace(TRACE_DETAIL, "error back from  buildHbaAttributes; status = %x\n", block.status());
        return block.status();
    }
    Attribute version;
    if (!block.find(DriverVersion, version))
        return RM_STATUS_OK;
    const std::string text(reinterpret_cast<const char*>(version.value),
                           std::min<size_t>(version.length, VERSION_LIMIT));
    if (text.find('.') != std::string::npos && atoi(text.c_str()) > LAST_LEGACY_MAJOR)
        *type = DRIVER_8;
    return RM_STATUS_OK;
}

RM_STATUS GetDriverTypeByBoard(int, uint32_t* type)
{
    *type = LEGACY_DRIVER;
    return RM_STATUS_OK;
}

// ---- Names

RM_STATUS GetAllNodeAddr(HBA_NAME, RM_NodeAddrList* list)
{
    uint32_t count = GetLocalDovovePortCount();
    if (std::exchange(list->count, count) < count)
        return RM_STATUS_ERROR_BUFFER_TOO_SMALL;
    std::vector<uint32_t> boards(count + 1);  // a host without ports asks with room, too
    const RM_STATUS status = GetAllLocalHBAInstances(&count, boards.data());
    if (status != RM_STATUS_OK)
        return status;
    boards.resize(count);
    list->count = 0;
    for (uint32_t board : boards) {
        HBA_NAME name;
        if (RizGetWwpn(int(board), &name) == RM_STATUS_OK && !(name == HBA_NAME{}))  // zero: it could not be read
            list->ports[list->count++] = name;
    }
    return RM_STATUS_OK;
}
