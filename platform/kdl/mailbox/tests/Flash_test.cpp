// run: simhost --scenario firmware.scn --speed 20
// The flash is as unforgiving as a real one: else a download that goes wrong would pass its tests.
#include "platform/images/Images.h"
#include "platform/testing/AdapterTest.h"
#include "platform/testing/TestMailbox.h"
#include "rmapi/adapters/commands/Kdl.h"

namespace {

class Flash : public AdapterTest {
protected:
    static int sendPiece(const sim::Port& port, TestMailbox piece, const std::string& bytes, size_t offset)
    {
        piece.byte(4, offset + 64 == bytes.size() ? 0x0B : 0x0A).word(12, 64).word(16, 20);
        for (size_t i = 0; i < 64; ++i)
            piece.byte(20 + (i ^ 3), static_cast<uint8_t>(bytes[offset + i]));
        return piece.issue(port);
    }
    // Writes it and names it in the wake-up record.
    static int write(const sim::Port& port, const sim::image::Program& program, const std::string& bytes, bool erase)
    {
        const sim::ProgramId id = sim::image::idOf(program);
        if (erase)
            TestMailbox(0x1C)
                .byte(4, 0x1A)
                .word(12, uint32_t(bytes.size()))
                .word(16, id.first)
                .word(20, id.second)
                .issue(port);
        int result = 0;
        for (size_t offset = 0; offset < bytes.size(); offset += 64)
            result |= sendPiece(port, TestMailbox(0x1C), bytes, offset);
        TestMailbox(0x1B)
            .byte(4, 2)
            .word(8, 60 << 16 | 4)
            .word(16, 60)
            .word(20, id.first)
            .word(24, id.second)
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
    const std::string good = sim::image::prg(program);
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
    for (const sim::image::Key key : {sim::image::Key{}, {1}, {0}}) {
        store().reset();
        program.key = key;
        EXPECT_EQ(write(port, program, sim::image::prg(program), true) == 0, key == 0u);
        EXPECT_EQ(comesUp(port), key == 0u);
    }
}

TEST_F(Flash, AnAreaIsWrittenInPlace)
{
    constexpr uint32_t SIZE = 0x4000;
    const sim::Port& port = this->port(0xF100);
    const std::string body = sim::image::awc(0x78, "3.21a5").substr(sim::image::HEADER_SIZE, 2048);
    for (const auto& [sent, misplaced, whole] :
         {std::tuple{2048u, 0u, true}, {1024u, 0u, false}, {2048u, 64u, false}}) {
        store().reset();
        ASSERT_EQ(TestMailbox(0x81).byte(4, 0x18).byte(6, 1).byte(7, 1).word(12, SIZE).issue(port), 0);
        for (uint32_t offset = 0; offset < sent; offset += 64) {
            const uint8_t step = offset + 64 == body.size() ? 4 : 3;
            ASSERT_EQ(
                sendPiece(port, TestMailbox(0x81).byte(6, step).byte(7, 1).word(8, offset + misplaced), body, offset),
                0);
        }
        EXPECT_EQ(comesUp(port), whole);
    }
}
