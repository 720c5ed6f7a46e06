// CTest runs this file on a simulated host.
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

// The codes of the commands for objects, and the function of the driver library that sends these commands.
constexpr int READ = 0x1AB, WRITE = 0x1AC, LIST = 0x1AD, DELETE = 0x1AE;
constexpr char SEND_COMMAND[] = "KDL_IssueMboxWithRetryV2";
constexpr size_t BYTES_PER_COMMAND = 1024;

constexpr int COMMIT = 1, NO_COMMIT = 0;
constexpr char TEST_OBJECT[] = "/cfg/test.cfg";
const std::string LONGEST_NAME = "/" + std::string(102, 'x');

// Returns contents whose blocks of 1024 bytes all differ.
Bytes createContent(size_t size)
{
    Bytes content(size);
    for (size_t i = 0; i < size; ++i)
        content[i] = static_cast<uint8_t>(i * 7 + i / 1024);
    return content;
}

class Objects : public AdapterTest {
protected:
    RM_STATUS write(const Bytes& content, const char* name = TEST_OBJECT, int commit = COMMIT)
    {
        return SLI_CFG_WriteObject(board(), name, content.data(), static_cast<int>(content.size()), &written, commit);
    }
    RM_STATUS writeFirmware(size_t size)
    {
        const std::string file = sim::image::createSli4FirmwareImage(adapter->deviceId, "14.0.999.1", size);
        return write({file.begin(), file.end()}, "/prg");
    }
    Bytes read(const char* name = TEST_OBJECT)
    {
        Bytes content(1 << 21);
        uint32_t size = 0;
        EXPECT_EQ(SLI_CFG_ReadObject(board(), name, content.data(), static_cast<int>(content.size()), &size),
                  RM_STATUS_OK);
        content.resize(size);
        return content;
    }
    // Reads the object in the flash of the adapter, without the functions under test.
    Bytes readStoredObject()
    {
        Bytes content;
        EXPECT_TRUE(adapter.readBlob(std::string("object") + TEST_OBJECT, content));
        return content;
    }
    // From now on, the adapter transfers at most this number of bytes with one command.
    void limitTransfers(size_t size) { adapter.changeSetting("object-round", std::to_string(size)); }
    int board() const { return adapter->board; }

    sim::Port& adapter = port(ZEVUDE);
    int written = 0;  // number of bytes that the last call of write() has written
};

}  // namespace

TEST_F(Objects, AreWrittenAndReadCompletely)
{
    // write() writes the contents of an object, and stores the number of written bytes in the member "written".
    constexpr int MEGABYTE = 1 << 20;
    const Bytes content = createContent(MEGABYTE);
    ASSERT_EQ(write(content), RM_STATUS_OK);
    EXPECT_EQ(written, MEGABYTE);
    EXPECT_EQ(sim::callCount(board(), SEND_COMMAND, WRITE), MEGABYTE / BYTES_PER_COMMAND);
    EXPECT_EQ(readStoredObject(), content);

    // Before the library reads the object, it calls KDL_GetDrvInfo() to find out whether the driver supports the
    // command. This call fails once. The library must repeat it, and then read the object.
    sim::injectFault({.call = "KDL_GetDrvInfo", .result = 1});
    EXPECT_EQ(read(), content);
}

TEST_F(Objects, AreCompleteIfAdapterTransfersLessThanRequested)
{
    // The library requests 1024 bytes with each command. The adapter transfers only 1000 of them.
    const Bytes content = createContent(4100);
    limitTransfers(1000);
    ASSERT_EQ(write(content), RM_STATUS_OK);
    EXPECT_EQ(written, 4100);
    EXPECT_EQ(readStoredObject(), content);
    EXPECT_EQ(read(), content);
    EXPECT_EQ(sim::callCount(board(), SEND_COMMAND, WRITE), 5u)
        << "four commands for 1000 bytes, and one for 100 bytes";
}

TEST_F(Objects, CannotBeTransferredIfAdapterMakesNoProgress)
{
    // The adapter accepts each command, but transfers no data. The functions must not repeat the commands endlessly.
    const Bytes former = createContent(8);
    ASSERT_EQ(write(former), RM_STATUS_OK);
    limitTransfers(0);
    uint8_t buffer[20 * OBJECT_ENTRY_SIZE];
    uint32_t count = 0;
    EXPECT_EQ(write(createContent(2048)), RM_STATUS_ERROR);
    EXPECT_EQ(SLI_CFG_ReadObject(board(), TEST_OBJECT, buffer, sizeof buffer, &count), RM_STATUS_ERROR);
    EXPECT_EQ(SLI_CFG_ListObjects(board(), buffer, 20, "/prg", &count), RM_STATUS_ERROR);
    EXPECT_EQ(readStoredObject(), former);
}

TEST_F(Objects, NeedBufferForWholeObject)
{
    // The object has 1025 bytes. The size of the buffer must be a multiple of 4, so the smallest buffer has 1028 bytes.
    constexpr uint32_t SIZE = 1025;
    constexpr uint8_t UNCHANGED = 0xEE;
    adapter.writeBlob("object/cfg/test.cfg", createContent(SIZE).data(), SIZE);
    const struct {
        int bufferSize;
        RM_STATUS status;
        uint32_t reportedSize;
    } rows[] = {
        {1028, RM_STATUS_OK, SIZE},
        {1025, RM_STATUS_ERROR_INVALID_ARG, 0},  // not a multiple of 4
        {1024, RM_STATUS_ERROR_MORE_DATA, SIZE},
        {0, RM_STATUS_ERROR_MORE_DATA, SIZE},
        {-4, RM_STATUS_ERROR_MORE_DATA, SIZE},
    };
    uint32_t size = 0;
    for (const auto& row : rows) {
        SCOPED_TRACE("buffer size " + std::to_string(row.bufferSize));
        Bytes buffer(1032, UNCHANGED);
        size = 0;
        EXPECT_EQ(SLI_CFG_ReadObject(board(), TEST_OBJECT, buffer.data(), row.bufferSize, &size), row.status);
        EXPECT_EQ(size, row.reportedSize);
        EXPECT_EQ(buffer[SIZE], UNCHANGED) << "only the contents of the object must be written to the buffer";
    }

    // Without a buffer, the function only reports the size.
    size = 0;
    EXPECT_EQ(SLI_CFG_ReadObject(board(), TEST_OBJECT, nullptr, 1028, &size), RM_STATUS_ERROR_MORE_DATA);
    EXPECT_EQ(size, SIZE);

    // An empty object needs no buffer.
    EXPECT_EQ(SLI_CFG_ReadObject(board(), "/dbg/dump.bin", nullptr, 0, &size), RM_STATUS_OK);
    EXPECT_EQ(size, 0u);
}

TEST_F(Objects, CanBeListedAndDeleted)
{
    constexpr size_t SIZE_OFFSET = 4, NAME_OFFSET = 8;  // in an entry of the list
    constexpr uint8_t UNCHANGED = 0xEE;

    // The folder /xrom contains an object from the factory, fc.xrom. The test adds a second object, nvme.cfg.
    ASSERT_EQ(write(createContent(12), "/xrom/nvme.cfg"), RM_STATUS_OK);

    // Without a buffer, the function only returns the number of objects.
    uint32_t count = 0;
    ASSERT_EQ(SLI_CFG_ListObjects(board(), nullptr, 0, "/xrom", &count), RM_STATUS_ERROR_MORE_DATA);
    ASSERT_EQ(count, 2u);

    // The buffer has space for three entries, but the function may use only two. The third entry must not change.
    Bytes entries(3 * OBJECT_ENTRY_SIZE, UNCHANGED);
    ASSERT_EQ(SLI_CFG_ListObjects(board(), entries.data(), 2, "/xrom", &count), RM_STATUS_OK);
    ASSERT_EQ(count, 2u);
    const uint8_t *first = &entries[0], *second = &entries[OBJECT_ENTRY_SIZE], *third = &entries[2 * OBJECT_ENTRY_SIZE];
    EXPECT_STREQ(reinterpret_cast<const char*>(first + NAME_OFFSET), "fc.xrom");
    EXPECT_STREQ(reinterpret_cast<const char*>(second + NAME_OFFSET), "nvme.cfg");
    EXPECT_EQ(loadLe<uint32_t>(second + SIZE_OFFSET), 12u);
    EXPECT_EQ(*third, UNCHANGED);

    // A deleted object cannot be found any more.
    EXPECT_EQ(SLI_CFG_DeleteObject(board(), "/xrom/nvme.cfg"), RM_STATUS_OK);
    EXPECT_EQ(SLI_CFG_GetObjectSize(board(), "/xrom/nvme.cfg", &count), RM_STATUS_ERROR_INVALID_HANDLE);
    ASSERT_EQ(SLI_CFG_GetObjectListCount(board(), "/xrom", &count), RM_STATUS_OK);
    EXPECT_EQ(count, 1u);
}

TEST_F(Objects, DoNotChangeWithoutCommit)
{
    // With NO_COMMIT, the adapter accepts the data, but does not store them.
    const Bytes former = createContent(8);
    ASSERT_EQ(write(former, TEST_OBJECT, COMMIT), RM_STATUS_OK);
    EXPECT_EQ(write(createContent(2048), TEST_OBJECT, NO_COMMIT), RM_STATUS_OK);
    EXPECT_EQ(written, 2048);
    EXPECT_EQ(readStoredObject(), former);
}

TEST_F(Objects, CanHaveLongNames)
{
    const char* name = LONGEST_NAME.c_str();
    ASSERT_EQ(write(createContent(4), name), RM_STATUS_OK);
    EXPECT_EQ(read(name), createContent(4));
    EXPECT_EQ(SLI_CFG_DeleteObject(board(), name), RM_STATUS_OK);

    // The longest name of a folder has one character less than the longest name of an object. The library sends the
    // request, and the adapter replies that there is no such folder.
    const std::string folder = LONGEST_NAME.substr(0, LONGEST_NAME.size() - 1);
    uint32_t count = 0;
    EXPECT_EQ(SLI_CFG_GetObjectListCount(board(), folder.c_str(), &count), RM_STATUS_ERROR_INVALID_HANDLE);
}

TEST_F(Objects, RejectInvalidRequestsWithoutSendingThem)
{
    uint32_t count = 0;
    uint8_t data[8];

    // Invalid names
    const std::string tooLong = LONGEST_NAME + "x";
    sim::resetCallCounts();
    for (const char* name : {static_cast<const char*>(nullptr), "", tooLong.c_str()}) {
        SCOPED_TRACE(name ? name : "null");
        EXPECT_EQ(SLI_CFG_GetObjectListCount(board(), name, &count), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(SLI_CFG_ListObjects(board(), data, 1, name, &count), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(SLI_CFG_GetObjectSize(board(), name, &count), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(SLI_CFG_ReadObject(board(), name, data, 8, &count), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(SLI_CFG_WriteObject(board(), name, data, 8, &written, COMMIT), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(SLI_CFG_DeleteObject(board(), name), RM_STATUS_ERROR_INVALID_ARG);
    }
    // An object can have the longest name, but a folder cannot.
    const char* folder = LONGEST_NAME.c_str();
    EXPECT_EQ(SLI_CFG_GetObjectListCount(board(), folder, &count), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(SLI_CFG_ListObjects(board(), data, 1, folder, &count), RM_STATUS_ERROR_INVALID_ARG);

    // The buffer for the list is missing.
    EXPECT_EQ(SLI_CFG_ListObjects(board(), nullptr, 1, "/prg", &count), RM_STATUS_ERROR_INVALID_ARG);

    // The length of the data must be a multiple of 4, and must not be negative. If it is 0, there is nothing to write,
    // and the function succeeds.
    EXPECT_EQ(SLI_CFG_WriteObject(board(), "/prg", data, 7, &written, COMMIT), RM_STATUS_ERROR_INCOMP_IMAGE);
    EXPECT_EQ(SLI_CFG_WriteObject(board(), "/prg", data, -4, &written, COMMIT), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(SLI_CFG_WriteObject(board(), "/prg", data, 0, &written, COMMIT), RM_STATUS_OK);

    // The commands need the extended mailbox. The first of these two ports has a driver without this feature, and the
    // second port belongs to an older adapter.
    adapter->features &= ~KDL_FEATURE_EXTENDED_MAILBOX;
    char versions[64];
    for (const int board : {adapter->board, port(PELLIX)->board}) {
        SCOPED_TRACE("board " + std::to_string(board));
        EXPECT_EQ(SLI_CFG_GetObjectListCount(board, "/prg", &count), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(SLI_CFG_ReadObject(board, "/prg", data, 8, &count), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(SLI_CFG_WriteObject(board, "/prg", data, 8, &written, COMMIT), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(SLI_CFG_DeleteObject(board, "/prg"), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(SLI_CFG_GetFwVersion(board, versions), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V0(board, data), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V1(board, data), RM_STATUS_ERROR_NOT_SUPPORTED);
        EXPECT_EQ(sim::callCount(board, SEND_COMMAND), 0u);
    }

    // If the driver does not report its features, the commands may be supported. So the result must not be
    // RM_STATUS_ERROR_NOT_SUPPORTED.
    adapter->features |= KDL_FEATURE_EXTENDED_MAILBOX;
    sim::injectFault(
        {.board = board(), .call = "KDL_GetDrvInfo", .times = sim::ALL_CALLS, .result = KDL_NOT_SUPPORTED});
    EXPECT_EQ(SLI_CFG_GetObjectListCount(board(), "/prg", &count), RM_STATUS_ERROR);
    EXPECT_EQ(SLI_CFG_GetFwVersion(board(), versions), RM_STATUS_ERROR);
    EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V0(board(), data), RM_STATUS_ERROR);
    EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V1(board(), data), RM_STATUS_ERROR);
}

TEST_F(Objects, OperationsReportWhyAdapterRefusesThem)
{
    // These operations fail in the rows below. writeTwoParts() sends two commands, and the second command fails. So
    // write() must set `written` to the size of the first part.
    const auto list = [&] {
        uint32_t count;
        return SLI_CFG_GetObjectListCount(board(), "/prg", &count);
    };
    const auto readSize = [&] {
        uint32_t size;
        return SLI_CFG_GetObjectSize(board(), "/prg", &size);
    };
    const auto remove = [&] { return SLI_CFG_DeleteObject(board(), "/prg"); };
    const auto writeTwoParts = [&] { return write(createContent(2 * BYTES_PER_COMMAND), "/prg"); };

    // Each row contains the result of the driver library, and the status and the reason of the adapter. Only the status
    // FAILED has a reason.
    constexpr int32_t SENT = 0, MAILBOX_FAILED = 2, OVERHEATED = 3, BUSY = 253;  // results of the driver library
    constexpr uint32_t FAILED = 1, OTHER_STATUS = 3;                             // statuses of the adapter
    // Reasons of the adapter. INCOMPATIBLE can have details, in the upper byte.
    constexpr uint32_t NO_SUCH_OBJECT = 0xA0, INCOMPATIBLE = 0xA2, INVALID_SIGNATURE = 0x56, NO_SIGNATURE = 0x57,
                       PROHIBITED = 0x58, WRONG_MAGIC_NUMBER = 0xE1, WRONG_MODEL = 0xEB, PORTS_DIFFER = 0xEC,
                       UNKNOWN_REASON = 0x59;
    constexpr uint32_t FLASH_PART = 0x100, ASIC_VERSION = 0x200, OBJECT = 0x300, UNKNOWN_DETAILS = 0x400;
    const struct {
        int command;
        int32_t result;
        uint32_t adapterStatus, reason;
        RM_STATUS expected;
        std::function<RM_STATUS()> operation;
    } rows[] = {
        {LIST, MAILBOX_FAILED, FAILED, NO_SUCH_OBJECT, RM_STATUS_ERROR_INVALID_HANDLE, list},
        {LIST, MAILBOX_FAILED, OTHER_STATUS, NO_SUCH_OBJECT, RM_STATUS_ERROR, list},
        {LIST, BUSY, 0, 0, RM_STATUS_ERROR, list},
        {READ, MAILBOX_FAILED, FAILED, NO_SUCH_OBJECT, RM_STATUS_ERROR_INVALID_HANDLE, readSize},
        // The reason INVALID_SIGNATURE has a status of its own only for writes.
        {READ, MAILBOX_FAILED, FAILED, INVALID_SIGNATURE, RM_STATUS_ERROR, readSize},
        {DELETE, MAILBOX_FAILED, FAILED, NO_SUCH_OBJECT, RM_STATUS_ERROR_INVALID_HANDLE, remove},
        {DELETE, SENT, OTHER_STATUS, 0, RM_STATUS_ERROR, remove},
        {WRITE, MAILBOX_FAILED, FAILED, NO_SUCH_OBJECT, RM_STATUS_ERROR_INVALID_HANDLE, writeTwoParts},
        {WRITE, MAILBOX_FAILED, FAILED, INCOMPATIBLE, RM_STATUS_ERROR_INCOMP_IMAGE, writeTwoParts},
        {WRITE, MAILBOX_FAILED, FAILED, INCOMPATIBLE | FLASH_PART, RM_STATUS_ERROR_FLASH_PART, writeTwoParts},
        {WRITE, MAILBOX_FAILED, FAILED, INCOMPATIBLE | ASIC_VERSION, RM_STATUS_ERROR_ASIC_VERSION, writeTwoParts},
        {WRITE, MAILBOX_FAILED, FAILED, INCOMPATIBLE | OBJECT, RM_STATUS_ERROR_INCOMPATIBLE_OBJECT, writeTwoParts},
        {WRITE, MAILBOX_FAILED, FAILED, INCOMPATIBLE | UNKNOWN_DETAILS, RM_STATUS_ERROR_INCOMPATIBLE_OBJECT_GENERAL,
         writeTwoParts},
        {WRITE, MAILBOX_FAILED, FAILED, INVALID_SIGNATURE, RM_STATUS_ERROR_FW_SIGNATURE_INVALID, writeTwoParts},
        {WRITE, MAILBOX_FAILED, FAILED, NO_SIGNATURE, RM_STATUS_ERROR_FW_SIGNATURE_MISSING, writeTwoParts},
        {WRITE, MAILBOX_FAILED, FAILED, PROHIBITED, RM_STATUS_ERROR_DOWNLOAD_PROHIBITED, writeTwoParts},
        {WRITE, MAILBOX_FAILED, FAILED, WRONG_MAGIC_NUMBER, RM_STATUS_ERROR_FW_SIGNATURE, writeTwoParts},
        {WRITE, MAILBOX_FAILED, FAILED, WRONG_MODEL, RM_STATUS_ERROR_FW_NOT_FOR_MODEL, writeTwoParts},
        {WRITE, MAILBOX_FAILED, FAILED, PORTS_DIFFER, RM_STATUS_ERROR_PORT_SYNC, writeTwoParts},
        {WRITE, MAILBOX_FAILED, FAILED, UNKNOWN_REASON, RM_STATUS_ERROR, writeTwoParts},
        {WRITE, MAILBOX_FAILED, OTHER_STATUS, NO_SIGNATURE, RM_STATUS_ERROR, writeTwoParts},
        {WRITE, OVERHEATED, 0, 0, RM_STATUS_ERROR, writeTwoParts},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "row " << &row - rows << std::hex << ": command 0x" << row.command
                                        << ", result " << row.result << ", status " << row.adapterStatus
                                        << ", reason 0x" << row.reason);
        constexpr uint32_t COMMAND_FAILED = 1;  // makes the simulated adapter return the response of the row
        sim::injectFault({.board = board(),
                          .command = row.command,
                          .skip = row.command == WRITE ? 1u : 0u,
                          .result = row.result,
                          .status = COMMAND_FAILED,
                          .responseStatus = row.adapterStatus,
                          .additionalStatus = row.reason});
        EXPECT_EQ(row.operation(), row.expected);
        EXPECT_EQ(written, row.command == WRITE ? BYTES_PER_COMMAND : 0);
    }
}

TEST_F(Objects, ReportHowNewFirmwareBecomesActive)
{
    // The adapter reports what it needs to run new firmware. RESET_OR_PCI_RESET means a reset of the adapter or, if
    // other changes are waiting too, of the PCI bus. Not all drivers can reset the PCI bus. It is not known how
    // OTHER_RESET differs from RESET.
    constexpr char NOTHING[] = "0", REBOOT[] = "1", RESET_OR_PCI_RESET[] = "2", RESET[] = "3", OTHER_RESET[] = "4",
                   PCI_RESET[] = "5", UNKNOWN[] = "6";
    constexpr int SIZE = 1028;  // needs two commands; the adapter reports its need after the second command
    const struct {
        const char* need;
        bool hasOtherChanges, canResetPci;
        RM_STATUS status;
    } rows[] = {
        {NOTHING, false, true, RM_STATUS_OK},
        {REBOOT, false, true, ACTIVATION_REBOOT},
        {RESET_OR_PCI_RESET, false, true, ACTIVATION_RESET},
        {RESET_OR_PCI_RESET, true, true, ACTIVATION_PCI_RESET},
        {RESET_OR_PCI_RESET, true, false, ACTIVATION_PENDING_RESET},
        {RESET, false, true, ACTIVATION_RESET},
        {OTHER_RESET, false, true, ACTIVATION_RESET},
        {PCI_RESET, false, true, ACTIVATION_PCI_RESET},
        {UNKNOWN, false, true, RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "need " << row.need << ", other changes: " << row.hasOtherChanges
                                        << ", can reset PCI: " << row.canResetPci);
        adapter.changeSetting("activation", row.need);
        adapter.changeSetting("activation-csf", row.hasOtherChanges ? "1" : "0");  // "csf" stands for other changes
        adapter->features |= KDL_FEATURE_PCI_BUS_RESET;
        if (!row.canResetPci)
            adapter->features &= ~KDL_FEATURE_PCI_BUS_RESET;

        EXPECT_EQ(writeFirmware(SIZE), row.status);
        EXPECT_EQ(written, SIZE);

        // isActivation() recognizes the statuses that require a reset or a restart.
        EXPECT_EQ(isActivation(row.status), row.status != RM_STATUS_OK && row.status != RM_STATUS_ERROR);
    }
}

TEST_F(Objects, ReportFirmwareVersionsAndNeededReset)
{
    // SLI_CFG_GetResetNeededStatus_V0() and SLI_CFG_GetResetNeededStatus_V1() send two versions of a command. The reply
    // consists of four bytes: what the adapter needs, whether other changes are waiting, an unused byte, and flags.
    constexpr uint8_t SUPPORTS_V1 = 0x80, RESET_OR_PCI_RESET = 2, OTHER_CHANGES = 1;
    constexpr size_t VERSION_SIZE = 32;
    char versions[2 * VERSION_SIZE];  // the running version, and the version in the flash
    uint8_t record[4];
    const auto recordBytes = [&] { return Bytes(std::begin(record), std::end(record)); };

    // The adapter runs the firmware from its flash.
    ASSERT_EQ(SLI_CFG_GetFwVersion(board(), versions), RM_STATUS_OK);
    EXPECT_STREQ(versions, "14.0.326.12");
    EXPECT_STREQ(versions + VERSION_SIZE, "14.0.326.12");
    ASSERT_EQ(SLI_CFG_GetResetNeededStatus_V1(board(), record), RM_STATUS_OK);
    EXPECT_EQ(recordBytes(), (Bytes{0, 0, 0, SUPPORTS_V1}));

    // The flash contains new firmware, and the adapter needs a reset to run it. Only V1 also reports that other changes
    // ("csf") are waiting.
    adapter.changeSetting("activation", std::to_string(RESET_OR_PCI_RESET));
    adapter.changeSetting("activation-csf", std::to_string(OTHER_CHANGES));
    const RM_STATUS statusOfDownload = writeFirmware(BYTES_PER_COMMAND);
    ASSERT_TRUE(isActivation(statusOfDownload));
    char running[VERSION_SIZE], stored[VERSION_SIZE];
    ASSERT_EQ(CLU_SLI_CFG_GetFwVersion(board(), running, stored), RM_STATUS_OK);
    EXPECT_STREQ(running, "14.0.326.12");
    EXPECT_STREQ(stored, "14.0.999.1");
    ASSERT_EQ(SLI_CFG_GetResetNeededStatus_V1(board(), record), RM_STATUS_OK);
    EXPECT_EQ(recordBytes(), (Bytes{RESET_OR_PCI_RESET, OTHER_CHANGES, 0, SUPPORTS_V1}));
    ASSERT_EQ(SLI_CFG_GetResetNeededStatus_V0(board(), record), RM_STATUS_OK);
    EXPECT_EQ(recordBytes(), (Bytes{RESET_OR_PCI_RESET, 0, 0, 0}));

    // The firmware of the adapter is too old for V1.
    adapter.changeSetting("reset-query", "0");
    EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V1(board(), record), RM_STATUS_ERROR);
    EXPECT_EQ(recordBytes(), (Bytes{0, 0, 0, 0}));
}

TEST_F(Objects, ReportFailedQueries)
{
    // In each row, the commands for the needed reset and for the firmware versions fail in the same way. Only the query
    // of the needed reset has a special status for old firmware.
    constexpr uint32_t UNKNOWN_COMMAND = 0x69;   // the adapter returns this reason if its firmware is too old
    constexpr int32_t BUSY = 253;                // a result of the driver library
    constexpr uint32_t FAILED = 1, REFUSED = 1;  // a status of the mailbox, and a status of the adapter
    const struct {
        const char* title;
        int32_t result;
        uint32_t mailboxStatus, adapterStatus, reason;
        RM_STATUS statusOfResetQuery;
    } rows[] = {
        {"unknown command", KDL_MAILBOX_FAILED, FAILED, REFUSED, UNKNOWN_COMMAND, RM_STATUS_ERROR_FW_NOT_SUPPORTED},
        {"refused without a reason", KDL_MAILBOX_FAILED, FAILED, REFUSED, 0, RM_STATUS_ERROR},
        {"only the mailbox reports a failure", KDL_OK, FAILED, 0, 0, RM_STATUS_ERROR},
        {"only the adapter reports a failure", KDL_OK, 0, REFUSED, 0, RM_STATUS_ERROR},
        {"busy", BUSY, 0, 0, 0, RM_STATUS_ERROR},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        uint8_t record[4];
        char versions[64];
        const int fault = sim::injectFault({.board = board(),
                                            .call = SEND_COMMAND,
                                            .times = sim::ALL_CALLS,
                                            .result = row.result,
                                            .status = row.mailboxStatus,
                                            .responseStatus = row.adapterStatus,
                                            .additionalStatus = row.reason});
        EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V0(board(), record), row.statusOfResetQuery);
        EXPECT_EQ(SLI_CFG_GetResetNeededStatus_V1(board(), record), row.statusOfResetQuery);
        EXPECT_EQ(SLI_CFG_GetFwVersion(board(), versions), RM_STATUS_ERROR);
        sim::removeFault(fault);
    }
}
