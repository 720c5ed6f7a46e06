// run: simhost --speed 200
#include "rmapi/adapters/boards/AdapterNames.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Names.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

// The PCI device ids of the adapters for which these tests run. The first five are SLI-3 adapters.
constexpr uint16_t KINDS[] = {0xF900, 0xF100, 0xE100, 0xFE00, 0xFE05, 0xE200, 0xE300, 0xE260, 0x0714, 0xF400, 0xF500};

constexpr HBA_NAME NEW_WWPN{{0x10, 0x00, 0x02, 0xD0, 0xF0, 0xAA, 0xBB, 0x01}};
constexpr HBA_NAME NEW_WWNN{{0x20, 0x00, 0x02, 0xD0, 0xF0, 0xAA, 0xBB, 0x02}};
constexpr HBA_NAME ZERO_NAME{};

HBA_NAME nameFrom(const uint8_t (&bytes)[8])
{
    HBA_NAME result;
    memcpy(&result, bytes, sizeof result);
    return result;
}

HBA_NAME withFirstByte(HBA_NAME name, uint8_t first)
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

bool isOnline(const sim::Port& port)
{
    return KDL_SetDumpEnv(port->board, KDL_ENV_QUERY) == KDL_ENV_ONLINE && port->link == sim::LinkState::Up;
}

class AdapterNames : public AdapterTest {
protected:
    AdapterNames() { startLocalAdapters(); }
};

}  // namespace

TEST_F(AdapterNames, ReadsDefaultNamesFromFactoryAddress)
{
    for (uint16_t kind : KINDS) {
        SCOPED_TRACE(kind);
        const sim::Port& port = this->port(kind);
        const HBA_NAME address = nameFrom(port->factoryWwpn);
        const uint8_t firstByte = port->sliMode >= KDL_SLI_4 ? 0x10 : kind == 0xE100 ? 0x24 : address.wwn[0];
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_DEFAULT),
                  (ReadNames{RM_STATUS_OK, withFirstByte(address, firstByte), withFirstByte(address, 0x20)}));
    }

    // An SLI-3 adapter without its usual region (16) has the address in region 32.
    const sim::Port& port = this->port(0xF100);
    const uint8_t stored[] = {0x00, 0x00, 0x00, 0x10, 0x44, 0x33, 0x22, 0x11};
    port.writeBlob("region/32", stored, sizeof stored);
    port.changeSetting("missing-regions", "16");
    EXPECT_EQ(readNames(port, RIZ_READ_WWN_DEFAULT),
              (ReadNames{
                  RM_STATUS_OK, {{0x10, 0, 0, 0, 0x11, 0x22, 0x33, 0x44}}, {{0x20, 0, 0, 0, 0x11, 0x22, 0x33, 0x44}}}));

    // Neither of the two regions exists.
    port.removeBlob("region/32");
    EXPECT_NE(readNames(port, RIZ_READ_WWN_DEFAULT).status, RM_STATUS_OK);
}

TEST_F(AdapterNames, ReportsErrorIfNamesAreIncomplete)
{
    for (uint16_t kind : {0xF100, 0xE300}) {
        const sim::Port& port = this->port(kind);
        port.changeSetting("claimed-length", "12");
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_NON_VOLATILE).status, RM_STATUS_ERROR_BAD_DATA);
        port.changeSetting("claimed-length", "4");
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_DEFAULT).status, RM_STATUS_ERROR_BAD_DATA);
    }
}

TEST_F(AdapterNames, ChangesNamesInFlash)
{
    constexpr int UPPER_BITS = 0x10000;  // must be ignored
    for (uint16_t kind : KINDS) {
        SCOPED_TRACE(kind);
        const sim::Port& port = this->port(kind);
        const HBA_NAME wwpn = nameFrom(port->wwpn), wwnn = nameFrom(port->wwnn);
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_NON_VOLATILE), (ReadNames{RM_STATUS_OK, wwpn, wwnn}));

        EXPECT_EQ(ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, UPPER_BITS | RIZ_WRITE_WWN_NON_VOLATILE),
                  RM_STATUS_OK);

        EXPECT_EQ(readNames(port, RIZ_READ_WWN_NON_VOLATILE), NEW_NAMES);
        EXPECT_TRUE(isOnline(port));
        EXPECT_EQ(nameFrom(port->wwpn), wwpn) << "the driver must use the old name until it is loaded again";
    }
    sim::reloadDriver();
    for (uint16_t kind : KINDS)
        EXPECT_EQ(nameFrom(port(kind)->wwpn), NEW_WWPN) << kind;

    // Unknown modes
    EXPECT_EQ(ChangeAdapterWWN(port(0xF100)->board, NEW_WWPN, NEW_WWNN, 2), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(readNames(port(0xF100), 3).status, RM_STATUS_ERROR_INVALID_ARG);
}

TEST_F(AdapterNames, ChangesAndRestoresVolatileNames)
{
    constexpr uint8_t HARD_ALPA = 0xEF;
    for (uint16_t kind : KINDS) {
        SCOPED_TRACE(kind);
        sim::Port& port = this->port(kind);
        const ReadNames namesInFlash = {RM_STATUS_OK, nameFrom(port->wwpn), nameFrom(port->wwnn)};
        sim::NvParameters flash = sim::flashNames(port);
        flash.hardAlpa = HARD_ALPA;
        sim::writeFlashNames(port, flash);

        // The names change, but the names in flash and the hard address do not.
        EXPECT_EQ(ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, RIZ_WRITE_WWN_VOLATILE), RM_STATUS_OK);
        EXPECT_TRUE(isOnline(port));
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_VOLATILE), NEW_NAMES);
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_NON_VOLATILE), namesInFlash);
        EXPECT_EQ(sim::nextNames(port).hardAlpa, HARD_ALPA);

        // Zero restores the names in flash.
        EXPECT_EQ(ChangeAdapterWWN(port->board, ZERO_NAME, ZERO_NAME, RIZ_WRITE_WWN_VOLATILE), RM_STATUS_OK);
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_VOLATILE), namesInFlash);
    }
}

// Runs the operation without a fault, and counts its calls to the port. Then repeats the operation once for each of
// these calls. In each repetition, this call fails, and check() is called with the status of the operation.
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
    constexpr int32_t ANY_FAILURE = 9;  // a result and a mailbox status without a special meaning
    constexpr uint32_t ANY_STATUS = 0x12;
    sim::resetCallCounts();
    EXPECT_EQ(operation(), RM_STATUS_OK);
    uint32_t callCounts[std::size(CALLS)];
    std::transform(CALLS, std::end(CALLS), callCounts,
                   [&](const char* call) { return sim::callCount(port->board, call); });

    for (size_t i = 0; i < std::size(CALLS); ++i) {
        for (uint32_t previousCalls = 0; previousCalls < callCounts[i]; ++previousCalls) {
            SCOPED_TRACE(testing::Message() << std::hex << port->deviceId << ": " << CALLS[i] << " " << previousCalls);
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

TEST_F(AdapterNames, ReportsFailureOfEachCallAndLeavesPortOnline)
{
    int failedChanges = 0;
    for (uint16_t kind : KINDS) {
        const sim::Port& port = this->port(kind);

        // Changing names succeeds only if the adapter has the new names.
        for (int mode : {RIZ_WRITE_WWN_VOLATILE, RIZ_WRITE_WWN_NON_VOLATILE}) {
            const auto changeNames = [&] {
                store().reset();
                return ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, mode);
            };
            testWithEachCallFailing(port, changeNames, [&](RM_STATUS status) {
                EXPECT_EQ(status == RM_STATUS_OK, readNames(port, mode) == NEW_NAMES);
                failedChanges += status != RM_STATUS_OK;
            });
        }

        // Reading names fails, or returns the right names.
        store().reset();
        for (int mode : {RIZ_READ_WWN_VOLATILE, RIZ_READ_WWN_NON_VOLATILE, RIZ_READ_WWN_DEFAULT}) {
            const ReadNames expected = readNames(port, mode);
            ReadNames names = expected;
            const auto read = [&] {
                names = readNames(port, mode);
                return names.status;
            };
            testWithEachCallFailing(
                port, read, [&](RM_STATUS status) { EXPECT_TRUE(status != RM_STATUS_OK || names == expected); });
        }
    }

    // These calls are not repeated after a failure, so the whole change fails. All other calls are repeated.
    constexpr int ADAPTERS = std::size(KINDS), SLI3_ADAPTERS = 5, MODES = 2;
    constexpr int READING_AND_WRITING_NAMES = ADAPTERS * MODES * 2;
    constexpr int READING_HARD_ADDRESSES = ADAPTERS;
    constexpr int GOING_OFFLINE_AND_WARM_START = SLI3_ADAPTERS * 2;
    EXPECT_EQ(failedChanges, READING_AND_WRITING_NAMES + READING_HARD_ADDRESSES + GOING_OFFLINE_AND_WARM_START);
}

TEST_F(AdapterNames, KeepsHardAddressesInFlashWhenNamesChange)
{
    constexpr sim::NvParameters VOLATILE = {
        .wwpn = {0x10, 0, 9}, .wwnn = {0x20, 0, 9}, .hardAlpa = 0x17, .preferredId = {0, 0xB1}};
    constexpr int32_t REGION_NOT_READABLE = 5;
    for (uint16_t kind : KINDS) {
        SCOPED_TRACE(testing::Message() << std::hex << kind);
        const sim::Port& port = this->port(kind);
        sim::NvParameters stored = sim::flashNames(port);
        stored.hardAlpa = 0xEF;
        stored.preferredId[1] = 0xA1;
        // Changes the names in flash while volatile addresses are set. Then checks which addresses are in flash.
        const auto changeNames = [&](const sim::NvParameters& expectedAddresses) {
            sim::writeFlashNames(port, stored);
            sim::writeVolatileNames(port, VOLATILE);
            const RM_STATUS status = ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, RIZ_WRITE_WWN_NON_VOLATILE);
            const sim::NvParameters& flash = sim::flashNames(port);
            EXPECT_EQ(nameFrom(flash.wwpn), status ? nameFrom(stored.wwpn) : NEW_WWPN);
            EXPECT_EQ(std::pair(flash.hardAlpa, flash.preferredId[1]),
                      std::pair(expectedAddresses.hardAlpa, expectedAddresses.preferredId[1]));
            return status;
        };

        sim::resetCallCounts();
        EXPECT_EQ(changeNames(stored), RM_STATUS_OK);
        const bool readsRegionThroughDriver = sim::callCount(port->board, "KDL_IssueDumpMBox") != 0;

        // The region cannot be read once, or never.
        constexpr uint32_t ONCE = 1, ALWAYS = 0;
        for (const uint32_t times : {ONCE, ALWAYS}) {
            const int fault = sim::injectFault(
                {.board = port->board, .call = "KDL_IssueDumpMBox", .times = times, .result = REGION_NOT_READABLE});
            const bool fails = readsRegionThroughDriver && times == ALWAYS;
            EXPECT_EQ(changeNames(stored), fails ? RM_STATUS_ERROR_REGION_UNREADABLE : RM_STATUS_OK);
            sim::removeFault(fault);
        }

        port.changeSetting("missing-regions", "0");
        EXPECT_EQ(changeNames(VOLATILE), RM_STATUS_OK) << "without the region, the addresses in use must be written";
    }
}

TEST_F(AdapterNames, RepeatsRestartWhileAdapterIsBusy)
{
    constexpr uint32_t UNKNOWN_STATUS = 0x12;
    constexpr struct {
        int32_t result;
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
    const sim::Port& port = this->port(0xE100);
    const ReadNames oldNames = {RM_STATUS_OK, nameFrom(port->wwpn), nameFrom(port->wwnn)};
    for (const auto& row : CASES) {
        SCOPED_TRACE(row.mailboxStatus);
        sim::resetCallCounts();
        const int fault = sim::injectFault({.board = port->board,
                                            .command = MBX_RESTART,
                                            .times = 0,
                                            .result = row.result,
                                            .status = row.mailboxStatus});

        EXPECT_EQ(ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, RIZ_WRITE_WWN_VOLATILE), row.status);

        EXPECT_EQ(sim::callCount(port->board, "", MBX_RESTART), row.attempts);
        EXPECT_EQ(sim::callCount(port->board, "ReadCtlReg"), 0u) << "there must be no wait for a restarted adapter";
        sim::removeFault(fault);
        EXPECT_TRUE(isOnline(port));
        EXPECT_EQ(readNames(port, RIZ_READ_WWN_VOLATILE), oldNames);
    }
}

TEST_F(AdapterNames, ReadsTemperatureOfAdaptersWithSensor)
{
    constexpr uint16_t WITHOUT_SENSOR[] = {0xF900, 0xFE00, 0xFE05, 0xE260, 0x0714};
    constexpr uint32_t WARNING = 90, CRITICAL = 100;  // thresholds of the simulated adapters
    constexpr uint16_t ANY_STATUS = 0x12;
    for (uint16_t kind : KINDS) {
        SCOPED_TRACE(kind);
        sim::Port& port = this->port(kind);
        const bool hasSensor =
            std::find(std::begin(WITHOUT_SENSOR), std::end(WITHOUT_SENSOR), kind) == std::end(WITHOUT_SENSOR);

        // A normal temperature
        sim::setTemperature(port, 77, false);
        sim::resetCallCounts();
        uint32_t temperature = 1;
        EXPECT_EQ(GetBoardTemp(port->board, &temperature), RM_STATUS_OK);
        EXPECT_EQ(temperature, hasSensor ? WARNING << 16 | CRITICAL << 8 | 77u : 0u);
        EXPECT_EQ(sim::callCount(port->board, "", MBX_DUMP_MEMORY), hasSensor);

        // The command fails.
        gErrorData = ErrorData{};
        sim::injectFault(
            {.board = port->board, .command = MBX_DUMP_MEMORY, .result = KDL_MAILBOX_FAILED, .status = ANY_STATUS});
        EXPECT_EQ(GetBoardTemp(port->board, &temperature), RM_STATUS_OK);
        EXPECT_EQ(temperature, 0u);
        EXPECT_EQ(gErrorData.load(), (hasSensor ? ErrorData{MBX_DUMP_MEMORY, ANY_STATUS} : ErrorData{}));
        sim::removeAllFaults();

        // The adapter has stopped because it is too hot.
        sim::setTemperature(port, 110, true);
        EXPECT_EQ(GetBoardTemp(port->board, &temperature), hasSensor ? RM_STATUS_ERROR_HBA_OVERHEAT : RM_STATUS_OK);
        EXPECT_EQ(temperature, hasSensor ? TEMPERATURE_CRITICAL : 0u);
        EXPECT_EQ(gErrorData.load(), (hasSensor ? ErrorData{MBX_DUMP_MEMORY, MAILBOX_STATUS_OVERHEAT} : ErrorData{}));
    }
    EXPECT_EQ(GetBoardTemp(port(0xF100)->board, nullptr), RM_STATUS_ERROR);
}

TEST_F(AdapterNames, ReadsVpdOfFieldReplaceableUnit)
{
    constexpr uint32_t SIZE = 1508;
    constexpr uint8_t UNCHANGED = 0x5A;
    const sim::Port& port = this->port(0xF100);
    uint8_t data[SIZE + 1];
    memset(data, UNCHANGED, sizeof data);
    uint32_t capacity = SIZE;
    ASSERT_EQ(GetFRUVPD(port->board, data, &capacity), RM_STATUS_OK);
    EXPECT_EQ(capacity, SIZE);
    // The serial number is at offset 84, with its second half first. The firmware version is at offset 1066.
    const std::string serial(data + 84, data + 96);
    EXPECT_EQ(serial.substr(6) + serial.substr(0, 6), std::string(port->serialNumber).append(2, ' '));
    EXPECT_EQ(std::string(data + 1066, data + 1066 + strlen(port->firmwareVersion)), port->firmwareVersion);
    EXPECT_EQ(data[SIZE], UNCHANGED) << "the byte after the buffer must not be written";

    // A buffer that is too small. Each command reads 116 bytes, so the ninth one exceeds it.
    sim::resetCallCounts();
    capacity = 1000;
    EXPECT_EQ(GetFRUVPD(port->board, data, &capacity), RM_STATUS_ERROR_BUFFER_TOO_SMALL);
    EXPECT_EQ(sim::callCount(port->board, "", MBX_READ_FRU), 9u);

    // An adapter without these data, and a command that fails
    capacity = SIZE;
    EXPECT_EQ(GetFRUVPD(this->port(0xF900)->board, data, &capacity), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    sim::injectFault({.board = port->board,
                      .command = MBX_READ_FRU,
                      .skip = 2,
                      .result = MAILBOX_STATUS_BUSY_RETRY,
                      .status = MAILBOX_STATUS_BUSY_RETRY});
    EXPECT_EQ(GetFRUVPD(port->board, data, &capacity), RM_STATUS_ERROR);
}
