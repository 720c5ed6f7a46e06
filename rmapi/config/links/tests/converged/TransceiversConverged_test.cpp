// run: simhost --scenario converged.scn
// The service hands pages out as the module has them, the most significant byte of each number first.
#include "common/Bytes.h"
#include "rmapi/config/links/tests/SummaryText.h"
#include "simulation/testing/ModelTest.h"

namespace {

class ConvergedTransceiver : public ModelTest {
protected:
    using Numbers = std::initializer_list<std::pair<size_t, uint16_t>>;

    static std::string summaryOf(HBA_NAME port, RM_SFF_DATA& data)
    {
        uint32_t size = sizeof data;
        EXPECT_EQ(RM_GetSffData({}, port, &data, &size), 0u);
        return formatSummary(data.summary);
    }

    // Moves the module of the Fibre Channel port into the converged one.
    void expectSameSummary(Numbers inPageA0, Numbers inPageA2)
    {
        RM_SFF_DATA data{};
        const std::string wanted = summaryOf(FC_PORT, data);
        plug(".PageA0", data.pageA0, inPageA0);
        plug(".PageA2", data.pageA2, inPageA2);
        EXPECT_EQ(summaryOf(FCOE_FUNCTION, data = {}), wanted);
    }

private:
    void plug(const char* property, uint8_t* page, Numbers numbers)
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

TEST_F(ConvergedTransceiver, AnSfpReadsAsInAFibreChannelPort)
{
    sim::setTemperature(port(0xE200), 48, false);
    expectSameSummary({{60, 850}}, {{96, 48 * 256}, {98, 33000}, {100, 3500}, {102, 6000}, {104, 5200}});
}

TEST_F(ConvergedTransceiver, SoDoesAQsfp)
{
    sim::setTemperature(port(0xE200), 48, false);
    port(0xE200).changeSetting("transceiver", "qsfp");
    expectSameSummary({{22, 48 * 256}, {26, 33000}, {34, 5200}, {42, 3500}, {186, 850 * 20}}, {});
}
