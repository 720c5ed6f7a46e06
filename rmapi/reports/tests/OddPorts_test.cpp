// run: simhost --scenario none --net reportodd=10.75.0.1
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfOddPorts : public PlainReportTest {};

TEST_F(ReportOfOddPorts, ContainsOverheatedPortAndCountersOfTargetPort)
{
    const sim::TestAgent agent("reportodd=10.75.0.2", "adapterctl temperature 0 110 overheated", "two_adapters.scn");
    writeHostList("10.75.0.2 # hot\n");

    // The first adapter is too hot. The port of the second adapter is a target itself.
    agent.sendOrder("target-mode 100002d0f0200001");
    const Document csv = createReport(CSV);
    EXPECT_THAT(csv.findCells("AdapterInformation row", {"AdapterName", "HBA Temperature"}),
                ElementsAre("KZ64000|Exceeded operational range - Adapter stopped. See the product documentation.",
                            "KZ8000|Normal"));

    const Items rows = csv.findItems("PortStatistics row");
    ASSERT_THAT(rows, SizeIs(2));
    EXPECT_THAT(rows[0].cells, SizeIs(31));
    EXPECT_THAT(rows[1].cells, SizeIs(46)) << "a target port has 15 more counters";
    // The agent reports 0x100000001, 0x100000002 and so on as 64-bit counters, and 101, 102 and so on as 32-bit
    // counters.
    EXPECT_THAT(rows[1].join(), testing::EndsWith("|4194304|4194304|68719477128|68719476872|141733921329|"
                                                  "103|105|104|110|109|111|112|115|113|114"));
}

TEST_F(ReportOfOddPorts, ContainsAllLunsOfLongListFromRemoteHost)
{
    const sim::TestAgent agent("reportodd=10.75.0.3", "", "long_lun_list.scn");
    writeHostList("10.75.0.3 # large\n");
    EXPECT_THAT(createReport(CSV).findCells("LUNInformation row", {"ScsiOsLun"}),
                testing::AllOf(SizeIs(520), Contains("519")));
}

TEST_F(ReportOfOddPorts, ReadsLunWithScsiCommandsIfItHasNoAttributes)
{
    const sim::TestAgent agent("reportodd=10.75.0.4", "", "odd_targets.scn");
    writeHostList("10.75.0.4 # odd\n");
    const Texts titles = {"VendorName", "ProductName", "Revision", "LunCapacity", "BlockSize"};

    // Usually the agent reports the attributes of each LUN.
    const Document usual = createReport(CSV);
    EXPECT_THAT(usual.findCells("LUNInformation row", {"OSDeviceName"}), Each(Not(IsEmpty())));

    // Without these attributes, SCSI commands return the same values except for the name of the device. The first
    // command to read the capacity fails, and is repeated.
    agent.sendOrder(formatRefuseOrder(opcodes::LUN_ATTRIBUTES));
    agent.sendOrder(formatRefuseOrder(opcodes::SCSI_READ_CAPACITY));
    agent.sendOrder("times " + std::string(opcodes::SCSI_READ_CAPACITY) + " 1");
    const Document csv = createReport(CSV);
    EXPECT_EQ(csv.findCells("LUNInformation row", titles), usual.findCells("LUNInformation row", titles));
    EXPECT_THAT(csv.findCells("LUNInformation row", {"LunCapacity", "OSDeviceName"}), Contains("4.00 TB|"));
    EXPECT_THAT(csv.findCells("LUNInformation row", {"OSDeviceName"}), Each(""));

    // The attributes contain only the size.
    agent.sendOrder(
        formatAcceptOrder(opcodes::LUN_ATTRIBUTES, makeAttributeBlock({{LunBlockLength, 512}, {LunLastBlock, 2047}})));
    EXPECT_THAT(createReport(CSV).findCells("LUNInformation row", titles), Each("n/a|n/a|n/a|1 MB|512 Bytes"));
}
