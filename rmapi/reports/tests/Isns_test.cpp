// run: simhost --scenario none --net reportisns=10.80.0.1
//
// No report asks for the iSNS servers of a port, so their gatherer is called here.
#include <gmock/gmock.h>

#include "rmapi/reports/documents/Cells.h"
#include "rmapi/reports/subjects/IscsiPorts.h"
#include "simulation/testing/ConvergedTest.h"

using namespace report;

class ReportOfIsns : public ConvergedTest {
protected:
    ReportOfIsns() : ConvergedTest("reportisns=10.80.0.2") {}

    std::vector<std::string> rows() const
    {
        _HOSTINFO info;
        info.address = host;
        auto& port = info.add<iSCSI_PORT>(List::iscsiPorts);
        port.name = ISCSI_FUNCTION;
        HBA_INFOGetiSNSServers(port, info);
        std::vector<std::string> rows;
        forEachRecord(port, RecordPath{List::isnsList, List::isnsServers}, nullptr, [&](const Record& server) {
            std::string& row = rows.emplace_back();
            forEachCell({iSNS_LIST, ISNS_SERVER}, server, Document::xml,
                        [&](auto name, auto text) { row += std::string(name) + '=' + std::string(text) + ' '; });
        });
        return rows;
    }
};

TEST_F(ReportOfIsns, AllServersArriveAndNoneAfterARefusal)
{
    const RM_IP_INFO second = parseIp("fd20::8", 3207);
    ASSERT_EQ(RM_iSCSI_AddiSNSServer(host, ISCSI_FUNCTION, &second), 0u);
    EXPECT_THAT(rows(), testing::ElementsAre("iSNSState=n/a IPAddress=192.168.20.8 Port=3205 ",
                                             "iSNSState=n/a IPAddress=fd200000:00000000:00000000:00000008 Port=3207 "));
    agent.sendOrder("refuse 32f ff 0 1");
    EXPECT_THAT(rows(), testing::IsEmpty());
}
