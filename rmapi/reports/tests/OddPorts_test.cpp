// CTest runs this file on a simulated host: --scenario none --net reportodd=10.75.0.1
#include "rmapi/reports/tests/ReportTest.h"

class ReportOfOddPorts : public PlainReportTest {};

TEST_F(ReportOfOddPorts, ContainsOverheatedPortAndCountersOfTargetPort)
{
    // The adapter with the board number 0 has a temperature of 110 degrees Celsius, and has stopped because it is too
    // hot.
    const sim::TestAgent agent("reportodd=10.75.0.2", "adapterctl temperature 0 110 overheated", "two_adapters.scn");
    writeHostList("10.75.0.2 # hot\n");

    // The port of the second adapter is a target itself.
    constexpr HBA_NAME SECOND_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 1}};
    agent.sendOrder("target-mode " + formatHex(SECOND_PORT));
    const Document csv = createReport(CSV);
    EXPECT_THAT(csv.findCells("AdapterInformation row", {"AdapterName", "HBA Temperature"}),
                ElementsAre("KZ64000|Exceeded operational range - Adapter stopped. See the product documentation.",
                            "KZ8000|Normal"));

    // A target port has 15 more counters.
    constexpr int USUAL_CELLS = 31, ADDITIONAL_COUNTERS = 15;
    const Items rows = csv.findItems("PortStatistics row");
    ASSERT_THAT(rows, SizeIs(2));
    EXPECT_THAT(rows[0].cells, SizeIs(USUAL_CELLS));
    EXPECT_THAT(rows[1].cells, SizeIs(USUAL_CELLS + ADDITIONAL_COUNTERS));

    // The agent reports 64-bit counters with the values 0x100000001, 0x100000002 and so on:
    // - 16 counters for write commands
    // - 16 counters for read commands
    // - the number of other commands
    // - the numbers of bytes read and written, which the report divides by 1024
    //
    // The 32-bit counters have the values 101, 102 and so on, in another order than in the report.
    EXPECT_THAT(
        rows[1].listFrom("ReadKBCount"),
        ElementsAre("ReadKBCount=4194304", "WriteKBCount=4194304",
                    "ReadIOCount=68719477128",    // 16 * 0x100000000 + (17 + 18 + ... + 32)
                    "WriteIOCount=68719476872",   // 16 * 0x100000000 + (1 + 2 + ... + 16)
                    "TotalIOCount=141733921329",  // 33 * 0x100000000 + (1 + 2 + ... + 33)
                    "DroppedIOCount=103", "OutstandingIOCount=105", "QueuOverFlowCount=104", "BufferFullCount=110",
                    "AbortedIOCount=109", "ScsiStatusErrors=111", "ScsiQueueFullErrors=112", "ScsiSenseErrors=115",
                    "ScsiResidualOver=113", "ScsiResidualUnder=114"));
}

TEST_F(ReportOfOddPorts, ContainsAllLunsOfLongListFromRemoteHost)
{
    // This remote host has the address 10.75.0.3 in the simulated network "reportodd". It has one target with the LUNs
    // 0 to 519, and one with so many LUNs that their list does not fit into one reply of the agent.
    const sim::TestAgent agent("reportodd=10.75.0.3", "adapterctl add-target 0 50:00:00:00:00:00:01:02 1200",
                               "long_lun_list.scn");
    writeHostList("10.75.0.3 # large\n");
    EXPECT_THAT(createReport(CSV).findCells("LUNInformation row", {"ScsiOsLun"}),
                testing::AllOf(SizeIs(520 + 1200), Contains("519"), Contains("1199")));
}

TEST_F(ReportOfOddPorts, ReadsLunWithScsiCommandsIfItHasNoAttributes)
{
    // The remote host has LUNs of different sizes.
    const sim::TestAgent agent("reportodd=10.75.0.4", NO_SETUP, "odd_targets.scn");
    writeHostList("10.75.0.4 # odd\n");
    const Texts titles = {"VendorName", "ProductName", "Revision", "LunCapacity", "BlockSize"};

    // Usually the agent reports the attributes of each LUN.
    const Document usual = createReport(CSV);
    EXPECT_THAT(usual.findCells("LUNInformation row", {"OSDeviceName"}), Each(Not(IsEmpty())));

    // Without these attributes, SCSI commands return the same values except for the name of the device. The first
    // command to read the capacity fails, and is repeated.
    agent.refuse(opcodes::LUN_ATTRIBUTES, RM_STATUS_ERROR);
    agent.refuse(opcodes::SCSI_READ_CAPACITY, RM_STATUS_ERROR);
    agent.sendOrder("times " + std::string(opcodes::SCSI_READ_CAPACITY) + " 1");  // refuse only one request
    const Document csv = createReport(CSV);
    EXPECT_EQ(csv.findCells("LUNInformation row", titles), usual.findCells("LUNInformation row", titles));
    EXPECT_THAT(csv.findCells("LUNInformation row", {"LunCapacity", "OSDeviceName"}), Contains("4.00 TB|"));
    EXPECT_THAT(csv.findCells("LUNInformation row", {"OSDeviceName"}), Each(""));

    // The attributes contain only the size: 2048 blocks of 512 bytes. Then the report does not send SCSI commands.
    constexpr uint32_t BLOCK_SIZE = 512, LAST_BLOCK = 2047;
    agent.sendOrder(formatOrderToReplyWithPayload(
        opcodes::LUN_ATTRIBUTES, makeAttributeBlock({{LunBlockLength, BLOCK_SIZE}, {LunLastBlock, LAST_BLOCK}})));
    EXPECT_THAT(createReport(CSV).findCells("LUNInformation row", titles), Each("n/a|n/a|n/a|1 MB|512 Bytes"));
}
