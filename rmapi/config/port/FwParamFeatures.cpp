#include "rmapi/config/port/FwParamFeatures.h"

#include <iterator>

#include "RmAttributes.h"
#include "rmapi/adapters/boards/LocalPort.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/commands/Mailbox.h"
#include "rmapi/adapters/commands/SliConfig.h"

static RM_STATUS setFeature(int board, uint32_t feature, uint32_t value)
{
    return SC_CommonSetFeature(board, feature, sizeof value, &value);
}

// Acquires the semaphore of the port, and then sets the feature. `call` is the name of the calling function,
// for the log.
static RM_STATUS acquireSemaphoreAndSetFeature(int board, uint32_t feature, uint32_t value, const char* call)
{
    PortLock lock(board, call);
    return lock ? setFeature(board, feature, value) : lock.status();
}

constexpr size_t PORT_CONFIG_SIZE = 252;

// Reads the configuration of the port. ReadConfig4() returns a result of the driver library, which this function
// converts to a status code. Otherwise callers would confuse KDL_MAILBOX_FAILED with RM_STATUS_ERROR_NOT_SUPPORTED,
// which is the same number.
static RM_STATUS readPortConfig(int board, uint8_t (&config)[PORT_CONFIG_SIZE])
{
    const int result = ReadConfig4(board, config);
    if (result == KDL_OVERHEATED)
        return RM_STATUS_ERROR_HBA_OVERHEAT;
    return result == KDL_OK ? RM_STATUS_OK : convertMailboxStatusToRmStatus(result, RM_STATUS_ERROR);
}

// ---- Forward error correction

// Reads whether forward error correction (FEC) is enabled.
static RM_STATUS readFec(int board, uint8_t& enabled)
{
    constexpr size_t TOPOLOGY_SIZE = 52, FLAGS_OFFSET = 5;
    constexpr int FEC_ENABLED_BIT = 5;
    uint8_t topology[TOPOLOGY_SIZE] = {};
    if (const int failed = ReadTopology(board, topology))
        return static_cast<RM_STATUS>(failed);
    enabled = topology[FLAGS_OFFSET] >> FEC_ENABLED_BIT & 1;
    return RM_STATUS_OK;
}

RM_STATUS CRM_GetFecEnable(HBA_NAME port, uint8_t* enabled)
{
    int board;
    if (const RM_STATUS failed = findBoardUnlessFeatureIsMissing(FEATURE_FEC_ENABLE, port, board))
        return failed;
    return readFec(board, *enabled);
}

RM_STATUS CRM_SetFecEnable(HBA_NAME port, int enable)
{
    // The command expects one number, which consists of these flags and the number of the port.
    constexpr uint32_t ENABLE = 0x10000, FIBRE_CHANNEL_LINK = 0x40, LARGEST_PORT_NUMBER = 62;
    int board;
    if (const RM_STATUS failed = findBoardUnlessFeatureIsMissing(FEATURE_FEC_ENABLE, port, board))
        return failed;
    PortLock lock(board, __func__);
    if (!lock)
        return lock.status();

    uint8_t enabled = 0;
    if (const RM_STATUS failed = readFec(board, enabled))
        return failed;
    if (enabled == static_cast<uint8_t>(enable))
        return RM_STATUS_OK;
    uint32_t number = 0;
    if (const RM_STATUS failed = readPhysicalPortNumber(board, number))
        return failed;
    // The command accepts port numbers up to 62. A larger number is sent as 0, but no known adapter has so many ports.
    const uint32_t numberInCommand = number <= LARGEST_PORT_NUMBER ? number : 0;
    const uint32_t value = FIBRE_CHANNEL_LINK | (enable ? ENABLE : 0) | numberInCommand;
    return setFeature(board, SLI_FEATURE_FEC, value);
}

// ---- Port name assigned by the fabric

// Reads whether the fabric assigns the WWPN of the port (FA-PWWN).
RM_STATUS CRM_GetFwParamFaPwwn(HBA_NAME port, uint8_t* on)
{
    constexpr size_t FLAGS_OFFSET = 3;
    constexpr int FA_PWWN_ENABLED_BIT = 6;
    int board;
    if (const RM_STATUS failed = findBoardUnlessFeatureIsMissing(FEATURE_FA_PWWN_SUPPORTED, port, board))
        return failed;
    uint8_t config[PORT_CONFIG_SIZE] = {};
    if (const RM_STATUS failed = readPortConfig(board, config))
        return failed;
    *on = config[FLAGS_OFFSET] >> FA_PWWN_ENABLED_BIT & 1;
    return RM_STATUS_OK;
}

// Sets whether the fabric assigns the WWPN of the port (FA-PWWN).
RM_STATUS CRM_SetFwParamFaPwwn(HBA_NAME port, int on)
{
    int board;
    if (const RM_STATUS failed = findBoardUnlessFeatureIsMissing(FEATURE_FA_PWWN_SUPPORTED, port, board))
        return failed;
    return acquireSemaphoreAndSetFeature(board, SLI_FEATURE_FA_PWWN, on != 0, __func__);
}

// ---- Dynamic D_Port

constexpr int DPORT_ENABLE_UNUSED = 1;  // the argument `enable`, which has an effect only with DPORT_MODE_TEST

// Reads whether the switch controls the D_Port tests of the port.
static RM_STATUS readDynamicDPort(int board, uint8_t& on)
{
    uint8_t supported = 0, dynamic = 0;
    if (const RM_STATUS failed =
            SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_QUERY, DPORT_ENABLE_UNUSED, &supported, &dynamic))
        return failed;
    if (!supported)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    on = dynamic;
    return RM_STATUS_OK;
}

RM_STATUS CRM_GetFwParamDynamicDPort(HBA_NAME port, uint8_t* on)
{
    int board;
    if (const RM_STATUS failed = findBoardUnlessFeatureIsMissing(FEATURE_DYNAMIC_DPORT_SUPPORTED, port, board))
        return failed;
    return readDynamicDPort(board, *on);
}

RM_STATUS CRM_SetFwParamDynamicDPort(HBA_NAME port, int on)
{
    int board;
    if (const RM_STATUS failed = findBoardUnlessFeatureIsMissing(FEATURE_DYNAMIC_DPORT_SUPPORTED, port, board))
        return failed;
    PortLock lock(board, __func__);
    if (!lock)
        return lock.status();

    uint8_t current = 0;
    if (const RM_STATUS failed = readDynamicDPort(board, current))
        return failed;
    uint8_t requested = static_cast<uint8_t>(on);
    if (current == requested)
        return RM_STATUS_ERROR_SAME_VALUES;
    return SC_Perform_FcoeSetDPortMode(board, DPORT_MODE_SET_DYNAMIC, DPORT_ENABLE_UNUSED, nullptr, &requested);
}

// ---- Persistent topology

namespace {
struct Topology {
    uint8_t failover, type;  // the two numbers with which the adapter reports this topology
    uint32_t request;        // the value that sets this topology with SLI_FEATURE_TOPOLOGY
};
}  // namespace

// The index of a row is the code by which callers identify the topology (see CRM_GetFwParamTopology()).
static constexpr Topology TOPOLOGIES[] = {
    {.failover = 1, .type = 0, .request = 4},
    {.failover = 1, .type = 1, .request = 5},
    {.failover = 0, .type = 2, .request = 2},
    {.failover = 0, .type = 1, .request = 1},
};
static constexpr int LOOP = 2;  // the index of the loop in TOPOLOGIES; the rows before it allow failover

// Converts the topology that the adapter has reported into its index in TOPOLOGIES.
static RM_STATUS convertTopologyFlagsToCode(uint8_t flags, uint8_t& code)
{
    // Bit 7 says whether the other bits are valid. Bit 6 and bits 4 to 5 are the two numbers that identify a topology.
    const int valid = flags >> 7;
    const int failover = flags >> 6 & 1;
    const int type = flags >> 4 & 3;
    if (!valid) {
        trace(TRACE_DETAIL, "\n[CRM_GetFwParamTopology] - ERROR: Invalid Persistent Topology Valid (PTV) value = %d\n",
              valid);
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    }
    for (const Topology& topology : TOPOLOGIES) {
        if (topology.failover == failover && topology.type == type) {
            code = static_cast<uint8_t>(&topology - TOPOLOGIES);
            return RM_STATUS_OK;
        }
    }
    trace(TRACE_DETAIL, "\n[CRM_GetFwParamTopology] - ERROR = Invalid persistent topology (PT) value = %d, TF = %d\n",
          type, failover);
    return RM_STATUS_ERROR;
}

RM_STATUS CRM_GetFwParamTopology(HBA_NAME port, uint8_t* code)
{
    constexpr size_t TOPOLOGY_OFFSET = 6;
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
    if (const RM_STATUS unsupported = requireFeature(FEATURE_PERSISTENT_TOPOLOGY_SUPPORTED, port))
        return unsupported;
    uint8_t config[PORT_CONFIG_SIZE] = {};
    if (const RM_STATUS failed = readPortConfig(board, config))
        return failed;
    return convertTopologyFlagsToCode(config[TOPOLOGY_OFFSET], *code);
}

RM_STATUS CRM_SetFwParamTopology(HBA_NAME port, int code)
{
    const int board = RizGetBoardNumber(&port);
    if (board < 0)
        return RM_STATUS_ERROR_NOT_DOVOVE_PORT;
    if (const RM_STATUS unsupported = requireFeature(FEATURE_PERSISTENT_TOPOLOGY_SUPPORTED, port))
        return unsupported;
    if (code < 0 || code >= static_cast<int>(std::size(TOPOLOGIES)))
        return RM_STATUS_ERROR_PARAM_VALUE;
    // The codes below LOOP allow failover to another topology. Newer adapters do not support this, and only some of
    // them support a loop.
    const bool isNewerAdapter = hasFeature(port, FEATURE_DIREZOV_G6) || hasFeature(port, FEATURE_ZEVUDE);
    if (isNewerAdapter && code < LOOP)
        return RM_STATUS_ERROR_PARAM_VALUE;
    if (isNewerAdapter && code == LOOP)
        if (const RM_STATUS unsupported = requireFeature(FEATURE_LOOP_TOPOLOGY_SUPPORTED, port))
            return unsupported;
    return acquireSemaphoreAndSetFeature(board, SLI_FEATURE_TOPOLOGY, TOPOLOGIES[code].request, __func__);
}
