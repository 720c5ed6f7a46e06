// run: simhost --scenario converged.scn
//
// The management service returns the pages of a transceiver unchanged: the most significant byte of each number comes
// first.
#include "common/Bytes.h"
#include "rmapi/config/links/tests/SummaryText.h"
#include "simulation/testing/ModelTest.h"

namespace {

class ConvergedTransceiver : public ModelTest {
protected:
    using Numbers = std::initializer_list<std::pair<size_t, uint16_t>>;  // offsets in a page, and the values there

    static std::string readSummary(HBA_NAME port, RM_SFF_DATA& data)
    {
        uint32_t size = sizeof data;
        EXPECT_EQ(RM_GetSffData({}, port, &data, &size), RM_STATUS_OK);
        return formatSummary(data.summary);
    }

    // Copies the transceiver of the Fibre Channel port to the port of the converged adapter, and checks that both ports
    // report the same summary. The parameters contain the numbers in the pages, because their byte order differs.
    void expectSameSummary(Numbers inPageA0, Numbers inPageA2)
    {
        RM_SFF_DATA data{};
        const std::string expectedSummary = readSummary(FC_PORT, data);
        copyPageToService(".PageA0", data.pageA0, inPageA0);
        copyPageToService(".PageA2", data.pageA2, inPageA2);
        data = {};
        EXPECT_EQ(readSummary(FCOE_FUNCTION, data), expectedSummary);
    }

private:
    void copyPageToService(const char* property, uint8_t* page, Numbers numbers)
    {
        for (const auto& [offset, value] : numbers)
            storeBe(page + offset, value);
        testing::Message words;
        for (size_t at = 0; at < SFF_PAGE_SIZE; at += sizeof(uint32_t))
            words << std::hex << std::setfill('0') << std::setw(8) << loadLe<uint32_t>(page + at) << ' ';
        service.at(converged::PORT).set(property, words.GetString());
    }
};

}  // namespace

TEST_F(ConvergedTransceiver, SfpHasSameSummaryAsInFibreChannelPort)
{
    sim::setTemperature(port(0xE200), 48, false);
    expectSameSummary({{60, 850}}, {{96, 48 * 256}, {98, 33000}, {100, 3500}, {102, 6000}, {104, 5200}});
}

TEST_F(ConvergedTransceiver, QsfpHasSameSummaryAsInFibreChannelPort)
{
    sim::setTemperature(port(0xE200), 48, false);
    port(0xE200).changeSetting("transceiver", "qsfp");
    expectSameSummary({{22, 48 * 256}, {26, 33000}, {34, 5200}, {42, 3500}, {186, 850 * 20}}, {});
}
