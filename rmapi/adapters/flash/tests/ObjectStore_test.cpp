// run: simhost
#include "rmapi/adapters/flash/ObjectStore.h"

#include <functional>
#include <string>
#include <vector>

#include "common/Bytes.h"
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/adapters/Control.h"
#include "simulation/images/Images.h"
#include "simulation/testing/AdapterTest.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr int READ = 0x1AB, WRITE = 0x1AC, LIST = 0x1AD, DELETE = 0x1AE, VERSIONS = 0x123, RESET_NEEDED = 0x154;
constexpr char MAILBOX[] = "KDL_IssueMboxWithRetryV2";
const std::string LONGEST = "/" + std::string(102, 'x');

Bytes pattern(size_t size)
{
    Bytes content(size);
    for (size_t i = 0; i < size; ++i)
        content[i] = static_cast<uint8_t>(i * 7 + i / 1024);
    return content;
}

class Objects : public AdapterTest {
protected:
    RM_STATUS write(const Bytes& content, const char* name = "/cfg/test.cfg", int commit = 1)
    {
        return SLI_CFG_WriteObject(board(), name, content.data(), static_cast<int>(content.size()), &written, commit);
    }
    Bytes read(const char* name = "/cfg/test.cfg", size_t room = 1 << 21)
    {
        Bytes content(room);
        uint32_t size = 0;
        EXPECT_EQ(SLI_CFG_ReadObject(board(), name, content.data(), static_cast<int>(room), &size), 0u);
        content.resize(size);
        return content;
    }
    Bytes firmware(const char* version, size_t size) const
    {
        const std::string file = sim::image::createGrpImage(adapter->deviceId, version, size);
        return {file.begin(), file.end()};
    }
    // What lies in the adapter.
    Bytes stored(const std::string& name = "/cfg/test.cfg")
    {
        Bytes content;
        EXPECT_TRUE(adapter.readBlob("object" + name, content)) << name;
        return content;
    }
    int board() const { return adapter->board; }

    sim::Port& adapter = port(0xF400);
    int written = 0;
};

}  // namespace

TEST_F(Objects, MegabyteIsWrittenAndReadBack)
{
    const Bytes content = pattern(1 << 20);
    ASSERT_EQ(write(content), 0u);
    EXPECT_EQ(written, 1 << 20);
    EXPECT_EQ(sim::callCount(board(), MAILBOX, WRITE), 1024u);
    EXPECT_EQ(stored(), content);
    sim::injectFault({.call = "KDL_GetDrvInfo", .result = 1});  // which is asked again
    EXPECT_EQ(read(), content);
}

TEST_F(Objects, RoundsMayMoveLessThanAsked)
{
    const Bytes content = pattern(4100);
    adapter.changeSetting("object-round", "1000");
    ASSERT_EQ(write(content), 0u);
    EXPECT_EQ(written, 4100);
    EXPECT_EQ(stored(), content);
    EXPECT_EQ(read(), content);
    EXPECT_EQ(sim::callCount(board(), MAILBOX, WRITE), 5u);
}

TEST_F(Objects, RoundsThatMoveNothingEnd)
{
    ASSERT_EQ(write(pattern(8)), 0u);
    adapter.changeSetting("object-round", "0");
    uint8_t buffer[20 * OBJECT_ENTRY_SIZE];
    uint32_t count = 0;
    EXPECT_EQ(write(pattern(2048)), 1u);
    EXPECT_EQ(SLI_CFG_ReadObject(board(), "/cfg/test.cfg", buffer, sizeof buffer, &count), 1u);
    EXPECT_EQ(SLI_CFG_ListObjects(board(), buffer, 20, "/prg", &count), 1u);
    EXPECT_EQ(stored(), pattern(8));
}

TEST_F(Objects, BufferMustHoldTheWholeObject)
{
    adapter.writeBlob("object/cfg/test.cfg", pattern(1025).data(), 1025);
    const struct {
        int room;
        RM_STATUS status;
        uint32_t size;
    } rows[] = {{1028, 0, 1025}, {1025, 4, 0}, {1024, 7, 1025}, {0, 7, 1025}, {-4, 7, 1025}};
    for (const auto& row : rows) {
        Bytes buffer(1032, 0xEE);
        uint32_t size = 0;
        EXPECT_EQ(SLI_CFG_ReadObject(board(), "/cfg/test.cfg", buffer.data(), row.room, &size), row.status) << row.room;
        EXPECT_EQ(size, row.size);
        EXPECT_EQ(buffer[1025], 0xEE);
    }
    uint32_t size = 0;
    EXPECT_EQ(SLI_CFG_ReadObject(board(), "/cfg/test.cfg", nullptr, 1028, &size), 7u);
    EXPECT_EQ(size, 1025u);
    EXPECT_EQ(SLI_CFG_ReadObject(board(), "/dbg/dump.bin", nullptr, 0, &size), 0u);  // empty
    EXPECT_EQ(size, 0u);
}

TEST_F(Objects, AreListedAndDeleted)
{
    ASSERT_EQ(write(pattern(12), "/xrom/nvme.cfg"), 0u);
    uint32_t count = 0;
    ASSERT_EQ(SLI_CFG_ListObjects(board(), nullptr, 0, "/xrom", &count), 7u);
    ASSERT_EQ(count, 2u);
    Bytes entries(3 * OBJECT_ENTRY_SIZE, 0xEE);
    ASSERT_EQ(SLI_CFG_ListObjects(board(), entries.data(), 2, "/xrom", &count), 0u);
    ASSERT_EQ(count, 2u);
    EXPECT_STREQ(reinterpret_cast<char*>(&entries[8]), "fc.xrom");
    EXPECT_STREQ(reinterpret_cast<char*>(&entries[OBJECT_ENTRY_SIZE + 8]), "nvme.cfg");
    EXPECT_EQ(loadLe<uint32_t>(&entries[OBJECT_ENTRY_SIZE + 4]), 12u);
    EXPECT_EQ(entries[2 * OBJECT_ENTRY_SIZE], 0xEE);

    EXPECT_EQ(SLI_CFG_DeleteObject(board(), "/xrom/nvme.cfg"), 0u);
    EXPECT_EQ(SLI_CFG_GetObjectSize(board(), "/xrom/nvme.cfg", &count), 3u);
    ASSERT_EQ(SLI_CFG_GetObjectListCount(board(), "/xrom", &count), 0u);
    EXPECT_EQ(count, 1u);
}

TEST_F(Objects, UncommittedDataChangeNothing)
{
    ASSERT_EQ(write(pattern(8)), 0u);
    EXPECT_EQ(write(pattern(2048), "/cfg/test.cfg", 0), 0u);
    EXPECT_EQ(written, 2048);
    EXPECT_EQ(stored(), pattern(8));
}

TEST_F(Objects, LongNamesReachTheAdapter)
{
    uint32_t count = 0;
    ASSERT_EQ(write(pattern(4), LONGEST.c_str()), 0u);
    EXPECT_EQ(read(LONGEST.c_str()), pattern(4));
    EXPECT_EQ(SLI_CFG_DeleteObject(board(), LONGEST.c_str()), 0u);
    EXPECT_EQ(SLI_CFG_GetObjectListCount(board(), LONGEST.substr(0, 102).c_str(), &count), 3u);
}

TEST_F(Objects, NothingIsSentForWhatCannotWork)
{
    uint32_t count = 0;
    uint8_t data[8];
    const std::string tooLong = LONGEST + "x";
    sim::resetCallCounts();
    for (const char* name : {static_cast<const char*>(nullptr), "", tooLong.c_str()}) {
        EXPECT_EQ(SLI_CFG_GetObjectListCount(board(), name, &count), 4u);
        EXPECT_EQ(SLI_CFG_ListObjects(board(), data, 1, name, &count), 4u);
        EXPECT_EQ(SLI_CFG_GetObjectSize(board(), name, &count), 4u);
        EXPECT_EQ(SLI_CFG_ReadObject(board(), name, data, 8, &count), 4u);
        EXPECT_EQ(SLI_CFG_WriteObject(board(), name, data, 8, &written, 1), 4u);
        EXPECT_EQ(SLI_CFG_DeleteObject(board(), name), 4u);
    }
    EXPECT_EQ(SLI_CFG_GetObjectListCount(board(), LONGEST.c_str(), &count), 4u);
    EXPECT_EQ(SLI_CFG_ListObjects(board(), data, 1, LONGEST.c_str(), &count), 4u);
    EXPECT_EQ(SLI_CFG_ListObjects(board(), nullptr, 1, "/prg", &count), 4u);
    EXPECT_EQ(SLI_CFG_WriteObject(board(), "/prg", data, 7, &written, 1), 194u);
    EXPECT_EQ(SLI_CFG_WriteObject(board(), "/prg", data, -4, &written, 1), 4u);
    EXPECT_EQ(SLI_CFG_WriteObject(board(), "/prg", data, 0, &written, 1), 0u);

    adapter->features &= ~KDL_FEATURE_EXTENDED_MAILBOX;
    char versions[64];
    for (int without : {adapter->board, port(0xF100)->board}) {
        EXPECT_EQ(SLI_CFG_GetObjectListCount(without, "/prg", &count), 2u);
        EXPECT_EQ(SLI_CFG_ReadObject(without, "/prg", data, 8, &count), 2u);
        EXPECT_EQ(SLI_CFG_WriteObject(without, "/prg", data, 8, &written, 1), 2u);
        EXPECT_EQ(SLI_CFG_DeleteObject(without, "/prg"), 2u);
        EXPECT_EQ(SLI_CFG_GetFwVersion(without, versions), 2u);
        EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V0(without, data), 2u);
        EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V1(without, data), 2u);
        EXPECT_EQ(sim::callCount(without, MAILBOX), 0u);
    }
}

TEST_F(Objects, EveryRefusalHasItsStatus)
{
    const auto list = [&] {
        uint32_t count;
        return SLI_CFG_GetObjectListCount(board(), "/prg", &count);
    };
    const auto size = [&] {
        uint32_t size;
        return SLI_CFG_GetObjectSize(board(), "/prg", &size);
    };
    const auto remove = [&] { return SLI_CFG_DeleteObject(board(), "/prg"); };
    const auto writes = [&] { return write(pattern(2048), "/prg"); };
    const struct {
        int command;
        int32_t result;
        uint32_t response, additional;
        RM_STATUS status;
        std::function<RM_STATUS()> run;
    } rows[] = {
        {LIST, 2, 1, 0xA0, 3, list},        {LIST, 2, 2, 0xA0, 1, list},        {LIST, 253, 0, 0, 1, list},
        {READ, 2, 1, 0xA0, 3, size},        {READ, 2, 1, 0x56, 1, size},        {DELETE, 2, 1, 0xA0, 3, remove},
        {DELETE, 0, 3, 0, 1, remove},       {WRITE, 2, 1, 0xA0, 3, writes},     {WRITE, 2, 1, 0xA2, 194, writes},
        {WRITE, 2, 1, 0x01A2, 116, writes}, {WRITE, 2, 1, 0x02A2, 117, writes}, {WRITE, 2, 1, 0x03A2, 98, writes},
        {WRITE, 2, 1, 0x04A2, 201, writes}, {WRITE, 2, 1, 0x56, 203, writes},   {WRITE, 2, 1, 0x57, 209, writes},
        {WRITE, 2, 1, 0x58, 115, writes},   {WRITE, 2, 1, 0xE1, 245, writes},   {WRITE, 2, 1, 0xEB, 24, writes},
        {WRITE, 2, 1, 0xEC, 25, writes},    {WRITE, 2, 1, 0x59, 1, writes},     {WRITE, 2, 3, 0x57, 1, writes},
        {WRITE, 3, 0, 0, 1, writes},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << std::hex << row.command << ' ' << row.response << ' ' << row.additional);
        sim::injectFault({.board = board(),
                          .command = row.command,
                          .skip = row.command == WRITE,  // the second round
                          .result = row.result,
                          .status = 1,
                          .responseStatus = row.response,
                          .additionalStatus = row.additional});
        EXPECT_EQ(row.run(), row.status);
        EXPECT_EQ(written, row.command == WRITE ? 1024 : 0);
    }
}

TEST_F(Objects, FirmwareTellsHowItBecomesActive)
{
    const struct {
        const char *change, *others;
        bool resetsPci;
        RM_STATUS status;
    } rows[] = {
        {"0", "0", true, 0},          {"1", "0", true, 0xFFE80000},  {"2", "0", true, 0xFFE90000},
        {"2", "1", true, 0xFFE70000}, {"2", "1", false, 0xFFE60000}, {"3", "0", true, 0xFFE90000},
        {"4", "0", true, 0xFFE90000}, {"5", "0", true, 0xFFE70000},  {"6", "0", true, 1},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(std::string(row.change) + " " + row.others);
        adapter.changeSetting("activation", row.change);
        adapter.changeSetting("activation-csf", row.others);
        adapter->features |= KDL_FEATURE_PCI_BUS_RESET;
        if (!row.resetsPci)
            adapter->features &= ~KDL_FEATURE_PCI_BUS_RESET;
        EXPECT_EQ(write(firmware("14.0.999.1", 1028), "/prg"), row.status);
        EXPECT_EQ(written, 1028);
        EXPECT_EQ(isActivation(row.status), row.status > 1);
    }
}

TEST_F(Objects, FirmwareVersionsAndResetState)
{
    char versions[64];
    ASSERT_EQ(SLI_CFG_GetFwVersion(board(), versions), 0u);
    EXPECT_STREQ(versions, "14.0.326.12");
    EXPECT_STREQ(versions + 32, "14.0.326.12");
    uint8_t record[4];
    ASSERT_EQ(SLI_CFG_GetResetNeededStatus_V1(board(), record), 0u);
    EXPECT_EQ(loadBe<uint32_t>(record), 0x00000080u);

    adapter.changeSetting("activation", "2");
    adapter.changeSetting("activation-csf", "1");
    ASSERT_TRUE(isActivation(write(firmware("14.0.999.1", 1024), "/prg")));
    char first[32], second[32];
    ASSERT_EQ(CLU_SLI_CFG_GetFwVersion(board(), first, second), 0u);
    EXPECT_STREQ(first, "14.0.326.12");
    EXPECT_STREQ(second, "14.0.999.1");
    ASSERT_EQ(SLI_CFG_GetResetNeededStatus_V1(board(), record), 0u);
    EXPECT_EQ(loadBe<uint32_t>(record), 0x02010080u);
    ASSERT_EQ(SLI_CFG_GetResetNeededStatus_V0(board(), record), 0u);
    EXPECT_EQ(loadBe<uint32_t>(record), 0x02000000u);

    adapter.changeSetting("reset-query", "0");  // the adapter answers without the fields of version 1
    EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V1(board(), record), 1u);
    EXPECT_EQ(loadBe<uint32_t>(record), 0u);
}

TEST_F(Objects, FailedVersionQueries)
{
    uint8_t record[4];
    char versions[64];
    const struct {
        int32_t result;
        uint32_t status, response, additional;
        RM_STATUS resetNeeded;
    } rows[] = {{2, 1, 1, 0x69, 14}, {2, 1, 1, 0, 1}, {0, 1, 0, 0, 1}, {0, 0, 1, 0, 1}, {253, 0, 0, 0, 1}};
    for (const auto& row : rows) {
        const int fault = sim::injectFault({.board = board(),
                                            .call = MAILBOX,
                                            .times = 0,
                                            .result = row.result,
                                            .status = row.status,
                                            .responseStatus = row.response,
                                            .additionalStatus = row.additional});
        EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V0(board(), record), row.resetNeeded);
        EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V1(board(), record), row.resetNeeded);
        EXPECT_EQ(SLI_CFG_GetFwVersion(board(), versions), 1u);
        sim::removeFault(fault);
    }
}
