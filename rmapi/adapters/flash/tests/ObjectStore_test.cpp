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
const std::string LONGEST_NAME = "/" + std::string(102, 'x');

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
    Bytes read(const char* name = "/cfg/test.cfg", size_t bufferSize = 1 << 21)
    {
        Bytes content(bufferSize);
        uint32_t size = 0;
        EXPECT_EQ(SLI_CFG_ReadObject(board(), name, content.data(), static_cast<int>(bufferSize), &size), RM_STATUS_OK);
        content.resize(size);
        return content;
    }
    Bytes firmware(const char* version, size_t size) const
    {
        const std::string file = sim::image::createGrpImage(adapter->deviceId, version, size);
        return {file.begin(), file.end()};
    }
    // The contents of the object in the flash of the adapter.
    Bytes readStoredObject(const std::string& name = "/cfg/test.cfg")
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

TEST_F(Objects, CanContainOneMegabyte)
{
    const Bytes content = pattern(1 << 20);
    ASSERT_EQ(write(content), RM_STATUS_OK);
    EXPECT_EQ(written, 1 << 20);
    EXPECT_EQ(sim::callCount(board(), MAILBOX, WRITE), 1024u);
    EXPECT_EQ(readStoredObject(), content);
    sim::injectFault({.call = "KDL_GetDrvInfo", .result = 1});  // the driver fails once, and the library tries again
    EXPECT_EQ(read(), content);
}

TEST_F(Objects, AreCompleteIfAdapterTransfersLessThanRequested)
{
    const Bytes content = pattern(4100);
    adapter.changeSetting("object-round", "1000");
    ASSERT_EQ(write(content), RM_STATUS_OK);
    EXPECT_EQ(written, 4100);
    EXPECT_EQ(readStoredObject(), content);
    EXPECT_EQ(read(), content);
    EXPECT_EQ(sim::callCount(board(), MAILBOX, WRITE), 5u);
}

TEST_F(Objects, ReportErrorIfAdapterTransfersNothing)
{
    ASSERT_EQ(write(pattern(8)), RM_STATUS_OK);
    adapter.changeSetting("object-round", "0");
    uint8_t buffer[20 * OBJECT_ENTRY_SIZE];
    uint32_t count = 0;
    EXPECT_EQ(write(pattern(2048)), RM_STATUS_ERROR);
    EXPECT_EQ(SLI_CFG_ReadObject(board(), "/cfg/test.cfg", buffer, sizeof buffer, &count), RM_STATUS_ERROR);
    EXPECT_EQ(SLI_CFG_ListObjects(board(), buffer, 20, "/prg", &count), RM_STATUS_ERROR);
    EXPECT_EQ(readStoredObject(), pattern(8));
}

TEST_F(Objects, NeedBufferForWholeObject)
{
    adapter.writeBlob("object/cfg/test.cfg", pattern(1025).data(), 1025);
    const struct {
        int bufferSize;
        RM_STATUS status;
        uint32_t size;
    } rows[] = {{1028, RM_STATUS_OK, 1025},
                {1025, RM_STATUS_ERROR_INVALID_ARG, 0},  // not a multiple of 4
                {1024, RM_STATUS_ERROR_MORE_DATA, 1025},
                {0, RM_STATUS_ERROR_MORE_DATA, 1025},
                {-4, RM_STATUS_ERROR_MORE_DATA, 1025}};
    for (const auto& row : rows) {
        Bytes buffer(1032, 0xEE);
        uint32_t size = 0;
        EXPECT_EQ(SLI_CFG_ReadObject(board(), "/cfg/test.cfg", buffer.data(), row.bufferSize, &size), row.status)
            << row.bufferSize;
        EXPECT_EQ(size, row.size);
        EXPECT_EQ(buffer[1025], 0xEE);
    }
    uint32_t size = 0;
    EXPECT_EQ(SLI_CFG_ReadObject(board(), "/cfg/test.cfg", nullptr, 1028, &size), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(size, 1025u);
    EXPECT_EQ(SLI_CFG_ReadObject(board(), "/dbg/dump.bin", nullptr, 0, &size), RM_STATUS_OK);  // an empty object
    EXPECT_EQ(size, 0u);
}

TEST_F(Objects, CanBeListedAndDeleted)
{
    ASSERT_EQ(write(pattern(12), "/xrom/nvme.cfg"), RM_STATUS_OK);
    uint32_t count = 0;
    ASSERT_EQ(SLI_CFG_ListObjects(board(), nullptr, 0, "/xrom", &count), RM_STATUS_ERROR_MORE_DATA);
    ASSERT_EQ(count, 2u);
    Bytes entries(3 * OBJECT_ENTRY_SIZE, 0xEE);
    ASSERT_EQ(SLI_CFG_ListObjects(board(), entries.data(), 2, "/xrom", &count), RM_STATUS_OK);
    ASSERT_EQ(count, 2u);
    EXPECT_STREQ(reinterpret_cast<char*>(&entries[8]), "fc.xrom");
    EXPECT_STREQ(reinterpret_cast<char*>(&entries[OBJECT_ENTRY_SIZE + 8]), "nvme.cfg");
    EXPECT_EQ(loadLe<uint32_t>(&entries[OBJECT_ENTRY_SIZE + 4]), 12u);
    EXPECT_EQ(entries[2 * OBJECT_ENTRY_SIZE], 0xEE);

    EXPECT_EQ(SLI_CFG_DeleteObject(board(), "/xrom/nvme.cfg"), RM_STATUS_OK);
    EXPECT_EQ(SLI_CFG_GetObjectSize(board(), "/xrom/nvme.cfg", &count), RM_STATUS_ERROR_INVALID_HANDLE);
    ASSERT_EQ(SLI_CFG_GetObjectListCount(board(), "/xrom", &count), RM_STATUS_OK);
    EXPECT_EQ(count, 1u);
}

TEST_F(Objects, DoNotChangeWithoutCommit)
{
    ASSERT_EQ(write(pattern(8)), RM_STATUS_OK);
    EXPECT_EQ(write(pattern(2048), "/cfg/test.cfg", 0), RM_STATUS_OK);
    EXPECT_EQ(written, 2048);
    EXPECT_EQ(readStoredObject(), pattern(8));
}

TEST_F(Objects, CanHaveLongNames)
{
    uint32_t count = 0;
    ASSERT_EQ(write(pattern(4), LONGEST_NAME.c_str()), RM_STATUS_OK);
    EXPECT_EQ(read(LONGEST_NAME.c_str()), pattern(4));
    EXPECT_EQ(SLI_CFG_DeleteObject(board(), LONGEST_NAME.c_str()), RM_STATUS_OK);
    EXPECT_EQ(SLI_CFG_GetObjectListCount(board(), LONGEST_NAME.substr(0, 102).c_str(), &count),
              RM_STATUS_ERROR_INVALID_HANDLE);
}

TEST_F(Objects, RejectInvalidRequestsWithoutSendingThem)
{
    uint32_t count = 0;
    uint8_t data[8];
    const std::string tooLong = LONGEST_NAME + "x";
    sim::resetCallCounts();
    for (const char* name : {static_cast<const char*>(nullptr), "", tooLong.c_str()}) {
        EXPECT_EQ(SLI_CFG_GetObjectListCount(board(), name, &count), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(SLI_CFG_ListObjects(board(), data, 1, name, &count), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(SLI_CFG_GetObjectSize(board(), name, &count), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(SLI_CFG_ReadObject(board(), name, data, 8, &count), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(SLI_CFG_WriteObject(board(), name, data, 8, &written, 1), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(SLI_CFG_DeleteObject(board(), name), RM_STATUS_ERROR_INVALID_ARG);
    }
    EXPECT_EQ(SLI_CFG_GetObjectListCount(board(), LONGEST_NAME.c_str(), &count), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(SLI_CFG_ListObjects(board(), data, 1, LONGEST_NAME.c_str(), &count), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(SLI_CFG_ListObjects(board(), nullptr, 1, "/prg", &count), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(SLI_CFG_WriteObject(board(), "/prg", data, 7, &written, 1), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(SLI_CFG_WriteObject(board(), "/prg", data, -4, &written, 1), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(SLI_CFG_WriteObject(board(), "/prg", data, 0, &written, 1), RM_STATUS_OK);

    // Ports without the extended mailbox
    adapter->features &= ~KDL_FEATURE_EXTENDED_MAILBOX;
    char versions[64];
    for (int without : {adapter->board, port(0xF100)->board}) {
        EXPECT_EQ(SLI_CFG_GetObjectListCount(without, "/prg", &count), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(SLI_CFG_ReadObject(without, "/prg", data, 8, &count), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(SLI_CFG_WriteObject(without, "/prg", data, 8, &written, 1), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(SLI_CFG_DeleteObject(without, "/prg"), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(SLI_CFG_GetFwVersion(without, versions), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V0(without, data), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V1(without, data), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(sim::callCount(without, MAILBOX), 0u);
    }
}

TEST_F(Objects, ConvertEachRefusalToStatus)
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
        {LIST, 2, 1, 0xA0, RM_STATUS_ERROR_INVALID_HANDLE, list},
        {LIST, 2, 2, 0xA0, RM_STATUS_ERROR, list},
        {LIST, 253, 0, 0, RM_STATUS_ERROR, list},
        {READ, 2, 1, 0xA0, RM_STATUS_ERROR_INVALID_HANDLE, size},
        {READ, 2, 1, 0x56, RM_STATUS_ERROR, size},
        {DELETE, 2, 1, 0xA0, RM_STATUS_ERROR_INVALID_HANDLE, remove},
        {DELETE, 0, 3, 0, RM_STATUS_ERROR, remove},
        {WRITE, 2, 1, 0xA0, RM_STATUS_ERROR_INVALID_HANDLE, writes},
        {WRITE, 2, 1, 0xA2, RM_STATUS_ERROR_INCOMP_IMAGE, writes},
        {WRITE, 2, 1, 0x01A2, RM_STATUS_ERROR_FLASH_PART, writes},
        {WRITE, 2, 1, 0x02A2, RM_STATUS_ERROR_ASIC_VERSION, writes},
        {WRITE, 2, 1, 0x03A2, RM_STATUS_ERROR_INCOMPATIBLE_OBJECT, writes},
        {WRITE, 2, 1, 0x04A2, RM_STATUS_ERROR_INCOMPATIBLE_OBJECT_GENERAL, writes},
        {WRITE, 2, 1, 0x56, RM_STATUS_ERROR_FW_SIGNATURE_INVALID, writes},
        {WRITE, 2, 1, 0x57, RM_STATUS_ERROR_FW_SIGNATURE_MISSING, writes},
        {WRITE, 2, 1, 0x58, RM_STATUS_ERROR_DOWNLOAD_PROHIBITED, writes},
        {WRITE, 2, 1, 0xE1, RM_STATUS_ERROR_FW_SIGNATURE, writes},
        {WRITE, 2, 1, 0xEB, RM_STATUS_ERROR_FW_NOT_FOR_MODEL, writes},
        {WRITE, 2, 1, 0xEC, RM_STATUS_ERROR_PORT_SYNC, writes},
        {WRITE, 2, 1, 0x59, RM_STATUS_ERROR, writes},
        {WRITE, 2, 3, 0x57, RM_STATUS_ERROR, writes},
        {WRITE, 3, 0, 0, RM_STATUS_ERROR, writes},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << std::hex << row.command << ' ' << row.response << ' ' << row.additional);
        sim::injectFault({.board = board(),
                          .command = row.command,
                          .skip = row.command == WRITE,  // a write fails at the second chunk
                          .result = row.result,
                          .status = 1,
                          .responseStatus = row.response,
                          .additionalStatus = row.additional});
        EXPECT_EQ(row.run(), row.status);
        EXPECT_EQ(written, row.command == WRITE ? 1024 : 0);
    }
}

TEST_F(Objects, ReportHowNewFirmwareBecomesActive)
{
    const struct {
        const char *change, *others;  // the change status, and whether other changes are waiting
        bool resetsPci;
        RM_STATUS status;
    } rows[] = {
        {"0", "0", true, RM_STATUS_OK},
        {"1", "0", true, ACTIVATION_REBOOT},
        {"2", "0", true, ACTIVATION_RESET},
        {"2", "1", true, ACTIVATION_PCI_RESET},
        {"2", "1", false, ACTIVATION_PENDING_RESET},
        {"3", "0", true, ACTIVATION_RESET},
        {"4", "0", true, ACTIVATION_RESET},
        {"5", "0", true, ACTIVATION_PCI_RESET},
        {"6", "0", true, RM_STATUS_ERROR},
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

TEST_F(Objects, ReportFirmwareVersionsAndNeededReset)
{
    char versions[64];
    ASSERT_EQ(SLI_CFG_GetFwVersion(board(), versions), RM_STATUS_OK);
    EXPECT_STREQ(versions, "14.0.326.12");
    EXPECT_STREQ(versions + 32, "14.0.326.12");
    uint8_t record[4];
    ASSERT_EQ(SLI_CFG_GetResetNeededStatus_V1(board(), record), RM_STATUS_OK);
    EXPECT_EQ(loadBe<uint32_t>(record), 0x00000080u);

    adapter.changeSetting("activation", "2");
    adapter.changeSetting("activation-csf", "1");
    ASSERT_TRUE(isActivation(write(firmware("14.0.999.1", 1024), "/prg")));
    char first[32], second[32];
    ASSERT_EQ(CLU_SLI_CFG_GetFwVersion(board(), first, second), RM_STATUS_OK);
    EXPECT_STREQ(first, "14.0.326.12");
    EXPECT_STREQ(second, "14.0.999.1");
    ASSERT_EQ(SLI_CFG_GetResetNeededStatus_V1(board(), record), RM_STATUS_OK);
    EXPECT_EQ(loadBe<uint32_t>(record), 0x02010080u);
    ASSERT_EQ(SLI_CFG_GetResetNeededStatus_V0(board(), record), RM_STATUS_OK);
    EXPECT_EQ(loadBe<uint32_t>(record), 0x02000000u);

    adapter.changeSetting("reset-query", "0");  // the response does not contain the fields of version 1
    EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V1(board(), record), RM_STATUS_ERROR);
    EXPECT_EQ(loadBe<uint32_t>(record), 0u);
}

TEST_F(Objects, ReportFailedQueries)
{
    uint8_t record[4];
    char versions[64];
    const struct {
        int32_t result;
        uint32_t status, response, additional;
        RM_STATUS resetNeeded;
    } rows[] = {{KDL_MAILBOX_FAILED, 1, 1, 0x69, RM_STATUS_ERROR_FW_NOT_SUPPORTED},
                {KDL_MAILBOX_FAILED, 1, 1, 0, RM_STATUS_ERROR},
                {KDL_OK, 1, 0, 0, RM_STATUS_ERROR},
                {KDL_OK, 0, 1, 0, RM_STATUS_ERROR},
                {253, 0, 0, 0, RM_STATUS_ERROR}};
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
        EXPECT_EQ(SLI_CFG_GetFwVersion(board(), versions), RM_STATUS_ERROR);
        sim::removeFault(fault);
    }
}
