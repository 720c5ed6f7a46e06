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

using Values = std::vector<uint8_t>;

class CapabilityTest : public InventoryTest {
protected:
    Values all(const sim::Port& port)
    {
        Values values(FEATURE_COUNT, 77);
        EXPECT_EQ(inventory.GetHbaFeatureList(wwpnOf(port), FEATURE_COUNT, values.data()), 0u);
        return values;
    }

    int64_t one(const sim::Port& port, uint32_t tag)
    {
        uint32_t value = 77;
        const RM_STATUS status = inventory.GetHbaFeature(wwpnOf(port), tag, &value);
        return status ? -int64_t(status) : value;
    }
};

// "1-3=1 9=2": what is not mentioned is 255, and a later word holds over an earlier one.
static Values list(const std::string& words)
{
    Values values(FEATURE_COUNT, 255);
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

// Fibre Channel ports have the common capabilities up to 36 but those of converged chips (21, 22), and none of the
// special ones but 463.
static const std::string FC =
    "1-32=1 35-36=1 21-22=0 101-113=0 200-202=0 300-301=0 380=0 400-408=0 410-416=0 422=0 424=0 430-432=0 438=0 "
    "450-458=0 460-468=0 463=1 ";
// SLI-4 adapters have no self test, load list and wake-up record, and new drivers offer everything.
static const std::string SLI_4_FC = FC + "8=0 10-11=0 450=1 451-453=1 455-458=1 461=1 464-466=1 ";
// What the model of converged adapters answers for any name.
static const std::string CONVERGED =
    "1-32=0 101-113=0 201=0 380=0 400-408=0 410-417=0 421-422=0 424-443=0 445-458=0 468=0 "
    "9=1 12=1 16=1 23=2 24-25=1 30=1 32=1 410=1 415-416=1 438=1 ";
// FCoE functions are answered by it; the driver offers 451 and 452.
static const std::string FCOE = CONVERGED + "1=1 3-6=1 17-20=1 22=1 26=1 105=1 400=1 403=1 441=1 451-452=1 ";

TEST_F(CapabilityTest, EveryKindHasItsOwn)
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
        const Values expected = list(row.expected);
        EXPECT_THAT(all(port(row.kind)), testing::ElementsAreArray(expected));
        EXPECT_THAT(all(port(row.kind)), testing::ElementsAreArray(expected)) << "asked again";
        for (uint32_t tag : {2u, 21u, 105u, 200u, 417u, 451u, 460u, 511u})
            EXPECT_EQ(one(port(row.kind), tag), expected[tag]) << tag;
    }
}

TEST_F(CapabilityTest, TheModelOfConvergedAdaptersKnowsNoStranger)
{
    startInventory();
    Values values(FEATURE_COUNT, 77);
    inventory.GetCNAMgmt()->GetCNAFeatureList(HBA_NAME{{1, 2, 3}}, FEATURE_COUNT, values.data());
    EXPECT_THAT(values, testing::ElementsAreArray(list(CONVERGED + "31=1 414=1")));
}

TEST_F(CapabilityTest, WithoutThatModelFcoePortsAreLikeOthers)
{
    startInventory();
    inventory.ClearFeatureList();
    EXPECT_THAT(all(port(0x0714)),
                testing::ElementsAreArray(list(FC + "2=0 3=2 7-8=0 9=2 10-11=0 13-15=0 17=0 23=0 29=0 31=0 "
                                                    "451-453=1 457=1 461=1 466=1")));
    EXPECT_THAT(all(port(0xE260)), testing::ElementsAreArray(list(FC + "451-453=1 461=1")));
}

TEST_F(CapabilityTest, SubsystemIdsTellBladesAndServerMakersBoards)
{
    constexpr uint32_t TAGS[] = {FEATURE_INTLOOP, FEATURE_BLADE, FEATURE_PELLIXBLADE, FEATURE_QUOSTIN, FEATURE_QUENOR};
    const struct {
        uint16_t kind;
        uint32_t chip;
        uint16_t device, subsystemVendor, subsystem;
        Values expected;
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
        const Values values = all(port);
        Values found;
        for (uint32_t tag : TAGS)
            found.push_back(values[tag]);
        EXPECT_EQ(found, row.expected);
    }
}

TEST_F(CapabilityTest, ProductDataTellServerMakersBoards)
{
    port(0xFE00).changeSetting("vpd.V2", "KZe7743-A");
    port(0xF100).changeSetting("vpd.VG", "xyFD3F");
    startInventory();
    EXPECT_EQ(one(port(0xFE00), FEATURE_BLADE), 1);
    EXPECT_EQ(one(port(0xF100), FEATURE_ZOV_VORSTA), 1);
}

TEST_F(CapabilityTest, WhatTheDriverOffersLaterShows)
{
    startInventory();
    sim::Port& port = this->port(0xF100);
    EXPECT_EQ(one(port, FEATURE_OAS_SUPPORTED), 0);
    EXPECT_EQ(all(port)[FEATURE_NVME_SUPPORTED], 0);

    port->features |= KDL_FEATURE_OAS | KDL_FEATURE_NVME;
    EXPECT_EQ(one(port, FEATURE_OAS_SUPPORTED), 1);
    EXPECT_EQ(all(port)[FEATURE_OAS_SUPPORTED], 1);
    EXPECT_EQ(all(port)[FEATURE_NVME_SUPPORTED], 1);
    port->features = 0;
    EXPECT_EQ(all(port)[FEATURE_OAS_SUPPORTED], 0);

    EXPECT_EQ(one(this->port(0x0714), FEATURE_OAS_SUPPORTED), 1);
    this->port(0x0714)->features = 0;
    EXPECT_EQ(one(this->port(0x0714), FEATURE_OAS_SUPPORTED), 0);
}

// Whether an adapter can trunk is a command to it: sent for that question alone, and again for a whole list.
TEST_F(CapabilityTest, OnlyWhatIsAskedCostsCommands)
{
    constexpr int READ_TOPOLOGY = 0x95;
    startInventory();
    const sim::Port& port = this->port(0xF400);
    sim::resetCallCounts();
    EXPECT_EQ(one(port, FEATURE_RESET), 1);
    EXPECT_EQ(one(port, FEATURE_ZEVUDE), 1);
    EXPECT_EQ(sim::callCount(port->board, "KDL_IssueMboxWithRetryV2"), 0u);
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(one(port, FEATURE_TRUNKING_SUPPORTED), 1);
    EXPECT_EQ(sim::callCount(port->board, "", READ_TOPOLOGY), 1u);
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(all(port)[FEATURE_TRUNKING_SUPPORTED], 1);
    EXPECT_EQ(sim::callCount(port->board, "", READ_TOPOLOGY), 3u);
}

// What builds the inventory or asks for a capability may hold the adapter, or come before there are semaphores.
TEST_F(CapabilityTest, NobodyWaitsForTheAdaptersSemaphore)
{
    startInventory();
    EXPECT_TRUE(canBeDoneWithin(std::chrono::seconds(3), [this] {
        inventory.ClearFeatureList();
        for (uint16_t kind : {0xF900, 0xF100, 0xE100, 0xFE00, 0xE200, 0xE260, 0x0714, 0xF400}) {
            const AdapterLock lock(port(kind)->board);
            ASSERT_TRUE(lock);
            all(port(kind));
        }
    }));
}

// The first list that names a port holds: also a target port of the first kind can change its names.
TEST_F(CapabilityTest, TargetPortsCanDoLess)
{
    for (uint16_t kind : {0xF100, 0xE100})
        port(kind).changeSetting("driver-type", "22");
    startInventory();
    EXPECT_THAT(all(port(0xF100)),
                testing::ElementsAreArray(list(FC + "3-4=0 7-17=0 23=0 29-31=0 102-104=1 108=1 113=1")));
    EXPECT_EQ(one(port(0xE100), FEATURE_CHANGEWWN), 1);
    EXPECT_EQ(one(port(0xE100), FEATURE_COMSTAR), 1);
}

TEST_F(CapabilityTest, APortThatTellsNoIdsHasTheExceptionsOfItsKind)
{
    startLocalAdapters();
    inventory.ClearFeatureList();
    sim::injectFault({.board = port(0xE100)->board, .call = "KDL_ReadPciCfg", .times = 0, .result = KDL_FAILED});
    EXPECT_EQ(one(port(0xE100), FEATURE_BEACON), 0);
}

// Three capabilities are the adapter's own to tell. Firmware that does not know a command refuses it in its own way.
TEST_F(CapabilityTest, OnlyARefusalThatLastsIsANo)
{
    const struct {
        uint32_t tag;
        int command;
    } QUESTIONS[] = {
        {FEATURE_DYNAMIC_DPORT_SUPPORTED, 0xC27}, {FEATURE_TRUNKING_SUPPORTED, 0x95}, {FEATURE_NVMEBOOTFROMSAN, 0x1BF}};
    const struct {
        int32_t result;
        uint32_t status;
        int64_t expected;
    } SILENCES[] = {{KDL_OVERHEATED, 0xFA, -231}, {0xFD, 0xFD, -150}, {0xFE, 0xFE, -254}, {KDL_FAILED, 0, -148}};
    const sim::Port& port = this->port(0xF400);
    startInventory();
    const Values whole = all(port);
    for (const auto& question : QUESTIONS) {
        SCOPED_TRACE(question.tag);
        const auto failing = [&](uint32_t times, int32_t result, uint32_t status) {
            return sim::injectFault({.board = port->board,
                                     .command = question.command,
                                     .times = times,
                                     .result = result,
                                     .status = status,
                                     .responseStatus = 1});
        };
        startLocalAdapters();
        for (const auto& silence : SILENCES) {
            const int fault = failing(0, silence.result, silence.status);
            EXPECT_EQ(one(port, question.tag), silence.expected);
            bool has = true;
            EXPECT_EQ(checkFeature(wwpnOf(port), question.tag, has), RM_STATUS(-silence.expected));
            EXPECT_FALSE(has || hasFeature(wwpnOf(port), question.tag) || lacksFeature(wwpnOf(port), question.tag));
            EXPECT_EQ(all(port)[question.tag], 0);
            sim::removeFault(fault);
        }
        EXPECT_EQ(all(port)[question.tag], whole[question.tag]);

        startLocalAdapters();
        failing(2, KDL_MAILBOX_FAILED, 1);
        EXPECT_EQ(one(port, question.tag), whole[question.tag]);
        startLocalAdapters();
        failing(3, KDL_MAILBOX_FAILED, 1);
        EXPECT_EQ(one(port, question.tag), 0);
        EXPECT_EQ(one(port, question.tag), 0) << "it has said so";
    }
}

TEST_F(CapabilityTest, NothingIsRememberedThatRestsOnUnknownIds)
{
    const sim::Port& blade = port(0xF100);
    port(0xF100)->subsystemId = 0xF13C;
    startLocalAdapters();
    inventory.ClearFeatureList();
    const int fault =
        sim::injectFault({.board = blade->board, .call = "KDL_ReadPciCfg", .times = 0, .result = KDL_FAILED});
    EXPECT_EQ(one(blade, FEATURE_BLADE), -148);
    EXPECT_EQ(one(blade, FEATURE_RESET), 1);
    EXPECT_EQ(all(blade)[FEATURE_BLADE], 0);
    sim::removeFault(fault);
    EXPECT_EQ(one(blade, FEATURE_BLADE), 1);
}

TEST_F(CapabilityTest, HostAndModelAnswerSomeAlone)
{
    startInventory();
    const sim::Port& port = this->port(0xE200);
    EXPECT_EQ(one(port, FEATURE_OS_SUPPORT_SRIOV), 1);
    EXPECT_EQ(one(port, FEATURE_SECURE_MGMT), 0);
    EXPECT_EQ(one(port, FEATURE_READ_ONLY_ROOT), IsReadOnlyFS());
    EXPECT_EQ(one(port, FEATURE_DIREZOV_CNA), 0);
    EXPECT_EQ(one(this->port(0xE260), FEATURE_DIREZOV_CNA), 1);
}

TEST_F(CapabilityTest, BadQuestionsAreRefused)
{
    startInventory();
    const HBA_NAME name = wwpnOf(port(0xF100)), stranger{{0x10, 1, 2, 3, 4, 5, 6, 7}};
    uint8_t values[11] = {};
    values[10] = 42;
    uint32_t value = 0;
    EXPECT_EQ(inventory.GetHbaFeature(name, FEATURE_RESET, nullptr), 186u);
    EXPECT_EQ(inventory.GetHbaFeature(name, 512, &value), 4u);
    EXPECT_EQ(inventory.GetHbaFeature(stranger, FEATURE_RESET, &value), 190u);
    EXPECT_EQ(inventory.GetHbaFeatureList(name, 10, nullptr), 186u);
    EXPECT_EQ(inventory.GetHbaFeatureList(name, 513, values), 4u);
    EXPECT_EQ(inventory.GetHbaFeatureList(stranger, 10, values), 190u);
    EXPECT_EQ(inventory.GetHbaFeatureList(name, 10, values), 0u);
    EXPECT_EQ(values[9], 1);
    EXPECT_EQ(values[10], 42);
    inventory.ClearFeatureList();  // and with it the model of converged adapters
    EXPECT_EQ(inventory.GetHbaFeature(stranger, FEATURE_RESET, &value), 1u);

    EXPECT_STREQ(CRizFeatureList::ConvertTagToString(468), "nvmebootfromsan");
    EXPECT_STREQ(CRizFeatureList::ConvertTagToString(33), "notfound");
    EXPECT_STREQ(CRizFeatureList::ConvertTagToString(100000), "notfound");
}
