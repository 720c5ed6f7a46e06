// CTest runs this file on a simulated host.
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
    static constexpr uint8_t UNREAD = 77;  // no capability has this value

    Values readAll(const sim::Port& port)
    {
        Values values(FEATURE_COUNT, UNREAD);
        EXPECT_EQ(inventory.GetHbaFeatureList(wwpnOf(port), FEATURE_COUNT, values.data()), RM_STATUS_OK);
        return values;
    }

    // Reads the value of one capability. After a failure, returns failure(status).
    int64_t readOne(const sim::Port& port, uint32_t tag)
    {
        uint32_t value = UNREAD;
        const RM_STATUS status = inventory.GetHbaFeature(wwpnOf(port), tag, &value);
        return status ? failure(status) : value;
    }
    static constexpr int64_t failure(RM_STATUS status) { return -int64_t(status); }
};

// ---- Expected values of all capabilities
//
// In a text such as "1-3=1 9=2", the capabilities 1 to 3 have the value 1, and the capability 9 has the value 2. The
// last value of a capability counts. So a text can contain the differences from another adapter:
//
//     FC + withoutCapabilities({FEATURE_POSTTEST}) + withCapabilities({FEATURE_FEC_ENABLE, FEATURE_OAS_SUPPORTED})

// Returns a text in which all these capabilities have this value, such as " 16=1 23=1 ".
static std::string listCapabilitiesWithValue(int value, const std::vector<int>& capabilities)
{
    std::string text = " ";
    for (const int capability : capabilities)
        text += std::to_string(capability) + "=" + std::to_string(value) + " ";
    return text;
}
// Returns a text in which these capabilities have the value 0: the port does not have them.
static std::string withoutCapabilities(const std::vector<int>& capabilities)
{
    return listCapabilitiesWithValue(0, capabilities);
}
// Returns a text in which these capabilities have the value 1: the port has them.
static std::string withCapabilities(const std::vector<int>& capabilities)
{
    return listCapabilitiesWithValue(1, capabilities);
}
// Returns a text in which these capabilities have the value 2: the port has them in another form than most ports, for
// example only some PCI registers.
static std::string withOtherFormOf(const std::vector<int>& capabilities)
{
    return listCapabilitiesWithValue(2, capabilities);
}

// Converts a text such as "1-3=1 9=2" into the values of all capabilities.
static Values parseValues(const std::string& text)
{
    Values values(FEATURE_COUNT, FEATURE_VALUE_UNNAMED);
    std::istringstream in(text);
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

// Returns a line for each capability whose value is not the expected one, such as "fcoe (213): 1 instead of 0".
static std::string findDifferences(const Values& values, const std::string& expectedText)
{
    const Values expected = parseValues(expectedText);
    std::string differences;
    for (uint32_t tag = 0; tag < FEATURE_COUNT; ++tag)
        if (values[tag] != expected[tag])
            differences += joinAsText(CRizFeatureList::ConvertTagToString(tag), " (", tag, "): ", int{values[tag]},
                                      " instead of ", int{expected[tag]}, "\n");
    return differences;
}

// Fibre Channel ports have all common capabilities (numbers below 100), except for FEATURE_CEEDOWNLOAD and
// FEATURE_CEECONFIG, which need an FCoE chip. Of the special capabilities, all ports have only
// FEATURE_TRUNKING_DIAG_SUPPORTED.
static const std::string FC =
    "1-32=1 35-36=1 101-113=0 200-202=0 300-301=0 380=0 400-408=0 410-416=0 422=0 424=0 430-432=0 438=0 450-458=0 "
    "460-468=0" +
    withoutCapabilities({FEATURE_CEEDOWNLOAD, FEATURE_CEECONFIG}) + withCapabilities({FEATURE_TRUNKING_DIAG_SUPPORTED});
// SLI-4 adapters have no self test, no load list and no wake-up record. Their driver supports features such as NVMe.
static const std::string SLI_4_FC =
    FC + withoutCapabilities({FEATURE_POSTTEST, FEATURE_FLASHLOADLIST, FEATURE_WAKEUPS}) +
    withCapabilities({FEATURE_FEC_ENABLE, FEATURE_OAS_SUPPORTED, FEATURE_QUORVAL_SUPPORTED, FEATURE_NVME_SUPPORTED,
                      FEATURE_FA_PWWN_SUPPORTED, FEATURE_GET_FW_PARAMS_SUPPORTED, FEATURE_IS_SLI4_FC_ADAPTER,
                      FEATURE_DYNAMIC_DPORT_SUPPORTED, FEATURE_BEACON_DURATION_SUPPORTED, FEATURE_FABL_SUPPORTED,
                      FEATURE_CONGESTION_PARAM_SUPPORTED, FEATURE_PERSISTENT_TOPOLOGY_SUPPORTED});
// The values that CRizCNAMgmt, the list of converged adapters, returns for all ports, even for unknown ones.
static const std::string CONVERGED =
    "1-32=0 101-113=0 201=0 380=0 400-408=0 410-417=0 421-422=0 424-443=0 445-458=0 468=0" +
    withCapabilities({FEATURE_PCIREGS, FEATURE_BEACON, FEATURE_EXTLOOP, FEATURE_INFINITETEST, FEATURE_PATTERNTEST,
                      FEATURE_WWNMGMTDIALOG, FEATURE_PORTDISABLE, FEATURE_CNA_FWDOWNLOAD, FEATURE_CNA_MACLOOP_TEST,
                      FEATURE_CNA_PHYLOOP_TEST, FEATURE_CNA_CHANNEL_MANAGEMENT}) +
    withOtherFormOf({FEATURE_DIAGDUMP});
// The values that CRizCNAMgmt returns for FCoE functions. They have some more capabilities than other functions. OAS
// and QUORVAL depend on the driver.
static const std::string FCOE =
    CONVERGED + withCapabilities({FEATURE_RESET, FEATURE_BOOTFROMSAN, FEATURE_CHANGEWWN, FEATURE_TARGETMAP,
                                  FEATURE_DRVPARAMS, FEATURE_ECHOTEST, FEATURE_DHCHAP, FEATURE_LUNMASKING,
                                  FEATURE_VPORT, FEATURE_CEECONFIG, FEATURE_STATISTICS, FEATURE_FCOE, FEATURE_CNA,
                                  FEATURE_CNA_FCOE, FEATURE_CNA_441, FEATURE_OAS_SUPPORTED, FEATURE_QUORVAL_SUPPORTED});

// ---- Tests

TEST_F(CapabilityTest, ReturnsCapabilitiesOfEachKindOfAdapter)
{
    // FC, SLI_4_FC and FCOE are texts with the values that all ports of this kind have. If a text contains a capability
    // twice, the last value counts.
    const std::string newerThanG5 =
        withCapabilities({FEATURE_RAS_SUPPORTED, FEATURE_LOOP_TOPOLOGY_SUPPORTED, FEATURE_NVMEBOOTFROMSAN});
    const struct {
        uint16_t deviceId;
        std::string expected;
    } rows[] = {
        {DRAXIL, FC},
        {PELLIX, FC + withCapabilities({FEATURE_NVLOG, FEATURE_TEMPERATURE, FEATURE_PELLIXENTERPRISE, FEATURE_PELLIX})},
        {SILVAR, FC + withCapabilities({FEATURE_TEMPERATURE, FEATURE_SILVAR}) +
                     withOtherFormOf({FEATURE_QUICKTEST, FEATURE_PCIREGS}) +
                     withoutCapabilities({FEATURE_FWDOWNLOAD, FEATURE_FLASHLOADLIST, FEATURE_WAKEUPS, FEATURE_BEACON,
                                          FEATURE_INTLOOP, FEATURE_EXTLOOP, FEATURE_ECHOTEST, FEATURE_DHCHAP})},
        {CASKEL, FC},
        {TAMREL, FC + withCapabilities({FEATURE_CEEDOWNLOAD, FEATURE_CEECONFIG, FEATURE_FCOE, FEATURE_TAMREL})},
        {DIREZOV_G5, SLI_4_FC + withCapabilities({FEATURE_DIREZOV_FC})},
        {DIREZOV_G6, SLI_4_FC + newerThanG5 +
                         withCapabilities({FEATURE_DIREZOV_FC, FEATURE_DIREZOV_G6, FEATURE_SECURE_FW_SUPPORTED})},
        {ZEVUDE, SLI_4_FC + newerThanG5 + withCapabilities({FEATURE_ZEVUDE, FEATURE_TRUNKING_SUPPORTED})},
        {ZEVUDE_PLUS,
         SLI_4_FC + newerThanG5 + withCapabilities({FEATURE_ZEVUDE, FEATURE_ZEVUDE_PLUS, FEATURE_TRUNKING_SUPPORTED})},
        {DIREZOV_FCOE, FCOE + withCapabilities({FEATURE_VPD, FEATURE_ENABLEBFS, FEATURE_DIREZOV_CNA, FEATURE_CNA_417,
                                                FEATURE_CNA_443})},
        {BRONDEL_FCOE, FCOE + withCapabilities({FEATURE_CNA_DDRDMA_TEST})},
    };
    startInventory();
    for (const auto& row : rows) {
        const sim::Port& port = this->port(row.deviceId);
        SCOPED_TRACE(port->model);
        // The first call stores many values. The second call returns the stored values, which must be the same.
        EXPECT_EQ(findDifferences(readAll(port), row.expected), "");
        EXPECT_EQ(findDifferences(readAll(port), row.expected), "") << "second call";

        // The function for a single capability must return the same values. This list contains some capabilities of
        // each kind, and a number that does not stand for any capability.
        const Values expected = parseValues(row.expected);
        constexpr uint32_t NO_CAPABILITY = 511;
        for (const uint32_t tag :
             {uint32_t{FEATURE_FWDOWNLOAD}, uint32_t{FEATURE_CEEDOWNLOAD}, uint32_t{FEATURE_FCOE},
              uint32_t{FEATURE_DIREZOV_FC}, uint32_t{FEATURE_CNA_417}, uint32_t{FEATURE_OAS_SUPPORTED},
              uint32_t{FEATURE_TRUNKING_SUPPORTED}, NO_CAPABILITY})
            EXPECT_EQ(readOne(port, tag), expected[tag]) << "capability " << tag;
    }
}

TEST_F(CapabilityTest, ListOfConvergedAdaptersHasSameValuesForAllUnknownPorts)
{
    // CRizCNAMgmt does not check whether it contains a port. For each unknown port, it returns the values in CONVERGED,
    // and two more capabilities.
    constexpr HBA_NAME UNKNOWN_PORT = {{1, 2, 3}};
    startInventory();
    Values values(FEATURE_COUNT, UNREAD);
    inventory.GetCNAMgmt()->GetCNAFeatureList(UNKNOWN_PORT, FEATURE_COUNT, values.data());
    EXPECT_EQ(findDifferences(values, CONVERGED + withCapabilities({FEATURE_ENABLEBFS, FEATURE_CNA_DDRDMA_TEST})), "");
}

TEST_F(CapabilityTest, InventoryHasItsOwnRulesForFcoePorts)
{
    // Usually, the inventory gets the capabilities of an FCoE port from CRizCNAMgmt. Without this object, it uses its
    // own rules, with other results. ClearFeatureList() removes the object and all ports, and readAll() adds only the
    // ports again.
    startInventory();
    inventory.ClearFeatureList();

    const std::string featuresOfDriver = withCapabilities(
        {FEATURE_OAS_SUPPORTED, FEATURE_QUORVAL_SUPPORTED, FEATURE_NVME_SUPPORTED, FEATURE_BEACON_DURATION_SUPPORTED});
    const std::string brondel =
        FC + featuresOfDriver + withCapabilities({FEATURE_IS_SLI4_FC_ADAPTER, FEATURE_PERSISTENT_TOPOLOGY_SUPPORTED}) +
        withOtherFormOf({FEATURE_BOOTFROMSAN, FEATURE_PCIREGS}) +
        withoutCapabilities({FEATURE_FWDOWNLOAD, FEATURE_QUICKTEST, FEATURE_POSTTEST, FEATURE_FLASHLOADLIST,
                             FEATURE_WAKEUPS, FEATURE_ADVDIAG, FEATURE_PCILOOP, FEATURE_INTLOOP, FEATURE_ECHOTEST,
                             FEATURE_DIAGDUMP, FEATURE_LOOPMAP, FEATURE_ENABLEBFS});
    EXPECT_EQ(findDifferences(readAll(port(BRONDEL_FCOE)), brondel), "");
    EXPECT_EQ(findDifferences(readAll(port(DIREZOV_FCOE)), FC + featuresOfDriver), "");
}

TEST_F(CapabilityTest, RecognizesSpecialModelsBySubsystemIds)
{
    // Server manufacturers sell special models of an adapter. These models have the same device id as the original
    // adapter, but other subsystem ids. The test gives these ids to simulated adapters.
    constexpr uint32_t PELLIX_CHIP = 0x1004, CASKEL_CHIP = 0x0577, OMBREL_CHIP = 0x0364, G5_CHIP = 0x0E20;
    constexpr uint16_t OMBREL = 0xFD00;
    const struct {
        uint16_t simulatedId;  // the simulated adapter that gets the ids below
        uint32_t chip;
        uint16_t deviceId, subsystemVendor, subsystem;
        std::vector<std::string> expected;  // the names of the capabilities, as they appear in the log
    } rows[] = {
        // "intloop" (FEATURE_INTLOOP) is a capability of nearly all adapters. Only two Caskel models for blade servers
        // do not have it.
        {PELLIX, PELLIX_CHIP, PELLIX, RIZ_PCI_VENDOR_ID, 0xF13C, {"intloop", "blade", "pellixblade"}},
        {PELLIX, PELLIX_CHIP, PELLIX, OEM_VENDOR_ZJ, 0x3252, {"intloop", "quostin"}},
        {PELLIX, PELLIX_CHIP, PELLIX_S, RIZ_PCI_VENDOR_ID, 0xF180, {"intloop", "quenor"}},
        // The subsystem id 0xFB01 is a number of the server manufacturer. From another manufacturer, it means nothing.
        {PELLIX, PELLIX_CHIP, PELLIX, OEM_VENDOR_2, 0xFB01, {"intloop", "blade"}},
        {PELLIX, PELLIX_CHIP, PELLIX, OEM_VENDOR_3, 0xFB01, {"intloop"}},
        {CASKEL, CASKEL_CHIP, CASKEL, RIZ_PCI_VENDOR_ID, 0xFE24, {"blade"}},
        {CASKEL, CASKEL_CHIP, CASKEL, RIZ_PCI_VENDOR_ID, 0xFE25, {"intloop", "blade"}},
        {CASKEL, OMBREL_CHIP, OMBREL, RIZ_PCI_VENDOR_ID, 0xFD22, {"intloop", "blade"}},
        {DIREZOV_G5, G5_CHIP, DIREZOV_G5, RIZ_PCI_VENDOR_ID, 0xE20B, {"intloop", "blade"}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "subsystem " << std::hex << row.subsystemVendor << "/" << row.subsystem);
        simulatedAdapters().restoreInitialState();  // restores the original ids of the simulated adapters
        RizResetBoardMap();
        sim::Port& port = this->port(row.simulatedId);
        port->chipId = row.chip;
        port->deviceId = row.deviceId;
        port->subsystemVendorId = row.subsystemVendor;
        port->subsystemId = row.subsystem;
        startInventory();

        // The test reads the capabilities in this list. The port must have the expected capabilities, and no others.
        const Values values = readAll(port);
        std::vector<std::string> found;
        for (const uint32_t tag :
             {FEATURE_INTLOOP, FEATURE_BLADE, FEATURE_PELLIXBLADE, FEATURE_QUOSTIN, FEATURE_QUENOR}) {
            EXPECT_LE(values[tag], 1);
            if (values[tag] == 1)
                found.push_back(CRizFeatureList::ConvertTagToString(tag));
        }
        EXPECT_EQ(found, row.expected);
    }
}

TEST_F(CapabilityTest, PortsOfTwoSilvarModelsCannotBeDisabled)
{
    const struct {
        uint16_t subsystem;
        int canBeDisabled;
    } rows[] = {
        {.subsystem = 0x323A, .canBeDisabled = 0},
        {.subsystem = 0x323B, .canBeDisabled = 1},
        {.subsystem = 0x323C, .canBeDisabled = 0},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << "subsystem " << std::hex << row.subsystem);
        port(SILVAR)->subsystemVendorId = OEM_VENDOR_ZJ;
        port(SILVAR)->subsystemId = row.subsystem;
        startInventory();
        EXPECT_EQ(readOne(port(SILVAR), FEATURE_PORTDISABLE), row.canBeDisabled);
    }
}

TEST_F(CapabilityTest, RecognizesSpecialModelsByVpd)
{
    // These special models have the same PCI ids as the original adapters. Only their product data (VPD) are different.
    port(CASKEL).changeSetting("vpd.V2", "KZe7743-A");  // the model
    port(PELLIX).changeSetting("vpd.VG", "xyFD3F");     // ends with the vendor id of a server manufacturer
    startInventory();
    EXPECT_EQ(readOne(port(CASKEL), FEATURE_BLADE), 1);
    EXPECT_EQ(readOne(port(PELLIX), FEATURE_ZOV_VORSTA), 1);
}

TEST_F(CapabilityTest, NoticesChangedFeaturesOfDriver)
{
    // These capabilities depend on the features of the driver, which can change at any time. At first, the driver does
    // not support them.
    startInventory();
    sim::Port& port = this->port(PELLIX);
    EXPECT_EQ(readOne(port, FEATURE_OAS_SUPPORTED), 0);
    EXPECT_EQ(readAll(port)[FEATURE_NVME_SUPPORTED], 0);

    // The driver supports two more features.
    port->features |= KDL_FEATURE_OAS | KDL_FEATURE_NVME;
    EXPECT_EQ(readOne(port, FEATURE_OAS_SUPPORTED), 1);
    EXPECT_EQ(readAll(port)[FEATURE_OAS_SUPPORTED], 1);
    EXPECT_EQ(readAll(port)[FEATURE_NVME_SUPPORTED], 1);

    // The driver does not support any feature any more.
    port->features = 0;
    EXPECT_EQ(readAll(port)[FEATURE_OAS_SUPPORTED], 0);

    // An FCoE port, whose capabilities come from CRizCNAMgmt
    sim::Port& fcoePort = this->port(BRONDEL_FCOE);
    EXPECT_EQ(readOne(fcoePort, FEATURE_OAS_SUPPORTED), 1);
    fcoePort->features = 0;
    EXPECT_EQ(readOne(fcoePort, FEATURE_OAS_SUPPORTED), 0);
}

TEST_F(CapabilityTest, SendsCommandsOnlyForRequestedCapabilities)
{
    // The library can read these capabilities without a command to the adapter.
    startInventory();
    const sim::Port& port = this->port(ZEVUDE);
    sim::resetCallCounts();
    EXPECT_EQ(readOne(port, FEATURE_RESET), 1);
    EXPECT_EQ(readOne(port, FEATURE_ZEVUDE), 1);
    EXPECT_EQ(sim::callCount(port->board, "KDL_IssueMboxWithRetryV2"), 0u);

    // To read FEATURE_TRUNKING_SUPPORTED, the library needs a command. GetHbaFeature() sends the command only once, and
    // stores the result. The empty text stands for any function of the driver library that sends the command.
    EXPECT_EQ(readOne(port, FEATURE_TRUNKING_SUPPORTED), 1);
    EXPECT_EQ(readOne(port, FEATURE_TRUNKING_SUPPORTED), 1);
    EXPECT_EQ(sim::callCount(port->board, "", MBX_READ_TOPOLOGY), 1u);

    // GetHbaFeatureList() ignores the stored values of all tags between 451 and 467, because some of these capabilities
    // depend on features of the driver. FEATURE_TRUNKING_SUPPORTED does not, but its tag is in this range.
    sim::resetCallCounts();
    EXPECT_EQ(readAll(port)[FEATURE_TRUNKING_SUPPORTED], 1);
    EXPECT_EQ(readAll(port)[FEATURE_TRUNKING_SUPPORTED], 1);
    EXPECT_EQ(sim::callCount(port->board, "", MBX_READ_TOPOLOGY), 2u);
}

TEST_F(CapabilityTest, DoesNotWaitForSemaphoreOfPort)
{
    // The test holds the semaphore of each port while it reads the capabilities. If the inventory waited for the same
    // semaphore, the test would exceed the time limit.
    startInventory();
    EXPECT_TRUE(canBeDoneWithin(std::chrono::seconds(3), [this] {
        inventory.ClearFeatureList();
        for (const uint16_t deviceId :
             {DRAXIL, PELLIX, SILVAR, CASKEL, DIREZOV_G5, DIREZOV_FCOE, BRONDEL_FCOE, ZEVUDE}) {
            const AdapterLock lock(port(deviceId)->board);
            ASSERT_TRUE(lock);
            readAll(port(deviceId));
        }
    }));
}

TEST_F(CapabilityTest, ComstarPortsHaveFewerCapabilities)
{
    // COMSTAR is a type of driver. Two ports have such a driver. The expected values are described by their differences
    // from other Fibre Channel ports (FC).
    for (const uint16_t deviceId : {PELLIX, SILVAR})
        port(deviceId).changeSetting("driver-type", std::to_string(DRIVER_TYPE_COMSTAR));
    startInventory();
    const std::string expected =
        FC +
        withCapabilities(
            {FEATURE_NVLOG, FEATURE_TEMPERATURE, FEATURE_COMSTAR, FEATURE_PELLIXENTERPRISE, FEATURE_PELLIX}) +
        withoutCapabilities({FEATURE_BOOTFROMSAN, FEATURE_CHANGEWWN, FEATURE_QUICKTEST, FEATURE_POSTTEST,
                             FEATURE_PCIREGS, FEATURE_FLASHLOADLIST, FEATURE_WAKEUPS, FEATURE_BEACON, FEATURE_ADVDIAG,
                             FEATURE_PCILOOP, FEATURE_INTLOOP, FEATURE_EXTLOOP, FEATURE_ECHOTEST, FEATURE_DIAGDUMP,
                             FEATURE_LOOPMAP, FEATURE_WWNMGMTDIALOG, FEATURE_ENABLEBFS});
    EXPECT_EQ(findDifferences(readAll(port(PELLIX)), expected), "");

    // The Silvar adapter also has a COMSTAR driver. For some capabilities, there are rules for Silvar adapters and
    // other rules for COMSTAR drivers. The rules for Silvar adapters take precedence.
    EXPECT_EQ(readOne(port(SILVAR), FEATURE_CHANGEWWN), 1);
    EXPECT_EQ(readOne(port(SILVAR), FEATURE_COMSTAR), 1);
}

TEST_F(CapabilityTest, AppliesExceptionsOfFamilyIfPciIdsCannotBeRead)
{
    // Silvar adapters have no beacon. The library recognizes them by their device id, which is also in the driver's
    // list of adapters. The inventory contains the id, too, so the test deletes the inventory.
    initializeLocalAdapters();
    inventory.ClearFeatureList();
    sim::injectFault(
        {.board = port(SILVAR)->board, .call = "KDL_ReadPciCfg", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    EXPECT_EQ(readOne(port(SILVAR), FEATURE_BEACON), 0);
}

TEST_F(CapabilityTest, IsUnknownIfAdapterDoesNotReply)
{
    // A port has each of these capabilities if the adapter accepts a certain command, and not if the adapter rejects it
    // three times. While the adapter does not reply, the value is unknown.
    constexpr uint32_t ALWAYS = 0;  // a value for `times`: each call fails until the fault is removed
    constexpr uint32_t MAILBOX_FAILED = 1, COMMAND_REFUSED = 1;  // statuses of the mailbox, and of the response
    const struct {
        uint32_t tag;
        int command;  // a mailbox command, or subsystem << 8 | opcode of a configuration command
    } CAPABILITIES[] = {
        {FEATURE_DYNAMIC_DPORT_SUPPORTED, 0xC27},  // FCOE_SET_DPORT_MODE
        {FEATURE_TRUNKING_SUPPORTED, MBX_READ_TOPOLOGY},
        {FEATURE_NVMEBOOTFROMSAN, 0x1BF},  // COMMON_SET_FEATURES
    };
    const struct {
        int32_t result;
        uint32_t mailboxStatus;
        RM_STATUS expected;
    } MISSING_REPLIES[] = {
        // If there is a mailbox status, the driver library usually returns it as its result.
        {KDL_OVERHEATED, MAILBOX_STATUS_OVERHEAT, RM_STATUS_ERROR_HBA_OVERHEAT},
        {MAILBOX_STATUS_BUSY_RETRY, MAILBOX_STATUS_BUSY_RETRY, RM_STATUS_ERROR_MAILBOX_BUSY},
        {MAILBOX_STATUS_TIMEOUT, MAILBOX_STATUS_TIMEOUT, RM_STATUS_ERROR_RESPONSE_TIMEOUT},
        {KDL_FAILED, 0, RM_STATUS_ERROR_MAILBOX_FAILED},
    };
    const sim::Port& port = this->port(ZEVUDE);
    const HBA_NAME name = wwpnOf(port);
    startInventory();
    const Values valuesWithoutFault = readAll(port);
    for (const auto& [tag, command] : CAPABILITIES) {
        SCOPED_TRACE(CRizFeatureList::ConvertTagToString(tag));
        const auto failCommand = [&, command = command](uint32_t times, int32_t result, uint32_t mailboxStatus) {
            return sim::injectFault({.board = port->board,
                                     .command = command,
                                     .times = times,
                                     .result = result,
                                     .status = mailboxStatus,
                                     .responseStatus = COMMAND_REFUSED});
        };

        // Delete the stored values. While the adapter does not reply, the capability is unknown, and readOne() returns
        // the failure.
        initializeLocalAdapters();
        for (const auto& row : MISSING_REPLIES) {
            const int fault = failCommand(ALWAYS, row.result, row.mailboxStatus);
            EXPECT_EQ(readOne(port, tag), failure(row.expected));
            bool isSupported = true;
            EXPECT_EQ(checkIfFeatureIsSupported(name, tag, isSupported), row.expected);
            EXPECT_FALSE(isSupported);
            EXPECT_FALSE(hasFeature(name, tag));
            EXPECT_FALSE(lacksFeature(name, tag));
            EXPECT_EQ(readAll(port)[tag], 0) << "a list has no value for unknown capabilities";
            sim::removeFault(fault);
        }
        EXPECT_EQ(readAll(port)[tag], valuesWithoutFault[tag]);

        // The adapter rejects the command twice: the third attempt succeeds.
        initializeLocalAdapters();
        failCommand(2, KDL_MAILBOX_FAILED, MAILBOX_FAILED);
        EXPECT_EQ(readOne(port, tag), valuesWithoutFault[tag]);

        // The adapter rejects the command three times: the capability is missing.
        initializeLocalAdapters();
        failCommand(3, KDL_MAILBOX_FAILED, MAILBOX_FAILED);
        EXPECT_EQ(readOne(port, tag), 0);
        EXPECT_EQ(readOne(port, tag), 0) << "the result must be stored";
    }
}

TEST_F(CapabilityTest, DoesNotStoreCapabilityIfPciIdsCannotBeRead)
{
    // The library recognizes a blade by its subsystem id. This id cannot be read. So it is unknown whether the adapter
    // is a blade.
    constexpr uint16_t SUBSYSTEM_OF_BLADE = 0xF13C;
    const sim::Port& blade = port(PELLIX);
    blade->subsystemId = SUBSYSTEM_OF_BLADE;
    initializeLocalAdapters();
    inventory.ClearFeatureList();
    const int fault = sim::injectFault(
        {.board = blade->board, .call = "KDL_ReadPciCfg", .times = sim::ALL_CALLS, .result = KDL_FAILED});
    EXPECT_EQ(readOne(blade, FEATURE_BLADE), failure(RM_STATUS_ERROR_MAILBOX_FAILED));
    for (const uint32_t tag : {FEATURE_RESET, FEATURE_PORTDISABLE})
        EXPECT_EQ(readOne(blade, tag), 1) << "for this adapter, the capability does not depend on the PCI ids";
    EXPECT_EQ(readAll(blade)[FEATURE_BLADE], 0) << "a list has no value for unknown capabilities";

    // Now the subsystem id can be read.
    sim::removeFault(fault);
    EXPECT_EQ(readOne(blade, FEATURE_BLADE), 1);
}

TEST_F(CapabilityTest, ReturnsCapabilitiesWithoutRule)
{
    // Most capabilities have a rule in CapabilityRules.cpp. These do not, because they are properties of the host.
    startInventory();
    const sim::Port& port = this->port(DIREZOV_G5);
    EXPECT_EQ(readOne(port, FEATURE_OS_SUPPORT_SRIOV), 1);
    EXPECT_EQ(readOne(port, FEATURE_SECURE_MGMT), 0);
    EXPECT_EQ(readOne(port, FEATURE_READ_ONLY_ROOT), IsReadOnlyFS());

    // FEATURE_DIREZOV_CNA has no rule either. It says whether the port belongs to a converged adapter of the family
    // Direzov.
    EXPECT_EQ(readOne(port, FEATURE_DIREZOV_CNA), 0);
    EXPECT_EQ(readOne(this->port(DIREZOV_FCOE), FEATURE_DIREZOV_CNA), 1);
}

TEST_F(CapabilityTest, RejectsInvalidArguments)
{
    // The buffer has one byte more than the caller says. This byte must not change.
    constexpr uint32_t COUNT = 10;
    constexpr uint8_t UNCHANGED = 42;
    startInventory();
    const HBA_NAME name = wwpnOf(port(PELLIX)), unknownPort{{0x10, 1, 2, 3, 4, 5, 6, 7}};
    uint8_t values[COUNT + 1] = {};
    values[COUNT] = UNCHANGED;
    uint32_t value = 0;

    EXPECT_EQ(inventory.GetHbaFeature(name, FEATURE_RESET, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(inventory.GetHbaFeature(name, FEATURE_COUNT, &value), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(inventory.GetHbaFeature(unknownPort, FEATURE_RESET, &value), RM_STATUS_ERROR_NOT_DOVOVE_PORT);

    EXPECT_EQ(inventory.GetHbaFeatureList(name, COUNT, nullptr), RM_STATUS_ERROR_NULL_BUFFER);
    EXPECT_EQ(inventory.GetHbaFeatureList(name, FEATURE_COUNT + 1, values), RM_STATUS_ERROR_INVALID_ARG);
    EXPECT_EQ(inventory.GetHbaFeatureList(unknownPort, COUNT, values), RM_STATUS_ERROR_NOT_DOVOVE_PORT);
    EXPECT_EQ(inventory.GetHbaFeatureList(name, COUNT, values), RM_STATUS_OK);
    EXPECT_EQ(values[COUNT - 1], 1);
    EXPECT_EQ(values[COUNT], UNCHANGED);

    // ClearFeatureList() also deletes the list of converged adapters. Without this list, the status for an unknown port
    // is different.
    inventory.ClearFeatureList();
    EXPECT_EQ(inventory.GetHbaFeature(unknownPort, FEATURE_RESET, &value), RM_STATUS_ERROR);

    // In the log, each capability has a name. Tags that are not a capability have the name "notfound".
    EXPECT_STREQ(CRizFeatureList::ConvertTagToString(FEATURE_NVMEBOOTFROMSAN), "nvmebootfromsan");
    constexpr uint32_t WITHOUT_NAME = 33, TOO_LARGE = 100000;
    EXPECT_STREQ(CRizFeatureList::ConvertTagToString(WITHOUT_NAME), "notfound");
    EXPECT_STREQ(CRizFeatureList::ConvertTagToString(TOO_LARGE), "notfound");
}
