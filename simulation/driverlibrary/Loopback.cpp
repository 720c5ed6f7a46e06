// Data that are sent to come back: through a port's loopback, over its PCI bus (0x84), and from a remote port (ECHO).
//
// What the scenario can say of them: "loopback-plug = 1"; "spoiled-byte = N", which comes back wrong; "echo-rejected-by
// = N", the target that does not know ECHO (the second one).
#include "common/Bytes.h"
#include "simulation/adapters/FcPort.h"
#include "simulation/adapters/LinkTests.h"
#include "simulation/adapters/Restart.h"
#include "simulation/driverlibrary/Calls.h"
#include "simulation/driverlibrary/Handlers.h"
#include "simulation/driverlibrary/Status.h"
#include "simulation/driverlibrary/config/ConfigSettings.h"

namespace sim {
namespace {

bool isAtWork(const Port& port)
{
    return adapterStateOf(port) == AdapterState::Online && !port->overheated;
}

void sendBack(const Port& port, void* to, const void* from, size_t length)
{
    memcpy(to, from, length);
    if (const uint64_t spoiled = port.settingNumber("spoiled-byte", UINT64_MAX); spoiled < length)
        static_cast<uint8_t*>(to)[spoiled] ^= 0x10;
}

// Counters that the driver does not keep are negative.
void countFrames(const Port& port, uint32_t length)
{
    constexpr uint32_t FRAME_SIZE = 2048;
    const auto add = [](HBA_INT64& counter, uint32_t more) { counter += counter < 0 ? 0 : more; };
    HBA_PORTSTATISTICS& counters = portStatistics(port);
    for (HBA_INT64* frames : {&counters.TxFrames, &counters.RxFrames})
        add(*frames, (length + FRAME_SIZE - 1) / FRAME_SIZE);
    for (HBA_INT64* words : {&counters.TxWords, &counters.RxWords})
        add(*words, length / 4);
}

int configure(Port& port, uint8_t& loopback, uint32_t mode)
{
    constexpr int NO_SUCH_MODE = 4;
    if (mode > KDL_LOOPBACK_EXTERNAL)
        return NO_SUCH_MODE;
    if (!isAtWork(port))
        return KDL_NOT_READY;
    loopback = static_cast<uint8_t>(mode);
    applyLinkTests(port);
    return KDL_OK;
}

// Two descriptions of buffers in the calling process: a length of 24 bits and an address.
uint16_t busLoopback(Port& port, Mailbox& mailbox)
{
    constexpr size_t TRANSMIT = 8, RECEIVE = 20;
    const auto lengthAt = [&](size_t offset) { return mailbox.u32(offset) & 0xFFFFFF; };
    const auto bufferAt = [&](size_t offset) {
        return reinterpret_cast<void*>(static_cast<uintptr_t>(loadLe<uint64_t>(mailbox.bytes + offset + 4)));
    };
    if (!bufferAt(TRANSMIT) || !bufferAt(RECEIVE) || !lengthAt(TRANSMIT) || lengthAt(TRANSMIT) != lengthAt(RECEIVE))
        return MAILBOX_FAILED;
    sendBack(port, bufferAt(RECEIVE), bufferAt(TRANSMIT), lengthAt(TRANSMIT));
    return MAILBOX_OK;
}
const MailboxHandler handler(0x84, busLoopback);

std::vector<uint8_t> answerEls(Port& port, const Target& target, const uint8_t* payload, uint32_t length)
{
    constexpr uint8_t ECHO = 0x10, REJECT = 0x01, ACCEPT = 0x02, NOT_SUPPORTED = 0x0B;
    constexpr size_t COMMAND_SIZE = 4;
    const auto place = static_cast<uint64_t>(&target - targets(port).data());
    if (payload[0] != ECHO || place == port.settingNumber("echo-rejected-by", 1))
        return {REJECT, 0, 0, 0, 0, NOT_SUPPORTED, 0, 0};
    std::vector<uint8_t> reply(length);
    reply[0] = ACCEPT;
    sendBack(port, reply.data() + COMMAND_SIZE, payload + COMMAND_SIZE, length - COMMAND_SIZE);
    return reply;
}

}  // namespace
}  // namespace sim

using namespace sim;

int KDL_ConfigLoopback(int board, uint32_t mode, uint32_t)
{
    return runOnBoard(board, __func__, [&](Port& port) { return configure(port, linkTestsOf(port).loopback, mode); });
}

int KDL_ConfigLoopbackV2(int board, uint32_t link, uint32_t mode, uint32_t)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        auto& links = linkTestsOf(port).linkLoopback;
        if (link >= std::size(links) || !(trunksOf(port).linkMask >> link & 1))
            return KDL_NOT_SUPPORTED;
        return configure(port, links[link], mode);
    });
}

int KDL_EndLoopback(int board)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (environmentOf(port) == AdapterState::Dead)
            return KDL_FAILED;
        LinkTests& tests = linkTestsOf(port);
        tests.loopback = KDL_LOOPBACK_OFF;
        std::ranges::fill(tests.linkLoopback, KDL_LOOPBACK_OFF);
        applyLinkTests(port);
        return KDL_OK;
    });
}

int KDL_RunLoopbackTest(int board, KdlLoopbackRequest* request)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (!request || !request->transmit || !request->receive || !isAtWork(port) || !linkTestsOf(port).loopbackMode())
            return KDL_NOT_READY;
        if (port->link != LinkState::Loopback)
            return KDL_NO_LINK;
        sendBack(port, request->receive, request->transmit, request->length);
        countFrames(port, request->length);
        return KDL_OK;
    });
}

int KDL_SendELSCmd(int board, const KdlElsDestination* destination, const void* payload, uint32_t length, void* reply,
                   uint32_t* replyLength)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (!destination || destination->kind != 0 || !payload || length < 4 || !reply || !replyLength)
            return KDL_FAILED;
        if (!isOnline(port))
            return KDL_NO_LINK;
        const Target* target = findTarget(port, destination->wwpn.wwn);
        if (!target)
            return KDL_UNREACHABLE;
        const std::vector<uint8_t> answer = answerEls(port, *target, static_cast<const uint8_t*>(payload), length);
        const uint32_t room = *replyLength;
        *replyLength = std::min(room, static_cast<uint32_t>(answer.size()));
        memcpy(reply, answer.data(), *replyLength);
        fillUnusedBytes(reply, *replyLength, room);
        countFrames(port, length);
        return KDL_OK;
    });
}

// Nobody in the fabric waits for it: the last response to each tag is kept, for tests to look at.
int SendMgmtResponse(int board, const void* response, uint32_t length, uint32_t tag)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (!response)
            return KDL_FAILED;
        if (!isOnline(port))
            return KDL_NO_LINK;
        port.writeBlob("response " + std::to_string(tag), response, length);
        return KDL_OK;
    });
}
