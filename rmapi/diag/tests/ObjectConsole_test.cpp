// CTest runs this file on a simulated host.
#include "rmapi/diag/ObjectConsole.h"

#include <gmock/gmock.h>

#include "rmapi/adapters/flash/ObjectStore.h"
#include "rmapi/diag/tests/DiagTest.h"
#include "simulation/driverlibrary/config/ObjectStore.h"
#include "simulation/testing/TestFolder.h"

using testing::HasSubstr;

namespace {

// The numbers of the commands (see ObjectConsole.h)
enum Command {
    COUNT_OBJECTS = 1,
    READ_SIZE = 2,
    LIST_USUAL_OBJECTS = 3,
    LIST_DIRECTORY = 4,
    READ_OBJECT = 5,
    WRITE_OBJECT = 6,
    DELETE_OBJECT = 7,
    SET_LINK_STATE = 9,
    SET_DPORT_MODE = 10,
    READ_DPORT_RESULTS = 11,
    UNKNOWN_COMMAND = 12,
};

class ObjectConsole : public DiagTest {
protected:
    // Runs a command of the console for the port, and stores the printed text in m_output.
    RM_STATUS run(int command, const char* argument1 = nullptr, const char* argument2 = nullptr)
    {
        testing::internal::CaptureStdout();
        const RM_STATUS status =
            CRM_DirezovTest(wwpnOf(m_port), command, argument1, argument2, nullptr, nullptr, nullptr, nullptr);
        m_output = testing::internal::GetCapturedStdout();
        return status;
    }

    sim::Port& m_port = port(DIREZOV_G5);
    TestFolder m_folder;
    const std::string m_file = m_folder.path("object");
    std::string m_output;
};

}  // namespace

TEST_F(ObjectConsole, WritesWholeDumpOfOddLengthToFile)
{
    // The console reads objects in words of four bytes. It reads 1028 bytes of this dump, and must cut off the last
    // three bytes.
    m_port.changeSetting("dump-size", "1025");
    ASSERT_EQ(KDL_SetDumpEnv(m_port->board, KDL_ENV_FIRMWARE_DUMP), KDL_ENV_FIRMWARE_DUMP);
    std::vector<uint8_t> dumpBytes;
    ASSERT_TRUE(m_port.readBlob("object/dbg/dump.bin", dumpBytes));
    const std::string dump(dumpBytes.begin(), dumpBytes.end());

    EXPECT_EQ(run(READ_OBJECT, sim::DUMP_OBJECT, m_file.c_str()), RM_STATUS_OK);
    EXPECT_THAT(m_output, testing::EndsWith("ObjectSize: 1025 bytes\n1025 bytes read\n1025 bytes written\n"));
    EXPECT_EQ(m_folder.read("object"), dump);

    // The third request for a part of the object fails. The file must not change.
    sim::injectFault({.command = COMMON_READ_OBJECT,
                      .skip = 2,
                      .result = KDL_MAILBOX_FAILED,
                      .status = CONFIG_COMMAND_FAILED,
                      .responseStatus = 1});
    EXPECT_EQ(run(READ_OBJECT, sim::DUMP_OBJECT, m_file.c_str()), RM_STATUS_ERROR);
    EXPECT_EQ(m_folder.read("object"), dump);

    // The file cannot be written, because the disk is full.
    EXPECT_EQ(run(READ_OBJECT, sim::DUMP_OBJECT, "/dev/full"), RM_STATUS_ERROR_WRITING_FILE);
}

TEST_F(ObjectConsole, WritesListsAndDeletesObject)
{
    // A file with 8 bytes is written into an object. The object has one of the names that LIST_USUAL_OBJECTS looks for.
    const char* const OBJECT = "/xrom/ntr.xrom";
    m_folder.write("object", "12345678");
    EXPECT_EQ(run(WRITE_OBJECT, OBJECT, m_file.c_str()), RM_STATUS_OK);

    // All commands that list objects must show the new object with its size.
    EXPECT_EQ(run(READ_SIZE, OBJECT), RM_STATUS_OK);
    EXPECT_EQ(m_output, "ObjectSize for /xrom/ntr.xrom is 8\n");
    EXPECT_EQ(run(LIST_USUAL_OBJECTS), RM_STATUS_OK);
    EXPECT_THAT(m_output, HasSubstr("\n8        \t/xrom/ntr.xrom\n"));
    EXPECT_EQ(run(LIST_DIRECTORY, "/xrom"), RM_STATUS_OK);
    EXPECT_THAT(m_output, HasSubstr("\t/xrom/ntr.xrom:\tType: 0x0 (Normal)    bytes: 8    \tRevName: "));
    EXPECT_EQ(run(LIST_DIRECTORY, "/"), RM_STATUS_OK);
    EXPECT_THAT(m_output, HasSubstr("\t/xrom:\tType: 0x1 (Directory) elements: "));

    // After the object was deleted, its size cannot be read.
    EXPECT_EQ(run(DELETE_OBJECT, OBJECT), RM_STATUS_OK);
    EXPECT_EQ(run(READ_SIZE, OBJECT), OBJECT_NOT_FOUND);
    EXPECT_EQ(m_output, "Error: Cannot find object: /xrom/ntr.xrom\n");
}

TEST_F(ObjectConsole, RunsDPortTestStepByStep)
{
    // Arguments of the commands. Hexadecimal and decimal numbers are accepted.
    const char* const ENTER_DIAGNOSTIC_STATE = "0x05";
    const char* const LEAVE_DIAGNOSTIC_STATE = "4";
    const char* const START_TEST = "0";
    m_port.changeSetting("dport-questions", "0");  // the adapter finishes the test at once
    m_port.changeSetting("dport-errors", "3");     // the last phase of the test has errors

    EXPECT_EQ(run(SET_LINK_STATE, ENTER_DIAGNOSTIC_STATE), RM_STATUS_OK);
    EXPECT_EQ(run(SET_DPORT_MODE, nullptr, START_TEST), RM_STATUS_OK);

    // The results end with a table of the four phases. The last phase has errors (Err 1). So its line contains numbers
    // of errors instead of a latency.
    EXPECT_EQ(run(READ_DPORT_RESULTS), RM_STATUS_OK);
    EXPECT_THAT(m_output,
                HasSubstr("RoundTripLatency:  4b0\n\nPass Err Phase PhaseResult PhaseLatency LocDetErrs RemDetErrs\n"));
    EXPECT_THAT(m_output, testing::EndsWith("   2   0     3           1           37\n"
                                            "   3   1     4           2                       0          3\n"));

    EXPECT_EQ(run(SET_LINK_STATE, LEAVE_DIAGNOSTIC_STATE), RM_STATUS_OK);
    EXPECT_TRUE(isInService(m_port));
}

TEST_F(ObjectConsole, RefusesInvalidArgumentsWithoutCallingDriver)
{
    const std::string tooLongName(104, 'a');
    const struct {
        const char* mistake;
        int command;
        const char *argument1, *argument2, *expectedOutput;
    } rows[] = {
        {.mistake = "no name of an object",
         .command = COUNT_OBJECTS,
         .argument1 = nullptr,
         .argument2 = nullptr,
         .expectedOutput = "Error:  Invalid ObjectName\nSyntax: ZozIro DirezovTest <wwpn> 1 <ObjectName>\n"},
        {.mistake = "a name that is too long",
         .command = DELETE_OBJECT,
         .argument1 = tooLongName.c_str(),
         .argument2 = nullptr,
         .expectedOutput = "Error: ObjectName too big, limit 103\n"},
        {.mistake = "no output file",
         .command = READ_OBJECT,
         .argument1 = "/a",
         .argument2 = "",
         .expectedOutput = "Error:  Output FileName not specified\n"
                           "Syntax: ZozIro DirezovTest <wwpn> 5 <ObjectName> <Output FileName>\n"},
        {.mistake = "an unknown state of the link",
         .command = SET_LINK_STATE,
         .argument1 = "0x10",
         .argument2 = nullptr,
         .expectedOutput = "Error: p1(Bits) must be 0x01 - 0x0F \n"},
        {.mistake = "neither start nor stop",
         .command = SET_DPORT_MODE,
         .argument1 = nullptr,
         .argument2 = "2",
         .expectedOutput = "Error: p1(Mode) must be 0; p2(Stop) must be 0 or 1\n"},
        {.mistake = "an unknown command",
         .command = UNKNOWN_COMMAND,
         .argument1 = nullptr,
         .argument2 = nullptr,
         .expectedOutput = ""},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.mistake);
        EXPECT_EQ(run(row.command, row.argument1, row.argument2), RM_STATUS_ERROR_INVALID_ARG);
        EXPECT_EQ(m_output, row.expectedOutput);
    }
    EXPECT_EQ(sim::callCount(m_port->board), 0u);

    // The console does not support this family of adapters.
    const HBA_NAME otherPort = wwpnOf(port(DIREZOV_G6));
    EXPECT_EQ(CRM_DirezovTest(otherPort, LIST_USUAL_OBJECTS, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr),
              RM_STATUS_ERROR_NOT_SUPPORTED);
}
