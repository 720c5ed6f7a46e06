// run: simhost
#include "rmapi/diag/ObjectConsole.h"

#include <gmock/gmock.h>

#include "platform/kdl/config/ObjectStore.h"
#include "platform/testing/TestFolder.h"
#include "rmapi/diag/tests/DiagTest.h"

using testing::HasSubstr;

namespace {

class ObjectConsole : public DiagTest {
protected:
    RM_STATUS run(int command, const char* first = nullptr, const char* second = nullptr)
    {
        testing::internal::CaptureStdout();
        const RM_STATUS status =
            CRM_DirezovTest(nameOf(own), command, first, second, nullptr, nullptr, nullptr, nullptr);
        printed = testing::internal::GetCapturedStdout();
        return status;
    }

    sim::Port& own = port(0xE200);
    TestFolder folder;
    const std::string file = folder.path("object");
    std::string printed;
};

}  // namespace

TEST_F(ObjectConsole, ADumpOfAnOddLengthReachesTheFileWhole)
{
    own.changeSetting("dump-size", "1025");
    ASSERT_EQ(KDL_SetDumpEnv(own->board, KDL_ENV_FIRMWARE_DUMP), KDL_ENV_FIRMWARE_DUMP);
    std::vector<uint8_t> kept;
    ASSERT_TRUE(own.readBlob("object/dbg/dump.bin", kept));
    const std::string dump(kept.begin(), kept.end());

    EXPECT_EQ(run(5, sim::DUMP_OBJECT, file.c_str()), 0u);
    EXPECT_THAT(printed, testing::EndsWith("ObjectSize: 1025 bytes\n1025 bytes read\n1025 bytes written\n"));
    EXPECT_EQ(folder.read("object"), dump);

    sim::inject({.command = 1 << 8 | 0xAB, .skip = 2, .result = 2, .status = 1, .response = 1});
    EXPECT_EQ(run(5, sim::DUMP_OBJECT, file.c_str()), 1u);
    EXPECT_EQ(folder.read("object"), dump) << "a read that fails leaves the file";
    EXPECT_EQ(run(5, sim::DUMP_OBJECT, "/dev/full"), 179u);
}

TEST_F(ObjectConsole, AnObjectIsWrittenListedAndDeleted)
{
    folder.write("object", "12345678");
    EXPECT_EQ(run(6, "/xrom/ntr.xrom", file.c_str()), 0u);
    EXPECT_EQ(run(2, "/xrom/ntr.xrom"), 0u);
    EXPECT_EQ(printed, "ObjectSize for /xrom/ntr.xrom is 8\n");
    EXPECT_EQ(run(3), 0u);
    EXPECT_THAT(printed, HasSubstr("\n8        \t/xrom/ntr.xrom\n"));
    EXPECT_EQ(run(4, "/xrom"), 0u);
    EXPECT_THAT(printed, HasSubstr("\t/xrom/ntr.xrom:\tType: 0x0 (Normal)    bytes: 8    \tRevName: "));
    EXPECT_EQ(run(4, "/"), 0u);
    EXPECT_THAT(printed, HasSubstr("\t/xrom:\tType: 0x1 (Directory) elements: "));
    EXPECT_EQ(run(7, "/xrom/ntr.xrom"), 0u);
    EXPECT_EQ(run(2, "/xrom/ntr.xrom"), 3u);
    EXPECT_EQ(printed, "Error: Cannot find object: /xrom/ntr.xrom\n");
}

TEST_F(ObjectConsole, ADPortTestIsDrivenByHand)
{
    own.changeSetting("dport-questions", "0");
    EXPECT_EQ(run(9, "0x05"), 0u);
    EXPECT_EQ(run(10, nullptr, "0"), 0u);
    EXPECT_EQ(run(11), 0u);
    EXPECT_THAT(printed,
                HasSubstr("RoundTripLatency:  4b0\n\nPass Err Phase PhaseResult PhaseLatency LocDetErrs RemDetErrs\n"));
    EXPECT_THAT(printed, testing::EndsWith("   2   0     3           1           37\n"
                                           "   3   1     4           1                       0          3\n"));
    EXPECT_EQ(run(9, "4"), 0u);
    EXPECT_TRUE(isInService(own));
}

TEST_F(ObjectConsole, BadArgumentsReachNoAdapter)
{
    const std::string tooLong(104, 'a');
    const struct {
        int command;
        const char *first, *second, *text;
    } rows[] = {
        {1, nullptr, nullptr, "Error:  Invalid ObjectName\nSyntax: ZozIro DirezovTest <wwpn> 1 <ObjectName>\n"},
        {7, tooLong.c_str(), nullptr, "Error: ObjectName too big, limit 103\n"},
        {5, "/a", "",
         "Error:  Output FileName not specified\nSyntax: ZozIro DirezovTest <wwpn> 5 <ObjectName> <Output FileName>\n"},
        {9, "0x10", nullptr, "Error: p1(Bits) must be 0x01 - 0x0F \n"},
        {10, nullptr, "2", "Error: p1(Mode) must be 0; p2(Stop) must be 0 or 1\n"},
        {12, nullptr, nullptr, ""},
    };
    for (const auto& row : rows) {
        EXPECT_EQ(run(row.command, row.first, row.second), 4u);
        EXPECT_EQ(printed, row.text);
    }
    EXPECT_EQ(sim::callCount(own->board), 0u);
    EXPECT_EQ(CRM_DirezovTest(nameOf(port(0xE300)), 3, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), 2u);
}
