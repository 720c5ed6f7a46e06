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

constexpr uint8_t UNTOUCHED = 0xAA;

class Transceiver : public StartedAdapterTest {
protected:
    RM_STATUS read(const sim::Port& port, uint32_t room = 948)
    {
        memset(&data, UNTOUCHED, sizeof data);
        size = room;
        return RM_GetSffData({}, wwpnOf(port), &data, &size);
    }
    std::string flags() const { return hexText(&summary, 4); }
    static std::string printed(const sim::Port& port, uint32_t command, uint32_t kind, uint32_t id, uint32_t words)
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

TEST_F(Transceiver, OneModuleReadsAlikeThroughEachByteOrder)
{
    const std::string wanted = "01010100030407 850 -1 3.3 7 0.52 02d0f0 DOVOVE OPTICS   |A1  |240215  ";
    for (const uint16_t kind : {0xF100, 0xFE05, 0xE200, 0xF400}) {
        sim::setTemperature(port(kind), -1, false);
        const AdapterLock held(port(kind)->board);  // as diagnostics do
        SCOPED_TRACE(kind);
        ASSERT_EQ(read(port(kind)), 0u);
        EXPECT_EQ(formatSummary(summary), wanted);
        EXPECT_FLOAT_EQ(summary.TxPower, 0.6f);
        EXPECT_EQ(loadLe<uint16_t>(data.pageA2 + 38), 800);
        EXPECT_EQ(std::pair(data.version, size), std::pair(2u, 948u));
    }
    EXPECT_EQ(summary.FcSpeeds, 0x2A);
    EXPECT_EQ(CRM_GetTrunkedSffData(wwpnOf(port(0xF400)), 0, &data, &size), 0u);
    EXPECT_EQ(summary.FcSpeeds, 0x02);
}

TEST_F(Transceiver, AQsfpHasAllInOnePage)
{
    port(0xE300).changeSetting("transceiver", "qsfp");
    ASSERT_EQ(read(port(0xE300)), 0u);
    EXPECT_EQ(formatSummary(summary), "010101010d8c0c 850 48 3.3 7 0.52 02d0f0 DOVOVE OPTICS   |A1|240215  ");
    EXPECT_EQ(loadLe<uint8_t>(&summary.TxPower), UNTOUCHED);
}

TEST_F(Transceiver, OnePageIsEnough)
{
    for (const uint16_t kind : {0xF100, 0xE200}) {
        const sim::Port& port = this->port(kind);
        port.changeSetting("transceiver.failing", "A2");
        ASSERT_EQ(read(port), 0u);
        EXPECT_EQ(flags(), "01000100");
        EXPECT_EQ(data.pageA2[0], UNTOUCHED);
        EXPECT_EQ(loadLe<uint8_t>(&summary.Vcc), UNTOUCHED);

        port.changeSetting("transceiver.failing", "");
        port.changeSetting("transceiver.garbled", "A0");
        ASSERT_EQ(read(port), 0u);
        EXPECT_EQ(flags(), "00000100") << "the texts come from page A2";
        EXPECT_EQ(data.pageA0[0], UNTOUCHED);
        EXPECT_EQ(std::string(summary.VendorName) + summary.DateCode + hexText(summary.VendorOui, 3),
                  "DOVOVE OPTICS   24021502d0f0");

        port.changeSetting("transceiver.failing", "A0");
        port.changeSetting("transceiver.garbled", "A2");
        ASSERT_EQ(read(port), 0u);
        EXPECT_EQ(flags(), "00000000");

        port.changeSetting("transceiver", "none");
        EXPECT_EQ(read(port), 1u);
        EXPECT_EQ(std::pair(flags(), size), std::pair(std::string("aaaaaaaa"), 0u));
    }
    EXPECT_EQ(read(port(0xE300), 947), 29u);
    EXPECT_EQ(flags(), "aaaaaaaa");
    EXPECT_EQ(read(port(0xE260)), 251u);
    EXPECT_EQ(BFS_ReadLmsd(port(0x0714)->board, data.pageA0, data.pageA2, &data.summary), 1u)
        << "its service does not run";
    EXPECT_EQ(LRM_GetSffData({{0x10, 0, 1}}, &data, &(size = 948)), 3u);
}

TEST_F(Transceiver, AnUnknownPortNumberDoesNotLeadToTheNeighbour)
{
    constexpr int PORT_NUMBER = 0x13A;
    const sim::Port& second = port(0xE200, 1);
    ASSERT_EQ(read(second), 0u);
    const std::string own = summary.VendorSN;
    RizClearCNAMgmt();
    const int fault =
        sim::injectFault({.board = second->board, .command = PORT_NUMBER, .times = 0, .result = KDL_FAILED});
    EXPECT_EQ(read(second), 1u);
    sim::removeFault(fault);
    EXPECT_EQ(read(second), 0u);
    EXPECT_EQ(summary.VendorSN, own);
}

TEST_F(Transceiver, TheDebugCommandPrintsWhatAnAdapterHolds)
{
    setDefaultOptions();
    const CommaLocale programs;
    const sim::Port& old = port(0xF100);
    EXPECT_THAT(printed(old, 1, 3, 0, 0), AllOf(HasSubstr("\n Wavelength:    850 nm\n Temperature:    41.00 C\n"),
                                                HasSubstr("\n VendorOui:     02-d0-f0\n")));
    EXPECT_THAT(printed(old, 1, 2, 0, 300),
                AllOf(testing::StartsWith("0\n\nDump:\n\nDUMP Type 2:\nWord Dump\n0000: 100002d0"),
                      HasSubstr("\n\nREAD_NV_PARMS:")));
    EXPECT_THAT(printed(old, 1, 1, 0x79C, UINT32_MAX), testing::ContainsRegex("\n00e0:( [0-9a-f]{8}){3}$"))
        << "59 words";
    EXPECT_THAT(printed(port(0xE200), 2, 0, 0, 0),
                AllOf(testing::StartsWith("0\n\nRegion 0\nWord"), HasSubstr("\n\nRegion 31\n\nRegion 32\nWord")));
    EXPECT_EQ(printed(old, 1, 2, 5, 4), "217");
    EXPECT_EQ(printed(old, 1, 4, 0, 0), "2");
    EXPECT_EQ(printed(old, 3, 1, 0, 0), "21");
}
