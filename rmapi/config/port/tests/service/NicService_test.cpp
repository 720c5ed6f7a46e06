#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <utility>
#include <vector>

#include "RmAttributes.h"
#include "rmapi/adapters/inventory/Capabilities.h"
#include "rmapi/cna/mal/MalNic.h"
#include "rmapi/cna/mal/MalPhy.h"
#include "rmapi/config/port/NicSettings.h"

namespace {

constexpr int32_t FUNCTION = 22, PORT = 6;
constexpr HBA_NAME NIC = {{0, 0x11, 0x22, 0x33, 0x44, 0x55}};

// A NIC function as the model and the service know it, and what was written to it.
struct Function {
    RM_STATUS lookup = 0, refresh = 0;
    uint32_t isNic = 1, isMorvane = 1;
    uint32_t pciFunction = 0;
    MAL_NicPhysicalProperties properties = {
        .boot = {.NetworkBootMethod = "PXE"}, .MaxBitsPerSecond = 500, .SRIOVState = MAL_ENABLED};
    std::vector<MAL_MacAddress> virtualFunctions = {{{1, 1}}, {{2, 2}}, {{3, 3, 3, 3, 3, 3}}, {{4}}};
    MalVfProperties virtualFunction = {77, 1, "UP", 0, 2500, 9};

    std::string written;
    RM_STATUS write(const std::string& what)
    {
        written += what;
        return 0;
    }
} function;

std::string settings(int bits, int sriov, int vepa)
{
    return "bits " + std::to_string(bits) + ", SR-IOV " + std::to_string(sriov) + ", VEPA " + std::to_string(vepa);
}

class NicService : public testing::Test {
protected:
    NicService() { function = {}; }

    static std::string written() { return std::exchange(function.written, ""); }  // since it was last asked
};

}  // namespace

// ---- What lies below the settings

RM_STATUS _IntGetHBAFeature(HBA_NAME, uint32_t tag, uint32_t* value)
{
    *value = tag == FEATURE_CNA_NIC ? function.isNic : function.isMorvane;
    return tag == FEATURE_REFRESH_ATTRS ? function.refresh : 0;
}
RM_STATUS RizGetCNATags(HBA_NAME, uint32_t*, uint32_t* physical, uint32_t*, uint32_t*)
{
    *physical = FUNCTION;
    return function.lookup;
}
RM_STATUS RizGetCNAPortDiscoConfigTags(HBA_NAME, uint32_t*, uint32_t* configuration)
{
    *configuration = PORT;
    return function.lookup;
}
RM_STATUS RizGetCNAAttrInt32(HBA_NAME, uint32_t tag, uint32_t* value)
{
    *value = tag == PciFunctionNumber ? function.pciFunction : 1;
    return function.lookup;
}
int RizIsRunningInVM()
{
    return 0;
}
RM_STATUS MAL_GetNicPhysicalProperties(int32_t tag, MAL_NicPhysicalProperties* properties)
{
    *properties = function.properties;
    return tag == FUNCTION ? 0 : 114;
}
RM_STATUS MAL_SetNicPhysicalProperties(int32_t tag, const MAL_NicPhysicalSettings* change)
{
    const bool keepsAddress = std::string_view("\0\0\0\0\0\0", 6) == std::string_view((char*)change->MACAddress, 6);
    if (tag != FUNCTION || !keepsAddress)
        return 114;
    return function.write(settings(change->MaxBitsPerSecond, change->SRIOVState, change->VEPAState));
}
RM_STATUS MAL_SetNetbootParams(int32_t tag, const char* method, int enable)
{
    return tag == FUNCTION ? function.write(std::string(enable ? "on " : "off ") + (method ? method : "-")) : 114;
}
RM_STATUS MAL_EnumNIC_SRIOV_VFs(int32_t, MalSriovVfList* list)
{
    const auto count = static_cast<uint32_t>(function.virtualFunctions.size());
    if (std::exchange(list->count, count) < count)
        return RM_STATUS_ERROR_MORE_DATA;
    std::copy_n(function.virtualFunctions.begin(), count, list->entries);
    return 0;
}
RM_STATUS MAL_GetNIC_SRIOV_VFProps(int32_t, HBA_NAME, MalVfProperties* properties)
{
    *properties = function.virtualFunction;
    return 0;
}
RM_STATUS MAL_10GBaseT_SetCableNVP(int32_t tag, int nvp)
{
    return tag == PORT ? function.write("NVP " + std::to_string(nvp)) : 114;
}

// ---- Tests

TEST_F(NicService, NetworkBootIsWrittenWhenItChanges)
{
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 0), 0u);
    EXPECT_EQ(CRM_NIC_SetNetbootParams(NIC, 0, "iSCSI"), 0u);
    EXPECT_EQ(written(), "");
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 1), 0u);
    EXPECT_EQ(written(), "on PXE");

    function.properties.boot.NetworkBootState = MAL_ENABLED;
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 1), 0u);
    EXPECT_EQ(written(), "");
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 0), 0u);
    EXPECT_EQ(written(), "off -");
    EXPECT_EQ(CRM_NIC_SetNetbootParams(NIC, 1, "iSCSI"), 0u);  // the method may be another
    EXPECT_EQ(written(), "on iSCSI");

    function.properties.boot.NetworkBootState = MAL_STATE_UNKNOWN;
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 1), 119u);
    EXPECT_EQ(CRM_NIC_SetNetbootParams(NIC, 1, "iSCSI"), 119u);
    function.refresh = 190;
    EXPECT_EQ(CRM_NIC_SetBootEnabled(NIC, 1), 1u);
    EXPECT_EQ(written(), "");
}

TEST_F(NicService, OnlyTheFirstFunctionsBoot)
{
    uint8_t enabled = 0;
    EXPECT_EQ(CRM_NIC_isBootEnabled(NIC, &enabled), 0u);
    EXPECT_EQ(enabled, 1);
    function.pciFunction = 2;
    EXPECT_EQ(CRM_NIC_isBootEnabled(NIC, &enabled), 0u);
    EXPECT_EQ(enabled, 0);
}

TEST_F(NicService, TheBandwidthHasLimits)
{
    constexpr struct {
        uint16_t version, bandwidth;
        RM_STATUS status;
    } CASES[] = {{1, 9, 107}, {1, 10, 0}, {1, 1000, 0}, {1, 1001, 107}, {2, 100, 2}};
    for (const auto& row : CASES) {
        const RM_NicQoS qos = {row.version, 0, row.bandwidth};
        EXPECT_EQ(CRM_NIC_SetQoS(NIC, &qos), row.status) << row.bandwidth;
        EXPECT_EQ(written(), row.status ? "" : settings(row.bandwidth, -1, -1));
    }
    RM_NicQoS qos{};
    EXPECT_EQ(CRM_NIC_GetQoS(NIC, &qos), 0u);
    EXPECT_EQ(qos.version, 1);
    EXPECT_EQ(qos.MaxBitsPerSecond, 500);
}

TEST_F(NicService, VepaNeedsSriov)
{
    struct Case {
        int32_t sriov, vepa;
        RM_STATUS setSriov, setVepa;
    };
    constexpr Case CASES[] = {
        {MAL_ENABLED, MAL_DISABLED, 0, 0},
        {MAL_ENABLED, MAL_STATE_UNKNOWN, 0, 251},
        {MAL_DISABLED, MAL_DISABLED, 0, 223},
        {MAL_STATE_UNKNOWN, MAL_DISABLED, 251, 251},
    };
    for (const Case& row : CASES) {
        function.properties.SRIOVState = row.sriov;
        function.properties.VEPAState = row.vepa;
        EXPECT_EQ(CRM_NIC_SetSRIOVEnabled(NIC, 1), row.setSriov) << row.sriov << row.vepa;
        EXPECT_EQ(written(), row.setSriov ? "" : settings(-1, 1, -1));
        EXPECT_EQ(CRM_NIC_SetVEPAState(NIC, 1), row.setVepa) << row.sriov << row.vepa;
        EXPECT_EQ(written(), row.setVepa ? "" : settings(-1, -1, 1));
    }
    function.isMorvane = 0;
    EXPECT_EQ(CRM_NIC_SetVEPAState(NIC, 1), 251u);
    function.isNic = 0;
    EXPECT_EQ(CRM_NIC_SetSRIOVEnabled(NIC, 1), 251u);
}

TEST_F(NicService, VirtualFunctions)
{
    uint8_t memory[sizeof(RM_VF_LIST) + 6 * sizeof(HBA_NAME)] = {};
    auto* list = reinterpret_cast<RM_VF_LIST*>(memory);
    list->count = 2;
    EXPECT_EQ(CRM_GetNicSriovVfAddrList(NIC, list), 7u);
    EXPECT_EQ(list->count, 4u);
    list->count = 6;
    memset(list->entries, 0xFF, 6 * sizeof(HBA_NAME));
    EXPECT_EQ(CRM_GetNicSriovVfAddrList(NIC, list), 0u);
    EXPECT_EQ(list->count, 4u);
    constexpr HBA_NAME THIRD = {{3, 3, 3, 3, 3, 3, 0, 0}};
    EXPECT_EQ(memcmp(&list->entries[2], &THIRD, sizeof THIRD), 0);

    RM_VF_PROPERTIES properties{};
    EXPECT_EQ(CRM_GetNicSriovVfProps(NIC, THIRD, &properties), 261u);  // it tells the version that it knows
    EXPECT_EQ(CRM_GetNicSriovVfProps(NIC, THIRD, &properties), 0u);
    EXPECT_EQ(properties.vlanId, 77);
    EXPECT_EQ(properties.flags, 5u);
    constexpr struct {
        const char* link;
        int rate;
        int linkStatus;
        const char* text;
    } CASES[] = {{"UP", 2500, 1, "2 Gbit/sec"}, {"Down", 1000, 0, "1 Gbit/sec"}, {"Unknown", 999, -1, "999 Mbit/sec"}};
    for (const auto& row : CASES) {
        strcpy(function.virtualFunction.LinkStatus, row.link);
        function.virtualFunction.TxRate = row.rate;
        EXPECT_EQ(CRM_GetNicSriovVfProps(NIC, THIRD, &properties), 0u);
        EXPECT_EQ(properties.linkStatus, row.linkStatus) << row.link;
        EXPECT_STREQ(properties.transmitRate, row.text);
    }
}

TEST_F(NicService, CablesOf10GBaseT)
{
    EXPECT_EQ(CRM_DiagSetNVP(NIC, 70), 0u);
    EXPECT_EQ(written(), "NVP 70");
    EXPECT_EQ(CRM_SetAdvertisedLineRate(NIC, 10), 0u);
    EXPECT_EQ(written(), "");
    function.lookup = 2;
    EXPECT_EQ(CRM_DiagSetNVP(NIC, 70), 2u);
    EXPECT_EQ(CRM_SetAdvertisedLineRate(NIC, 10), 2u);
    EXPECT_EQ(written(), "");
}
