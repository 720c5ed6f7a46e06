#include "rmapi/adapters/boards/AdapterNames.h"

#include "common/Log.h"
#include "common/Settings.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "rmapi/adapters/commands/DataOrder.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/adapters/flash/ConfigRegions.h"
#include "rmapi/adapters/flash/Wakeup.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/adapters/inventory/FeatureLog.h"
#include "rmapi/adapters/outofservice/Guards.h"
#include "rmapi/adapters/outofservice/Restarts.h"

// Converts a name from the byte order of the network to that of the adapter, or back.
HBA_NAME convertWwnByteOrder(bool sli4, const void* name)
{
    HBA_NAME result;
    memcpy(&result, name, sizeof result);
    if (!sli4)  // SLI-3 adapters store the bytes of each half of a name in reverse order
        SwapDataBlock(&result, &result, sizeof result);
    return result;
}

namespace {

struct Names {
    HBA_NAME wwpn;
    HBA_NAME wwnn;
};

// ---- Reading names

constexpr uint32_t REGION_CAPACITY = 1000;

// Checks that a successful read operation has returned enough bytes: both names of the port from REGION_NV_PARAMS, or
// the factory address from another region. Otherwise returns an error; see checkRegionLength().
RM_STATUS checkEnoughBytesWereRead(RM_STATUS status, ConfigRegion region, uint32_t length)
{
    return checkRegionLength(status, length, region == REGION_NV_PARAMS ? sizeof(Names) : sizeof(HBA_NAME));
}

// Reads a region of an SLI-4 adapter.
RM_STATUS readRegion(int board, ConfigRegion region, uint8_t (&data)[REGION_CAPACITY])
{
    constexpr uint32_t ANY_PORT = 0, START = 0;  // the port number does not matter for a region
    uint32_t length = sizeof data;
    const int failed = KDL_IssueDumpMBox(board, KDL_DUMP_REGION, ANY_PORT, region, START, data, &length);
    if (failed)
        trace(TRACE_ADAPTER, "[ReadAdapterWWN] KDL_IssueDumpMBox(Region %d) failed (Board:%d, returnStat:%d).\n",
              region, board, failed);
    return checkEnoughBytesWereRead(static_cast<RM_STATUS>(failed), region, length);
}

// Reads the first 32-bit words of a region.
RM_STATUS readRegionWords(int board, ConfigRegion region, uint32_t words, uint8_t* data)
{
    constexpr uint16_t START = 0;
    uint32_t length = 0;
    const RM_STATUS status = DumpConfigurationData(board, data, region, words, START, &length);
    return checkEnoughBytesWereRead(status, region, length);
}

// Reads a region of an SLI-3 adapter with BFS_ReadConfigRegion(), after `failedCall` has failed. Returns true if the
// region was read. For SLI-4 adapters, this would only repeat the driver call of readRegion().
bool readRegionAfterFailedCall(int board, ConfigRegion region, const char* failedCall, uint8_t (&data)[REGION_CAPACITY])
{
    uint32_t length = sizeof data;
    const RM_STATUS status = BFS_ReadConfigRegion(board, region, sizeof data, &length, data);
    if (checkEnoughBytesWereRead(status, region, length) != RM_STATUS_OK)
        return false;
    // In the trace, returnStat is the status of BFS_ReadConfigRegion(), and not that of the failed call.
    trace(TRACE_ADAPTER, "[ReadAdapterWWN] %s failed (Board:%d, returnStat:%d). BFS_ReadConfigRegion(%d) succeeded.\n",
          failedCall, board, RM_STATUS_OK, region);
    return true;
}

// Reads the address that the adapter got in the factory, and derives the port name and the node name from it. The names
// differ only in their first byte.
RM_STATUS readDefaultWwns(int board, bool sli4, Names& names)
{
    constexpr uint8_t PORT = 0x10, SILVAR_PORT = 0x24, NODE = 0x20;  // first bytes of the names
    trace(TRACE_ADAPTER, "[ReadAdapterWWN] Case: RIZ_READ_WWN_DEFAULT. Board: %d. Calling ReadFlashIEEEAddress...\n",
          board);
    uint8_t address[REGION_CAPACITY] = {};
    RM_STATUS status =
        sli4 ? readRegion(board, REGION_FACTORY_ADDRESS_SLI4, address) : ReadFlashIEEEAddress(board, address);
    // Some SLI-3 adapters have the address in the same region as SLI-4 adapters. So read this region, too.
    if (status && !sli4 &&
        readRegionAfterFailedCall(board, REGION_FACTORY_ADDRESS_SLI4, "ReadFlashIEEEAddress", address))
        status = RM_STATUS_OK;
    if (status)
        return status;

    names.wwpn = names.wwnn = convertWwnByteOrder(sli4, address);
    names.wwnn.wwn[0] = NODE;
    // On SLI-3 adapters other than Silvar, the port name is the address itself.
    if (sli4)
        names.wwpn.wwn[0] = PORT;
    else if (isSilvarBoard(AdapterFamily(board)))
        names.wwpn.wwn[0] = SILVAR_PORT;
    return RM_STATUS_OK;
}

// Reads the port name and the node name from region 0 of the flash.
RM_STATUS readFlashWwns(int board, bool sli4, Names& names)
{
    constexpr uint32_t WORDS = 4;  // the size of the port name and the node name together
    trace(TRACE_ADAPTER,
          "[ReadAdapterWWN] Case: RIZ_READ_WWN_NON_VOLATILE. Board:%d. Calling DumpConfigurationData(0)...\n", board);
    uint8_t parameters[REGION_CAPACITY] = {};
    RM_STATUS status = sli4 ? readRegion(board, REGION_NV_PARAMS, parameters)
                            : readRegionWords(board, REGION_NV_PARAMS, WORDS, parameters);
    // For SLI-3 adapters, the driver library has another function that reads the region. It may succeed.
    if (status && !sli4 && readRegionAfterFailedCall(board, REGION_NV_PARAMS, "DumpConfigurationData(0)", parameters))
        status = RM_STATUS_OK;
    if (status)
        return status;
    names = {convertWwnByteOrder(sli4, parameters), convertWwnByteOrder(sli4, parameters + sizeof names.wwpn)};
    return RM_STATUS_OK;
}

// Offsets in the mailbox commands that read and write the names.
constexpr size_t WWPN = 20;
constexpr size_t WWNN = 28;
constexpr size_t HARD_ADDRESSES = 36;  // the AL_PA (1 byte), followed by the preferred D_ID (3 bytes)

// Reads the names that the port is using. The adapter itself decides which names it returns: the volatile names or, if
// the port has none, the names in its flash.
RM_STATUS readVolatileWwns(int board, bool sli4, Names& names)
{
    trace(TRACE_ADAPTER, "[ReadAdapterWWN] Case: RIZ_READ_WWN_VOLATILE. Board:%d. Calling ReadNvramParams...\n", board);
    Sli4Mailbox mailbox{};
    const RM_STATUS status = sli4 ? ReadNvramParamsSLI4(board, &mailbox) : ReadNvramParams(board, &mailbox);
    if (status && sli4)
        trace(TRACE_ADAPTER, "[ReadAdapterWWN] ReadNvramParamsSLI4 failed. Board:%d. returnStat=%d\n", board, status);
    if (status)
        return status;
    names = {convertWwnByteOrder(sli4, mailbox.bytes + WWPN), convertWwnByteOrder(sli4, mailbox.bytes + WWNN)};
    return RM_STATUS_OK;
}

}  // namespace

RM_STATUS ReadFlashIEEEAddress(int board, uint8_t address[8])
{
    constexpr uint32_t WORDS = 2;
    return readRegionWords(board, RizIsSli4(board) ? REGION_FACTORY_ADDRESS_SLI4 : REGION_FACTORY_ADDRESS, WORDS,
                           address);
}

RM_STATUS ReadAdapterWWN(int board, int mode, HBA_NAME* wwpn, HBA_NAME* wwnn)
{
    if (!wwpn || !wwnn)
        return RM_STATUS_ERROR_INVALID_ARG;
    const bool sli4 = RizIsSli4(board);
    Names names;
    RM_STATUS status = RM_STATUS_ERROR_INVALID_ARG;
    if (mode == RIZ_READ_WWN_DEFAULT)
        status = readDefaultWwns(board, sli4, names);
    else if (mode == RIZ_READ_WWN_NON_VOLATILE)
        status = readFlashWwns(board, sli4, names);
    else if (mode == RIZ_READ_WWN_VOLATILE)
        status = readVolatileWwns(board, sli4, names);
    if (status)
        return status;
    *wwpn = names.wwpn;
    *wwnn = names.wwnn;
    trace(TRACE_ADAPTER, "[ReadAdapterWWN] wwpn: %s\n", Convert::toString(&names.wwpn).c_str());
    trace(TRACE_ADAPTER, "[ReadAdapterWWN] wwnn: %s\n", Convert::toString(&names.wwnn).c_str());
    return RM_STATUS_OK;
}

// ---- Changing names

namespace {

// A mailbox with the names and the hard addresses of a port. The caller reads the mailbox, changes it, and writes it
// back. The traces name ChangeAdapterWWN(), the only user of this class.
class NvMailbox {
public:
    explicit NvMailbox(int board) : m_board(board), m_sli4(RizIsSli4(board)) {}

    bool sli4() const { return m_sli4; }

    RM_STATUS read()
    {
        trace(TRACE_ADAPTER, "[ChangeAdapterWWN] Step 1: MBX_READ_NV...\n");
        return sendCommand(m_sli4 ? repeated::READ_NAMES_SLI4 : repeated::READ_NAMES);
    }

    void setNames(const Names& names)
    {
        trace(TRACE_ADAPTER, "[ChangeAdapterWWN] Step 2: Filling in WWPN and WWNN...!\n");
        const Names stored{convertWwnByteOrder(m_sli4, &names.wwpn), convertWwnByteOrder(m_sli4, &names.wwnn)};
        memcpy(m_mailbox.bytes + WWPN, &stored.wwpn, sizeof stored.wwpn);
        memcpy(m_mailbox.bytes + WWNN, &stored.wwnn, sizeof stored.wwnn);
        trace(TRACE_ADAPTER, "[ChangeAdapterWWN] wwnn: %s\n", Convert::toString(&names.wwnn).c_str());
        trace(TRACE_ADAPTER, "[ChangeAdapterWWN] wwpn: %s\n", Convert::toString(&names.wwpn).c_str());
    }

    // Replaces the hard addresses in this mailbox by the hard addresses in flash. Call this function before write(),
    // because read() may have returned volatile addresses, which must not be written to flash.
    RM_STATUS copyHardAddressesFromFlash()
    {
        NvParams stored;
        const RM_STATUS status = readWholeRegion(m_board, REGION_NV_PARAMS, &stored, sizeof stored, sizeof stored);
        if (status == RM_STATUS_OK)
            memcpy(m_mailbox.bytes + HARD_ADDRESSES, &stored.alPa, sizeof stored.alPa + sizeof stored.dId);
        const bool hasNone =
            status == RM_STATUS_ERROR_NOT_SUPPORTED || status == RM_STATUS_ERROR_REGION_NOT_INITIALIZED;
        return hasNone ? RM_STATUS_OK : status;
    }

    // Clears the addresses in this mailbox, and traces their old values.
    void clearHardAddresses()
    {
        const uint8_t* addresses = m_mailbox.bytes + HARD_ADDRESSES;
        trace(TRACE_ADAPTER, "[ChangeAdapterWWN] hardAL_PA=0x%x, Pref_DID=0x%x. Setting to 0.\n", addresses[0],
              loadLe<uint32_t>(addresses) >> 8);
        storeLe<uint32_t>(m_mailbox.bytes + HARD_ADDRESSES, 0);
    }

    RM_STATUS write()
    {
        trace(TRACE_ADAPTER, "[ChangeAdapterWWN] Step 3: MBX_WRITE_NV (0x3)...\n");
        return sendCommand(m_sli4 ? repeated::WRITE_NAMES_SLI4 : repeated::WRITE_NAMES);
    }

    RM_STATUS writeVolatile()
    {
        trace(TRACE_ADAPTER, "[ChangeAdapterWWN] Step 4: MBX_WRITE_VOLATILE...\n");
        return sendCommand(m_sli4 ? repeated::WRITE_VOLATILE_NAMES_SLI4 : repeated::WRITE_VOLATILE_NAMES);
    }

private:
    RM_STATUS sendCommand(const RepeatedCommand& command);

    int m_board;
    bool m_sli4;
    Sli4Mailbox m_mailbox{};
};

RM_STATUS NvMailbox::sendCommand(const RepeatedCommand& command)
{
    const int result = sendCommandWithRetries(m_board, command, m_mailbox);
    if (result == KDL_OK)
        return RM_STATUS_OK;
    storeLastMailboxFailure(m_mailbox);
    const char* call = m_sli4 ? "KDL_IssueMboxWithRetryV2" : "KDL_IssueMboxWithRetry";
    const char* name = m_sli4 ? "mb4" : "mb";
    if (m_mailbox.command() == MBX_WRITE_VOLATILE)
        trace(TRACE_ADAPTER, "[ChangeAdapterWWN] MBX_WRITE_VOLATILE. %s=%d, %s.mbxCommand=0x%x, %s.mbxStatus=0x%x\n",
              call, result, name, m_mailbox.command(), name, m_mailbox.status());
    else
        trace(TRACE_ADAPTER, "[ChangeAdapterWWN] %s returnStat: 0x%x; %s.mbxCommand: 0x%x; %s.mbxStatus: 0x%x\n", call,
              result, name, m_mailbox.command(), name, m_mailbox.status());
    // In spite of its type, the returned number is the result of the driver library. Callers convert it into a real
    // RM_STATUS with convertWwnStatusToRmStatus() (WwnRecord.h).
    return static_cast<RM_STATUS>(result);
}

// Puts the adapter into a state (KDL_ENV_*), and waits for half a second before the next command. The two texts name
// the state in the traces.
RM_STATUS enterAdapterState(DumpEnvironment& environment, int state, const char* failureText, const char* successText)
{
    constexpr uint32_t PAUSE_BEFORE_NEXT_COMMAND_US = 500'000;
    const int reached = environment.enterMode(state);
    if (reached != state) {
        trace(TRACE_ADAPTER, "[ChangeAdapterWWN] Failed to put HBA %s. KDL_SetDumpEnv(board, %d) returned %d\n",
              failureText, state, reached);
        // The caller receives the number of the reached state, which is not an RM_STATUS. convertWwnStatusToRmStatus()
        // (WwnRecord.h) converts all these numbers to RM_STATUS_ERROR. 0 is replaced, because it would mean success.
        return static_cast<RM_STATUS>(reached ? reached : RM_STATUS_ERROR);
    }
    trace(TRACE_ADAPTER, "[ChangeAdapterWWN] Board is in %s mode...\n", successText);
    riz_usleep(PAUSE_BEFORE_NEXT_COMMAND_US);
    return RM_STATUS_OK;
}

// Puts an SLI-3 adapter into the state "warm start", in which it accepts volatile names.
RM_STATUS enterWarmStartState(DumpEnvironment& environment)
{
    if (environment.enterMode(KDL_ENV_QUERY) == KDL_ENV_WARM_START)
        return RM_STATUS_OK;
    // The texts complete the traces "Failed to put HBA ..." and "Board is in ... mode".
    if (const RM_STATUS failed = enterAdapterState(environment, KDL_ENV_OFFLINE, "offline", "offline"))
        return failed;
    return enterAdapterState(environment, KDL_ENV_WARM_START, "in WarmStart", "WarmStart");
}

// Restarts an SLI-3 adapter without its self test. The driver library already repeats the command while the adapter is
// busy. If the restart still fails, this function repeats it, too.
RM_STATUS restartWithoutSelfTest(int board)
{
    constexpr int ATTEMPTS = 5;
    constexpr uint32_t PAUSE_US = 200'000;
    RM_STATUS status = RM_STATUS_OK;
    for (int attempt = 0; attempt < ATTEMPTS; ++attempt) {
        if (attempt > 0)
            riz_usleep(PAUSE_US);
        SliMailbox mailbox{};
        const int result = restartByCommand(board, repeated::RESTART_WITHOUT_TEST, mailbox);
        if (result == KDL_OK)
            return RM_STATUS_OK;
        if (result == KDL_OVERHEATED)
            return RM_STATUS_ERROR_HBA_OVERHEAT;

        const uint16_t reason = mailbox.status();
        const RM_STATUS statusForOtherReasons = reason ? reason : RM_STATUS_ERROR;  // not 0, which would mean success
        status = convertMailboxStatusToRmStatus(reason, statusForOtherReasons);
        // The adapter is too hot, has failed or does not reply. So the command is not repeated.
        if (reason == MAILBOX_STATUS_OVERHEAT || reason == MAILBOX_STATUS_HARD_FAILURE ||
            reason == MAILBOX_STATUS_TIMEOUT)
            break;
        trace(TRACE_ADAPTER,
              "[ChangeAdapterWWN] KDL_IssueMboxWithRetry (0x1A) failed. ReturnStat = %d (mb.mbxStatus = %x, kdlStatus "
              "= %x)\n",
              status, reason, result);
    }
    return status;
}

// Waits until a restarted adapter accepts commands, but at most 100 seconds. If the adapter is still not ready, the
// next command of the caller fails.
void waitUntilReady(int board)
{
    constexpr uint32_t READY = KDL_HOST_STATUS_MAILBOX_READY | KDL_HOST_STATUS_FIRMWARE_READY;
    constexpr int MAX_WAITS = 1000;
    constexpr uint32_t PAUSE_US = 100'000;
    int waits = 0;
    while (waits < MAX_WAITS) {
        riz_usleep(PAUSE_US);
        ++waits;
        uint32_t status = 0;
        if (ReadCtlReg(board, &status, KDL_HOST_STATUS) == KDL_OK && (status & READY) == READY) {
            trace(TRACE_ADAPTER,
                  "[ChangeAdapterWWN] HS_MBRDY and HS_FFRDY conditions met. Board is ready for MBX_WRITE_VOLATILE.\n");
            break;
        }
    }
    trace(TRACE_ADAPTER, "[ChangeAdapterWWN] waittime spent=%d (x100 ms). Calling MBX_WRITE_VOLATILE...\n", waits);
}

// Restarts an SLI-3 adapter in the state "warm start", and writes the volatile names from `parameters`.
RM_STATUS restartAndWriteVolatileWwns(int board, DumpEnvironment& environment, NvMailbox& parameters)
{
    trace(TRACE_ADAPTER,
          "[ChangeAdapterWWN] Step 3: Put adapter in Port Ready state (off-line, WarmStart, and Restart skip post)\n");
    if (const RM_STATUS failed = enterWarmStartState(environment))
        return failed;
    if (const RM_STATUS failed = restartWithoutSelfTest(board)) {
        trace(TRACE_ADAPTER, "[ChangeAdapterWWN] MBX_RESTART with skip_post(1) failed. Status=%d\n", failed);
        return failed;
    }
    waitUntilReady(board);
    return parameters.writeVolatile();
}

RM_STATUS changeFlashWwns(int board, const Names& names)
{
    trace(TRACE_ADAPTER, "[ChangeAdapterWWN] Case: RIZ_WRITE_WWN_NON_VOLATILE. Board:%d.\n", board);
    NvMailbox parameters(board);
    if (const RM_STATUS failed = parameters.read())
        return failed;
    // The names are written together with the hard addresses. But read() may have returned volatile addresses, which
    // must not be written to flash.
    if (const RM_STATUS failed = parameters.copyHardAddressesFromFlash())
        return failed;
    parameters.setNames(names);
    return parameters.write();
}

RM_STATUS changeVolatileWwns(int board, const Names& names)
{
    trace(TRACE_ADAPTER, "[ChangeAdapterWWN] Case: MBX_WRITE_VOLATILE. Board:%d.\n", board);
    if (!canRestartOrLogReason(board))  // with half-written firmware, the adapter would not start again
        return RM_STATUS_ERROR_LIBKDL;
    NvMailbox parameters(board);
    if (const RM_STATUS failed = parameters.read())
        return failed;
    parameters.setNames(names);
    // The port uses the names in flash again only if the volatile names and the hard addresses are all zero.
    const bool restoresFlashNames = names.wwpn == HBA_NAME{} && names.wwnn == HBA_NAME{};
    if (restoresFlashNames)
        parameters.clearHardAddresses();

    if (parameters.sli4()) {
        trace(TRACE_ADAPTER,
              "[ChangeAdapterWWN] SLI-4 detected. Skip Port Ready state preparation(off-line, WarmStart, and Restart "
              "skip post).\n");
        return parameters.writeVolatile();
    }
    // An SLI-3 adapter accepts volatile names only in the state "warm start". DumpEnvironment can enter this state,
    // too: it is not only for dumps. end() brings the adapter online again.
    DumpEnvironment environment(board);
    const RM_STATUS status = restartAndWriteVolatileWwns(board, environment, parameters);
    environment.end();
    // If end() cannot bring the adapter online, end() resets the adapter. The reset can delete the volatile names.
    const bool hasKeptNames = environment.onlineResult() == KDL_ENV_ONLINE;
    if (status == RM_STATUS_OK && !hasKeptNames)
        return RM_STATUS_ERROR;
    return status;
}

}  // namespace

RM_STATUS ChangeAdapterWWN(int board, HBA_NAME wwpn, HBA_NAME wwnn, int mode)
{
    constexpr int MODE_MASK = 0xFFFF;  // the upper 16 bits of the parameter are ignored; their meaning is not known
    switch (mode & MODE_MASK) {
        case RIZ_WRITE_WWN_VOLATILE:
            return changeVolatileWwns(board, {wwpn, wwnn});
        case RIZ_WRITE_WWN_NON_VOLATILE:
            return changeFlashWwns(board, {wwpn, wwnn});
        default:
            return RM_STATUS_ERROR_INVALID_ARG;
    }
}

// ---- Writing names. "ObjectHba" is the label of the port to which an operation applies.

// Prints the name of a port (WWN) to standard output.
void printfWwn(HBA_NAME name)
{
    rm_printf("ObjectHba=%s", Convert::toString(&name).c_str());
}

void logPrintfWwn(HBA_NAME name)
{
    rm_fprintf(LogFp, "ObjectHba=%s", Convert::toString(&name).c_str());
}
