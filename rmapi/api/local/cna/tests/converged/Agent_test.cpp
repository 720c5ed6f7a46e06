// run: simhost --scenario converged.scn --net cnalocal=10.64.0.1
// An agent whose adapters have the same description tells what is read here.
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"
#include "rmapi/remote/requests/RrmApi.h"
#include "simulation/testing/CtTest.h"

namespace {

class LocalAndAgent : public LocalConverged {
protected:
    LocalAndAgent() { OOB_RizOBTcpSockInit(); }
    ~LocalAndAgent() override { OOB_RizOBTcpSockUninit(); }

    template <typename Record>
    static void expectSame(const Record& here, const Record& there)
    {
        using Words = std::array<uint32_t, sizeof(Record) / 4>;
        const auto ours = std::bit_cast<Words>(here), theirs = std::bit_cast<Words>(there);
        for (size_t i = 0; i < ours.size(); ++i)
            EXPECT_EQ(ours[i], theirs[i]) << "word " << i << " of a record of " << sizeof here << " bytes";
    }

    template <typename Record>
    void compare(HBA_NAME port, RM_STATUS (*local)(HBA_NAME, Record*), RM_STATUS (*remote)(HBA_NAME, HBA_NAME, Record*))
    {
        Record here{}, there{};
        ASSERT_EQ(local(port, &here), 0u);
        ASSERT_EQ(remote(agent.host(), port, &there), 0u);
        expectSame(here, there);
    }

    const sim::TestAgent agent{"cnalocal=10.64.0.2", "", "converged.scn"};
};

}  // namespace

TEST_F(LocalAndAgent, ReadTheSameRecords)
{
    for (const HBA_NAME port : {FIRST_NIC, FCOE_FUNCTION, ISCSI_FUNCTION, ROCE_NIC, SRIOV_NIC}) {
        SCOPED_TRACE(testing::PrintToString(port.wwn));
        compare(port, LRM_CNA_GetCEE_Params, RRM_CNA_GetCEE_Params);
        compare(port, LRM_GetChannelMgmtCNAInfo, RRM_GetChannelMgmtCNAInfo);
        compare(port, LRM_GetChannelMgmtPortInfo, RRM_GetChannelMgmtPortInfo);
    }
    compare(ROCE_NIC, LRM_CNA_GetQCN_Params, RRM_CNA_GetQCN_Params);
    compare(ROCE_NIC, LRM_GetAdapterPortConfig, RRM_GetAdapterPortConfig);
    compare(ROCE_NIC, LRM_GetPortLinkReConfigInfo, RRM_GetPortLinkReConfigInfo);
}

TEST_F(LocalAndAgent, ProposeTheSameDefaults)
{
    constexpr RM_CEE_APP_ENTRY FCOE = {0, 0x8906, 0, 1}, ISCSI = {1, 3260, 0, 2}, ROCE = {0, 0x8915, 0, 4},
                               UNKNOWN = {0, 0x0800, 0, 0x40};
    const RM_CEE_APP_TLV CASES[] = {{.entries = {FCOE, UNKNOWN, ISCSI}},
                                    {.entries = {ISCSI, ROCE}},
                                    {.entries = {FCOE}},
                                    {.entries = {ROCE}},
                                    {.entries = {UNKNOWN}}};
    for (const RM_CEE_APP_TLV& applications : CASES) {
        SCOPED_TRACE(&applications - CASES);
        ASSERT_EQ(RM_CNA_SetTLV(LOCAL_HOST, ROCE_NIC, &applications), 0u);
        ASSERT_EQ(RRM_CNA_SetTLV(agent.host(), ROCE_NIC, &applications), 0u);
        RM_CEE_PARAMS here{.defaults = 1}, there = here;
        ASSERT_EQ(LRM_CNA_GetCEE_Params(ROCE_NIC, &here), 0u);
        ASSERT_EQ(RRM_CNA_GetCEE_Params(agent.host(), ROCE_NIC, &there), 0u);
        there.defaults = 0;  // which only this host clears
        expectSame(here, there);
    }
}
