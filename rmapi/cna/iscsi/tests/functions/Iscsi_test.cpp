#include "rmapi/cna/iscsi/Iscsi.h"

#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/iscsi/IscsiLookups.h"
#include "simulation/testing/MalOperations.h"
#include "simulation/testing/TestFolder.h"

using testing::HasSubstr;

namespace {

// The two boards of the host in these tests. Boards from 256 are functions of converged adapters.
constexpr HBA_NAME ISCSI_FUNCTION = {{2, 0xD0, 0xF0, 0x51, 0, 0x13}}, OTHER_PORT = {{0x10}};
constexpr int BOARD_OF_OTHER_PORT = 0, BOARD_OF_ISCSI_FUNCTION = 256;

// The inventory is the part of the library that lists the adapters of this host. This file replaces some functions of
// the inventory (see below), and these replacements return the values of `inventory`.
struct Inventory {
    RM_STATUS status = RM_STATUS_OK;
    int32_t physicalTag, initiatorTag;
} inventory;

class IscsiCalls : public MalOperations {
protected:
    IscsiCalls()
    {
        inventory = {
            .status = RM_STATUS_OK, .physicalTag = tag(converged::ISCSI), .initiatorTag = tag(converged::INITIATOR)};
        // Some tests check what the functions CRM_iSCSI_*() write to the log.
        LogFp = fopen(folder.path("log").c_str(), "w");
        Options.traceFlags = TRACE_ISCSI_NIC;
    }
    ~IscsiCalls() override { fclose(std::exchange(LogFp, nullptr)); }

    TestFolder folder;
};

}  // namespace

// ---- Replacements for functions of the inventory

// This replacement reports that ISCSI_FUNCTION has the feature FEATURE_CNA_ISCSI. It reports no other feature.
bool hasFeature(const HBA_NAME& port, uint32_t tag)
{
    return port == ISCSI_FUNCTION && tag == FEATURE_CNA_ISCSI;
}

// This replacement returns the tags and the status that the test has stored in the variable `inventory`.
RM_STATUS RizGetCNATags(HBA_NAME, uint32_t*, uint32_t* physical, uint32_t* logical, uint32_t*)
{
    *physical = uint32_t(inventory.physicalTag);
    *logical = uint32_t(inventory.initiatorTag);
    return inventory.status;
}

// This replacement lists two boards, or fails if the test has stored a failure in the variable `inventory`.
RM_STATUS GetAllLocalHBAInstances(uint32_t* count, uint32_t* boards)
{
    constexpr uint32_t BOARD_COUNT = 2;
    if (inventory.status)
        return inventory.status;
    const uint32_t capacity = std::exchange(*count, BOARD_COUNT);
    if (capacity < BOARD_COUNT)
        return RM_STATUS_ERROR_MORE_DATA;
    boards[0] = BOARD_OF_OTHER_PORT;
    boards[1] = BOARD_OF_ISCSI_FUNCTION;
    return RM_STATUS_OK;
}

// This replacement returns the name of the port that belongs to a board number.
int RizGetWwpn(int board, HBA_NAME* port)
{
    *port = board == BOARD_OF_ISCSI_FUNCTION ? ISCSI_FUNCTION : OTHER_PORT;
    return RM_STATUS_OK;
}

// ---- Tests

TEST_F(IscsiCalls, ReadsAndLogsTheBandwidthLimits)
{
    // The record only has space for the low 16 bits of each limit, so 0x10002 becomes 2. The members `valid` and `kind`
    // have the same values for every function.
    service.at(converged::INITIATOR).setNumber("iSCSIQoS/MaxBytesPerSecond", 0x10002);
    CRM_iSCSI_QoS qos{};
    ASSERT_EQ(CRM_iSCSI_GetQoS(ISCSI_FUNCTION, &qos), RM_STATUS_OK);
    EXPECT_EQ(qos.valid, 1);
    EXPECT_EQ(qos.kind, 2);
    EXPECT_EQ(qos.MinBitsPerSecond, 7);
    EXPECT_EQ(qos.MaxBitsPerSecond, 95);
    EXPECT_EQ(qos.MaxBytesPerSecond, 2);
    EXPECT_EQ(qos.MaxIosPerSecond, 40000);
    EXPECT_THAT(folder.read("log"), HasSubstr("\n"
                                              "CRM_iSCSI_GetQoS(): Current QoS Information\n"
                                              "\n"
                                              "  MaxBytesPerSecond  = 2\n"));

    // OTHER_PORT is not an iSCSI function.
    EXPECT_EQ(CRM_iSCSI_GetQoS(OTHER_PORT, &qos), RM_STATUS_ERROR_ILLEGAL_MAC);

    // The inventory does not find the tags of the iSCSI function. The library converts two of the statuses that the
    // inventory can return.
    const struct {
        RM_STATUS inventoryStatus, status;
    } failures[] = {
        {RM_STATUS_ERROR_NOT_SUPPORTED, RM_STATUS_ERROR_ILLEGAL_MAC},
        {RM_STATUS_ERROR_ILLEGAL_INDEX, RM_STATUS_ERROR_ILLEGAL_MAC},
        {RM_STATUS_ERROR, RM_STATUS_ERROR},
    };
    for (const auto& [inventoryStatus, status] : failures) {
        inventory.status = inventoryStatus;
        EXPECT_EQ(CRM_iSCSI_GetQoS(ISCSI_FUNCTION, &qos), status) << "inventory status " << inventoryStatus;
    }
}

TEST_F(IscsiCalls, ReadsProductDataOnlyOfAKnownFunction)
{
    constexpr uint32_t CAPACITY = 2048;
    constexpr uint8_t FIRST_TAG = 0x82, END_TAG = 0x78;  // the first and the last byte of product data

    // The library reads all product data, from their first to their last byte. It clears the remaining buffer.
    std::vector<uint8_t> data(CAPACITY, 0x55);
    uint32_t length = CAPACITY;
    ASSERT_EQ(CRM_NIC_iSCSI_GetVPD(ISCSI_FUNCTION, data.data(), &length), RM_STATUS_OK);
    EXPECT_EQ(data.front(), FIRST_TAG);
    EXPECT_EQ(data[length - 1], END_TAG);
    EXPECT_EQ(data.back(), 0);

    // The inventory does not find the nodes of the function.
    inventory.status = RM_STATUS_ERROR;
    length = CAPACITY;
    EXPECT_EQ(CRM_NIC_iSCSI_GetVPD(ISCSI_FUNCTION, data.data(), &length), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_THAT(folder.read("log"), HasSubstr("RizGetCNATags returned error 0x00000001.\n"));
}

TEST_F(IscsiCalls, DoesNotSupportSessionsAndLuns)
{
    // The functions CRM_iSCSI_*() may write traces only if TRACE_ISCSI_NIC is enabled. So disable this flag, and enable
    // all others: the log must remain empty.
    Options.traceFlags = ~uint32_t{TRACE_ISCSI_NIC};
    const _RM_ISCSI_SESSION_ID session{};
    EXPECT_EQ(CRM_iSCSI_SetBootSession(OTHER_PORT, "iqn.x", &session, 1), RM_STATUS_ERROR_ILLEGAL_MAC);
    EXPECT_EQ(CRM_iSCSI_SetBootSession(ISCSI_FUNCTION, "iqn.x", &session, 1), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(CRM_iSCSI_GetLunProperties(ISCSI_FUNCTION, "iqn.x", 0, nullptr), RM_STATUS_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(folder.read("log"), "");

    // This call returns the lowest ISID qualifier that no session of this host with the target uses. The sessions
    // cannot be listed, so the result is 0.
    uint32_t qualifier = 9;
    EXPECT_EQ(iSCSI_generateISIDQualifier("iqn.x", &qualifier), RM_STATUS_OK);
    EXPECT_EQ(qualifier, 0u);

    // If the boards of this host cannot be listed either, the call fails.
    inventory.status = RM_STATUS_ERROR_NO_LOCAL_HBA;
    EXPECT_EQ(iSCSI_generateISIDQualifier("iqn.x", &qualifier), RM_STATUS_ERROR_NO_LOCAL_HBA);
}

TEST(IscsiTexts, ChecksNamesAndParsesLunNumbers)
{
    // A name of an initiator consists of letters, digits, ".", "-" and ":". Only the first 223 characters are checked.
    const struct {
        std::string name;
        RM_STATUS status;
    } names[] = {
        {"iqn.2001-04.COM:a", RM_STATUS_OK},
        {"", RM_STATUS_OK},
        {"a b", RM_STATUS_ERROR},
        {"a_b", RM_STATUS_ERROR},
        {std::string(222, 'a') + "_", RM_STATUS_ERROR},
        {std::string(223, 'a') + "_", RM_STATUS_OK},
    };
    for (const auto& [name, status] : names)
        EXPECT_EQ(iSCSI_validate_InitName(name.c_str()), status) << name;
    EXPECT_EQ(iSCSI_validate_InitName(nullptr), RM_STATUS_ERROR_NULL_BUFFER);

    // The last four digits contain the number of the LUN, with the low byte first.
    const struct {
        const char* text;
        uint32_t number;
    } luns[] = {
        {"0000000000000100", 1},
        {"0000000000004101", 0x0141},
        {"00000000000002C1", 0x0102},  // the two highest bits of 0xC102 do not belong to the number
        {"000000000000100", 0},        // one digit is missing
        {nullptr, 0},
    };
    for (const auto& [text, number] : luns)
        EXPECT_EQ(iSCSI_LunStrToLunNum(text), number) << (text ? text : "null");
}
