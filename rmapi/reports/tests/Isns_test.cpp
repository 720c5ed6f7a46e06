// CTest runs this file on a simulated host: --scenario none --net reportisns=10.80.0.1
//
// Reports do not contain the iSNS servers of a port. Therefore this test calls the function that reads them.
#include <gmock/gmock.h>

#include "rmapi/reports/documents/Cells.h"
#include "rmapi/reports/subjects/IscsiPorts.h"
#include "simulation/testing/ConvergedTest.h"

using namespace report;

class ReportOfIsns : public ConvergedTest {
protected:
    ReportOfIsns() : ConvergedTest("reportisns=10.80.0.2") {}

    // Reads the iSNS servers of a port, and returns a text with the fields of each server.
    std::vector<std::string> readServers() const
    {
        // HBA_INFOGetiSNSServers() adds the servers to the record of an iSCSI port. This record belongs to the record
        // of its host.
        _HOSTINFO hostRecord;
        hostRecord.address = host;
        auto& port = hostRecord.add<iSCSI_PORT>(List::iscsiPorts);
        port.name = ISCSI_FUNCTION;
        HBA_INFOGetiSNSServers(port, hostRecord);
        std::vector<std::string> servers;
        forEachRecord(port, RecordPath{List::isnsList, List::isnsServers}, NO_CONDITION, [&](const Record& server) {
            std::string& text = servers.emplace_back();
            forEachFieldInView({iSNS_LIST, ISNS_SERVER}, server, Document::xml, [&](auto name, auto value) {
                text += std::string(name) + '=' + std::string(value) + ' ';
            });
        });
        return servers;
    }
};

TEST_F(ReportOfIsns, ContainsAllServersAndNoneIfRequestIsRefused)
{
    // The port already has an iSNS server. Reports show an IPv6 address as four groups of eight digits, and cannot read
    // the state of iSNS.
    const RM_IP_INFO second = parseIp("fd20::8", 3207);
    ASSERT_EQ(RM_iSCSI_AddiSNSServer(host, ISCSI_FUNCTION, &second), RM_STATUS_OK);
    EXPECT_THAT(readServers(),
                testing::ElementsAre("iSNSState=n/a IPAddress=192.168.20.8 Port=3205 ",
                                     "iSNSState=n/a IPAddress=fd200000:00000000:00000000:00000008 Port=3207 "));

    // The agent refuses the request for the servers.
    agent.refuse(opcodes::ISNS_SERVERS, RM_STATUS_ERROR);
    EXPECT_THAT(readServers(), testing::IsEmpty());
}
