// CTest runs this file on a simulated host: --scenario firmware.scn --clock-speed 20
// Tests that the simulated flash detects faulty downloads as real adapters do. Tests of the firmware download rely on
// this.
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/images/Images.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestMailbox.h"

namespace {

// Mailbox commands. LOAD_PROGRAM writes a program, and LOAD_AREA an area that contains several programs.
constexpr uint8_t UPDATE_CONFIG = 0x1B, LOAD_PROGRAM = 0x1C, LOAD_AREA = 0x81;

// Byte offsets in the mailbox.
constexpr size_t FLAGS = 4, STEP = 6, AREA = 7, ADDRESS = 8, LENGTH = 12, PROGRAM = 16, DATA_OFFSET = 16, DATA = 20;
constexpr size_t REGION_AND_SIZE = 8, REGION_LENGTH = 16, REGION_DATA = 20;  // used only by UPDATE_CONFIG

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
        return piece.send(port);
    }

    // Writes the program to the flash, and its id to the wake-up record, so that the adapter loads this program at its
    // next start.
    static int writeProgram(const sim::Port& port, const sim::image::Program& program, const std::string& bytes,
                            bool isErasedFirst = true)
    {
        const sim::ProgramId id = sim::image::getProgramId(program);
        if (isErasedFirst)
            TestMailbox(LOAD_PROGRAM)
                .setByte(FLAGS, ERASE_PROGRAM)
                .setWord(LENGTH, uint32_t(bytes.size()))
                .setWord(PROGRAM, id.first)
                .setWord(PROGRAM + 4, id.second)
                .send(port);
        int result = KDL_OK;
        for (size_t offset = 0; offset < bytes.size(); offset += PIECE_SIZE)
            result |= sendPiece(port, TestMailbox(LOAD_PROGRAM), bytes, offset);
        writeWakeUpRecord(port, id);
        return result;
    }

    // Writes the wake-up record, which begins with the id of the firmware. The adapter loads this firmware when it
    // starts.
    static void writeWakeUpRecord(const sim::Port& port, sim::ProgramId firmware)
    {
        constexpr uint32_t WAKE_UP_REGION = 4, WAKE_UP_SIZE = 60;
        TestMailbox(UPDATE_CONFIG)
            .setByte(FLAGS, KDL_REGION_WRITE)
            .setWord(REGION_AND_SIZE, WAKE_UP_SIZE << 16 | WAKE_UP_REGION)
            .setWord(REGION_LENGTH, WAKE_UP_SIZE)
            .setWord(REGION_DATA, firmware.first)
            .setWord(REGION_DATA + 4, firmware.second)
            .send(port);
    }

    // Restarts the adapter. Returns false if it cannot start with the contents of its flash.
    static bool restartsSuccessfully(const sim::Port& port)
    {
        return KDL_ResetAdapter(port->board, KDL_RESET_PORT) == KDL_OK;
    }

    static constexpr uint8_t FAMILY = 0x72;  // identifies the adapters for which a program was made
    static constexpr char OLD_VERSION[] = "2.02a2", NEW_VERSION[] = "3.21a5";
    sim::image::Program program{sim::ProgramType::Firmware, FAMILY, NEW_VERSION};
};

}  // namespace

TEST_F(Flash, AdapterStartsOnlyWithIntactProgram)
{
    // Each row writes a firmware program to the flash, and then restarts the adapter. A program that is written without
    // erasing the flash first is damaged. After a failure, the port still reports the old version.
    const sim::Port& port = this->port(PELLIX);
    const std::string intact = sim::image::createPrgImage(program);
    std::string damaged = intact;
    ++damaged[500];
    const struct {
        const char* title;
        std::string bytes;
        bool isErasedFirst;  // whether the flash is erased before the program is written
        bool starts;
    } rows[] = {
        {.title = "correct download", .bytes = intact, .isErasedFirst = true, .starts = true},
        {.title = "flash not erased", .bytes = intact, .isErasedFirst = false, .starts = false},
        {.title = "damaged program", .bytes = damaged, .isErasedFirst = true, .starts = false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        simulatedAdapters().restoreInitialState();

        // The adapter accepts all pieces of the program, even if it is damaged. It checks the program only when it
        // starts.
        EXPECT_EQ(writeProgram(port, program, row.bytes, row.isErasedFirst), KDL_OK);
        EXPECT_STREQ(port->firmwareVersion, OLD_VERSION);
        EXPECT_EQ(restartsSuccessfully(port), row.starts);
        EXPECT_STREQ(port->firmwareVersion, row.starts ? NEW_VERSION : OLD_VERSION);
    }
}

TEST_F(Flash, FirmwareMustBeSignedWithKeyOfAdapter)
{
    // This adapter runs only firmware with a signature for its own key, which is the key 0 in DOWNLOAD_KEYS. Without
    // such firmware, it cannot start.
    const sim::Port& port = this->port(PELLIX_S);
    const struct {
        const char* title;
        sim::image::KeyIndex key;
        bool isAccepted;
    } rows[] = {
        {.title = "not signed", .key = std::nullopt, .isAccepted = false},
        {.title = "signed with another key", .key = 1, .isAccepted = false},
        {.title = "signed with the key of the adapter", .key = 0, .isAccepted = true},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        simulatedAdapters().restoreInitialState();
        program.key = row.key;
        // The adapter checks the signature when it receives the last piece, so a wrong signature lets writeProgram()
        // fail.
        EXPECT_EQ(writeProgram(port, program, sim::image::createPrgImage(program)) == KDL_OK, row.isAccepted);
        EXPECT_EQ(restartsSuccessfully(port), row.isAccepted);
    }
}

TEST_F(Flash, AdapterStartsOnlyWithCompleteArea)
{
    // After its kernel was erased, the adapter starts only if it has received the whole new content, with the right
    // address in each piece.
    constexpr uint8_t KERNEL_AREA = 1, KERNEL_FAMILY = 0x78;
    constexpr uint8_t START_ERASE = 1, WRITE_PIECE = 3, WRITE_LAST_PIECE = 4;  // steps
    constexpr uint32_t CONTENT_SIZE = 2048;
    constexpr uint32_t ERASED_SIZE = 0x4000;  // can be larger than the new content
    const sim::Port& port = this->port(PELLIX);
    const std::string file = sim::image::createAwcImage(KERNEL_FAMILY, NEW_VERSION);
    const std::string area = file.substr(sim::image::HEADER_SIZE, CONTENT_SIZE);
    const struct {
        const char* title;
        uint32_t sentBytes;
        uint32_t addressError;  // distance between the address of each piece and the right address
        bool starts;
    } rows[] = {
        {.title = "complete", .sentBytes = CONTENT_SIZE, .addressError = 0, .starts = true},
        {.title = "second half missing", .sentBytes = CONTENT_SIZE / 2, .addressError = 0, .starts = false},
        {.title = "wrong addresses", .sentBytes = CONTENT_SIZE, .addressError = PIECE_SIZE, .starts = false},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.title);
        simulatedAdapters().restoreInitialState();
        ASSERT_EQ(TestMailbox(LOAD_AREA)
                      .setByte(FLAGS, ERASE_AREA)
                      .setByte(STEP, START_ERASE)
                      .setByte(AREA, KERNEL_AREA)
                      .setWord(LENGTH, ERASED_SIZE)
                      .send(port),
                  KDL_OK);
        for (uint32_t offset = 0; offset < row.sentBytes; offset += PIECE_SIZE) {
            const bool isLast = offset + PIECE_SIZE == CONTENT_SIZE;
            TestMailbox piece(LOAD_AREA);
            piece.setByte(STEP, isLast ? WRITE_LAST_PIECE : WRITE_PIECE)
                .setByte(AREA, KERNEL_AREA)
                .setWord(ADDRESS, offset + row.addressError);
            ASSERT_EQ(sendPiece(port, piece, area, offset), KDL_OK);
        }
        EXPECT_EQ(restartsSuccessfully(port), row.starts);
    }
}
