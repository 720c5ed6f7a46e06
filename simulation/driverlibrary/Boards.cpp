// Simulates the driver calls that list the boards, and that report the versions of the driver and its library. A board
// is the number of a port in the driver.
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "common/Bytes.h"
#include "simulation/adapters/Driver.h"
#include "simulation/driverlibrary/Calls.h"

namespace sim {
namespace {

constexpr char LIBRARY_VERSION[] = "2.0.14.0";
constexpr uint8_t DRIVER_TYPE = 4;

// Only root can use the functions of the driver library (see Kdl.h). For other users, the library finds no boards.
bool isCallerRoot()
{
    return geteuid() == 0;
}

// Returns the number of boards. If a test has defined a fault for the function `call`, the number is at most
// Fault::result.
int countBoards(const char* call)
{
    Store* store = isCallerRoot() ? Store::get() : nullptr;
    int count = 0;
    while (store && count < KDL_MAX_BOARDS && store->findPortByBoard(count))
        ++count;
    constexpr int NO_BOARD = -1;  // the call is not for a single board
    Fault fault;
    const bool isReduced = recordCallAndApplyFault(NO_BOARD, call, NO_COMMAND, fault);
    return isReduced ? std::min(fault.result, count) : count;
}

}  // namespace

Port* findBoardPort(int board)
{
    Store* store = isCallerRoot() && board >= 0 && board < KDL_MAX_BOARDS ? Store::get() : nullptr;
    return store ? store->findPortByBoard(board) : nullptr;
}

}  // namespace sim

using namespace sim;

int InitDiagEnv(KdlAdapter* table)
{
    constexpr uint32_t SLOT_MASK = 0x1F, FUNCTION_MASK = 0x7, FUNCTION_SHIFT = 5;
    if (!table)
        return 0;
    const int count = countBoards(__func__);
    for (int board = 0; board < count; ++board) {
        const Port& port = *findBoardPort(board);
        const PortState& state = port.state();
        KdlAdapter& entry = table[board];
        fillWithMeaninglessBytes(entry);  // the real driver sets only the members below
        entry.pciId = static_cast<uint32_t>(state.deviceId) << 16 | state.vendorId;
        entry.pciBus = state.pciBus;
        entry.pciSlot = (state.pciDevice & SLOT_MASK) | (state.pciFunction & FUNCTION_MASK) << FUNCTION_SHIFT;
        entry.driverInstance = getDriverInstance(port);
        entry.flags = KDL_HOST_X86 | state.familyFlags;
    }
    return count;
}

// The setting "driver-info-version" is the newest version of KdlDrvInfo that the driver supports. If the caller
// requests a newer version, the oldest drivers fail, and later drivers return the newest version that they support.
int KDL_GetDrvInfo(int board, KdlDrvInfo* info)
{
    return runOnBoard(board, __func__, [&](Port& port) {
        const uint64_t newestSupported = port.getNumericSetting("driver-info-version", KDL_DRV_INFO_FEATURES);
        const bool isOldestDriver = newestSupported == KDL_DRV_INFO_NAMES;
        if (!info || info->version < KDL_DRV_INFO_NAMES || (isOldestDriver && info->version > newestSupported))
            return KDL_FAILED;
        const auto version = static_cast<uint8_t>(std::min<uint64_t>(info->version, newestSupported));
        fillWithMeaninglessBytes(*info);  // the real driver sets only the members below
        info->version = version;
        info->interfaceLevel = 0;
        info->driverType = static_cast<uint8_t>(port.getNumericSetting("driver-type", DRIVER_TYPE));
        copyTextAndFill(info->driverVersion, port->driverVersion);
        copyTextAndFill(info->driverName, port->driverName);
        std::copy_n(port->wwnn, sizeof port->wwnn, info->wwnn.wwn);
        // Older versions of the record contain the port name. Newer versions contain the features instead.
        if (version < KDL_DRV_INFO_FEATURES) {
            std::copy_n(port->wwpn, sizeof port->wwpn, info->wwpn.wwn);
            return KDL_OK;
        }
        info->wwpn = {};
        info->sliMode = port->sliMode;
        info->features = port->features;
        return KDL_OK;
    });
}

// The setting "library-version" of the port with board number 0 replaces the default version.
int KDL_GetLibVer(char* text)
{
    constexpr size_t BUFFER_SIZE = 256;  // each caller must pass a buffer of this size
    if (!text)
        return KDL_FAILED;
    const Port* first = findBoardPort(0);
    const std::string version = first ? first->setting("library-version", LIBRARY_VERSION) : LIBRARY_VERSION;
    // copyTextAndFill() needs an array, because it fills the whole buffer.
    auto& buffer = *reinterpret_cast<char(*)[BUFFER_SIZE]>(text);
    copyTextAndFill(buffer, version);
    return KDL_OK;
}
