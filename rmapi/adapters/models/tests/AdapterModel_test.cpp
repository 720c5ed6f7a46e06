// CTest runs this file on a simulated host.
#include "rmapi/adapters/models/AdapterModel.h"

#include <cstring>

#include "MakerIds.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/boards/Families.h"
#include "simulation/testing/AdapterTest.h"

namespace {

constexpr uint32_t MAKER = RIZ_PCI_VENDOR_ID;
constexpr uint32_t CNA = CNA_PCI_VENDOR_ID;  // the vendor of converged adapters
constexpr uint32_t UNKNOWN = 0x1234;         // a subsystem id that no table contains
constexpr uint8_t FOUND = 0, NOT_FOUND = 1;

// Creates the argument of GetAdapterModelAndDesc(): the PCI ids of an adapter, and the sizes of the texts that the
// function must fill.
AdapterModelDesc makeQuery(uint32_t device, uint32_t vendor, uint32_t subDevice, uint32_t subVendor)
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

TEST_F(AdapterModelTest, FindsModelOfEachSimulatedAdapter)
{
    // InitDiagEnv() fills the list of adapters, which GetAdapterFamily() below needs.
    InitDiagEnv(adapters);
    for (int i = 0; i < simulatedAdapters().portCount(); ++i) {
        sim::Port& port = simulatedAdapters().port(i);
        SCOPED_TRACE(port->model);
        AdapterModelDesc desc = makeQuery(port->deviceId, port->vendorId, port->subsystemId, port->subsystemVendorId);
        if (GetAdapterModelAndDesc(&desc) == FOUND) {
            EXPECT_STREQ(desc.model, port->model);
            EXPECT_STREQ(desc.modelDesc, port->modelDescription);
            continue;
        }
        // GetAdapterModelAndDesc() has no texts for old families. They have only a short name.
        char name[16];
        EXPECT_EQ(GetAdapterType(GetAdapterFamily(port->board), name), RM_STATUS_OK);
        EXPECT_STREQ(name, port->model);
    }
}

TEST(AdapterModel, FindsMostSpecificTexts)
{
    // If the subsystem ids are unknown, the texts describe only the PCI function (such as NIC) or the family. The
    // arguments of makeQuery() are the device, the vendor, the subsystem and its vendor. CNA is the vendor id of
    // converged adapters.
    struct Case {
        AdapterModelDesc ids;
        const char* model;
        const char* familyDesc;
        const char* baseModel;
    };
    const Case CASES[] = {
        // Converged adapters
        {makeQuery(0x0714, CNA, 0xE722, MAKER), "KZ10102", "Dovove Cobalink Brondel Series, FCoE Initiator", "KZ10100"},
        {makeQuery(0x0710, CNA, 0xE743, MAKER), "KZ10102-T", "Dovove Cobalink Brondel Series, NIC/TOE", "KZ10100"},
        {makeQuery(0x0702, CNA, 0x1749, OEM_VENDOR_ZJ), "KZ10002-J",
         "Dovove Cobalink Drussel Series, iSCSI Initiator, Port x", "KZ10000"},
        // Brondel adapters have the vendor id CNA. With another vendor id, the subsystem ids are ignored.
        {makeQuery(0x0714, MAKER, 0xE722, MAKER), "KZ10100", "Dovove Cobalink Brondel Series, FCoE Initiator, Port x",
         "KZ10100"},
        // A device id with only general texts, and unknown subsystem ids
        {makeQuery(0x0713, CNA, 0xE722, MAKER), "KZ10100", "Dovove Cobalink Brondel Series", "KZ10100"},
        {makeQuery(0x0724, MAKER, UNKNOWN, MAKER), "KZ10200", "Dovove Cobalink Morvane Series, FCoE Initiator, Port x",
         "KZ10200"},
        {makeQuery(0x072C, MAKER, UNKNOWN, MAKER), "KZ10200", "Dovove Cobalink Morvane Series", "KZ10200"},
        {makeQuery(0x0700, CNA, UNKNOWN, MAKER), "KZ10000", "Dovove Cobalink Drussel Series, NIC, Port x", "KZ10000"},

        // Direzov G5, and converged adapters of the same family
        {makeQuery(0xE200, MAKER, 0xE211, MAKER), "KZ16000-B8", "Direzov: Ferrant Fibre Channel Adapter, Port x",
         "KZ16000"},
        // The subsystem id 0x1208 is known only for OEM_VENDOR_3.
        {makeQuery(0xE200, MAKER, 0x1208, OEM_VENDOR_3), "KZ16000-B16",
         "Direzov: Ferrant Fibre Channel Adapter, Port x", "KZ16000"},
        {makeQuery(0xE200, MAKER, 0x1208, OEM_VENDOR_4), "KZ16000", "Direzov: Ferrant Fibre Channel Adapter, Port x",
         "KZ16000"},
        {makeQuery(0xE220, MAKER, UNKNOWN, MAKER), "KZ16000", "Direzov: Cobalink Network Adapter, Port x", "KZ16000"},
        // An unknown FCoE adapter gets the general texts of the family, which are for Fibre Channel adapters.
        {makeQuery(0xE260, MAKER, UNKNOWN, MAKER), "KZ16000", "Direzov: Ferrant Fibre Channel Adapter, Port x",
         "KZ16000"},
        {makeQuery(0xE260, MAKER, 0x0434, OEM_VENDOR_2), "KZ16100-B", "Direzov: Cobalink FCoE Adapter, Port x",
         "KZ16100"},

        // Adapters that belong to two families, such as Direzov and Direzov G6. The newer family determines the texts.
        {makeQuery(0xE300, MAKER, 0xE374, MAKER), "KZ32000-B", "Direzov G6: Ferrant Fibre Channel Adapter", "KZ32000"},
        {makeQuery(0xE300, MAKER, UNKNOWN, MAKER), "KZ32000", "Direzov G6: Ferrant Fibre Channel Adapter", "KZ32000"},
        {makeQuery(0xF500, MAKER, UNKNOWN, MAKER), "KZ64002", "Dovove KZ64002 64Gb 2-port PCIe Fibre Channel Adapter",
         "KZ64002"},
        {makeQuery(0xF400, MAKER, UNKNOWN, MAKER), "KZ35000", "Zevude: Ferrant Fibre Channel Adapter", "KZ35000"},
        // A subsystem id that is larger than 16 bits. Its lower 16 bits must not be taken for the id of the KZ35002.
        {makeQuery(0xF400, MAKER, 0x1F400, MAKER), "KZ35000", "Zevude: Ferrant Fibre Channel Adapter", "KZ35000"},
    };
    for (const Case& row : CASES) {
        SCOPED_TRACE(testing::Message() << "device " << std::hex << row.ids.deviceId << ", subsystem "
                                        << row.ids.subVendorId << "/" << row.ids.subDeviceId);
        AdapterModelDesc desc = row.ids;
        ASSERT_EQ(GetAdapterModelAndDesc(&desc), FOUND);
        EXPECT_STREQ(desc.model, row.model);
        EXPECT_STREQ(desc.familyDesc, row.familyDesc);
        EXPECT_STREQ(desc.baseModel, row.baseModel);
        EXPECT_STRNE(desc.modelDesc, "");
    }
}

TEST(AdapterModel, ReturnsShortFamilyNameAsModelOfPellixAdapters)
{
    // GetAdapterType() finds the short name of a family, and GetAdapterModelAndDesc() the model of an adapter. For all
    // Pellix adapters, both return the same text.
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
        SCOPED_TRACE(testing::Message() << "family " << std::hex << row.family << ", subsystem " << row.subDevice);
        AdapterModelDesc desc = makeQuery(row.device, MAKER, row.subDevice, row.subVendor);
        char name[16];
        EXPECT_EQ(GetAdapterType(row.family, name), RM_STATUS_OK);
        EXPECT_EQ(GetAdapterModelAndDesc(&desc), FOUND);
        EXPECT_STREQ(desc.model, name);
    }
}

TEST(AdapterModel, FindsPellixModelByNumberOfPorts)
{
    // Adapters with one port and with two ports can have the same PCI ids. In the last row, both also have the same
    // model name.
    struct Case {
        uint32_t device, subDevice;
        const char *modelWithOnePort, *modelWithTwoPorts;
    };
    constexpr Case CASES[] = {
        {0xF100, 0xF100, "KZ8000", "KZ8002"},
        {0xF015, 0xF015, "KZ8015", "KZ8015-D"},
        {0xF100, UNKNOWN, "KZ8000", "KZ8002"},
        {0xF104, 0xF104, "KZ8004", "KZ8004"},
    };
    for (const Case& row : CASES) {
        for (const bool hasTwoPorts : {false, true}) {
            SCOPED_TRACE(hasTwoPorts ? row.modelWithTwoPorts : row.modelWithOnePort);
            AdapterModelDesc desc = makeQuery(row.device, MAKER, row.subDevice, MAKER);
            desc.dualPort = hasTwoPorts ? 7 : 0;  // any value except for 0 means two ports
            EXPECT_EQ(GetAdapterModelAndDesc(&desc), FOUND);
            EXPECT_STREQ(desc.model, hasTwoPorts ? row.modelWithTwoPorts : row.modelWithOnePort);
        }
    }
}

TEST(AdapterModel, DoesNotChangeInvalidRecord)
{
    // Each row is a valid record in which one field has an invalid value.
    const AdapterModelDesc valid = makeQuery(0xF400, MAKER, 0xF400, MAKER);
    const auto changeField = [&](uint32_t AdapterModelDesc::*field, uint32_t value) {
        AdapterModelDesc desc = valid;
        desc.*field = value;
        return desc;
    };
    constexpr uint32_t TOO_SMALL = 255;  // each text needs 256 bytes
    const struct {
        const char* invalidField;
        AdapterModelDesc record;
    } CASES[] = {
        {"modelSize", changeField(&AdapterModelDesc::modelSize, TOO_SMALL)},
        {"familyDescSize", changeField(&AdapterModelDesc::familyDescSize, TOO_SMALL)},
        {"modelDescSize", changeField(&AdapterModelDesc::modelDescSize, TOO_SMALL)},
        {"baseModelSize", changeField(&AdapterModelDesc::baseModelSize, TOO_SMALL)},
        {"deviceId", changeField(&AdapterModelDesc::deviceId, 0)},
        {"vendorId", changeField(&AdapterModelDesc::vendorId, 0)},
        {"subDeviceId", changeField(&AdapterModelDesc::subDeviceId, 0)},
        {"subVendorId", changeField(&AdapterModelDesc::subVendorId, 0)},
        {"deviceId of an old family, which has no texts", changeField(&AdapterModelDesc::deviceId, 0xF900)},
        {"deviceId that is larger than a PCI id", changeField(&AdapterModelDesc::deviceId, 0x1F400)},
    };
    for (const auto& row : CASES) {
        SCOPED_TRACE(row.invalidField);
        AdapterModelDesc desc = row.record;
        EXPECT_EQ(GetAdapterModelAndDesc(&desc), NOT_FOUND);
        EXPECT_EQ(memcmp(&desc, &row.record, sizeof desc), 0) << "the record must not change";
    }

    // A size that is larger than necessary is valid.
    AdapterModelDesc large = changeField(&AdapterModelDesc::modelSize, 70000);
    EXPECT_EQ(GetAdapterModelAndDesc(&large), FOUND);
    EXPECT_STREQ(large.model, "KZ35002");
}
