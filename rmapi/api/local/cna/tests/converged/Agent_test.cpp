// CTest runs this file on a simulated host: --scenario converged.scn --net cnalocal=10.64.0.1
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
        using Words = std::array<uint32_t, sizeof(Record) / sizeof(uint32_t)>;
        const auto localWords = std::bit_cast<Words>(local), remoteWords = std::bit_cast<Words>(remote);
        for (size_t i = 0; i < localWords.size(); ++i)
            EXPECT_EQ(localWords[i], remoteWords[i]) << "word " << i << " of a record of " << sizeof local << " bytes";
    }

    // Reads a record with the function for local ports, and with the function that sends a request to the agent. Both
    // records must be equal.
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
    // All PCI functions have these settings.
    for (const HBA_NAME port : {FIRST_NIC, FCOE_FUNCTION, ISCSI_FUNCTION, ROCE_NIC, SRIOV_NIC}) {
        SCOPED_TRACE(testing::PrintToString(port.wwn));
        readAndCompare(port, LRM_CNA_GetCEE_Params, RRM_CNA_GetCEE_Params);
        readAndCompare(port, LRM_GetChannelMgmtCNAInfo, RRM_GetChannelMgmtCNAInfo);
        readAndCompare(port, LRM_GetChannelMgmtPortInfo, RRM_GetChannelMgmtPortInfo);
    }

    // Only the newest adapter has these settings.
    readAndCompare(ROCE_NIC, LRM_CNA_GetQCN_Params, RRM_CNA_GetQCN_Params);
    readAndCompare(ROCE_NIC, LRM_GetAdapterPortConfig, RRM_GetAdapterPortConfig);
    readAndCompare(ROCE_NIC, LRM_GetPortLinkReConfigInfo, RRM_GetPortLinkReConfigInfo);
}

TEST_F(LocalAndAgent, ProposeTheSameDefaults)
{
    // The library proposes settings for a port, which depend on the applications of this port. The agent must propose
    // the same settings.
    constexpr RM_CEE_APP_ENTRY FCOE = {.ProtocolID = 0x8906, .PriorityBitMap = 0x01},
                               ISCSI = {.ProtocolSelector = 1, .ProtocolID = 3260, .PriorityBitMap = 0x02},
                               ROCE = {.ProtocolID = 0x8915, .PriorityBitMap = 0x04},
                               UNKNOWN = {.ProtocolID = 0x0800, .PriorityBitMap = 0x40};
    const struct {
        const char* title;
        RM_CEE_APP_TLV applications;
    } CASES[] = {
        {"FCoE, an unknown application, and iSCSI", {.entries = {FCOE, UNKNOWN, ISCSI}}},
        {"iSCSI and RoCE", {.entries = {ISCSI, ROCE}}},
        {"FCoE", {.entries = {FCOE}}},
        {"RoCE", {.entries = {ROCE}}},
        {"an unknown application", {.entries = {UNKNOWN}}},
    };
    for (const auto& row : CASES) {
        SCOPED_TRACE(row.title);
        ASSERT_EQ(RM_CNA_SetTLV(LOCAL_HOST, ROCE_NIC, &row.applications), RM_STATUS_OK);
        ASSERT_EQ(RRM_CNA_SetTLV(agent.host(), ROCE_NIC, &row.applications), RM_STATUS_OK);

        constexpr uint32_t READ_DEFAULTS = 1;
        RM_CEE_PARAMS local{.defaults = READ_DEFAULTS}, remote{.defaults = READ_DEFAULTS};
        ASSERT_EQ(LRM_CNA_GetCEE_Params(ROCE_NIC, &local), RM_STATUS_OK);
        ASSERT_EQ(RRM_CNA_GetCEE_Params(agent.host(), ROCE_NIC, &remote), RM_STATUS_OK);
        remote.defaults = 0;  // only the local function clears this field
        compareRecords(local, remote);
    }
}
