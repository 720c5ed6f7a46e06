// run: simhost --scenario converged.scn --net cnalocal=10.64.0.1
// Compares the functions for local ports with an agent that has the same adapters. Both must return the same data.
#include "rmapi/api/local/cna/tests/converged/LocalConverged.h"
#include "rmapi/remote/requests/RrmApi.h"
#include "simulation/testing/CtTest.h"

namespace {

class LocalAndAgent : public LocalConverged {
protected:
    LocalAndAgent() { OOB_RizOBTcpSockInit(); }
    ~LocalAndAgent() override { OOB_RizOBTcpSockUninit(); }

    template <typename Record>
    static void compareRecords(const Record& local, const Record& remote)
    {
        using Words = std::array<uint32_t, sizeof(Record) / 4>;
        const auto localWords = std::bit_cast<Words>(local), remoteWords = std::bit_cast<Words>(remote);
        for (size_t i = 0; i < localWords.size(); ++i)
            EXPECT_EQ(localWords[i], remoteWords[i]) << "word " << i << " of a record of " << sizeof local << " bytes";
    }

    template <typename Record>
    void readAndCompare(HBA_NAME port, RM_STATUS (*readLocal)(HBA_NAME, Record*),
                        RM_STATUS (*readRemote)(HBA_NAME, HBA_NAME, Record*))
    {
        Record local{}, remote{};
        ASSERT_EQ(readLocal(port, &local), RM_STATUS_OK);
        ASSERT_EQ(readRemote(agent.host(), port, &remote), RM_STATUS_OK);
        compareRecords(local, remote);
    }

    const sim::TestAgent agent{"cnalocal=10.64.0.2", "", "converged.scn"};
};

}  // namespace

TEST_F(LocalAndAgent, ReturnTheSameSettings)
{
    for (const HBA_NAME port : {FIRST_NIC, FCOE_FUNCTION, ISCSI_FUNCTION, ROCE_NIC, SRIOV_NIC}) {
        SCOPED_TRACE(testing::PrintToString(port.wwn));
        readAndCompare(port, LRM_CNA_GetCEE_Params, RRM_CNA_GetCEE_Params);
        readAndCompare(port, LRM_GetChannelMgmtCNAInfo, RRM_GetChannelMgmtCNAInfo);
        readAndCompare(port, LRM_GetChannelMgmtPortInfo, RRM_GetChannelMgmtPortInfo);
    }
    readAndCompare(ROCE_NIC, LRM_CNA_GetQCN_Params, RRM_CNA_GetQCN_Params);
    readAndCompare(ROCE_NIC, LRM_GetAdapterPortConfig, RRM_GetAdapterPortConfig);
    readAndCompare(ROCE_NIC, LRM_GetPortLinkReConfigInfo, RRM_GetPortLinkReConfigInfo);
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
        ASSERT_EQ(RM_CNA_SetTLV(LOCAL_HOST, ROCE_NIC, &applications), RM_STATUS_OK);
        ASSERT_EQ(RRM_CNA_SetTLV(agent.host(), ROCE_NIC, &applications), RM_STATUS_OK);
        RM_CEE_PARAMS local{.defaults = 1}, remote = local;
        ASSERT_EQ(LRM_CNA_GetCEE_Params(ROCE_NIC, &local), RM_STATUS_OK);
        ASSERT_EQ(RRM_CNA_GetCEE_Params(agent.host(), ROCE_NIC, &remote), RM_STATUS_OK);
        remote.defaults = 0;  // only the local function clears this field
        compareRecords(local, remote);
    }
}
