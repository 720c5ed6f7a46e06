// run: simhost
#include <gmock/gmock.h>

#include <chrono>
#include <sstream>
#include <string>
#include <vector>

#include "MakerIds.h"
#include "common/Settings.h"
#include "common/locks/Semaphores.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/model/CnaMgmt.h"
#include "simulation/testing/InventoryTest.h"
#include "simulation/testing/Timing.h"

using Values = std::vector<uint8_t>;  // the value of each capability, by its tag

class CapabilityTest : public InventoryTest {
protected:
    // Reads the values of all capabilities.
    Values readAll(const sim::Port& port)
    {
        Values values(FEATURE_COUNT, 77);
        EXPECT_EQ(inventory.GetHbaFeatureList(wwpnOf(port), FEATURE_COUNT, values.data()), RM_STATUS_OK);
        return values;
    }

    // Reads the value of one capability. After a failure, returns failure(status).
    int64_t readOne(const sim::Port& port, uint32_t tag)
    {
        uint32_t value = 77;
        const RM_STATUS status = inventory.GetHbaFeature(wwpnOf(port), tag, &value);
        return status ? failure(status) : value;
    }
    static constexpr int64_t failure(RM_STATUS status) { return -int64_t(status); }
};

// ---- Expected values of all capabilities
//
// A text such as "1-3=1 9=2" contains the values of the capabilities 1 to 3, and of the capability 9. RmAttributes.h
// lists the names of these numbers. If a number appears twice, the last value is used.

static Values parseValues(const std::string& words)
{
    Values values(FEATURE_COUNT, FEATURE_VALUE_UNNAMED);
    std::istringstream in(words);
    for (std::string word; in >> word;) {
        unsigned first, last, value;
        if (sscanf(word.c_str(), "%u-%u=%u", &first, &last, &value) != 3) {
            EXPECT_EQ(sscanf(word.c_str(), "%u=%u", &first, &value), 2) << word;
            last = first;
        }
        std::fill(values.begin() + first, values.begin() + last + 1, uint8_t(value));
    }
    return values;
}

// Fibre Channel ports have nearly all common capabilities, whose numbers are below 100. They do not have those of the
// FCoE chip (21 and 22). The only special capability of all these ports is 463.
static const std::string FC =
    "1-32=1 35-36=1 21-22=0 101-113=0 200-202=0 300-301=0 380=0 400-408=0 410-416=0 422=0 424=0 430-432=0 438=0 "
    "450-458=0 460-468=0 463=1 ";
// SLI-4 adapters have no self test (8), no load list (10) and no wake-up record (11). Their driver supports all
// features.
static const std::string SLI_4_FC = FC + "8=0 10-11=0 450=1 451-453=1 455-458=1 461=1 464-466=1 ";
// The values that the model of converged adapters returns for all names.
static const std::string CONVERGED =
    "1-32=0 101-113=0 201=0 380=0 400-408=0 410-417=0 421-422=0 424-443=0 445-458=0 468=0 "
    "9=1 12=1 16=1 23=2 24-25=1 30=1 32=1 410=1 415-416=1 438=1 ";
// For FCoE functions, the model returns some more capabilities. Two of them (451 and 452) depend on the driver.
static const std::string FCOE = CONVERGED + "1=1 3-6=1 17-20=1 22=1 26=1 105=1 400=1 403=1 441=1 451-452=1 ";

// ---- Tests

TEST_F(CapabilityTest, ReturnsCapabilitiesOfEachKindOfAdapter)
{
    const struct {
        uint16_t kind;
        std::string expected;
    } rows[] = {
        {0xF900, FC},
        {0xF100, FC + "102-103=1 108=1 113=1"},
        {0xE100, FC + "2=0 7=2 9=2 10-12=0 15-18=0 103=1 110=1"},
        {0xFE00, FC},
        {0xFE05, FC + "21-22=1 105=1 107=1"},
        {0xE200, SLI_4_FC + "200=1"},
        {0xE300, SLI_4_FC + "200=1 202=1 454=1 462=1 467-468=1"},
        {0xF400, SLI_4_FC + "300=1 460=1 462=1 467-468=1"},
        {0xF500, SLI_4_FC + "300-301=1 460=1 462=1 467-468=1"},
        {0xE260, FCOE + "28=1 31=1 201=1 417=1 443=1"},
        {0x0714, FCOE + "414=1"},
    };
    startInventory();
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << std::hex << row.kind);
        const Values expected = parseValues(row.expected);
        EXPECT_THAT(readAll(port(row.kind)), testing::ElementsAreArray(expected));
        EXPECT_THAT(readAll(port(row.kind)), testing::ElementsAreArray(expected)) << "second call";
        for (uint32_t tag : {2u, 21u, 105u, 200u, 417u, 451u, 460u, 511u})  // some of each group
            EXPECT_EQ(readOne(port(row.kind), tag), expected[tag]) << tag;
    }
}

TEST_F(CapabilityTest, ModelOfConvergedAdaptersReturnsSameValuesForAllUnknownPorts)
{
    startInventory();
    Values values(FEATURE_COUNT, 77);
    inventory.GetCNAMgmt()->GetCNAFeatureList(HBA_NAME{{1, 2, 3}}, FEATURE_COUNT, values.data());
    EXPECT_THAT(values, testing::ElementsAreArray(parseValues(CONVERGED + "31=1 414=1")));
}

TEST_F(CapabilityTest, ReturnsCapabilitiesOfFcoePortsWithoutModelOfConvergedAdapters)
{
    startInventory();
    inventory.ClearFeatureList();
    EXPECT_THAT(readAll(port(0x0714)),
                testing::ElementsAreArray(parseValues(FC + "2=0 3=2 7-8=0 9=2 10-11=0 13-15=0 17=0 23=0 29=0 31=0 "
                                                           "451-453=1 457=1 461=1 466=1")));
    EXPECT_THAT(readAll(port(0xE260)), testing::ElementsAreArray(parseValues(FC + "451-453=1 461=1")));
}

TEST_F(CapabilityTest, RecognizesSpecialModelsBySubsystemIds)
{
    constexpr uint32_t TAGS[] = {FEATURE_INTLOOP, FEATURE_BLADE, FEATURE_PELLIXBLADE, FEATURE_QUOSTIN, FEATURE_QUENOR};
    const struct {
        uint16_t kind;
        uint32_t chip;
        uint16_t device, subsystemVendor, subsystem;
        Values expected;  // in the order of TAGS
    } rows[] = {
        {0xF100, 0x1004, 0xF100, RIZ_PCI_VENDOR_ID, 0xF13C, {1, 1, 1, 0, 0}},
        {0xF100, 0x1004, 0xF100, OEM_VENDOR_ZJ, 0x3252, {1, 0, 0, 1, 0}},
        {0xF100, 0x1004, 0xF180, RIZ_PCI_VENDOR_ID, 0xF180, {1, 0, 0, 0, 1}},
        {0xF100, 0x1004, 0xF100, OEM_VENDOR_2, 0xFB01, {1, 1, 0, 0, 0}},
        {0xF100, 0x1004, 0xF100, OEM_VENDOR_3, 0xFB01, {1, 0, 0, 0, 0}},
        {0xFE00, 0x0577, 0xFE00, RIZ_PCI_VENDOR_ID, 0xFE24, {0, 1, 0, 0, 0}},
        {0xFE00, 0x0577, 0xFE00, RIZ_PCI_VENDOR_ID, 0xFE25, {1, 1, 0, 0, 0}},
        {0xFE00, 0x0364, 0xFD00, RIZ_PCI_VENDOR_ID, 0xFD22, {1, 1, 0, 0, 0}},
        {0xE200, 0x0E20, 0xE200, RIZ_PCI_VENDOR_ID, 0xE20B, {1, 1, 0, 0, 0}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << std::hex << row.subsystemVendor << "/" << row.subsystem);
        store().reset();
        RizResetBoardMap();
        sim::Port& port = this->port(row.kind);
        port->chipId = row.chip;
        port->deviceId = row.device;
        port->subsystemVendorId = row.subsystemVendor;
        port->subsystemId = row.subsystem;
        startInventory();
        const Values allValues = readAll(port);
        Values values;
        for (uint32_t tag : TAGS)
            values.push_back(allValues[tag]);
        EXPECT_EQ(values, row.expected);
    }
}

TEST_F(CapabilityTest, RecognizesSpecialModelsByVpd)
{
    port(0xFE00).changeSetting("vpd.V2", "KZe7743-A");
    port(0xF100).changeSetting("vpd.VG", "xyFD3F");
    startInventory();
    EXPECT_EQ(readOne(port(0xFE00), FEATURE_BLADE), 1);
    EXPECT_EQ(readOne(port(0xF100), FEATURE_ZOV_VORSTA), 1);
}

TEST_F(CapabilityTest, NoticesChangedFeaturesOfDriver)
{
    // Features are added, and removed again.
    startInventory();
    sim::Port& port = this->port(0xF100);
    EXPECT_EQ(readOne(port, FEATURE_OAS_SUPPORTED), 0);
    EXPECT_EQ(readAll(port)[FEATURE_NVME_SUPPORTED], 0);

    port->features |= KDL_FEATURE_OAS | KDL_FEATURE_NVME;
    EXPECT_EQ(readOne(port, FEATURE_OAS_SUPPORTED), 1);
    EXPECT_EQ(readAll(port)[FEATURE_OAS_SUPPORTED], 1);
    EXPECT_EQ(readAll(port)[FEATURE_NVME_SUPPORTED], 1);
    port->features = 0;
    EXPECT_EQ(readAll(port)[FEATURE_OAS_SUPPORTED], 0);

    // An FCoE port, whose capabilities come from the model of converged adapters
    EXPECT_EQ(readOne(this->port(0x0714), FEATURE_OAS_SUPPORTED), 1);
    this->port(0x0714)->features = 0;
    EXPECT_EQ(readOne(this->port(0x0714), FEATURE_OAS_SUPPORTED), 0);
}

TEST_F(CapabilityTest, SendsCommandsOnlyForRequestedCapabilities)
{
    // These capabilities need no command.
    startInventory();
    const sim::Port& port = this->port(0xF400);
    sim::resetCallCounts();
    EXPECT_EQ(readOne(port, FEATURE_RESET), 1);
    EXPECT_EQ(readOne(port, FEATURE_ZEVUDE), 1);
    EXPECT_EQ(sim::callCount(port->board, "KDL_IssueMboxWithRetryV2"), 0u);

    // This capability needs a command. The result is stored, but each list reads it again.
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(readOne(port, FEATURE_TRUNKING_SUPPORTED), 1);
    EXPECT_EQ(sim::callCount(port->board, "", MBX_READ_TOPOLOGY), 1u);
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(readAll(port)[FEATURE_TRUNKING_SUPPORTED], 1);
    EXPECT_EQ(sim::callCount(port->board, "", MBX_READ_TOPOLOGY), 1u + 2u);
}

// The caller may already hold the semaphore of the port, or the semaphores may not exist yet.
TEST_F(CapabilityTest, DoesNotWaitForSemaphoreOfPort)
{
    startInventory();
    EXPECT_TRUE(canBeDoneWithin(std::chrono::seconds(3), [this] {
        inventory.ClearFeatureList();
        for (uint16_t kind : {0xF900, 0xF100, 0xE100, 0xFE00, 0xE200, 0xE260, 0x0714, 0xF400}) {
            const AdapterLock lock(port(kind)->board);
            ASSERT_TRUE(lock);
            readAll(port(kind));
        }
    }));
}

TEST_F(CapabilityTest, ComstarPortsHaveFewerCapabilities)
{
    for (uint16_t kind : {0xF100, 0xE100})
        port(kind).changeSetting("driver-type", std::to_string(DRIVER_TYPE_COMSTAR));
    startInventory();
    EXPECT_THAT(readAll(port(0xF100)),
                testing::ElementsAreArray(parseValues(FC + "3-4=0 7-17=0 23=0 29-31=0 102-104=1 108=1 113=1")));

    // This port is a COMSTAR port and a Silvar adapter. Then it has the values of Silvar adapters.
    EXPECT_EQ(readOne(port(0xE100), FEATURE_CHANGEWWN), 1);
    EXPECT_EQ(readOne(port(0xE100), FEATURE_COMSTAR), 1);
}

TEST_F(CapabilityTest, KnowsExceptionsOfFamilyIfPciIdsCannotBeRead)
{
    startLocalAdapters();
    inventory.ClearFeatureList();
    sim::injectFault({.board = port(0xE100)->board, .call = "KDL_ReadPciCfg", .times = 0, .result = KDL_FAILED});
    EXPECT_EQ(readOne(port(0xE100), FEATURE_BEACON), 0);
}

// A port has these capabilities if the adapter accepts a certain command. They are missing only if the adapter rejects
// the command several times.
TEST_F(CapabilityTest, IsUnknownIfAdapterDoesNotReply)
{
    constexpr uint32_t ALWAYS = 0;
    const struct {
        uint32_t tag;
        int command;  // a mailbox command, or subsystem << 8 | opcode of a configuration command
    } CAPABILITIES[] = {
        {FEATURE_DYNAMIC_DPORT_SUPPORTED, 0xC27},
        {FEATURE_TRUNKING_SUPPORTED, MBX_READ_TOPOLOGY},
        {FEATURE_NVMEBOOTFROMSAN, 0x1BF},
    };
    const struct {
        int32_t result;
        uint32_t mailboxStatus;
        RM_STATUS expected;
    } MISSING_REPLIES[] = {
        {KDL_OVERHEATED, MAILBOX_STATUS_OVERHEAT, RM_STATUS_ERROR_HBA_OVERHEAT},
        {MAILBOX_STATUS_BUSY_RETRY, MAILBOX_STATUS_BUSY_RETRY, RM_STATUS_ERROR_MAILBOX_BUSY},
        {MAILBOX_STATUS_TIMEOUT, MAILBOX_STATUS_TIMEOUT, RM_STATUS_ERROR_RESPONSE_TIMEOUT},
        {KDL_FAILED, 0, RM_STATUS_ERROR_MAILBOX_FAILED},
    };
    const sim::Port& port = this->port(0xF400);
    const HBA_NAME name = wwpnOf(port);
    startInventory();
    const Values valuesWithoutFault = readAll(port);
    for (const auto& [tag, command] : CAPABILITIES) {
        SCOPED_TRACE(tag);
        const auto failCommand = [&, command = command](uint32_t times, int32_t result, uint32_t mailboxStatus) {
            return sim::injectFault({.board = port->board,
                                     .command = command,
                                     .times = times,
                                     .result = result,
                                     .status = mailboxStatus,
                                     .responseStatus = 1});
        };

        // The adapter does not reply: the capability is unknown.
        startLocalAdapters();
        for (const auto& row : MISSING_REPLIES) {
            const int fault = failCommand(ALWAYS, row.result, row.mailboxStatus);
            EXPECT_EQ(readOne(port, tag), failure(row.expected));
            bool isSupported = true;
            EXPECT_EQ(checkFeature(name, tag, isSupported), row.expected);
            EXPECT_FALSE(isSupported || hasFeature(name, tag) || lacksFeature(name, tag));
            EXPECT_EQ(readAll(port)[tag], 0);
            sim::removeFault(fault);
        }
        EXPECT_EQ(readAll(port)[tag], valuesWithoutFault[tag]);

        // The adapter rejects the command twice: the third attempt succeeds.
        constexpr uint32_t REJECTED = 1;
        startLocalAdapters();
        failCommand(2, KDL_MAILBOX_FAILED, REJECTED);
        EXPECT_EQ(readOne(port, tag), valuesWithoutFault[tag]);

        // The adapter rejects the command three times: the capability is missing.
        startLocalAdapters();
        failCommand(3, KDL_MAILBOX_FAILED, REJECTED);
        EXPECT_EQ(readOne(port, tag), 0);
        EXPECT_EQ(readOne(port, tag), 0) << "the result must be stored";
    }
}

TEST_F(CapabilityTest, DoesNotStoreCapabilityIfPciIdsCannotBeRead)
{
    const sim::Port& blade = port(0xF100);
    port(0xF100)->subsystemId = 0xF13C;
    startLocalAdapters();
    inventory.ClearFeatureList();
    const int fault =
        sim::injectFault({.board = blade->board, .call = "KDL_ReadPciCfg", .times = 0, .result = KDL_FAILED});
    EXPECT_EQ(readOne(blade, FEATURE_BLADE), failure(RM_STATUS_ERROR_MAILBOX_FAILED));
    EXPECT_EQ(readOne(blade, FEATURE_RESET), 1);
    EXPECT_EQ(readAll(blade)[FEATURE_BLADE], 0);
    sim::removeFault(fault);
    EXPECT_EQ(readOne(blade, FEATURE_BLADE), 1);
}

TEST_F(CapabilityTest, ReturnsCapabilitiesThatDoNotDependOnPort)
{
    startInventory();
    const sim::Port& port = this->port(0xE200);
    EXPECT_EQ(readOne(port, FEATURE_OS_SUPPORT_SRIOV), 1);
    EXPECT_EQ(readOne(port, FEATURE_SECURE_MGMT), 0);
    EXPECT_EQ(readOne(port, FEATURE_READ_ONLY_ROOT), IsReadOnlyFS());
    EXPECT_EQ(readOne(port, FEATURE_DIREZOV_CNA), 0);
    EXPECT_EQ(readOne(this->port(0xE260), FEATURE_DIREZOV_CNA), 1);
}

TEST_F(CapabilityTest, RejectsInvalidArguments)
{
    constexpr uint32_t COUNT = 10;
    constexpr uint8_t UNCHANGED = 42;
    startInventory();
    const HBA_NAME name = wwpnOf(port(0xF100)), unknownPort{{0x10, 1, 2, 3, 4, 5, 6, 7}};
    uint8_t values[COUNT + 1] = {};
    values[COUNT] = UNCHANGED;
    uint32_t value = 0;

    // One capability
    EXPECT_EQ(inventory.GetHbaFeature(name, FEATURE_RESET, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(inventory.GetHbaFeature(name, FEATURE_COUNT, &value), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(inventory.GetHbaFeature(unknownPort, FEATURE_RESET, &value), RM_STATUS_ERROR_NOT_DOVOVE_PORT);

    // A list
    EXPECT_EQ(inventory.GetHbaFeatureList(name, COUNT, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(inventory.GetHbaFeatureList(name, FEATURE_COUNT + 1, values), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(inventory.GetHbaFeatureList(unknownPort, COUNT, values), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
    EXPECT_EQ(inventory.GetHbaFeatureList(name, COUNT, values), RM_STATUS_OK);
    EXPECT_EQ(values[COUNT - 1], 1);
    EXPECT_EQ(values[COUNT], UNCHANGED);

    // Without the model of converged adapters, the status for an unknown port is different.
    inventory.ClearFeatureList();
    EXPECT_EQ(inventory.GetHbaFeature(unknownPort, FEATURE_RESET, &value), RM_STATUS_ERROR);

    // Names for the log
    EXPECT_STREQ(CRizFeatureList::ConvertTagToString(FEATURE_NVMEBOOTFROMSAN), "nvmebootfromsan");
    EXPECT_STREQ(CRizFeatureList::ConvertTagToString(33), "notfound");
    EXPECT_STREQ(CRizFeatureList::ConvertTagToString(100000), "notfound");
}
