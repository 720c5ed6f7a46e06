// Simulates the loopback of a port, the PCI loopback (mailbox command 0x84), and the request ECHO to a remote port.
//
// Settings of a port in the scenario:
//   loopback-plug     1 if a loopback plug is in the port
//   spoiled-byte      index of a byte that is received with a wrong value
//   echo-rejected-by  index of the target that does not support ECHO; the default is 1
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

bool isAdapterOperational(const Port& port)
{
    return getCurrentAdapterState(port) == AdapterState::Online && !port->overheated;
}

// Copies the sent data to the buffer for the received data. The setting "spoiled-byte" simulates an error of the
// transmission.
void sendAndReceiveData(const Port& port, void* received, const void* sent, size_t length)
{
    constexpr uint64_t NO_BYTE = UINT64_MAX;
    constexpr uint8_t CHANGED_BIT = 0x10;
    memcpy(received, sent, length);
    const uint64_t spoiledByte = port.getNumericSetting("spoiled-byte", NO_BYTE);
    if (spoiledByte < length)
        static_cast<uint8_t*>(received)[spoiledByte] ^= CHANGED_BIT;
}

// Adds the frames of a test to the statistics of the port, which sends and receives them. Negative counters do not
// change, because the driver does not support them.
void addTestDataToStatistics(const Port& port, uint32_t length)
{
    constexpr uint32_t FRAME_SIZE = 2048;
    const auto add = [](HBA_INT64& counter, uint32_t count) { counter += counter < 0 ? 0 : count; };
    HBA_PORTSTATISTICS& counters = portStatistics(port);
    for (HBA_INT64* frames : {&counters.TxFrames, &counters.RxFrames})
        add(*frames, (length + FRAME_SIZE - 1) / FRAME_SIZE);
    for (HBA_INT64* words : {&counters.TxWords, &counters.RxWords})
        add(*words, length / 4);
}

// Changes a loopback mode of the port. `loopback` is the mode of the whole port, or of one link of its trunk.
int configureLoopback(Port& port, uint8_t& loopback, uint32_t mode)
{
    constexpr int NO_SUCH_MODE = 4;
    if (mode > KDL_LOOPBACK_EXTERNAL)
        return NO_SUCH_MODE;
    if (!isAdapterOperational(port))
        return KDL_NOT_READY;
    loopback = static_cast<uint8_t>(mode);
    // The state of the link depends on the loopback mode.
    updateLinkStateForLinkTests(port);
    return KDL_OK;
}

// Copies the transmit buffer to the receive buffer. Both belong to the calling process. The mailbox contains the length
// of each buffer, in 24 bits, and its address.
uint16_t runBusLoopback(Port& port, Mailbox& mailbox)
{
    constexpr size_t TRANSMIT = 8, RECEIVE = 20;
    const auto lengthAt = [&](size_t offset) { return mailbox.u32(offset) & 0xFFFFFF; };
    const auto bufferAt = [&](size_t offset) {
        return reinterpret_cast<void*>(static_cast<uintptr_t>(loadLe<uint64_t>(mailbox.bytes + offset + 4)));
    };
    if (!bufferAt(TRANSMIT) || !bufferAt(RECEIVE) || !lengthAt(TRANSMIT) || lengthAt(TRANSMIT) != lengthAt(RECEIVE))
        return MAILBOX_FAILED;
    sendAndReceiveData(port, bufferAt(RECEIVE), bufferAt(TRANSMIT), lengthAt(TRANSMIT));
    return MAILBOX_OK;
}
const MailboxHandler handler(0x84, runBusLoopback);

// Returns the reply of a remote port to a request of the extended link service (ELS).
std::vector<uint8_t> replyToEls(Port& port, const Target& target, const uint8_t* payload, uint32_t length)
{
    constexpr uint8_t ECHO = 0x10, REJECT = 0x01, ACCEPT = 0x02, NOT_SUPPORTED = 0x0B;
    constexpr size_t COMMAND_SIZE = 4;
    // By default, the target with the index 1 rejects the command ECHO. The setting "echo-rejected-by" can select
    // another target.
    const auto targetIndex = static_cast<uint64_t>(&target - targets(port).data());
    if (payload[0] != ECHO || targetIndex == port.getNumericSetting("echo-rejected-by", 1))
        return {REJECT, 0, 0, 0, 0, NOT_SUPPORTED, 0, 0};
    std::vector<uint8_t> reply(length);
    reply[0] = ACCEPT;
    sendAndReceiveData(port, reply.data() + COMMAND_SIZE, payload + COMMAND_SIZE, length - COMMAND_SIZE);
    return reply;
}

}  // namespace
}  // namespace sim

using namespace sim;

int KDL_ConfigLoopback(int board, uint32_t mode, uint32_t /*timeout*/)
{
    return runOnBoard(board, __func__,
                      [&](Port& port) { return configureLoopback(port, getLinkTests(port).loopback, mode); });
}

int KDL_ConfigLoopbackV2(int board, uint32_t link, uint32_t mode, uint32_t /*timeout*/)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        auto& links = getLinkTests(port).linkLoopback;
        // The link must belong to the trunk of this port.
        if (link >= std::size(links) || !(getTrunks(port).linkMask >> link & 1))
            return KDL_NOT_SUPPORTED;
        return configureLoopback(port, links[link], mode);
    });
}

int KDL_EndLoopback(int board)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        // A dead adapter accepts no commands, and so its loopback cannot be ended.
        if (getAdapterStateAfterRestart(port) == AdapterState::Dead)
            return KDL_FAILED;
        LinkTests& tests = getLinkTests(port);
        tests.loopback = KDL_LOOPBACK_OFF;
        std::ranges::fill(tests.linkLoopback, KDL_LOOPBACK_OFF);
        updateLinkStateForLinkTests(port);
        return KDL_OK;
    });
}

int KDL_RunLoopbackTest(int board, KdlLoopbackRequest* request)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        if (!request || !request->transmit || !request->receive || !isAdapterOperational(port) ||
            !getLinkTests(port).loopbackMode())
            return KDL_NOT_READY;
        if (port->link != LinkState::Loopback)
            return KDL_NO_LINK;
        sendAndReceiveData(port, request->receive, request->transmit, request->length);
        addTestDataToStatistics(port, request->length);
        return KDL_OK;
    });
}

int KDL_SendELSCmd(int board, const KdlElsDestination* destination, const void* payload, uint32_t length, void* reply,
                   uint32_t* replyLength)
{
    return runOnBoard(board, __func__, [&](Port& port) -> int {
        constexpr uint32_t BY_WWPN = 0;           // the destination is identified by its WWPN
        constexpr uint32_t MIN_PAYLOAD_SIZE = 4;  // the command code
        if (!destination || destination->kind != BY_WWPN || !payload || length < MIN_PAYLOAD_SIZE || !reply ||
            !replyLength)
            return KDL_FAILED;
        if (!isOnline(port))
            return KDL_NO_LINK;
        const Target* target = findTarget(port, destination->wwpn.wwn);
        if (!target)
            return KDL_UNREACHABLE;
        const std::vector<uint8_t> elsReply = replyToEls(port, *target, static_cast<const uint8_t*>(payload), length);
        const uint32_t bufferSize = *replyLength;
        *replyLength = std::min(bufferSize, static_cast<uint32_t>(elsReply.size()));
        memcpy(reply, elsReply.data(), *replyLength);
        fillRestWithMeaninglessBytes(reply, *replyLength, bufferSize);
        addTestDataToStatistics(port, length);
        return KDL_OK;
    });
}

// On a real host, this call sends a response to a remote port. The simulation stores the response in the blob "response
// TAG" instead, so that tests can read it.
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
