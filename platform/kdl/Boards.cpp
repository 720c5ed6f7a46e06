// Which boards there are, and what drives them.
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "common/Bytes.h"
#include "platform/adapters/Driver.h"
#include "platform/kdl/Calls.h"

namespace sim {
namespace {

constexpr char LIBRARY_VERSION[] = "2.0.14.0";
constexpr uint8_t DRIVER_TYPE = 4;

int boardCount(const char* call)
{
    Store* store = geteuid() == 0 ? Store::get() : nullptr;
    int count = 0;
    while (store && count < KDL_MAX_BOARDS && store->byBoard(count))
        ++count;
    Fault fault;
    return faultFor(-1, call, -1, fault) ? std::min(fault.result, count) : count;
}

}  // namespace

Port* boardPort(int board)
{
    Store* store = geteuid() == 0 && board >= 0 && board < KDL_MAX_BOARDS ? Store::get() : nullptr;
    return store ? store->byBoard(board) : nullptr;
}

}  // namespace sim

using namespace sim;

int InitDiagEnv(KdlAdapter* table)
{
    if (!table)
        return 0;
    const int count = boardCount(__func__);
    for (int board = 0; board < count; ++board) {
        const Port& port = *boardPort(board);
        const PortState& state = port.state();
        KdlAdapter& entry = table[board];
        entry = {};
        entry.pciId = static_cast<uint32_t>(state.deviceId) << 16 | state.vendorId;
        entry.pciBus = state.pciBus;
        entry.pciSlot = (state.pciDevice & 0x1Fu) | static_cast<uint32_t>(state.pciFunction & 0x7) << 5;
        entry.driverInstance = driverInstanceOf(port);
        entry.flags = KDL_HOST_X86 | state.familyFlags;
    }
    return count;
}

int KDL_GetDrvInfo(int board, KdlDrvInfo* info)
{
    return onBoard(board, __func__, [&](Port& port) {
        const uint64_t newest = port.settingNumber("driver-info-version", KDL_DRV_INFO_FEATURES);
        if (!info || info->version < KDL_DRV_INFO_NAMES || info->version > newest)
            return KDL_FAILED;
        const uint8_t version = info->version;
        *info = {};
        info->version = version;
        info->driverType = static_cast<uint8_t>(port.settingNumber("driver-type", DRIVER_TYPE));
        copyText(info->driverVersion, port->driverVersion);
        copyText(info->driverName, port->driverName);
        std::copy_n(port->wwpn, sizeof port->wwpn, info->wwpn.wwn);
        std::copy_n(port->wwnn, sizeof port->wwnn, info->wwnn.wwn);
        if (version < KDL_DRV_INFO_FEATURES)
            return KDL_OK;
        info->sliMode = port->sliMode;
        info->features = port->features;
        return KDL_OK;
    });
}

int KDL_GetLibVer(char* text)
{
    if (!text)
        return KDL_FAILED;
    strcpy(text, LIBRARY_VERSION);
    return KDL_OK;
}
