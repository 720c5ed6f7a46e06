// CTest runs this file on a simulated host.
#include "rmapi/config/links/Transceivers.h"

#include <gmock/gmock.h>

#include "common/HexText.h"
#include "common/Log.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/config/links/tests/SummaryText.h"
#include "rmapi/diag/DebugDump.h"
#include "simulation/testing/CommaLocale.h"
#include "simulation/testing/LocalAdapters.h"

using testing::HasSubstr;

namespace {

constexpr uint8_t UNCHANGED = 0xAA;  // the value of all bytes before a call
constexpr uint32_t RECORD_SIZE = 948;

// Reads the data of transceivers. A transceiver has two pages of data, A0 and A2.
class Transceiver : public StartedAdapterTest {
protected:
    static constexpr HBA_NAME LOCAL_HOST = {};

    // Reads the transceiver of a local port into the members below.
    RM_STATUS read(const sim::Port& port, uint32_t capacity = RECORD_SIZE)
    {
        memset(&data, UNCHANGED, sizeof data);
        size = capacity;
        return RM_GetSffData(LOCAL_HOST, wwpnOf(port), &data, &size);
    }
    // Returns true if read() has not changed `summary`, the part of `data` with the converted values.
    bool isSummaryUnchanged() const
    {
        const std::string unchangedByte = hexText(&UNCHANGED, 1);
        return hexText(&summary, 4) == unchangedByte + unchangedByte + unchangedByte + unchangedByte;
    }

    struct DebugCommand {
        uint32_t command = SECRET_DUMP;
        uint32_t kind = 0;   // what SECRET_DUMP prints: SECRET_MEMORY, SECRET_REGION or SECRET_TRANSCEIVER
        uint32_t id = 0;     // an address in memory, or the number of a region
        uint32_t words = 0;  // the number of 32-bit words to print
    };
    // Runs a debug command, and returns the text that it has printed.
    static std::string runDebugCommand(const sim::Port& port, const DebugCommand& debug,
                                       RM_STATUS expectedStatus = RM_STATUS_OK)
    {
        testing::internal::CaptureStdout();
        EXPECT_EQ(CRM_SecretCommand(port->board, debug.command, debug.kind, debug.id, debug.words), expectedStatus);
        return testing::internal::GetCapturedStdout();
    }

    RM_SFF_DATA data;
    const RM_SFF_SUMMARY& summary = data.summary;
    uint32_t size = 0;
};

}  // namespace

// Depending on its family, an adapter returns the data pages of a transceiver in a different byte order. The library
// must convert them.
TEST_F(Transceiver, HasSameSummaryOnAllAdapters)
{
    // read() stores the data of the transceiver in `data`, which also contains `summary`.
    const std::string expectedSummary =
        "flags: serial-id diagnostics vendor \n"
        "identifier: 3, 4\n"
        "connector: 7\n"
        "wavelength: 850 nm\n"
        "temperature: -1 C\n"
        "voltage: 3.3 V\n"
        "bias current: 7 mA\n"
        "received power: 0.52 mW\n"
        "vendor: 02d0f0 DOVOVE OPTICS   |A1  |240215  \n";
    for (const uint16_t family : {PELLIX, TAMREL, DIREZOV_G5, ZEVUDE}) {
        const sim::Port& port = this->port(family);
        SCOPED_TRACE(port->modelDescription);
        constexpr bool OVERHEATED = true;
        sim::setTemperature(this->port(family), -1, !OVERHEATED);
        const AdapterLock semaphoreOfOtherUser(port->board);  // the call must not need the semaphore
        ASSERT_EQ(read(port), RM_STATUS_OK);
        EXPECT_EQ(formatSummary(summary), expectedSummary);
        EXPECT_FLOAT_EQ(summary.TxPower, 0.6f);

        // The numbers in the pages also have the byte order of the host. The last threshold of a simulated transceiver
        // is 800.
        constexpr size_t LAST_THRESHOLD = 38;  // offset in page A2
        EXPECT_EQ(loadLe<uint16_t>(data.pageA2 + LAST_THRESHOLD), 800);
        EXPECT_EQ(data.version, 2u);
        EXPECT_EQ(size, RECORD_SIZE);
    }

    // This transceiver only reports that its speeds are in another byte. read() calls CRM_GetSffData(), which adds
    // default speeds. CRM_GetTrunkedSffData() does not add them.
    constexpr uint8_t SPEEDS_IN_OTHER_BYTE = 0x02, DEFAULT_SPEEDS = 0x28;
    constexpr uint32_t FIRST_LANE = 0;
    EXPECT_EQ(summary.FcSpeeds, SPEEDS_IN_OTHER_BYTE | DEFAULT_SPEEDS);
    EXPECT_EQ(CRM_GetTrunkedSffData(wwpnOf(port(ZEVUDE)), FIRST_LANE, &data, &size), RM_STATUS_OK);
    EXPECT_EQ(summary.FcSpeeds, SPEEDS_IN_OTHER_BYTE);
}

TEST_F(Transceiver, SummaryOfQsfpComesFromPageA0)
{
    // A QSFP has all its data in page A0. In the simulated QSFP, page A2 is empty.
    port(DIREZOV_G6).changeSetting("transceiver", "qsfp");
    ASSERT_EQ(read(port(DIREZOV_G6)), RM_STATUS_OK);
    EXPECT_EQ(formatSummary(summary),
              "flags: serial-id diagnostics vendor QSFP \n"
              "identifier: 13, 140\n"
              "connector: 12\n"
              "wavelength: 850 nm\n"
              "temperature: 48 C\n"
              "voltage: 3.3 V\n"
              "bias current: 7 mA\n"
              "received power: 0.52 mW\n"
              "vendor: 02d0f0 DOVOVE OPTICS   |A1|240215  \n");
    // Before the call, read() has set all bytes to UNCHANGED. The first byte shows whether the library has written a
    // value.
    EXPECT_EQ(loadLe<uint8_t>(&summary.TxPower), UNCHANGED) << "a QSFP does not report its transmitted power";
}

TEST_F(Transceiver, ReadsRemainingPageOrReportsFailure)
{
    // The data of a transceiver are in the pages A0 and A2. read() sets all bytes to UNCHANGED before the library reads
    // the pages.
    for (const uint16_t family : {PELLIX, DIREZOV_G5}) {
        const sim::Port& port = this->port(family);
        SCOPED_TRACE(port->modelDescription);

        // Page A2 cannot be read, so there are no diagnostics, such as the voltage (Vcc). The first bytes of the page
        // and of the voltage show that the library has not written them.
        port.changeSetting("transceiver.failing", "A2");
        ASSERT_EQ(read(port), RM_STATUS_OK);
        EXPECT_EQ(listFlags(summary), "serial-id vendor ");
        EXPECT_EQ(data.pageA2[0], UNCHANGED);
        EXPECT_EQ(loadLe<uint8_t>(&summary.Vcc), UNCHANGED);

        // The texts in page A0 are garbled, so the library does not return this page. An SFP can have a second copy of
        // the texts about its vendor in page A2. So the library must read this copy.
        port.changeSetting("transceiver.failing", "");
        port.changeSetting("transceiver.garbled", "A0");
        ASSERT_EQ(read(port), RM_STATUS_OK);
        EXPECT_EQ(listFlags(summary), "vendor ");
        EXPECT_EQ(data.pageA0[0], UNCHANGED);
        EXPECT_STREQ(summary.VendorName, "DOVOVE OPTICS   ");
        EXPECT_STREQ(summary.DateCode, "240215");
        EXPECT_EQ(hexText(summary.VendorOui, sizeof summary.VendorOui), "02d0f0");

        // Page A0 cannot be read, and page A2 is garbled.
        port.changeSetting("transceiver.failing", "A0");
        port.changeSetting("transceiver.garbled", "A2");
        ASSERT_EQ(read(port), RM_STATUS_OK);
        EXPECT_EQ(listFlags(summary), "");

        // The port has no transceiver. So the call returns no data, and sets the size of the data to 0.
        port.changeSetting("transceiver", "none");
        EXPECT_EQ(read(port), RM_STATUS_ERROR);
        EXPECT_TRUE(isSummaryUnchanged());
        EXPECT_EQ(size, 0u);
    }

    // The buffer is too small.
    EXPECT_EQ(read(port(DIREZOV_G6), RECORD_SIZE - 1), RM_STATUS_ERROR_SMALL_BUFFER);
    EXPECT_TRUE(isSummaryUnchanged());

    // The adapter does not support the call.
    EXPECT_EQ(read(port(DIREZOV_FCOE)), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(BFS_ReadLmsd(port(BRONDEL_FCOE)->board, data.pageA0, data.pageA2, &data.summary), RM_STATUS_ERROR)
        << "the management service does not run";
    // The port does not exist.
    size = RECORD_SIZE;
    constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 1}};
    EXPECT_EQ(LRM_GetSffData(UNKNOWN_PORT, &data, &size), RM_STATUS_ERROR_INVALID_HANDLE);
}

// The number of a port selects the transceiver. If the number cannot be read, the call must fail, and not read the
// transceiver of the first port.
TEST_F(Transceiver, DoesNotReadOtherPortIfPortNumberFails)
{
    // read() stores the data of the transceiver in `summary`.
    constexpr int READ_PORT_NUMBER = 0x13A;  // a command to the adapter
    const sim::Port& second = port(DIREZOV_G5, 1);
    ASSERT_EQ(read(second), RM_STATUS_OK);
    const std::string serialNumber = summary.VendorSN;

    // The library forgets the port number, and cannot read it again.
    RizClearCNAMgmt();
    const int fault = sim::injectFault(
        {.board = second->board, .command = READ_PORT_NUMBER, .times = sim::ALL_CALLS, .result = KDL_FAILED});
    EXPECT_EQ(read(second), RM_STATUS_ERROR);

    // When the command succeeds again, the call reads the right transceiver.
    sim::removeFault(fault);
    EXPECT_EQ(read(second), RM_STATUS_OK);
    EXPECT_EQ(summary.VendorSN, serialNumber);
}

TEST_F(Transceiver, DebugCommandPrintsDataOfAdapter)
{
    restoreDefaultOptions();
    const CommaLocale locale;  // numbers must not depend on the locale
    const sim::Port& sli3Port = port(PELLIX);

    // runDebugCommand() returns the text that a debug command has printed. `id` is the number of a region or an
    // address, and `words` is the number of 32-bit words.
    EXPECT_THAT(runDebugCommand(sli3Port, {.kind = SECRET_TRANSCEIVER}),
                AllOf(HasSubstr("\n Wavelength:    850 nm\n Temperature:    41.00 C\n"),
                      HasSubstr("\n VendorOui:     02-d0-f0\n")));

    // Region 0 contains the port names. After the region, the debug command prints the names a second time, as the
    // adapter returns them for the mailbox command READ_NV_PARMS.
    EXPECT_THAT(runDebugCommand(sli3Port, {.kind = SECRET_REGION, .id = 0, .words = 300}),
                AllOf(testing::StartsWith("\n\nDump:\n\nDUMP Type 2:\nWord Dump\n0000: 100002d0"),
                      HasSubstr("\n\nREAD_NV_PARMS:")));

    // A reply of the adapter contains at most 59 words of its memory. So the last line begins at byte 0xE0, and
    // contains three words.
    constexpr uint32_t ANY_ADDRESS = 0x79C;
    EXPECT_THAT(runDebugCommand(sli3Port, {.kind = SECRET_MEMORY, .id = ANY_ADDRESS, .words = UINT32_MAX}),
                testing::ContainsRegex("\n00e0:( [0-9a-f]{8}){3}$"));

    // The numbers of all regions are printed, but only the content of regions that exist, such as 0 and 32.
    EXPECT_THAT(runDebugCommand(port(DIREZOV_G5), {.command = SECRET_DUMP_ALL_REGIONS}),
                AllOf(testing::StartsWith("\n\nRegion 0\nWord"), HasSubstr("\n\nRegion 31\n\nRegion 32\nWord")));

    // Failures print nothing.
    constexpr uint32_t UNKNOWN_COMMAND = 3, UNKNOWN_KIND = 4;  // the first numbers that are not defined
    constexpr uint32_t EMPTY_REGION = 5;
    EXPECT_EQ(runDebugCommand(sli3Port, {.kind = SECRET_REGION, .id = EMPTY_REGION, .words = 4},
                              RM_STATUS_ERROR_REGION_NOT_INITIALIZED),
              "");
    EXPECT_EQ(runDebugCommand(sli3Port, {.kind = UNKNOWN_KIND}, RM_STATUS_ERROR_NOT_SUPPORTED), "");
    EXPECT_EQ(
        runDebugCommand(sli3Port, {.command = UNKNOWN_COMMAND, .kind = SECRET_MEMORY}, RM_STATUS_ERROR_PARAM_VALUE),
        "");
}
