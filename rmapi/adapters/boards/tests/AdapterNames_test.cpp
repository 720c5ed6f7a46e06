// CTest runs this file on a simulated host: --clock-speed 200
#include "rmapi/adapters/boards/AdapterNames.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Names.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

constexpr uint16_t ADAPTERS[] = {DRAXIL,     PELLIX,       SILVAR,       CASKEL, TAMREL,     DIREZOV_G5,
                                 DIREZOV_G6, DIREZOV_FCOE, BRONDEL_FCOE, ZEVUDE, ZEVUDE_PLUS};

constexpr HBA_NAME NEW_WWPN{{0x10, 0x00, 0x02, 0xD0, 0xF0, 0xAA, 0xBB, 0x01}};
constexpr HBA_NAME NEW_WWNN{{0x20, 0x00, 0x02, 0xD0, 0xF0, 0xAA, 0xBB, 0x02}};
constexpr HBA_NAME ZERO_NAME{};

HBA_NAME toName(const uint8_t (&bytes)[8])
{
    HBA_NAME result;
    memcpy(&result, bytes, sizeof result);
    return result;
}

HBA_NAME replaceFirstByte(HBA_NAME name, uint8_t first)
{
    name.wwn[0] = first;
    return name;
}

// The result of ReadAdapterWWN(). The names are zero after a failure.
struct ReadNames {
    RM_STATUS status;
    HBA_NAME wwpn{}, wwnn{};

    bool operator==(const ReadNames&) const = default;
};

ReadNames readNames(const sim::Port& port, int mode)
{
    ReadNames names{};
    names.status = ReadAdapterWWN(port->board, mode, &names.wwpn, &names.wwnn);
    return names;
}

constexpr ReadNames NEW_NAMES = {RM_STATUS_OK, NEW_WWPN, NEW_WWNN};

constexpr char ANY_FUNCTION[] = "";  // makes sim::callCount() count the calls of all functions

bool isOnline(const sim::Port& port)
{
    return KDL_SetDumpEnv(port->board, KDL_ENV_QUERY) == KDL_ENV_ONLINE && port->link == sim::LinkState::Up;
}

class AdapterNames : public AdapterTest {
protected:
    AdapterNames() { initializeLocalAdapters(); }
};

}  // namespace

TEST_F(AdapterNames, ReadsDefaultNamesFromFactoryAddress)
{
    // The default names are the address from the factory with a new first byte. But the port names of most SLI-3
    // adapters keep the first byte.
    constexpr uint8_t USUAL_PORT_NAME = 0x10, SILVAR_PORT_NAME = 0x24, NODE_NAME = 0x20;  // first bytes of names
    for (const uint16_t deviceId : ADAPTERS) {
        const sim::Port& port = this->port(deviceId);
        SCOPED_TRACE(port->model);
        const HBA_NAME address = toName(port->factoryWwpn);
        uint8_t firstByte = address.wwn[0];
        if (port->sliMode >= KDL_SLI_4)
            firstByte = USUAL_PORT_NAME;
        else if (deviceId == SILVAR)
            firstByte = SILVAR_PORT_NAME;
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_DEFAULT), (ReadNames{RM_STATUS_OK, replaceFirstByte(address, firstByte),
                                                                    replaceFirstByte(address, NODE_NAME)}));
    }

    // Without region 16, an SLI-3 adapter has the factory address in region 32. The bytes of each half are stored in
    // reverse order.
    const sim::Port& port = this->port(PELLIX);
    constexpr HBA_NAME ADDRESS = {{0x10, 0x00, 0x00, 0x00, 0x11, 0x22, 0x33, 0x44}};
    const uint8_t stored[] = {0x00, 0x00, 0x00, 0x10, 0x44, 0x33, 0x22, 0x11};
    port.writeBlob("region/32", stored, sizeof stored);
    port.changeSetting("missing-regions", "16");
    EXPECT_EQ(readNames(port, RIZ_READ_WWN_DEFAULT),
              (ReadNames{RM_STATUS_OK, ADDRESS, replaceFirstByte(ADDRESS, NODE_NAME)}));

    // Now the adapter has neither region 16 nor region 32.
    port.removeBlob("region/32");
    EXPECT_NE(readNames(port, RIZ_READ_WWN_DEFAULT).status, RM_STATUS_OK);
}

TEST_F(AdapterNames, ReportsErrorIfNamesAreIncomplete)
{
    for (const uint16_t deviceId : {PELLIX, DIREZOV_G6}) {
        const sim::Port& port = this->port(deviceId);
        SCOPED_TRACE(port->model);

        // The adapter returns 12 of the 16 bytes of both names, and then 4 of the 8 bytes of the factory address.
        port.changeSetting("claimed-length", "12");
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_NON_VOLATILE).status, RM_STATUS_ERROR_BAD_DATA);
        port.changeSetting("claimed-length", "4");
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_DEFAULT).status, RM_STATUS_ERROR_BAD_DATA);
    }
}

TEST_F(AdapterNames, ChangesNamesInFlash)
{
    // ChangeAdapterWWN() writes the new names to the flash. The driver keeps using the old names until it is loaded
    // again.
    constexpr int UPPER_BITS = 0x10000;  // bits of the mode that must be ignored
    for (const uint16_t deviceId : ADAPTERS) {
        const sim::Port& port = this->port(deviceId);
        SCOPED_TRACE(port->model);
        const HBA_NAME wwpn = toName(port->wwpn), wwnn = toName(port->wwnn);
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_NON_VOLATILE), (ReadNames{RM_STATUS_OK, wwpn, wwnn}));

        EXPECT_EQ(ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, UPPER_BITS | RIZ_WRITE_WWN_NON_VOLATILE),
                  RM_STATUS_OK);

        EXPECT_EQ(readNames(port, RIZ_READ_WWN_NON_VOLATILE), NEW_NAMES);
        EXPECT_TRUE(isOnline(port));
        EXPECT_EQ(toName(port->wwpn), wwpn) << "the driver must use the old name until it is loaded again";
    }
    sim::reloadDriver();
    for (const uint16_t deviceId : ADAPTERS)
        EXPECT_EQ(toName(port(deviceId)->wwpn), NEW_WWPN) << port(deviceId)->model;

    constexpr int UNKNOWN_WRITE_MODE = 2, UNKNOWN_READ_MODE = 3;
    EXPECT_EQ(ChangeAdapterWWN(port(PELLIX)->board, NEW_WWPN, NEW_WWNN, UNKNOWN_WRITE_MODE),
              RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(readNames(port(PELLIX), UNKNOWN_READ_MODE).status, RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(AdapterNames, ChangesAndRestoresVolatileNames)
{
    // A port with volatile names uses them until it loses its power. Its names and its hard address (AL_PA) in flash do
    // not change.
    constexpr uint8_t HARD_ALPA = 0xEF;
    for (const uint16_t deviceId : ADAPTERS) {
        sim::Port& port = this->port(deviceId);
        SCOPED_TRACE(port->model);
        const ReadNames namesInFlash = {RM_STATUS_OK, toName(port->wwpn), toName(port->wwnn)};
        sim::NvParameters flash = sim::readNvParametersFromFlash(port);
        flash.hardAlpa = HARD_ALPA;
        sim::writeNvParametersToFlash(port, flash);

        // The port gets volatile names. Its names in flash and its hard address must not change.
        // sim::getNamesForNextDriverLoad() returns the names and the hard address that the port uses from its next
        // start.
        EXPECT_EQ(ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, RIZ_WRITE_WWN_VOLATILE), RM_STATUS_OK);
        EXPECT_TRUE(isOnline(port));
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_VOLATILE), NEW_NAMES);
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_NON_VOLATILE), namesInFlash);
        EXPECT_EQ(sim::getNamesForNextDriverLoad(port).hardAlpa, HARD_ALPA);

        // With two zero names, the port uses the names in its flash again.
        EXPECT_EQ(ChangeAdapterWWN(port->board, ZERO_NAME, ZERO_NAME, RIZ_WRITE_WWN_VOLATILE), RM_STATUS_OK);
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_VOLATILE), namesInFlash);
    }
}

// Runs the operation without a fault, and then once for each of its calls to the port. In each repetition, this call
// fails, and check() receives the status.
template <typename Operation, typename Check>
static void testWithEachCallFailing(const sim::Port& port, Operation operation, Check check)
{
    constexpr const char* CALLS[] = {"IssueMbox",
                                     "KDL_IssueMboxWithRetry",
                                     "KDL_IssueMboxWithRetryV2",
                                     "KDL_IssueMboxWithRetryEx",
                                     "KDL_IssueDumpMBox",
                                     "KDL_SetDumpEnv",
                                     "ReadCtlReg"};
    constexpr int32_t ANY_FAILURE = 9;     // a result of the driver library without a special meaning
    constexpr uint32_t ANY_STATUS = 0x12;  // a mailbox status without a special meaning
    sim::resetCallCounts();
    EXPECT_EQ(operation(), RM_STATUS_OK);
    uint32_t callCounts[std::size(CALLS)];
    std::transform(CALLS, std::end(CALLS), callCounts,
                   [&](const char* call) { return sim::callCount(port->board, call); });

    for (size_t i = 0; i < std::size(CALLS); ++i) {
        for (uint32_t previousCalls = 0; previousCalls < callCounts[i]; ++previousCalls) {
            SCOPED_TRACE(testing::Message()
                         << port->model << ": " << CALLS[i] << " fails after " << previousCalls << " calls");
            const int fault = sim::injectFault({.board = port->board,
                                                .call = CALLS[i],
                                                .skip = previousCalls,
                                                .result = ANY_FAILURE,
                                                .status = ANY_STATUS});
            const RM_STATUS status = operation();
            sim::removeFault(fault);
            EXPECT_TRUE(isOnline(port));
            check(status);
        }
    }
}

// Returns how many calls to the adapter must succeed at the first attempt when the library changes names. If one of
// these calls fails, the change fails.
static int countCallsWithoutRepetition(const sim::Port& port, int mode)
{
    constexpr int READ_AND_WRITE_NAMES = 2, READ_HARD_ADDRESSES = 1, GO_OFFLINE_AND_START_WARM_START = 2;
    if (mode == RIZ_WRITE_WWN_NON_VOLATILE)
        return READ_AND_WRITE_NAMES + READ_HARD_ADDRESSES;
    const bool isSli3 = port->sliMode < KDL_SLI_4;
    return READ_AND_WRITE_NAMES + (isSli3 ? GO_OFFLINE_AND_START_WARM_START : 0);
}

static std::string describeFailures(const sim::Port& port, int mode, int failures, int expected)
{
    return std::string("\n") + port->model + ", mode " + std::to_string(mode) + ": " + std::to_string(failures) +
           ", expected " + std::to_string(expected);
}

TEST_F(AdapterNames, ReportsFailureOfEachCallAndLeavesPortOnline)
{
    // testWithEachCallFailing() repeats an operation once for each of its calls to the adapter. In each repetition, a
    // different call fails. After each repetition, testWithEachCallFailing() itself checks that the port is online.
    //
    // The library repeats most calls after a failure. So only a few failures may prevent a change of the names.
    int allFailures = 0, allExpectedFailures = 0;
    std::string failuresOfEachAdapter;
    for (const uint16_t deviceId : ADAPTERS) {
        const sim::Port& port = this->port(deviceId);

        // ChangeAdapterWWN() must report success if the adapter then has the new names, and otherwise a failure.
        for (int mode : {RIZ_WRITE_WWN_VOLATILE, RIZ_WRITE_WWN_NON_VOLATILE}) {
            const int readMode = mode;  // the modes for writing and for reading the same names have the same value
            int failures = 0;
            const auto changeNames = [&] {
                simulatedAdapters().restoreInitialState();  // restores the original names
                return ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, mode);
            };
            testWithEachCallFailing(port, changeNames, [&](RM_STATUS status) {
                EXPECT_EQ(status == RM_STATUS_OK, readNames(port, readMode) == NEW_NAMES)
                    << "the status " << status << " must say whether the adapter has the new names";
                failures += status != RM_STATUS_OK;
            });
            const int expected = countCallsWithoutRepetition(port, mode);
            allFailures += failures;
            allExpectedFailures += expected;
            failuresOfEachAdapter += describeFailures(port, mode, failures, expected);
        }

        // If ReadAdapterWWN() reports success, it must return the right names.
        simulatedAdapters().restoreInitialState();
        for (int mode : {RIZ_READ_WWN_VOLATILE, RIZ_READ_WWN_NON_VOLATILE, RIZ_READ_WWN_DEFAULT}) {
            const ReadNames expected = readNames(port, mode);
            ReadNames names = expected;
            const auto read = [&] {
                names = readNames(port, mode);
                return names.status;
            };
            testWithEachCallFailing(port, read, [&](RM_STATUS status) {
                if (status == RM_STATUS_OK) {
                    EXPECT_EQ(names, expected);
                }
            });
        }
    }

    EXPECT_EQ(allFailures, allExpectedFailures)
        << "only calls that the library does not repeat may prevent a change. Failed changes:" << failuresOfEachAdapter;
}

TEST_F(AdapterNames, KeepsHardAddressesInFlashWhenNamesChange)
{
    // The library can only write the names together with the hard addresses (AL_PA and preferred D_ID). If volatile
    // addresses are set, the adapter returns these. They must not replace the addresses in flash.
    constexpr sim::NvParameters VOLATILE = {
        .wwpn = {0x10, 0, 9}, .wwnn = {0x20, 0, 9}, .hardAlpa = 0x17, .preferredId = {0, 0xB1}};
    constexpr int32_t REGION_NOT_READABLE = 5;
    for (const uint16_t deviceId : ADAPTERS) {
        const sim::Port& port = this->port(deviceId);
        SCOPED_TRACE(port->model);
        sim::NvParameters stored = sim::readNvParametersFromFlash(port);
        stored.hardAlpa = 0xEF;
        stored.preferredId[1] = 0xA1;
        // Changes the names in flash while volatile addresses are set. Then checks the names and the addresses in
        // flash, and returns the status of the change.
        const auto changeNamesAndCheckFlash = [&](const sim::NvParameters& expectedAddresses) {
            sim::writeNvParametersToFlash(port, stored);
            sim::writeVolatileNames(port, VOLATILE);
            const RM_STATUS status = ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, RIZ_WRITE_WWN_NON_VOLATILE);
            const sim::NvParameters& flash = sim::readNvParametersFromFlash(port);
            EXPECT_EQ(toName(flash.wwpn), status ? toName(stored.wwpn) : NEW_WWPN);
            EXPECT_EQ(std::pair(flash.hardAlpa, flash.preferredId[1]),
                      std::pair(expectedAddresses.hardAlpa, expectedAddresses.preferredId[1]));
            return status;
        };

        // No call fails. The library reads the addresses with KDL_IssueDumpMBox(), but only from newer adapters.
        sim::resetCallCounts();
        EXPECT_EQ(changeNamesAndCheckFlash(stored), RM_STATUS_OK);
        const bool isNewAdapter = sim::callCount(port->board, "KDL_IssueDumpMBox") != 0;

        // KDL_IssueDumpMBox() fails once. The library repeats the call, and changes the names.
        sim::injectFault(
            {.board = port->board, .call = "KDL_IssueDumpMBox", .times = 1, .result = REGION_NOT_READABLE});
        EXPECT_EQ(changeNamesAndCheckFlash(stored), RM_STATUS_OK);
        sim::removeAllFaults();

        // KDL_IssueDumpMBox() always fails. So the addresses of a newer adapter are unknown, and the library must write
        // nothing.
        sim::injectFault({.board = port->board,
                          .call = "KDL_IssueDumpMBox",
                          .times = sim::ALL_CALLS,
                          .result = REGION_NOT_READABLE});
        EXPECT_EQ(changeNamesAndCheckFlash(stored), isNewAdapter ? RM_STATUS_ERROR_REGION_UNREADABLE : RM_STATUS_OK);
        sim::removeAllFaults();

        // From now on, the adapter reports that it has no region 0, which contains the addresses. Only in this case may
        // the library write the volatile addresses.
        port.changeSetting("missing-regions", "0");
        EXPECT_EQ(changeNamesAndCheckFlash(VOLATILE), RM_STATUS_OK);
    }
}

TEST_F(AdapterNames, RepeatsRestartWhileAdapterIsBusy)
{
    // The library must restart the adapter. It sends the command up to five times, unless the adapter is too hot, has
    // failed or has timed out.
    constexpr uint32_t UNKNOWN_STATUS = 0x12;
    constexpr struct {
        int32_t driverResult;
        uint32_t mailboxStatus;
        RM_STATUS status;
        uint32_t attempts;
    } CASES[] = {
        {MAILBOX_STATUS_HARD_FAILURE, MAILBOX_STATUS_HARD_FAILURE, RM_STATUS_ERROR_MAILBOX_FAILED, 1},
        {MAILBOX_STATUS_TIMEOUT, MAILBOX_STATUS_TIMEOUT, RM_STATUS_ERROR_RESPONSE_TIMEOUT, 1},
        {MAILBOX_STATUS_OVERHEAT, MAILBOX_STATUS_OVERHEAT, RM_STATUS_ERROR_HBA_OVERHEAT, 1},
        {KDL_OVERHEATED, MAILBOX_STATUS_OVERHEAT, RM_STATUS_ERROR_HBA_OVERHEAT, 1},
        {KDL_OVERHEATED, 0, RM_STATUS_ERROR_HBA_OVERHEAT, 1},
        {MAILBOX_STATUS_BUSY_RETRY, MAILBOX_STATUS_BUSY_RETRY, RM_STATUS_ERROR_MAILBOX_BUSY, 5},
        {MAILBOX_STATUS_DRIVER_BUSY, MAILBOX_STATUS_DRIVER_BUSY, RM_STATUS_ERROR_MAILBOX_BUSY, 5},
        {KDL_MAILBOX_FAILED, UNKNOWN_STATUS, UNKNOWN_STATUS, 5},
        {KDL_FAILED, 0, RM_STATUS_ERROR, 5},
    };
    const sim::Port& port = this->port(SILVAR);
    const ReadNames oldNames = {RM_STATUS_OK, toName(port->wwpn), toName(port->wwnn)};
    for (const auto& row : CASES) {
        SCOPED_TRACE(testing::Message() << "result " << row.driverResult << ", mailbox status " << row.mailboxStatus);
        sim::resetCallCounts();
        const int fault = sim::injectFault({.board = port->board,
                                            .command = MBX_RESTART,
                                            .times = sim::ALL_CALLS,
                                            .result = row.driverResult,
                                            .status = row.mailboxStatus});

        EXPECT_EQ(ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, RIZ_WRITE_WWN_VOLATILE), row.status);

        EXPECT_EQ(sim::callCount(port->board, ANY_FUNCTION, MBX_RESTART), row.attempts);
        EXPECT_EQ(sim::callCount(port->board, "ReadCtlReg"), 0u) << "there must be no wait for a restarted adapter";
        sim::removeFault(fault);
        EXPECT_TRUE(isOnline(port));
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_VOLATILE), oldNames);
    }
}

TEST_F(AdapterNames, ReadsTemperatureOfAdaptersWithSensor)
{
    constexpr uint16_t WITHOUT_SENSOR[] = {DRAXIL, CASKEL, TAMREL, DIREZOV_FCOE, BRONDEL_FCOE};
    constexpr uint32_t WARNING = 90, CRITICAL = 100;  // thresholds of the simulated adapters
    constexpr uint16_t ANY_STATUS = 0x12;
    constexpr bool OVERHEATED = true, NOT_OVERHEATED = false;
    for (const uint16_t deviceId : ADAPTERS) {
        sim::Port& port = this->port(deviceId);
        SCOPED_TRACE(port->model);
        const bool hasSensor =
            std::find(std::begin(WITHOUT_SENSOR), std::end(WITHOUT_SENSOR), deviceId) == std::end(WITHOUT_SENSOR);

        // The temperature is normal. The two thresholds follow in the next bytes. For an adapter without a sensor, the
        // library sends no command.
        constexpr uint32_t CELSIUS = 77;
        sim::setTemperature(port, CELSIUS, NOT_OVERHEATED);
        sim::resetCallCounts();
        uint32_t temperature = 1;
        EXPECT_EQ(GetBoardTemp(port->board, &temperature), RM_STATUS_OK);
        EXPECT_EQ(temperature, hasSensor ? WARNING << 16 | CRITICAL << 8 | CELSIUS : 0u);
        EXPECT_EQ(sim::callCount(port->board, ANY_FUNCTION, MBX_DUMP_MEMORY), hasSensor);

        // The command fails. The failure is recorded in gErrorData, but the function only returns the temperature 0.
        gErrorData = ErrorData{};
        sim::injectFault(
            {.board = port->board, .command = MBX_DUMP_MEMORY, .result = KDL_MAILBOX_FAILED, .status = ANY_STATUS});
        EXPECT_EQ(GetBoardTemp(port->board, &temperature), RM_STATUS_OK);
        EXPECT_EQ(temperature, 0u);
        EXPECT_EQ(gErrorData.load(), (hasSensor ? ErrorData{MBX_DUMP_MEMORY, ANY_STATUS} : ErrorData{}));
        sim::removeAllFaults();

        // The adapter has stopped because it is too hot.
        sim::setTemperature(port, 110, OVERHEATED);
        EXPECT_EQ(GetBoardTemp(port->board, &temperature), hasSensor ? RM_STATUS_ERROR_HBA_OVERHEAT : RM_STATUS_OK);
        EXPECT_EQ(temperature, hasSensor ? TEMPERATURE_CRITICAL : 0u);
        EXPECT_EQ(gErrorData.load(), (hasSensor ? ErrorData{MBX_DUMP_MEMORY, MAILBOX_STATUS_OVERHEAT} : ErrorData{}));
    }
    EXPECT_EQ(GetBoardTemp(port(PELLIX)->board, nullptr), RM_STATUS_ERROR);
}

TEST_F(AdapterNames, ReadsVpdOfFieldReplaceableUnit)
{
    constexpr uint32_t SIZE = 1508;
    constexpr uint8_t UNCHANGED = 0x5A;
    const sim::Port& port = this->port(PELLIX);
    uint8_t data[SIZE + 1];
    memset(data, UNCHANGED, sizeof data);
    uint32_t capacity = SIZE;
    ASSERT_EQ(GetFRUVPD(port->board, data, &capacity), RM_STATUS_OK);
    EXPECT_EQ(capacity, SIZE);

    // The serial number is at byte 84: 10 characters and two blanks. Its second half is stored before the first half.
    const std::string secondHalf(data + 84, data + 90), firstHalf(data + 90, data + 96);
    EXPECT_EQ(firstHalf + secondHalf, std::string(port->serialNumber).append(2, ' '));

    EXPECT_EQ(std::string(data + 1066, data + 1066 + strlen(port->firmwareVersion)), port->firmwareVersion);
    EXPECT_EQ(data[SIZE], UNCHANGED) << "the byte after the buffer must not be written";

    // The buffer has only 1000 bytes. Each command reads 116 bytes, so the data of the ninth command do not fit.
    sim::resetCallCounts();
    capacity = 1000;
    EXPECT_EQ(GetFRUVPD(port->board, data, &capacity), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(sim::callCount(port->board, ANY_FUNCTION, MBX_READ_FRU), 9u);

    // A Draxil adapter does not have this VPD.
    capacity = SIZE;
    EXPECT_EQ(GetFRUVPD(this->port(DRAXIL)->board, data, &capacity), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);

    // The third command fails.
    sim::injectFault({.board = port->board,
                      .command = MBX_READ_FRU,
                      .skip = 2,
                      .result = MAILBOX_STATUS_BUSY_RETRY,
                      .status = MAILBOX_STATUS_BUSY_RETRY});
    EXPECT_EQ(GetFRUVPD(port->board, data, &capacity), RM_STATUS_ERROR);
}
