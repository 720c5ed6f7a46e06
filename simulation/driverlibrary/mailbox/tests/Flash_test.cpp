// run: simhost --scenario firmware.scn --speed 20
// The flash is as unforgiving as a real one: else a download that goes wrong would pass its tests.
#include "rmapi/adapters/commands/Kdl.h"
#include "simulation/images/Images.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestMailbox.h"

namespace {

class Flash : public AdapterTest {
protected:
    static int sendPiece(const sim::Port& port, TestMailbox piece, const std::string& bytes, size_t offset)
    {
        piece.setByte(4, offset + 64 == bytes.size() ? 0x0B : 0x0A).setWord(12, 64).setWord(16, 20);
        for (size_t i = 0; i < 64; ++i)
            piece.setByte(20 + (i ^ 3), static_cast<uint8_t>(bytes[offset + i]));
        return piece.issue(port);
    }
    // Writes it and names it in the wake-up record.
    static int write(const sim::Port& port, const sim::image::Program& program, const std::string& bytes, bool erase)
    {
        const sim::ProgramId id = sim::image::programIdOf(program);
        if (erase)
            TestMailbox(0x1C)
                .setByte(4, 0x1A)
                .setWord(12, uint32_t(bytes.size()))
                .setWord(16, id.first)
                .setWord(20, id.second)
                .issue(port);
        int result = 0;
        for (size_t offset = 0; offset < bytes.size(); offset += 64)
            result |= sendPiece(port, TestMailbox(0x1C), bytes, offset);
        TestMailbox(0x1B)
            .setByte(4, 2)
            .setWord(8, 60 << 16 | 4)
            .setWord(16, 60)
            .setWord(20, id.first)
            .setWord(24, id.second)
            .issue(port);
        return result;
    }
    static bool comesUp(const sim::Port& port) { return KDL_ResetAdapter(port->board, KDL_RESET_PORT) == KDL_OK; }

    sim::image::Program program{sim::ProgramType::Firmware, 0x72, "3.21a5"};
};

}  // namespace

TEST_F(Flash, OnlyAWholeProgramRuns)
{
    const sim::Port& port = this->port(0xF100);
    const std::string good = sim::image::createPrgImage(program);
    std::string damaged = good;
    ++damaged[500];
    for (const auto& [bytes, erase, runs] :
         {std::tuple{good, true, true}, {good, false, false}, {damaged, true, false}}) {
        store().reset();
        EXPECT_EQ(write(port, program, bytes, erase), 0);
        EXPECT_STREQ(port->firmwareVersion, "2.02a2");
        EXPECT_EQ(comesUp(port), runs);
        EXPECT_STREQ(port->firmwareVersion, runs ? "3.21a5" : "2.02a2");
    }
}

TEST_F(Flash, SignedFirmwareNeedsTheAdaptersKey)
{
    const sim::Port& port = this->port(0xF180);
    for (const sim::image::KeyIndex key : {sim::image::KeyIndex{}, {1}, {0}}) {
        store().reset();
        program.key = key;
        EXPECT_EQ(write(port, program, sim::image::createPrgImage(program), true) == 0, key == 0u);
        EXPECT_EQ(comesUp(port), key == 0u);
    }
}

TEST_F(Flash, AnAreaIsWrittenInPlace)
{
    constexpr uint32_t SIZE = 0x4000;
    const sim::Port& port = this->port(0xF100);
    const std::string body = sim::image::createAwcImage(0x78, "3.21a5").substr(sim::image::HEADER_SIZE, 2048);
    for (const auto& [sent, misplaced, whole] :
         {std::tuple{2048u, 0u, true}, {1024u, 0u, false}, {2048u, 64u, false}}) {
        store().reset();
        ASSERT_EQ(TestMailbox(0x81).setByte(4, 0x18).setByte(6, 1).setByte(7, 1).setWord(12, SIZE).issue(port), 0);
        for (uint32_t offset = 0; offset < sent; offset += 64) {
            const uint8_t step = offset + 64 == body.size() ? 4 : 3;
            ASSERT_EQ(sendPiece(port, TestMailbox(0x81).setByte(6, step).setByte(7, 1).setWord(8, offset + misplaced),
                                body, offset),
                      0);
        }
        EXPECT_EQ(comesUp(port), whole);
    }
}
