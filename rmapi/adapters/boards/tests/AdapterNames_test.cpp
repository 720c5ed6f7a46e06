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

constexpr uint16_t KINDS[] = {0xF900, 0xF100, 0xE100, 0xFE00, 0xFE05, 0xE200, 0xE300, 0xE260, 0x0714, 0xF400, 0xF500};
constexpr uint8_t RESTART = 0x1A;

constexpr HBA_NAME NEW_WWPN{{0x10, 0x00, 0x02, 0xD0, 0xF0, 0xAA, 0xBB, 0x01}};
constexpr HBA_NAME NEW_WWNN{{0x20, 0x00, 0x02, 0xD0, 0xF0, 0xAA, 0xBB, 0x02}};
constexpr HBA_NAME NONE{};

HBA_NAME name(const uint8_t (&bytes)[8])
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

struct Read {
    RM_STATUS status;
    HBA_NAME wwpn{}, wwnn{};

    Read(int board, int mode) { status = ReadAdapterWWN(board, mode, &wwpn, &wwnn); }
    bool are(const HBA_NAME& port, const HBA_NAME& node) const
    {
        return status == RM_STATUS_OK && wwpn == port && wwnn == node;
    }
};

bool works(const sim::Port& port)
{
    return KDL_SetDumpEnv(port->board, KDL_ENV_QUERY) == KDL_ENV_ONLINE && port->link == sim::LinkState::Up;
}

class AdapterNames : public AdapterTest {
protected:
    AdapterNames() { startLocalAdapters(); }
};

}  // namespace

TEST_F(AdapterNames, DefaultNamesComeFromTheFactoryAddress)
{
    for (uint16_t kind : KINDS) {
        SCOPED_TRACE(kind);
        const sim::Port& port = this->port(kind);
        const HBA_NAME address = name(port->factoryWwpn);
        const uint8_t first = port->sliMode >= 4 ? 0x10 : kind == 0xE100 ? 0x24 : address.wwn[0];
        EXPECT_TRUE(
            Read(port->board, RIZ_READ_WWN_DEFAULT).are(withFirstByte(address, first), withFirstByte(address, 0x20)));
    }

    // As region 32 keeps it on an older board, where the usual one cannot be read.
    const sim::Port& port = this->port(0xF100);
    const uint8_t stored[] = {0x00, 0x00, 0x00, 0x10, 0x44, 0x33, 0x22, 0x11};
    port.writeBlob("region/32", stored, sizeof stored);
    port.changeSetting("missing-regions", "16");
    EXPECT_TRUE(Read(port->board, RIZ_READ_WWN_DEFAULT)
                    .are({{0x10, 0, 0, 0, 0x11, 0x22, 0x33, 0x44}}, {{0x20, 0, 0, 0, 0x11, 0x22, 0x33, 0x44}}));
    port.removeBlob("region/32");
    EXPECT_NE(Read(port->board, RIZ_READ_WWN_DEFAULT).status, RM_STATUS_OK);
}

TEST_F(AdapterNames, NamesThatCameInPartAreNone)
{
    for (uint16_t kind : {0xF100, 0xE300}) {
        const sim::Port& port = this->port(kind);
        port.changeSetting("claimed-length", "12");
        EXPECT_EQ(Read(port->board, RIZ_READ_WWN_NON_VOLATILE).status, 188u);
        port.changeSetting("claimed-length", "4");
        EXPECT_EQ(Read(port->board, RIZ_READ_WWN_DEFAULT).status, 188u);
    }
}

TEST_F(AdapterNames, NamesInFlashChangeOnEveryKind)
{
    for (uint16_t kind : KINDS) {
        SCOPED_TRACE(kind);
        const sim::Port& port = this->port(kind);
        const HBA_NAME wwpn = name(port->wwpn), wwnn = name(port->wwnn);
        EXPECT_TRUE(Read(port->board, RIZ_READ_WWN_NON_VOLATILE).are(wwpn, wwnn));
        EXPECT_EQ(ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, 0x10000 | RIZ_WRITE_WWN_NON_VOLATILE), 0u);
        EXPECT_TRUE(Read(port->board, RIZ_READ_WWN_NON_VOLATILE).are(NEW_WWPN, NEW_WWNN));
        EXPECT_TRUE(works(port));
        EXPECT_EQ(name(port->wwpn), wwpn);
    }
    sim::reloadDriver();
    for (uint16_t kind : KINDS)
        EXPECT_EQ(name(port(kind)->wwpn), NEW_WWPN) << kind;
    EXPECT_EQ(ChangeAdapterWWN(port(0xF100)->board, NEW_WWPN, NEW_WWNN, 2), 4u);
    EXPECT_EQ(Read(port(0xF100)->board, 3).status, 4u);
}

TEST_F(AdapterNames, VolatileNamesChangeOnEveryKind)
{
    for (uint16_t kind : KINDS) {
        SCOPED_TRACE(kind);
        sim::Port& port = this->port(kind);
        const HBA_NAME wwpn = name(port->wwpn), wwnn = name(port->wwnn);
        sim::NvParameters flash = sim::flashNames(port);
        flash.hardAlpa = 0xEF;
        sim::writeFlashNames(port, flash);

        EXPECT_EQ(ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, RIZ_WRITE_WWN_VOLATILE), 0u);
        EXPECT_TRUE(works(port));
        EXPECT_TRUE(Read(port->board, RIZ_READ_WWN_VOLATILE).are(NEW_WWPN, NEW_WWNN));
        EXPECT_TRUE(Read(port->board, RIZ_READ_WWN_NON_VOLATILE).are(wwpn, wwnn));
        EXPECT_EQ(sim::nextNames(port).hardAlpa, 0xEF);

        EXPECT_EQ(ChangeAdapterWWN(port->board, NONE, NONE, RIZ_WRITE_WWN_VOLATILE), 0u);
        EXPECT_TRUE(Read(port->board, RIZ_READ_WWN_VOLATILE).are(wwpn, wwnn));
    }
}

// Runs the work undisturbed, then once for each call that it made to the port, which now fails.
template <typename Work, typename Check>
static void withEveryFailure(const sim::Port& port, Work work, Check check)
{
    constexpr const char* CALLS[] = {"IssueMbox",
                                     "KDL_IssueMboxWithRetry",
                                     "KDL_IssueMboxWithRetryV2",
                                     "KDL_IssueMboxWithRetryEx",
                                     "KDL_IssueDumpMBox",
                                     "KDL_SetDumpEnv",
                                     "ReadCtlReg"};
    sim::resetCallCounts();
    EXPECT_EQ(work(), 0u);
    uint32_t made[std::size(CALLS)];
    std::transform(CALLS, std::end(CALLS), made, [&](const char* call) { return sim::callCount(port->board, call); });

    for (size_t i = 0; i < std::size(CALLS); ++i) {
        for (uint32_t step = 0; step < made[i]; ++step) {
            SCOPED_TRACE(testing::Message() << std::hex << port->deviceId << ": " << CALLS[i] << " " << step);
            const int fault =
                sim::injectFault({.board = port->board, .call = CALLS[i], .skip = step, .result = 9, .status = 0x12});
            const RM_STATUS status = work();
            sim::removeFault(fault);
            EXPECT_TRUE(works(port));
            check(status);
        }
    }
}

TEST_F(AdapterNames, AFailureAtAnyStepIsToldAndLeavesThePortOnline)
{
    int failures = 0;
    for (uint16_t kind : KINDS) {
        const sim::Port& port = this->port(kind);
        for (int mode : {RIZ_WRITE_WWN_VOLATILE, RIZ_WRITE_WWN_NON_VOLATILE}) {
            const auto change = [&] {
                store().reset();
                return ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, mode);
            };
            withEveryFailure(port, change, [&](RM_STATUS status) {
                EXPECT_EQ(status == RM_STATUS_OK, Read(port->board, mode).are(NEW_WWPN, NEW_WWNN));
                failures += status != RM_STATUS_OK;
            });
        }
        store().reset();
        for (int mode : {RIZ_READ_WWN_VOLATILE, RIZ_READ_WWN_NON_VOLATILE, RIZ_READ_WWN_DEFAULT}) {
            const Read expected(port->board, mode);
            Read names = expected;
            const auto read = [&] { return (names = Read(port->board, mode)).status; };
            withEveryFailure(port, read, [&](RM_STATUS status) {
                EXPECT_TRUE(status != RM_STATUS_OK || names.are(expected.wwpn, expected.wwnn));
            });
        }
    }
    // The parameters cannot be read or written, nor the addresses in flash; an older port cannot be taken offline or
    // into warm start. All else is tried again.
    EXPECT_EQ(failures, 11 * 2 * 2 + 11 + 5 * 2);
}

TEST_F(AdapterNames, NewNamesInFlashLeaveTheHardAddressesThere)
{
    constexpr sim::NvParameters VOLATILE = {{0x10, 0, 9}, {0x20, 0, 9}, 0x17, {0, 0xB1}};
    for (uint16_t kind : KINDS) {
        SCOPED_TRACE(testing::Message() << std::hex << kind);
        const sim::Port& port = this->port(kind);
        sim::NvParameters own = sim::flashNames(port);
        own.hardAlpa = 0xEF;
        own.preferredId[1] = 0xA1;
        const auto change = [&](const sim::NvParameters& addresses) {
            sim::writeFlashNames(port, own);
            sim::writeVolatileNames(port, VOLATILE);
            const RM_STATUS status = ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, RIZ_WRITE_WWN_NON_VOLATILE);
            const sim::NvParameters& flash = sim::flashNames(port);
            EXPECT_EQ(name(flash.wwpn), status ? name(own.wwpn) : NEW_WWPN);
            EXPECT_EQ(std::pair(flash.hardAlpa, flash.preferredId[1]),
                      std::pair(addresses.hardAlpa, addresses.preferredId[1]));
            return status;
        };
        sim::resetCallCounts();
        EXPECT_EQ(change(own), 0u);
        const bool asksLibrary = sim::callCount(port->board, "KDL_IssueDumpMBox") != 0;
        for (const uint32_t times : {1, 0}) {
            const int fault =
                sim::injectFault({.board = port->board, .call = "KDL_IssueDumpMBox", .times = times, .result = 5});
            EXPECT_EQ(change(own), asksLibrary && times == 0 ? 216u : 0u);
            sim::removeFault(fault);
        }
        port.changeSetting("missing-regions", "0");
        EXPECT_EQ(change(VOLATILE), 0u) << "without a region they are those in use";
    }
}

TEST_F(AdapterNames, RestartIsTriedAgainWhileTheAdapterIsBusy)
{
    constexpr struct {
        int32_t result;
        uint32_t mailbox;
        RM_STATUS status;
        uint32_t attempts;
    } ROWS[] = {{252, 0xFC, 148, 1}, {254, 0xFE, 254, 1}, {250, 0xFA, 231, 1}, {3, 0xFA, 231, 1}, {3, 0, 231, 1},
                {253, 0xFD, 150, 5}, {255, 0xFF, 150, 5}, {2, 0x12, 0x12, 5},  {1, 0, 1, 5}};
    const sim::Port& port = this->port(0xE100);
    const HBA_NAME wwpn = name(port->wwpn), wwnn = name(port->wwnn);
    for (const auto& row : ROWS) {
        SCOPED_TRACE(row.mailbox);
        sim::resetCallCounts();
        const int fault = sim::injectFault(
            {.board = port->board, .command = RESTART, .times = 0, .result = row.result, .status = row.mailbox});
        EXPECT_EQ(ChangeAdapterWWN(port->board, NEW_WWPN, NEW_WWNN, RIZ_WRITE_WWN_VOLATILE), row.status);
        EXPECT_EQ(sim::callCount(port->board, "", RESTART), row.attempts);
        EXPECT_EQ(sim::callCount(port->board, "ReadCtlReg"), 0u);
        sim::removeFault(fault);
        EXPECT_TRUE(works(port));
        EXPECT_TRUE(Read(port->board, RIZ_READ_WWN_VOLATILE).are(wwpn, wwnn));
    }
}

TEST_F(AdapterNames, TemperatureOfKindsWithASensor)
{
    constexpr uint16_t WITHOUT[] = {0xF900, 0xFE00, 0xFE05, 0xE260, 0x0714};
    for (uint16_t kind : KINDS) {
        SCOPED_TRACE(kind);
        sim::Port& port = this->port(kind);
        const bool sensor = std::find(std::begin(WITHOUT), std::end(WITHOUT), kind) == std::end(WITHOUT);
        sim::setTemperature(port, 77, false);
        sim::resetCallCounts();
        uint32_t temperature = 1;
        EXPECT_EQ(GetBoardTemp(port->board, &temperature), 0u);
        EXPECT_EQ(temperature, sensor ? 90u << 16 | 100u << 8 | 77u : 0u);
        EXPECT_EQ(sim::callCount(port->board, "", MBX_DUMP_MEMORY), sensor);

        gErrorData = ErrorData{};
        sim::injectFault({.board = port->board, .command = MBX_DUMP_MEMORY, .result = 2, .status = 0x12});
        EXPECT_EQ(GetBoardTemp(port->board, &temperature), 0u);
        EXPECT_EQ(temperature, 0u);
        EXPECT_EQ(gErrorData.load(), (sensor ? ErrorData{0x17, 0x12} : ErrorData{}));
        sim::removeAllFaults();

        sim::setTemperature(port, 110, true);
        EXPECT_EQ(GetBoardTemp(port->board, &temperature), sensor ? 231u : 0u);
        EXPECT_EQ(temperature, sensor ? TEMPERATURE_CRITICAL : 0u);
        EXPECT_EQ(gErrorData.load(), (sensor ? ErrorData{0x17, 0xFA} : ErrorData{}));
    }
    EXPECT_EQ(GetBoardTemp(port(0xF100)->board, nullptr), 1u);
}

TEST_F(AdapterNames, UnitVpdComesInPiecesOf116Bytes)
{
    const sim::Port& port = this->port(0xF100);
    uint8_t data[1509];
    memset(data, 0x5A, sizeof data);
    uint32_t capacity = 1508;
    ASSERT_EQ(GetFRUVPD(port->board, data, &capacity), 0u);
    EXPECT_EQ(capacity, 1508u);
    const std::string serial(data + 84, data + 96);
    EXPECT_EQ(serial.substr(6) + serial.substr(0, 6), std::string(port->serialNumber).append(2, ' '));
    EXPECT_EQ(std::string(data + 1066, data + 1066 + strlen(port->firmwareVersion)), port->firmwareVersion);
    EXPECT_EQ(data[1508], 0x5A);

    sim::resetCallCounts();
    capacity = 1000;
    EXPECT_EQ(GetFRUVPD(port->board, data, &capacity), 191u);
    EXPECT_EQ(sim::callCount(port->board, "", MBX_READ_FRU), 9u);

    capacity = 1508;
    EXPECT_EQ(GetFRUVPD(this->port(0xF900)->board, data, &capacity), 251u);
    sim::injectFault({.board = port->board, .command = MBX_READ_FRU, .skip = 2, .result = 253, .status = 0xFD});
    EXPECT_EQ(GetFRUVPD(port->board, data, &capacity), 1u);
}
