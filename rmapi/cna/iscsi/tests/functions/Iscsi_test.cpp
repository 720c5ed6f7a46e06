#include "rmapi/cna/iscsi/Iscsi.h"

#include "common/Log.h"
#include "rmapi/adapters/boards/BoardMap.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/iscsi/IscsiLookups.h"
#include "simulation/testing/MalOperations.h"
#include "simulation/testing/TestFolder.h"

using testing::HasSubstr;

namespace {

constexpr HBA_NAME FUNCTION = {{2, 0xD0, 0xF0, 0x51, 0, 0x13}}, OTHER = {{0x10}};

struct Model {
    RM_STATUS lookup = 0;
    int32_t physical, initiator;
} model;

class IscsiCalls : public MalOperations {
protected:
    IscsiCalls()
    {
        model = {0, tag(converged::ISCSI), tag(converged::INITIATOR)};
        LogFp = fopen(folder.path("log").c_str(), "w");
        Options.traceFlags = TRACE_ISCSI_NIC;
    }
    ~IscsiCalls() override { fclose(std::exchange(LogFp, nullptr)); }

    TestFolder folder;
};

}  // namespace

bool hasFeature(const HBA_NAME& port, uint32_t tag)
{
    return port == FUNCTION && tag == 401;
}
RM_STATUS RizGetCNATags(HBA_NAME, uint32_t*, uint32_t* physical, uint32_t* logical, uint32_t*)
{
    *physical = uint32_t(model.physical);
    *logical = uint32_t(model.initiator);
    return model.lookup;
}
RM_STATUS GetAllLocalHBAInstances(uint32_t* count, uint32_t* boards)
{
    if (model.lookup || std::exchange(*count, 2) < 2)
        return model.lookup ? model.lookup : 7;
    boards[0] = 0;
    boards[1] = 256;
    return 0;
}
int RizGetWwpn(int board, HBA_NAME* port)
{
    *port = board ? FUNCTION : OTHER;
    return 0;
}

TEST_F(IscsiCalls, Limits)
{
    service.at(converged::INITIATOR).setNumber("iSCSIQoS/MaxBytesPerSecond", 0x10002);
    CRM_iSCSI_QoS qos{};
    ASSERT_EQ(CRM_iSCSI_GetQoS(FUNCTION, &qos), 0u);
    EXPECT_THAT((std::bit_cast<std::array<uint16_t, 6>>(qos)), testing::ElementsAre(1, 2, 7, 95, 2, 40000));
    EXPECT_THAT(folder.read("log"),
                HasSubstr("\nCRM_iSCSI_GetQoS(): Current QoS Information\n\n  MaxBytesPerSecond  = 2\n"));

    EXPECT_EQ(CRM_iSCSI_GetQoS(OTHER, &qos), 106u);
    for (const auto& [lookup, status] : {std::pair{2u, 106u}, {6u, 106u}, {1u, 1u}}) {
        model.lookup = lookup;
        EXPECT_EQ(CRM_iSCSI_GetQoS(FUNCTION, &qos), status);
    }
}

TEST_F(IscsiCalls, ProductDataNeedsTheFunctionsTags)
{
    std::vector<uint8_t> data(2048, 0x55);
    uint32_t length = 2048;
    ASSERT_EQ(CRM_NIC_iSCSI_GetVPD(FUNCTION, data.data(), &length), 0u);
    EXPECT_EQ((std::array{data[0], data[length - 1], data.back()}), (std::array<uint8_t, 3>{0x82, 0x78, 0}));

    model.lookup = 1;
    length = 2048;
    EXPECT_EQ(CRM_NIC_iSCSI_GetVPD(FUNCTION, data.data(), &length), 106u);
    EXPECT_THAT(folder.read("log"), HasSubstr("RizGetCNATags returned error 0x00000001.\n"));
}

TEST_F(IscsiCalls, WhatThisHostDoesNotSupport)
{
    Options.traceFlags = ~uint32_t{TRACE_ISCSI_NIC};
    const _RM_ISCSI_SESSION_ID session{};
    EXPECT_EQ(CRM_iSCSI_SetBootSession(OTHER, "iqn.x", &session, 1), 106u);
    EXPECT_EQ(CRM_iSCSI_SetBootSession(FUNCTION, "iqn.x", &session, 1), 2u);
    EXPECT_EQ(CRM_iSCSI_GetLunProperties(FUNCTION, "iqn.x", 0, nullptr), 2u);
    EXPECT_EQ(folder.read("log"), "");

    uint32_t qualifier = 9;
    EXPECT_EQ(iSCSI_generateISIDQualifier("iqn.x", &qualifier), 0u);
    EXPECT_EQ(qualifier, 0u);
    model.lookup = 192;
    EXPECT_EQ(iSCSI_generateISIDQualifier("iqn.x", &qualifier), 192u);
}

TEST(IscsiTexts, NamesAndLuns)
{
    for (const auto& [name, status] : {std::pair<std::string, RM_STATUS>{"iqn.2001-04.COM:a", 0},
                                       {"", 0},
                                       {"a b", 1},
                                       {"a_b", 1},
                                       {std::string(222, 'a') + "_", 1},
                                       {std::string(223, 'a') + "_", 0}})
        EXPECT_EQ(iSCSI_validate_InitName(name.c_str()), status) << name;
    EXPECT_EQ(iSCSI_validate_InitName(nullptr), 186u);
    for (const auto& [text, lun] : {std::pair{"0000000000000100", 1u},
                                    {"0000000000004101", 321u},
                                    {"00000000000002C1", 258u},
                                    {"000000000000100", 0u},
                                    {nullptr, 0u}})
        EXPECT_EQ(iSCSI_LunStrToLunNum(text), lun);
}
