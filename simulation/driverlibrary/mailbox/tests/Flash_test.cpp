// run: simhost --scenario firmware.scn --speed 20
// Tests that the simulated flash detects faulty downloads as real adapters do. Tests of the firmware download rely on
// this.
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/images/Images.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestMailbox.h"

namespace {

// Mailbox commands.
constexpr uint8_t UPDATE_CONFIG = 0x1B, LOAD_PROGRAM = 0x1C, LOAD_AREA = 0x81;

// Byte offsets in the mailbox.
constexpr size_t FLAGS = 4, STEP = 6, AREA = 7, ADDRESS = 8, LENGTH = 12, PROGRAM = 16, DATA_OFFSET = 16, DATA = 20;

// Values of the flags.
constexpr uint8_t PIECE = 0x0A, LAST_PIECE = 0x0B, ERASE_PROGRAM = 0x1A, ERASE_AREA = 0x18;

constexpr uint32_t PIECE_SIZE = 64;

class Flash : public AdapterTest {
protected:
    // Sends the piece at this offset of the bytes. Returns the result of the command.
    static int sendPiece(const sim::Port& port, TestMailbox piece, const std::string& bytes, size_t offset)
    {
        const bool isLast = offset + PIECE_SIZE == bytes.size();
        piece.setByte(FLAGS, isLast ? LAST_PIECE : PIECE).setWord(LENGTH, PIECE_SIZE).setWord(DATA_OFFSET, DATA);
        // The bytes of each word are reversed in the mailbox.
        for (size_t i = 0; i < PIECE_SIZE; ++i)
            piece.setByte(DATA + (i ^ 3), static_cast<uint8_t>(bytes[offset + i]));
        return piece.issue(port);
    }

    // Writes the program, and makes it the firmware in the wake-up record. Returns KDL_OK if all pieces were accepted.
    static int writeProgram(const sim::Port& port, const sim::image::Program& program, const std::string& bytes,
                            bool erase)
    {
        constexpr uint32_t WAKE_UP_REGION = 4, WAKE_UP_SIZE = 60;
        const sim::ProgramId id = sim::image::programIdOf(program);
        if (erase)
            TestMailbox(LOAD_PROGRAM)
                .setByte(FLAGS, ERASE_PROGRAM)
                .setWord(LENGTH, uint32_t(bytes.size()))
                .setWord(PROGRAM, id.first)
                .setWord(PROGRAM + 4, id.second)
                .issue(port);
        int result = KDL_OK;
        for (size_t offset = 0; offset < bytes.size(); offset += PIECE_SIZE)
            result |= sendPiece(port, TestMailbox(LOAD_PROGRAM), bytes, offset);
        TestMailbox(UPDATE_CONFIG)
            .setByte(4, KDL_REGION_WRITE)
            .setWord(8, WAKE_UP_SIZE << 16 | WAKE_UP_REGION)
            .setWord(16, WAKE_UP_SIZE)
            .setWord(20, id.first)
            .setWord(24, id.second)
            .issue(port);
        return result;
    }

    // Restarts the adapter. Returns false if it cannot start with the contents of its flash.
    static bool canStart(const sim::Port& port) { return KDL_ResetAdapter(port->board, KDL_RESET_PORT) == KDL_OK; }

    sim::image::Program program{sim::ProgramType::Firmware, 0x72, "3.21a5"};
};

}  // namespace

TEST_F(Flash, AdapterStartsOnlyWithIntactProgram)
{
    constexpr char OLD_VERSION[] = "2.02a2", NEW_VERSION[] = "3.21a5";
    const sim::Port& port = this->port(0xF100);
    const std::string intact = sim::image::createPrgImage(program);
    std::string damaged = intact;
    ++damaged[500];
    const struct {
        std::string bytes;
        bool erase;  // whether the flash is erased before the program is written
        bool starts;
    } rows[] = {
        {.bytes = intact, .erase = true, .starts = true},
        {.bytes = intact, .erase = false, .starts = false},
        {.bytes = damaged, .erase = true, .starts = false},
    };
    for (const auto& row : rows) {
        store().reset();
        EXPECT_EQ(writeProgram(port, program, row.bytes, row.erase), KDL_OK);
        EXPECT_STREQ(port->firmwareVersion, OLD_VERSION);
        EXPECT_EQ(canStart(port), row.starts);
        EXPECT_STREQ(port->firmwareVersion, row.starts ? NEW_VERSION : OLD_VERSION);
    }
}

TEST_F(Flash, FirmwareMustBeSignedWithKeyOfAdapter)
{
    // The firmware is not signed, signed with another key, and signed with the adapter's key, which has the index 0.
    const sim::Port& port = this->port(0xF180);
    for (const sim::image::KeyIndex key : {sim::image::KeyIndex{}, {1}, {0}}) {
        store().reset();
        program.key = key;
        EXPECT_EQ(writeProgram(port, program, sim::image::createPrgImage(program), true) == KDL_OK, key == 0u);
        EXPECT_EQ(canStart(port), key == 0u);
    }
}

TEST_F(Flash, AdapterStartsOnlyWithCompleteArea)
{
    constexpr uint8_t KERNEL_AREA = 1;
    constexpr uint8_t START_ERASE = 1, WRITE_PIECE = 3, WRITE_LAST_PIECE = 4;  // steps
    constexpr uint32_t ERASED_SIZE = 0x4000;
    const sim::Port& port = this->port(0xF100);
    const std::string body = sim::image::createAwcImage(0x78, "3.21a5").substr(sim::image::HEADER_SIZE, 2048);
    const struct {
        uint32_t sentBytes;
        uint32_t addressError;  // distance between the address of each piece and the right address
        bool starts;
    } rows[] = {
        {.sentBytes = 2048, .addressError = 0, .starts = true},
        {.sentBytes = 1024, .addressError = 0, .starts = false},
        {.sentBytes = 2048, .addressError = 64, .starts = false},
    };
    for (const auto& row : rows) {
        store().reset();
        ASSERT_EQ(TestMailbox(LOAD_AREA)
                      .setByte(FLAGS, ERASE_AREA)
                      .setByte(STEP, START_ERASE)
                      .setByte(AREA, KERNEL_AREA)
                      .setWord(LENGTH, ERASED_SIZE)
                      .issue(port),
                  KDL_OK);
        for (uint32_t offset = 0; offset < row.sentBytes; offset += PIECE_SIZE) {
            TestMailbox piece(LOAD_AREA);
            piece.setByte(STEP, offset + PIECE_SIZE == body.size() ? WRITE_LAST_PIECE : WRITE_PIECE)
                .setByte(AREA, KERNEL_AREA)
                .setWord(ADDRESS, offset + row.addressError);
            ASSERT_EQ(sendPiece(port, piece, body, offset), KDL_OK);
        }
        EXPECT_EQ(canStart(port), row.starts);
    }
}
