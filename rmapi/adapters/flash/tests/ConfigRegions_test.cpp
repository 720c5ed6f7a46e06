// run: simhost
#include "rmapi/adapters/flash/ConfigRegions.h"

#include <algorithm>
#include <string>
#include <vector>

#include "common/Log.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "rmapi/config/port/FwParamFeatures.h"
#include "simulation/adapters/Control.h"
#include "simulation/adapters/Names.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"
#include "simulation/testing/LocalAdapters.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr int ERASE = 0x01, WRITE_NAMES = 0x03, UPDATE = 0x1B;
constexpr char WITH_DATA[] = "KDL_IssueMboxWithRetryEx", PLAIN[] = "KDL_IssueMboxWithRetry";
constexpr uint32_t NEVER_WRITTEN = 0xFFF7;

class Regions : public StartedAdapterTest {
protected:
    Regions() { setDefaultOptions(); }
    ~Regions() override { setDefaultOptions(); }

    template <typename Check>
    void forEachPort(Check check)
    {
        for (int i = 0; i < store().portCount(); ++i) {
            sim::Port& port = store().port(i);
            if (port->board < 0)
                continue;
            SCOPED_TRACE(testing::Message() << std::hex << port->deviceId);
            check(port);
        }
    }

    static Bytes readStoredRegion(const sim::Port& port, int region)
    {
        Bytes content;
        port.readBlob("region/" + std::to_string(region), content);
        return content;
    }
    static bool isConverged(const sim::Port& port) { return port->deviceId == 0x0714; }
};

Bytes createImage(size_t size, uint8_t first)
{
    Bytes bytes(size);
    std::generate(bytes.begin(), bytes.end(), [first]() mutable { return first++; });
    return bytes;
}

struct BootRegion {
    int region;
    size_t size;
    RM_STATUS (*read)(int board, void* createImage);
    RM_STATUS (*write)(int board, const void* createImage);
};
constexpr BootRegion BOOT_REGIONS[] = {
    {8, 60, BFS_ReadConfigRegion8_X86, BFS_WriteConfigRegion8_X86},
    {9, 88, BFS_ReadConfigRegion9, BFS_WriteConfigRegion9},
    {10, 256, BFS_ReadConfigRegion10, BFS_WriteConfigRegion10},
};

}  // namespace

TEST_F(Regions, AreWrittenAndReadBackOnEachPort)
{
    forEachPort([&](const sim::Port& port) {
        for (const BootRegion& each : BOOT_REGIONS) {
            Bytes read(each.size);
            EXPECT_EQ(each.read(port->board, read.data()), RM_STATUS_ERROR_REGION_NOT_INITIALIZED);
            const Bytes written = createImage(each.size, static_cast<uint8_t>(each.region));
            EXPECT_EQ(each.write(port->board, written.data()), RM_STATUS_OK);
            EXPECT_EQ(readStoredRegion(port, each.region), written);
            EXPECT_EQ(each.read(port->board, read.data()), RM_STATUS_OK);
            EXPECT_EQ(read, written);
        }
        // The other form of region 8 is stored as big-endian words.
        const Bytes written = createImage(40, 0x40);
        EXPECT_EQ(BFS_WriteConfigRegion8_OB(port->board, written.data()), RM_STATUS_OK);
        EXPECT_EQ(readStoredRegion(port, 8).size(), 40u);
        EXPECT_EQ(readStoredRegion(port, 8)[0], 0x43);
        Bytes read(40);
        EXPECT_EQ(BFS_ReadConfigRegion8_OB(port->board, read.data()), RM_STATUS_OK);
        EXPECT_EQ(read, written);
    });
}

TEST_F(Regions, CreateMissingRegionOnce)
{
    for (uint16_t kind : {0xF100, 0xFE00}) {
        sim::Port& adapter = port(kind);
        SCOPED_TRACE(adapter->model);
        const Bytes neighbour = createImage(88, 9), written = createImage(60, 8);
        ASSERT_EQ(BFS_WriteConfigRegion9(adapter->board, neighbour.data()), RM_STATUS_OK);
        adapter.changeSetting("missing-regions", "8");
        EXPECT_EQ(BFS_WriteConfigRegionV2(adapter->board, 8, 60, written.data()), RM_STATUS_ERROR_REGION_MISSING);
        sim::resetCallCounts();
        EXPECT_EQ(BFS_WriteConfigRegion8_X86(adapter->board, written.data()), RM_STATUS_OK);
        EXPECT_EQ(readStoredRegion(adapter, 8), written);
        EXPECT_EQ(readStoredRegion(adapter, 9), neighbour);
        EXPECT_EQ(sim::callCount(adapter->board, "", ERASE), 1u);
        EXPECT_EQ(sim::callCount(adapter->board, WITH_DATA, UPDATE), 2u);

        EXPECT_EQ(BFS_WriteConfigRegion8_X86(adapter->board, written.data()), RM_STATUS_OK);
        EXPECT_EQ(sim::callCount(adapter->board, "", ERASE), 1u);
    }
}

TEST_F(Regions, ReportErrorIfAdapterCreatesNoSpace)
{
    sim::Port& adapter = port(0xF100);
    adapter.changeSetting("missing-regions", "8");
    // The adapter reports success, but does not create the space.
    sim::injectFault({.board = adapter->board, .call = PLAIN, .command = UPDATE, .times = 0});
    sim::resetCallCounts();
    EXPECT_EQ(BFS_WriteConfigRegion8_X86(adapter->board, createImage(60, 0).data()), RM_STATUS_ERROR_REGION_MISSING);
    EXPECT_EQ(sim::callCount(adapter->board, WITH_DATA, UPDATE), 2u);
}

TEST_F(Regions, EraseNothingIfFlashLayoutIsUnknown)
{
    sim::Port& adapter = port(0xF100);
    adapter.changeSetting("missing-regions", "8");
    // The first program of the flash is at an unexpected address.
    uint32_t list = 0;
    ASSERT_EQ(ReadMem(adapter->board, &list, 0x79C, sizeof list), 0);
    const uint32_t elsewhere = 0x130000;
    char place[32];
    snprintf(place, sizeof place, "memory/%08x", list + 8);
    adapter.writeBlob(place, &elsewhere, sizeof elsewhere);
    EXPECT_EQ(BFS_WriteConfigRegion8_X86(adapter->board, createImage(60, 0).data()), RM_STATUS_ERROR_REGION_UPDATE);
    EXPECT_EQ(sim::callCount(adapter->board, "", ERASE), 0u);
}

TEST_F(Regions, CreateMissingRegionOnNewerAdapters)
{
    const Bytes written = createImage(60, 8);
    sim::Port& converged = port(0x0714);
    converged.changeSetting("missing-regions", "8");
    EXPECT_EQ(BFS_WriteConfigRegion8_X86(converged->board, written.data()), RM_STATUS_OK);
    EXPECT_EQ(readStoredRegion(converged, 8), written);

    // On other newer adapters, the space is created as on older ones. This works only if the address of the first
    // program is known.
    sim::Port& adapter = port(0xE300);
    adapter.changeSetting("missing-regions", "8");
    EXPECT_EQ(BFS_WriteConfigRegion8_X86(adapter->board, written.data()), RM_STATUS_ERROR_REGION_UPDATE);
    const uint32_t node[] = {0x79C, 0, 0x120000};
    const uint32_t head = 0x8000;
    adapter.writeBlob("memory/0000079c", &head, sizeof head);
    adapter.writeBlob("memory/00008000", node, sizeof node);
    EXPECT_EQ(BFS_WriteConfigRegion8_X86(adapter->board, written.data()), RM_STATUS_OK);
    EXPECT_EQ(readStoredRegion(adapter, 8), written);
}

TEST_F(Regions, ConvertEachFailureToStatus)
{
    constexpr char DUMP[] = "KDL_IssueDumpMBox";
    const auto read = [](int board) {
        uint8_t bytes[60];
        uint32_t length = sizeof bytes;
        return BFS_ReadConfigRegion(board, 8, sizeof bytes, &length, bytes);
    };
    const auto write = [](int board) { return BFS_WriteConfigRegion8_X86(board, createImage(60, 1).data()); };
    const auto readNames = [](int board) {
        NvParams names;
        return BFS_ReadNvParms(board, &names);
    };
    const auto writeNames = [](int board) {
        const NvParams names{.alPa = 1};
        return BFS_WriteNvParms(board, &names);
    };
    const struct {
        uint16_t kind;
        const char* call;
        int32_t result;
        uint32_t mailboxStatus;
        RM_STATUS status;
        RM_STATUS (*run)(int board);
    } rows[] = {
        {0xF100, WITH_DATA, 2, 0xFFF7, RM_STATUS_ERROR_REGION_NOT_INITIALIZED, read},
        {0xF100, WITH_DATA, -1, 0xFFFD, RM_STATUS_ERROR_REGION_NOT_INITIALIZED, read},
        {0xF100, WITH_DATA, 2, 0xE0, RM_STATUS_ERROR_NOT_SUPPORTED, read},
        {0xF100, WITH_DATA, 2, 0x01, RM_STATUS_ERROR, read},
        {0xF100, WITH_DATA, 3, 0xFFF7, RM_STATUS_ERROR, read},
        {0xF100, WITH_DATA, 2, 0x01, RM_STATUS_ERROR, write},
        {0xF100, PLAIN, 2, 0xFFF7, RM_STATUS_ERROR_REGION_NOT_INITIALIZED, readNames},
        {0xF100, PLAIN, 2, 0xFFFD, RM_STATUS_ERROR_REGION_NOT_INITIALIZED, writeNames},
        {0xF100, PLAIN, 253, 0xFD, RM_STATUS_ERROR, writeNames},
        {0xE300, DUMP, 2, 0, RM_STATUS_ERROR_NOT_SUPPORTED, read},
        {0xE300, DUMP, 3, 0, RM_STATUS_ERROR_REGION_UNREADABLE, read},
        {0xE300, DUMP, 5, 0, RM_STATUS_ERROR_REGION_UNREADABLE, read},
        {0xE300, DUMP, 6, 0, RM_STATUS_ERROR_REGION_UNREADABLE, read},
        {0xE300, DUMP, 4, 0, RM_STATUS_ERROR_REGION_NOT_INITIALIZED, read},
        {0xE300, DUMP, 1, 0, RM_STATUS_ERROR, read},
        {0xE300, "KDL_IssueUpdateCfgMBox", 2, 0, RM_STATUS_ERROR_REGION_UPDATE, write},
        {0xE300, "KDL_IssueMboxWithRetryV2", 2, 0xFFF7, RM_STATUS_ERROR_REGION_NOT_INITIALIZED, readNames},
        {0xE300, "KDL_IssueMboxWithRetryV2", 2, 0x12, RM_STATUS_ERROR, writeNames},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(&row - rows);
        const int board = port(row.kind)->board;
        sim::injectFault({.board = board, .call = row.call, .result = row.result, .status = row.mailboxStatus});
        EXPECT_EQ(row.run(board), row.status);
    }
}

TEST_F(Regions, AreEmptyIfAdapterRepliesButBootRegionIsUnreadable)
{
    constexpr char DUMP[] = "KDL_IssueDumpMBox";
    for (const BootRegion& each : BOOT_REGIONS) {
        for (const uint16_t kind : {0xE300, 0xF400, 0x0714}) {
            const sim::Port& adapter = port(kind);
            SCOPED_TRACE(testing::Message() << each.region << " of " << std::hex << kind);
            const Bytes written = createImage(each.size, 1);
            Bytes read(each.size);
            ASSERT_EQ(each.write(adapter->board, written.data()), RM_STATUS_OK);
            sim::injectFault({.board = adapter->board, .call = DUMP, .times = 2, .result = 5});
            EXPECT_EQ(each.read(adapter->board, read.data()), RM_STATUS_OK);
            EXPECT_EQ(read, written);

            for (const auto& [calls, status] : {std::pair{3u, RM_STATUS{RM_STATUS_OK}},
                                                {4u, RM_STATUS_ERROR_REGION_UNREADABLE},
                                                {0u, RM_STATUS_ERROR_REGION_UNREADABLE}}) {
                const int outage = sim::injectFault({.board = adapter->board, .times = calls});
                read.assign(each.size, 0);
                EXPECT_EQ(each.read(adapter->board, read.data()), status) << calls;
                EXPECT_EQ(read == written, status == 0) << calls;
                sim::removeFault(outage);
            }
            adapter.changeSetting("missing-regions", std::to_string(each.region));
            read.assign(each.size, 0);
            EXPECT_EQ(each.read(adapter->board, read.data()), RM_STATUS_OK);
            EXPECT_EQ(read, Bytes(each.size));
            adapter.changeSetting("missing-regions", "");
        }
    }
}

TEST_F(Regions, LimitLengthOfReads)
{
    const sim::Port& adapter = port(0xF100);
    const Bytes content = createImage(2000, 0);
    adapter.writeBlob("region/12", content.data(), content.size());
    Bytes read(2000, 0xEE);
    uint32_t length = 0;
    EXPECT_EQ(BFS_ReadConfigRegion(adapter->board, 12, 2000, &length, read.data()), RM_STATUS_OK);
    EXPECT_EQ(length, 1024u);
    EXPECT_TRUE(std::equal(read.begin(), read.begin() + 1024, content.begin()));
    EXPECT_EQ(read[1024], 0xEE);
    EXPECT_EQ(BFS_WriteConfigRegion(adapter->board, 12, 1028, content.data()), RM_STATUS_ERROR_INVALID_ARG);

    adapter.changeSetting("claimed-length", "4000");  // the adapter reports more bytes than were requested
    EXPECT_EQ(BFS_ReadConfigRegion(adapter->board, 12, 60, &length, read.data()), RM_STATUS_OK);
    EXPECT_EQ(length, 60u);
}

TEST_F(Regions, RejectIncompleteSettings)
{
    for (uint16_t kind : {0xF100, 0xE300, 0x0714}) {
        const sim::Port& adapter = port(kind);
        for (const BootRegion& each : BOOT_REGIONS) {
            EXPECT_EQ(each.write(adapter->board, createImage(each.size, 1).data()), RM_STATUS_OK);
            const struct {
                size_t receivedLength;
                RM_STATUS status;
            } rows[] = {{0, RM_STATUS_ERROR_REGION_NOT_INITIALIZED},
                        {36, RM_STATUS_ERROR_BAD_DATA},
                        // Region 8 has a form of 40 bytes.
                        {40, RM_STATUS(each.region == 8 ? RM_STATUS_OK : RM_STATUS_ERROR_BAD_DATA)}};
            for (const auto& row : rows) {
                Bytes read(each.size);
                adapter.changeSetting("claimed-length", std::to_string(row.receivedLength));
                EXPECT_EQ(each.read(adapter->board, read.data()), row.status)
                    << each.region << ' ' << row.receivedLength;
            }
        }
    }
}

TEST_F(Regions, CountAsEmptyOrMissingOnlyAfterThreeReads)
{
    // The outcome of each read: u = unreadable, e = empty, w = whole region. After two unreadable outcomes, the next
    // read is for another region, to find out whether the adapter replies.
    static std::string outcomes;
    const auto read = [](int, int, uint32_t size, uint32_t* length, void* createImage) {
        const char outcome = outcomes[0];
        outcomes.erase(0, 1);
        *length = outcome == 'w' ? size : 0;
        memset(createImage, 7, *length);
        return RM_STATUS(outcome == 'u' ? RM_STATUS_ERROR_REGION_UNREADABLE : RM_STATUS_OK);
    };
    constexpr std::pair<const char*, RM_STATUS> rows[] = {
        {"ew", RM_STATUS_OK},
        {"uuww", RM_STATUS_OK},
        {"uuuw", RM_STATUS_OK},
        {"eee", RM_STATUS_ERROR_REGION_NOT_INITIALIZED},
        {"uuwu", RM_STATUS_ERROR_NOT_SUPPORTED},
        {"uuuu", RM_STATUS_ERROR_REGION_UNREADABLE},
        {"uuwe", RM_STATUS_ERROR_REGION_UNREADABLE},
        {"eeuw", RM_STATUS_ERROR_REGION_UNREADABLE},
    };
    for (const auto& [each, status] : rows) {
        outcomes = each;
        Bytes bytes(8);
        EXPECT_EQ(readWholeRegion(0, REGION_EFI, bytes.data(), 8, 8, read), status) << each;
        EXPECT_EQ(bytes, Bytes(8, status ? 0 : 7)) << each;
    }
}

TEST_F(Regions, RequireWholeTransceiverPage)
{
    const int board = port(0xE300)->board;
    uint8_t page[256];
    uint32_t length = 0;
    EXPECT_EQ(BFS_GenericDumpV2(board, KDL_DUMP_TRANSCEIVER, 0xA0, 256, &length, page), RM_STATUS_OK);
    EXPECT_EQ(BFS_GenericDumpV2(board, KDL_DUMP_TRANSCEIVER, 0xA0, 128, &length, page), RM_STATUS_ERROR_BAD_DATA);
}

// ---- Region 0

TEST_F(Regions, ChangeHardAddressButNotNames)
{
    forEachPort([&](const sim::Port& port) {
        const sim::NvParameters before = sim::flashNames(port);
        sim::writeVolatileNames(port, {.wwpn = {0x10, 9, 9, 9, 9, 9, 9, 9}, .wwnn = {0x20, 9, 9, 9, 9, 9, 9, 9}});
        EXPECT_EQ(BFS_UpdateConfigRegion0(port->board, 0x23), RM_STATUS_OK);
        const sim::NvParameters& after = sim::flashNames(port);
        EXPECT_EQ(after.hardAlpa, isConverged(port) ? before.hardAlpa : 0x23);
        EXPECT_TRUE(std::equal(before.wwpn, std::end(before.wwpn), after.wwpn));
        EXPECT_TRUE(std::equal(before.wwnn, std::end(before.wwnn), after.wwnn));
    });
}

TEST_F(Regions, DoNotOverwriteUnreadableNames)
{
    for (uint16_t kind : {0xF100, 0xE300}) {
        const int board = port(kind)->board;
        sim::injectFault({.board = board, .call = kind == 0xE300 ? "KDL_IssueDumpMBox" : WITH_DATA, .result = 1});
        EXPECT_EQ(BFS_UpdateConfigRegion0(board, 0x23), RM_STATUS_ERROR);
        port(kind).changeSetting("claimed-length", "12");
        EXPECT_EQ(BFS_UpdateConfigRegion0(board, 0x23), RM_STATUS_ERROR_BAD_DATA);
        EXPECT_EQ(sim::callCount(board, "", WRITE_NAMES), 0u);
    }
}

TEST_F(Regions, DoNotStoreVolatileNames)
{
    const sim::Port& adapter = port(0xE300);
    const int board = adapter->board;
    const auto writesNames = [&](uint8_t alPa) {
        sim::resetCallCounts();
        const RM_STATUS status = BFS_UpdateConfigRegion0(board, alPa);
        const bool isWritten = sim::callCount(board, "", WRITE_NAMES) != 0;
        EXPECT_EQ(sim::flashNames(adapter).hardAlpa, isWritten ? alPa : 0);
        return std::pair(status, isWritten);
    };
    const sim::NvParameters own = sim::flashNames(adapter);
    ASSERT_EQ(memcmp(own.wwpn, adapter->factoryWwpn, sizeof own.wwpn), 0);
    const int silent = sim::injectFault({.board = board, .call = "KDL_IssueDumpMBox", .times = 0, .result = 5});
    EXPECT_EQ(writesNames(0x23), std::pair(RM_STATUS{RM_STATUS_ERROR_REGION_UNREADABLE}, false))
        << "without the region, nobody knows whether the current names are the port's own";
    sim::removeFault(silent);

    // If the region is missing, the current names are stored, but only if they are the factory's names.
    adapter.changeSetting("missing-regions", "0");
    EXPECT_EQ(writesNames(0x23), std::pair(RM_STATUS{RM_STATUS_OK}, true));
    EXPECT_EQ(memcmp(sim::flashNames(adapter).wwpn, own.wwpn, sizeof own.wwpn), 0);
    sim::writeFlashNames(adapter, own);
    sim::writeVolatileNames(adapter, {.wwpn = {0x10, 9}, .wwnn = {0x20, 9}});
    EXPECT_EQ(writesNames(0x23), std::pair(RM_STATUS{RM_STATUS_ERROR_REGION_UNREADABLE}, false));
    EXPECT_EQ(writesNames(0), std::pair(RM_STATUS{RM_STATUS_OK}, false)) << "the address has not changed";
}

TEST_F(Regions, DoNotReplaceMissingNamesByVolatileOnes)
{
    for (uint16_t kind : {0xF100, 0xE260, 0xE300}) {
        const sim::Port& adapter = port(kind);
        adapter.changeSetting("flash-names", "none");
        sim::writeVolatileNames(adapter, {.wwpn = {0x10, 9}, .wwnn = {0x20, 9}});
    }
    sim::reloadDriver();
    startLocalAdapters();
    for (uint16_t kind : {0xF100, 0xE260, 0xE300}) {
        EXPECT_EQ(BFS_UpdateConfigRegion0(port(kind)->board, 0x23), RM_STATUS_ERROR_REGION_UNREADABLE) << kind;
        EXPECT_EQ(BFS_UpdateConfigRegion0(port(kind)->board, 0), RM_STATUS_OK)
            << "the port already has no hard address";
        EXPECT_FALSE(sim::hasFlashNames(port(kind)));
    }
}

TEST_F(Regions, WriteWholeNamesWithSmallMailboxSetting)
{
    const sim::Port& adapter = port(0xF100);
    const sim::NvParameters before = sim::flashNames(adapter);
    Options.regionReadInputWords = Options.regionReadOutputWords = 6;
    EXPECT_EQ(BFS_UpdateConfigRegion0(adapter->board, 0x23), RM_STATUS_OK);
    EXPECT_EQ(memcmp(&before, &sim::flashNames(adapter), sizeof before.wwpn + sizeof before.wwnn), 0);
    EXPECT_EQ(sim::flashNames(adapter).hardAlpa, 0x23);
}

TEST_F(Regions, DeriveMissingNamesFromPortName)
{
    for (uint16_t kind : {0xF100, 0xE260, 0xE300}) {
        SCOPED_TRACE(kind);
        const sim::Port& adapter = port(kind);
        sim::writeFlashNames(adapter, {});
        sim::injectFault(
            {.board = adapter->board, .command = kind == 0xE300 ? 0x02 : 0x17, .result = 2, .status = NEVER_WRITTEN});
        EXPECT_EQ(BFS_UpdateConfigRegion0(adapter->board, 0x23), RM_STATUS_OK);
        const sim::NvParameters& names = sim::flashNames(adapter);
        EXPECT_TRUE(std::equal(names.wwpn, std::end(names.wwpn), adapter->wwpn));
        EXPECT_EQ(names.wwnn[0], 0x20);
        EXPECT_TRUE(std::equal(names.wwnn + 1, std::end(names.wwnn), adapter->wwpn + 1));
        EXPECT_EQ(names.hardAlpa, 0x23);
    }
}

TEST_F(Regions, CreateDefaultNamesInByteOrderOfAdapter)
{
    Options.fillByte = 0xF1;
    const struct {
        uint16_t kind;
        NvParams expected;
    } rows[] = {
        {0xF100, {{0, 0, 0, 0x10, 0x44, 0x33, 0x22, 0x11}, {0, 0, 0, 0x20, 0x44, 0x33, 0x22, 0x11}}},
        {0xE260, {{0x10, 0, 0, 0, 0x11, 0x22, 0x33, 0x44}, {0x20, 0, 0, 0, 0x11, 0x22, 0x33, 0x44}}},
        {0xE300, {{0x10, 0, 0, 0, 0x11, 0x22, 0x33, 0x44}, {0x20, 0, 0, 0, 0x11, 0x22, 0x33, 0x44}}},
    };
    for (const auto& row : rows) {
        constexpr uint8_t NAME[] = {0x10, 0, 0, 0, 0x11, 0x22, 0x33, 0x44};
        std::copy(std::begin(NAME), std::end(NAME), port(row.kind)->wwpn);
        startLocalAdapters();
        NvParams createImage;
        BFS_InitConfigRegion0Data(port(row.kind)->board, &createImage);
        EXPECT_EQ(memcmp(&createImage, &row.expected, 16), 0) << row.kind;
        EXPECT_EQ(createImage.alPa, 0xF1);
        EXPECT_EQ(createImage.dId[2], 0xF1);
        store().reset();
    }
}

TEST_F(Regions, CreateMissingRegionForNames)
{
    const sim::Port& adapter = port(0xF100);
    sim::injectFault({.board = adapter->board, .command = WRITE_NAMES, .result = 2, .status = NEVER_WRITTEN});
    const NvParams names{.wwpn = {4, 3, 2, 1}, .alPa = 7};
    EXPECT_EQ(BFS_WriteConfigRegion0(adapter->board, &names), RM_STATUS_OK);
    EXPECT_EQ(sim::callCount(adapter->board, PLAIN, ERASE), 1u);
    EXPECT_EQ(sim::flashNames(adapter).hardAlpa, 7);
    EXPECT_EQ(sim::flashNames(adapter).wwpn[0], 1);
}

TEST_F(Regions, DoNotStoreNamesFromFabric)
{
    const sim::Port& adapter = port(0xF400);
    uint8_t config[252];
    // The simulated adapter creates its settings at the first read
    ASSERT_EQ(ReadConfig4(adapter->board, config), 0);
    adapter.record<sim::PortSettings>("settings").fabricWwpn = 1;
    HBA_NAME port;
    std::copy(std::begin(adapter->wwpn), std::end(adapter->wwpn), port.wwn);
    uint8_t fromFabric = 0;
    if (CRM_GetFwParamFaPwwn(port, &fromFabric) != RM_STATUS_OK)
        GTEST_SKIP() << "the setting cannot be read yet";
    ASSERT_EQ(fromFabric, 1);

    const sim::NvParameters before = sim::flashNames(adapter);
    const NvParams given{.wwpn = {0x20, 1, 2, 3, 4, 5, 6, 7}, .wwnn = {0x10, 1, 2, 3, 4, 5, 6, 7}, .alPa = 7};
    EXPECT_EQ(BFS_WriteConfigRegion0(adapter->board, &given), RM_STATUS_OK);
    const sim::NvParameters& after = sim::flashNames(adapter);
    EXPECT_TRUE(std::equal(before.wwpn, std::end(before.wwpn), after.wwpn));
    EXPECT_TRUE(std::equal(before.wwnn, std::end(before.wwnn), after.wwnn));
    EXPECT_EQ(after.hardAlpa, 7);
}

TEST_F(Regions, RejectEmptyNamesOnNewerAdapters)
{
    const NvParams empty{};
    for (uint16_t kind : {0xE200, 0xE300, 0xF400}) {
        EXPECT_EQ(BFS_WriteNvParms(port(kind)->board, &empty), RM_STATUS_ERROR_PARAM_VALUE);
        EXPECT_EQ(sim::callCount(port(kind)->board, "", WRITE_NAMES), 0u);
    }
    EXPECT_EQ(BFS_WriteNvParms(port(0xF100)->board, &empty), RM_STATUS_OK);
}

// ---- Region 4

TEST_F(Regions, ReportWhetherAdapterBoots)
{
    forEachPort([&](const sim::Port& port) {
        constexpr uint16_t WITHOUT_PARAMETERS = 0xE260;  // a port that has never stored these parameters
        Bytes parameters(REGION_SIZE_WAKEUP);
        const RM_STATUS status = BFS_ReadWakeupParams(port->board, parameters.data());
        const bool boots = std::any_of(&parameters[12], &parameters[20], [](uint8_t byte) { return byte != 0; });
        EXPECT_EQ(status, port->deviceId == WITHOUT_PARAMETERS ? RM_STATUS_ERROR_REGION_NOT_INITIALIZED : RM_STATUS_OK);
        EXPECT_EQ(boots, port->optionRomVersion[0] && port->deviceId != WITHOUT_PARAMETERS && !isConverged(port));
    });
}

TEST_F(Regions, WriteBootSettingOnlyIfItChanges)
{
    constexpr int SET_BOOT = 0x143;
    const sim::Port& adapter = port(0xE300);
    EXPECT_EQ(BFS_UpdateWakeupParams(adapter->board, 1), RM_STATUS_OK);
    EXPECT_EQ(sim::callCount(adapter->board, "", SET_BOOT), 0u);
    EXPECT_EQ(BFS_UpdateWakeupParams(adapter->board, 0), RM_STATUS_OK);
    EXPECT_EQ(adapter.record<sim::PortSettings>("settings").bootEnabled, 0);
    for (uint16_t kind : {0xE100, 0x0714}) {
        EXPECT_EQ(BFS_UpdateWakeupParams(port(kind)->board, 0), RM_STATUS_OK);
        EXPECT_EQ(sim::callCount(port(kind)->board, "", UPDATE), 0u);
    }
}
