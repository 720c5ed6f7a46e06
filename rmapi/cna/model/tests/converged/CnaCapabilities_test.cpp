// run: simhost --scenario converged.scn
#include "rmapi/cna/model/tests/converged/Asking.h"

using converged::NEWEST_ADAPTER, converged::OLDER_ADAPTER, converged::PORT;
using Capabilities = ModelTest;

TEST_F(Capabilities, AllOfEachKindOfFunction)
{
    const HBA_NAME names[] = {THIRD_NIC, ISCSI_FUNCTION, FCOE_FUNCTION, ROCE_NIC, SRIOV_NIC};
    const std::pair<const char*, std::vector<uint32_t>> rows[] = {
        // a digit for each of them
        {"00000", {2,   7,   8,   10,  11,  13,  14,  15,  21,  29,  101, 102, 103, 104, 106, 107, 108, 109,
                   110, 111, 112, 113, 201, 380, 405, 411, 433, 450, 453, 454, 455, 456, 457, 458, 468}},
        {"11111",
         {9, 12, 24, 25, 28, 30, 32, 400, 406, 407, 410, 414, 415, 416, 417, 421, 422, 424, 430, 431, 438, 443, 447}},
        {"22222", {23}},
        {"77777", {408}},
        {"00100", {1, 3, 4, 5, 6, 17, 18, 19, 20, 22, 105, 403}},
        {"11110", {16, 27}},
        {"00101", {26}},
        {"11011", {31, 404}},
        {"01000", {401, 413}},
        {"10011", {402}},
        {"10100", {412}},
        {"11100", {425}},
        {"00001", {426, 427, 428, 429}},
        {"00011", {434, 436, 437, 448, 449}},
        {"00010", {439, 442}},
        {"11100", {432}},
        {"00011", {435, 441, 445, 446}},
        {"11111", {440}},
        {"00100", {451, 452}},
    };
    for (size_t i = 0; i < std::size(names); ++i) {
        std::vector<uint8_t> expected(FEATURE_COUNT, 255), list(FEATURE_COUNT);
        for (const auto& [values, tags] : rows)
            for (const uint32_t tag : tags)
                expected[tag] = uint8_t(values[i] - '0');
        ASSERT_EQ(_IntGetHBAFeatureList(names[i], FEATURE_COUNT, list.data()), 0u);
        for (uint32_t tag = 0; tag < FEATURE_COUNT; ++tag) {
            EXPECT_EQ(list[tag], expected[tag]) << "function " << i << ", tag " << tag;
            if (tag != 35 && tag != 36 && tag != 444) {  // asked singly, these are the host's
                EXPECT_EQ(readCapability(names[i], tag), list[tag]) << tag;
            }
        }
    }
    EXPECT_EQ(takeChanges(), "");
}

TEST_F(Capabilities, FollowTheTree)
{
    constexpr char PROFILE[] = "Bandcore3/ProfileManagement/ConfiguredProfile";
    const struct {
        const char *node, *property, *value;
        HBA_NAME name;
        uint32_t tag, expected;
    } rows[] = {
        {PORT, "PHYType", "0x13", THIRD_NIC, 27, 0},
        {converged::TWISTED_PAIR_PORT, "PHYType", "0x13", SRIOV_NIC, 426, 0},
        {converged::TWISTED_PAIR_PORT, "PHYType", "0x13", SRIOV_NIC, 435, 0},
        {OLDER_ADAPTER, "Diagnostics/IsLoopbackSupported", "False", THIRD_NIC, 447, 0},
        {converged::NIC, "SRIOVState", "Enabled", ISCSI_FUNCTION, 434, 1},
        {converged::NIC, "SRIOVState", "Enabled", FCOE_FUNCTION, 434, 0},
        {PROFILE, "Port0/Function0/SRIOVState", "N/A", SRIOV_NIC, 435, 0},
        {PROFILE, "Port1/Function0/AvailableProtocols", "NIC", SRIOV_NIC, 448, 0},
        {OLDER_ADAPTER, "ChannelManagement/SupportedMCTypes", "n/a", THIRD_NIC, 431, 0},
        {OLDER_ADAPTER, "ChannelManagement/CurrentManagementType", "NPAR", THIRD_NIC, 432, 0},
        {OLDER_ADAPTER, "ChannelManagement/CurrentManagementType", "N/A", THIRD_NIC, 435, 1},
        {OLDER_ADAPTER, "ChannelManagement/CurrentManagementType", "N/A", THIRD_NIC, 441, 1},
        {NEWEST_ADAPTER, "ChannelManagement/SupportedMCTypes", "QEV,zjflexqbg", ROCE_NIC, 446, 1},
        {NEWEST_ADAPTER, "ChannelManagement/SupportedMCTypes", "QEV,NOZJFLEX", ROCE_NIC, 446, 0},
        {PORT, "DCBX/DCBXPortVars/DCBXState", "N/A", THIRD_NIC, 440, 0},
    };
    for (const auto& row : rows) {
        service.reset();
        service.at(row.node).set(row.property, row.value);
        rebuildModel();
        EXPECT_EQ(readCapability(row.name, row.tag), row.expected) << row.tag << " with " << row.value;
    }

    service.reset();
    service.at(PORT).set("ANSpeedsSupported", "1Gb");
    service.at(PORT).set("ForceSpeedsSupported", "1Gb");
    rebuildModel();
    EXPECT_EQ(readCapability(THIRD_NIC, 440), 0u);
}

TEST_F(Capabilities, OfOtherFamilies)
{
    const auto digits = [](HBA_NAME name) {
        std::string all;
        for (const uint32_t tag : {28, 201, 414, 417, 422, 431, 443})
            all += std::to_string(readCapability(name, tag));
        return all;
    };
    service.at(PORT).set("FCoEWWPN", "");
    makeSecondGeneration();
    EXPECT_EQ(digits(THIRD_NIC), "0010101");
    EXPECT_EQ(digits(SECOND_NIC), "0011100");  // beside iSCSI

    service.at(converged::NIC).set("PCI/VendorID", "0xFD0F");
    service.at(converged::NIC).set("PCI/DeviceID", "0xE220");
    rebuildModel();
    EXPECT_EQ(digits(THIRD_NIC), "1101001");
}
