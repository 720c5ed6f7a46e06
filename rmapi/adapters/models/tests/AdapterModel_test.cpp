// run: simhost
#include "rmapi/adapters/models/AdapterModel.h"

#include <cstring>

#include "MakerIds.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "simulation/testing/AdapterTest.h"

namespace {

constexpr uint32_t MAKER = RIZ_PCI_VENDOR_ID;
constexpr uint32_t CNA = CNA_PCI_VENDOR_ID;
constexpr uint32_t UNKNOWN = 0x1234;

AdapterModelDesc ask(uint32_t device, uint32_t vendor, uint32_t subDevice, uint32_t subVendor)
{
    return {.deviceId = device,
            .vendorId = vendor,
            .subDeviceId = subDevice,
            .subVendorId = subVendor,
            .modelSize = 256,
            .familyDescSize = 256,
            .modelDescSize = 256,
            .baseModelSize = 256};
}

}  // namespace

class AdapterModelTest : public AdapterTest {};

// Families without a table are known by their short name only.
TEST_F(AdapterModelTest, EachSimulatedAdapterGoesByItsOwnName)
{
    InitDiagEnv(adapters);
    for (int i = 0; i < store().portCount(); ++i) {
        sim::Port& port = store().port(i);
        AdapterModelDesc desc = ask(port->deviceId, port->vendorId, port->subsystemId, port->subsystemVendorId);
        if (GetAdapterModelAndDesc(&desc) == 0) {
            EXPECT_STREQ(desc.model, port->model);
            EXPECT_STREQ(desc.modelDesc, port->modelDescription);
            continue;
        }
        char name[16];
        EXPECT_EQ(GetAdapterType(GetAdapterFamily(port->board), name), 0) << port->model;
        EXPECT_STREQ(name, port->model);
    }
}

TEST(AdapterModel, TheFirstRowThatFitsDecides)
{
    struct Case {
        AdapterModelDesc ids;
        const char* model;
        const char* familyDesc;
        const char* baseModel;
    };
    const Case CASES[] = {
        // Converged adapters: the board, else the function, else the family.
        {ask(0x0714, CNA, 0xE722, MAKER), "KZ10102", "Dovove Cobalink Brondel Series, FCoE Initiator", "KZ10100"},
        {ask(0x0710, CNA, 0xE743, MAKER), "KZ10102-T", "Dovove Cobalink Brondel Series, NIC/TOE", "KZ10100"},
        {ask(0x0714, MAKER, 0xE722, MAKER), "KZ10100", "Dovove Cobalink Brondel Series, FCoE Initiator, Port x",
         "KZ10100"},
        {ask(0x0713, CNA, 0xE722, MAKER), "KZ10100", "Dovove Cobalink Brondel Series", "KZ10100"},
        {ask(0x0724, MAKER, UNKNOWN, MAKER), "KZ10200", "Dovove Cobalink Morvane Series, FCoE Initiator, Port x",
         "KZ10200"},
        {ask(0x072C, MAKER, UNKNOWN, MAKER), "KZ10200", "Dovove Cobalink Morvane Series", "KZ10200"},
        {ask(0x0702, CNA, 0x1749, OEM_VENDOR_ZJ), "KZ10002-J",
         "Dovove Cobalink Drussel Series, iSCSI Initiator, Port x", "KZ10000"},
        {ask(0x0700, CNA, UNKNOWN, MAKER), "KZ10000", "Dovove Cobalink Drussel Series, NIC, Port x", "KZ10000"},

        {ask(0xE200, MAKER, 0xE211, MAKER), "KZ16000-B8", "Direzov: Ferrant Fibre Channel Adapter, Port x", "KZ16000"},
        {ask(0xE200, MAKER, 0x1208, OEM_VENDOR_3), "KZ16000-B16", "Direzov: Ferrant Fibre Channel Adapter, Port x",
         "KZ16000"},
        {ask(0xE200, MAKER, 0x1208, OEM_VENDOR_4), "KZ16000", "Direzov: Ferrant Fibre Channel Adapter, Port x",
         "KZ16000"},
        {ask(0xE220, MAKER, UNKNOWN, MAKER), "KZ16000", "Direzov: Cobalink Network Adapter, Port x", "KZ16000"},
        {ask(0xE260, MAKER, UNKNOWN, MAKER), "KZ16000", "Direzov: Ferrant Fibre Channel Adapter, Port x", "KZ16000"},
        {ask(0xE260, MAKER, 0x0434, OEM_VENDOR_2), "KZ16100-B", "Direzov: Cobalink FCoE Adapter, Port x", "KZ16100"},

        // Of two families that accept them, the younger one.
        {ask(0xE300, MAKER, 0xE374, MAKER), "KZ32000-B", "Direzov G6: Ferrant Fibre Channel Adapter", "KZ32000"},
        {ask(0xE300, MAKER, UNKNOWN, MAKER), "KZ32000", "Direzov G6: Ferrant Fibre Channel Adapter", "KZ32000"},
        {ask(0xF500, MAKER, UNKNOWN, MAKER), "KZ64002", "Dovove KZ64002 64Gb 2-port PCIe Fibre Channel Adapter",
         "KZ64002"},
        {ask(0xF400, MAKER, UNKNOWN, MAKER), "KZ35000", "Zevude: Ferrant Fibre Channel Adapter", "KZ35000"},
        {ask(0xF400, MAKER, 0x1F400, MAKER), "KZ35000", "Zevude: Ferrant Fibre Channel Adapter", "KZ35000"},
    };
    for (const Case& row : CASES) {
        AdapterModelDesc desc = row.ids;
        ASSERT_EQ(GetAdapterModelAndDesc(&desc), 0);
        EXPECT_STREQ(desc.model, row.model);
        EXPECT_STREQ(desc.familyDesc, row.familyDesc) << row.model;
        EXPECT_STREQ(desc.baseModel, row.baseModel) << row.model;
        EXPECT_STRNE(desc.modelDesc, "") << row.model;
    }
}

TEST(AdapterModel, PellixBoardsGoByTheShortNamesOfTheirFamilies)
{
    struct Case {
        uint32_t family, device, subVendor, subDevice;
    };
    constexpr Case CASES[] = {
        {0xF100, 0xF100, MAKER, 0xF100},         {0xF100, 0xF100, MAKER, UNKNOWN},
        {0xF10A, 0xF100, OEM_VENDOR_ZJ, 0x3252}, {0xF10B, 0xF100, MAKER, 0xF13C},
        {0xF10B, 0xF100, OEM_VENDOR_4, 0x3053},  {0x338F, 0xF100, OEM_VENDOR_ZJ, 0x338F},
        {0xF011, 0xF011, MAKER, 0xF011},         {0xF015, 0xF015, MAKER, 0xF015},
        {0xF104, 0xF104, MAKER, 0xF104},         {0xF111, 0xF111, MAKER, 0xF111},
        {0xF112, 0xF112, MAKER, 0xF112},         {0xF180, 0xF180, MAKER, 0xF180},
        {0xFC40, 0xFC40, MAKER, 0xFC40},
    };
    for (const Case& row : CASES) {
        AdapterModelDesc desc = ask(row.device, MAKER, row.subDevice, row.subVendor);
        char name[16];
        EXPECT_EQ(GetAdapterType(row.family, name), 0);
        EXPECT_EQ(GetAdapterModelAndDesc(&desc), 0);
        EXPECT_STREQ(desc.model, name) << std::hex << row.family;
    }
}

TEST(AdapterModel, TwoPortsMakeAnotherPellixModel)
{
    struct Case {
        uint32_t device, subDevice;
        const char *onePort, *twoPorts;
    };
    constexpr Case CASES[] = {
        {0xF100, 0xF100, "KZ8000", "KZ8002"},
        {0xF015, 0xF015, "KZ8015", "KZ8015-D"},
        {0xF100, UNKNOWN, "KZ8000", "KZ8002"},
        {0xF104, 0xF104, "KZ8004", "KZ8004"},
    };
    for (const Case& row : CASES) {
        for (const bool twoPorts : {false, true}) {
            AdapterModelDesc desc = ask(row.device, MAKER, row.subDevice, MAKER);
            desc.dualPort = twoPorts ? 7 : 0;
            EXPECT_EQ(GetAdapterModelAndDesc(&desc), 0);
            EXPECT_STREQ(desc.model, twoPorts ? row.twoPorts : row.onePort);
        }
    }
}

TEST(AdapterModel, WhatIsRefusedStaysUntouched)
{
    const AdapterModelDesc good = ask(0xF400, MAKER, 0xF400, MAKER);
    const auto changed = [&](uint32_t AdapterModelDesc::*field, uint32_t value) {
        AdapterModelDesc desc = good;
        desc.*field = value;
        return desc;
    };
    const AdapterModelDesc CASES[] = {
        changed(&AdapterModelDesc::modelSize, 255),     changed(&AdapterModelDesc::familyDescSize, 255),
        changed(&AdapterModelDesc::modelDescSize, 255), changed(&AdapterModelDesc::baseModelSize, 255),
        changed(&AdapterModelDesc::deviceId, 0),        changed(&AdapterModelDesc::vendorId, 0),
        changed(&AdapterModelDesc::subDeviceId, 0),     changed(&AdapterModelDesc::subVendorId, 0),
        changed(&AdapterModelDesc::deviceId, 0xF900),   // a family without a table
        changed(&AdapterModelDesc::deviceId, 0x1F400),  // not a PCI id
    };
    for (const AdapterModelDesc& refused : CASES) {
        AdapterModelDesc desc = refused;
        EXPECT_EQ(GetAdapterModelAndDesc(&desc), 1) << &refused - CASES;
        EXPECT_EQ(memcmp(&desc, &refused, sizeof desc), 0) << &refused - CASES;
    }

    AdapterModelDesc roomy = changed(&AdapterModelDesc::modelSize, 70000);
    EXPECT_EQ(GetAdapterModelAndDesc(&roomy), 0);
    EXPECT_STREQ(roomy.model, "KZ35002");
}
