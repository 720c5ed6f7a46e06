// CTest runs this file on a simulated host: --scenario converged.scn
//
// The management service returns the pages of a transceiver unchanged: the most significant byte of each
// number comes first.
#include "common/Bytes.h"
#include "rmapi/config/links/tests/SummaryText.h"
#include "simulation/testing/ModelTest.h"

namespace {

class ConvergedTransceiver : public ModelTest {
protected:
    // A 16-bit number in a page of a transceiver
    struct Number {
        size_t offset;
        uint16_t value;
    };
    using Numbers = std::initializer_list<Number>;

    static std::string readSummary(HBA_NAME port, RM_SFF_DATA& data)
    {
        uint32_t size = sizeof data;
        constexpr HBA_NAME LOCAL_HOST = {};
        EXPECT_EQ(RM_GetSffData(LOCAL_HOST, port, &data, &size), RM_STATUS_OK);
        return formatSummary(data.summary);
    }

    // Copies the transceiver of the Fibre Channel port to the converged port, and checks that both ports report the
    // same summary. The copy needs the numbers in the pages, because the management service returns them in another
    // byte order.
    void expectSameSummary(Numbers inPageA0, Numbers inPageA2)
    {
        RM_SFF_DATA data{};
        const std::string expectedSummary = readSummary(FC_PORT, data);
        copyPageToManagementService(".PageA0", data.pageA0, inPageA0);
        copyPageToManagementService(".PageA2", data.pageA2, inPageA2);
        data = {};
        EXPECT_EQ(readSummary(FCOE_FUNCTION, data), expectedSummary);
    }

private:
    void copyPageToManagementService(const char* property, uint8_t* page, Numbers numbers)
    {
        // The management service returns the numbers in the page in big-endian order.
        for (const auto& [offset, value] : numbers)
            storeBe(page + offset, value);
        // The property contains the page as 32-bit words in hexadecimal digits. The first byte of the page is the
        // lowest byte of the first word.
        testing::Message words;
        for (size_t offset = 0; offset < SFF_PAGE_SIZE; offset += sizeof(uint32_t))
            words << std::hex << std::setfill('0') << std::setw(8) << loadLe<uint32_t>(page + offset) << ' ';
        service.at(converged::PORT).set(property, words.GetString());
    }
};

// The pages of a transceiver contain each value as a multiple of a small unit.
constexpr uint16_t UNITS_PER_DEGREE = 256;         // the unit is 1/256 degree Celsius
constexpr uint16_t UNITS_PER_VOLT = 10000;         // the unit is 0.1 mV
constexpr uint16_t UNITS_PER_MILLIAMPERE = 500;    // the unit is 2 microampere
constexpr uint16_t UNITS_PER_MICROWATT = 10;       // the unit is 0.1 microwatt
constexpr uint16_t QSFP_UNITS_PER_NANOMETRE = 20;  // the unit is 1/20 nm in a QSFP, and 1 nm in an SFP

constexpr bool OVERHEATED = true;  // an argument of sim::setTemperature()

}  // namespace

TEST_F(ConvergedTransceiver, SfpHasSameSummaryAsInFibreChannelPort)
{
    // An SFP has its wavelength in page A0, and the other numbers in page A2. expectSameSummary() converts the byte
    // order of these numbers.
    sim::setTemperature(port(DIREZOV_G5), 48, !OVERHEATED);
    const Number wavelength = {.offset = 60, .value = 850};
    const Number temperature = {.offset = 96, .value = 48 * UNITS_PER_DEGREE};
    const Number voltage = {.offset = 98, .value = 33 * UNITS_PER_VOLT / 10};
    const Number biasCurrent = {.offset = 100, .value = 7 * UNITS_PER_MILLIAMPERE};
    const Number transmittedPower = {.offset = 102, .value = 600 * UNITS_PER_MICROWATT};
    const Number receivedPower = {.offset = 104, .value = 520 * UNITS_PER_MICROWATT};
    expectSameSummary({wavelength}, {temperature, voltage, biasCurrent, transmittedPower, receivedPower});
}

TEST_F(ConvergedTransceiver, QsfpHasSameSummaryAsInFibreChannelPort)
{
    // A QSFP has all numbers in page A0. expectSameSummary() converts the byte order of these numbers.
    sim::setTemperature(port(DIREZOV_G5), 48, !OVERHEATED);
    port(DIREZOV_G5).changeSetting("transceiver", "qsfp");
    const Number temperature = {.offset = 22, .value = 48 * UNITS_PER_DEGREE};
    const Number voltage = {.offset = 26, .value = 33 * UNITS_PER_VOLT / 10};
    const Number receivedPower = {.offset = 34, .value = 520 * UNITS_PER_MICROWATT};
    const Number biasCurrent = {.offset = 42, .value = 7 * UNITS_PER_MILLIAMPERE};
    const Number wavelength = {.offset = 186, .value = 850 * QSFP_UNITS_PER_NANOMETRE};
    const Numbers noneInPageA2 = {};
    expectSameSummary({temperature, voltage, receivedPower, biasCurrent, wavelength}, noneInPageA2);
}
