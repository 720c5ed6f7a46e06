// run: simhost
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
const std::string UNCHANGED_FLAGS = "aaaaaaaa";
constexpr uint32_t RECORD_SIZE = sizeof(RM_SFF_DATA);

class Transceiver : public StartedAdapterTest {
protected:
    RM_STATUS read(const sim::Port& port, uint32_t capacity = RECORD_SIZE)
    {
        memset(&data, UNCHANGED, sizeof data);
        size = capacity;
        return RM_GetSffData({}, wwpnOf(port), &data, &size);
    }
    // Returns the first four fields of the summary: SerialIdValid, DiagnosticsValid, VendorValid and Qsfp.
    std::string flags() const { return hexText(&summary, 4); }
    // Runs a debug command. Returns its status code, followed by the text that it has printed.
    static std::string runDebugCommand(const sim::Port& port, uint32_t command, uint32_t kind, uint32_t id,
                                       uint32_t words)
    {
        testing::internal::CaptureStdout();
        const RM_STATUS status = CRM_SecretCommand(port->board, command, kind, id, words);
        return std::to_string(status) + testing::internal::GetCapturedStdout();
    }

    RM_SFF_DATA data;
    const RM_SFF_SUMMARY& summary = data.summary;
    uint32_t size = 0;
};

}  // namespace

// Each family of adapters returns the pages in another byte order.
TEST_F(Transceiver, HasSameSummaryOnAllAdapters)
{
    const std::string expectedSummary = "01010100030407 850 -1 3.3 7 0.52 02d0f0 DOVOVE OPTICS   |A1  |240215  ";
    for (const uint16_t kind : {0xF100, 0xFE05, 0xE200, 0xF400}) {
        sim::setTemperature(port(kind), -1, false);
        const AdapterLock held(port(kind)->board);  // the call must not need the semaphore
        SCOPED_TRACE(kind);
        ASSERT_EQ(read(port(kind)), RM_STATUS_OK);
        EXPECT_EQ(formatSummary(summary), expectedSummary);
        EXPECT_FLOAT_EQ(summary.TxPower, 0.6f);
        constexpr size_t LAST_THRESHOLD = 38;
        EXPECT_EQ(loadLe<uint16_t>(data.pageA2 + LAST_THRESHOLD), 800);
        EXPECT_EQ(std::pair(data.version, size), std::pair(2u, 948u));
    }

    // This module does not contain its speeds (0x02). Only the function for a single link adds default speeds.
    EXPECT_EQ(summary.FcSpeeds, 0x2A);
    EXPECT_EQ(CRM_GetTrunkedSffData(wwpnOf(port(0xF400)), 0, &data, &size), RM_STATUS_OK);
    EXPECT_EQ(summary.FcSpeeds, 0x02);
}

TEST_F(Transceiver, SummaryOfQsfpComesFromPageA0)
{
    port(0xE300).changeSetting("transceiver", "qsfp");
    ASSERT_EQ(read(port(0xE300)), RM_STATUS_OK);
    EXPECT_EQ(formatSummary(summary), "010101010d8c0c 850 48 3.3 7 0.52 02d0f0 DOVOVE OPTICS   |A1|240215  ");
    EXPECT_EQ(loadLe<uint8_t>(&summary.TxPower), UNCHANGED);
}

TEST_F(Transceiver, ReadsRemainingPageIfOneFails)
{
    for (const uint16_t kind : {0xF100, 0xE200}) {
        // Page A2 cannot be read, so there are no diagnostics.
        const sim::Port& port = this->port(kind);
        port.changeSetting("transceiver.failing", "A2");
        ASSERT_EQ(read(port), RM_STATUS_OK);
        EXPECT_EQ(flags(), "01000100");
        EXPECT_EQ(data.pageA2[0], UNCHANGED);
        EXPECT_EQ(loadLe<uint8_t>(&summary.Vcc), UNCHANGED);

        // The texts in page A0 are garbled.
        port.changeSetting("transceiver.failing", "");
        port.changeSetting("transceiver.garbled", "A0");
        ASSERT_EQ(read(port), RM_STATUS_OK);
        EXPECT_EQ(flags(), "00000100") << "the texts of the vendor must come from page A2";
        EXPECT_EQ(data.pageA0[0], UNCHANGED);
        EXPECT_EQ(std::string(summary.VendorName) + summary.DateCode + hexText(summary.VendorOui, 3),
                  "DOVOVE OPTICS   24021502d0f0");

        // Page A0 cannot be read, and page A2 is garbled.
        port.changeSetting("transceiver.failing", "A0");
        port.changeSetting("transceiver.garbled", "A2");
        ASSERT_EQ(read(port), RM_STATUS_OK);
        EXPECT_EQ(flags(), "00000000");

        // The port has no transceiver.
        port.changeSetting("transceiver", "none");
        EXPECT_EQ(read(port), RM_STATUS_ERROR);
        EXPECT_EQ(std::pair(flags(), size), std::pair(UNCHANGED_FLAGS, 0u));
    }

    // Each of the following failures has a status of its own.
    EXPECT_EQ(read(port(0xE300), RECORD_SIZE - 1), RM_STATUS_ERROR_SMALL_BUFFER);
    EXPECT_EQ(flags(), UNCHANGED_FLAGS);
    EXPECT_EQ(read(port(0xE260)), RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED);
    EXPECT_EQ(BFS_ReadLmsd(port(0x0714)->board, data.pageA0, data.pageA2, &data.summary), RM_STATUS_ERROR)
        << "the management service does not run";
    size = RECORD_SIZE;
    constexpr HBA_NAME UNKNOWN_PORT = {{0x10, 0, 1}};
    EXPECT_EQ(LRM_GetSffData(UNKNOWN_PORT, &data, &size), RM_STATUS_ERROR_INVALID_HANDLE);
}

// The number of a port selects the transceiver. If the number cannot be read, the call must fail, and not read the
// transceiver of the first port.
TEST_F(Transceiver, DoesNotReadOtherPortIfPortNumberFails)
{
    constexpr int PORT_NUMBER = 0x13A;  // a command to the adapter
    const sim::Port& second = port(0xE200, 1);
    ASSERT_EQ(read(second), RM_STATUS_OK);
    const std::string serialNumber = summary.VendorSN;
    RizClearCNAMgmt();  // the library forgets the port number
    const int fault =
        sim::injectFault({.board = second->board, .command = PORT_NUMBER, .times = 0, .result = KDL_FAILED});
    EXPECT_EQ(read(second), RM_STATUS_ERROR);
    sim::removeFault(fault);
    EXPECT_EQ(read(second), RM_STATUS_OK);
    EXPECT_EQ(summary.VendorSN, serialNumber);
}

TEST_F(Transceiver, DebugCommandPrintsDataOfAdapter)
{
    constexpr uint32_t UNKNOWN_COMMAND = 3, UNKNOWN_KIND = 4;
    setDefaultOptions();
    const CommaLocale locale;  // numbers must not depend on the locale
    const sim::Port& old = port(0xF100);
    EXPECT_THAT(runDebugCommand(old, SECRET_DUMP, SECRET_TRANSCEIVER, 0, 0),
                AllOf(HasSubstr("\n Wavelength:    850 nm\n Temperature:    41.00 C\n"),
                      HasSubstr("\n VendorOui:     02-d0-f0\n")));
    EXPECT_THAT(runDebugCommand(old, SECRET_DUMP, SECRET_REGION, 0, 300),
                AllOf(testing::StartsWith("0\n\nDump:\n\nDUMP Type 2:\nWord Dump\n0000: 100002d0"),
                      HasSubstr("\n\nREAD_NV_PARMS:")));
    EXPECT_THAT(runDebugCommand(old, SECRET_DUMP, SECRET_MEMORY, 0x79C, UINT32_MAX),
                testing::ContainsRegex("\n00e0:( [0-9a-f]{8}){3}$"))
        << "at most 59 words must be printed";
    EXPECT_THAT(runDebugCommand(port(0xE200), SECRET_DUMP_ALL_REGIONS, 0, 0, 0),
                AllOf(testing::StartsWith("0\n\nRegion 0\nWord"), HasSubstr("\n\nRegion 31\n\nRegion 32\nWord")));

    // Failures print nothing.
    EXPECT_EQ(runDebugCommand(old, SECRET_DUMP, SECRET_REGION, 5, 4),
              std::to_string(RM_STATUS_ERROR_REGION_NOT_INITIALIZED));
    EXPECT_EQ(runDebugCommand(old, SECRET_DUMP, UNKNOWN_KIND, 0, 0), std::to_string(RM_STATUS_ERROR_NOT_SUPPORTED));
    EXPECT_EQ(runDebugCommand(old, UNKNOWN_COMMAND, 1, 0, 0), std::to_string(RM_STATUS_ERROR_PARAM_VALUE));
}
