#include "simulation/testagent/Handlers.h"

namespace agent {

// Request 0x1FF tests the connection. The reply contains the same bytes from byte 16 on, with all bits inverted.
static void replyToConnectionTest(const Request& request, Reply& reply)
{
    Bytes pattern = request.bytesFrom(16);
    for (uint8_t& byte : pattern)
        byte = uint8_t(~byte);
    reply.writeBytes(16, pattern.data(), pattern.size());
}
static const Handler echo(0x1FF, replyToConnectionTest);

}  // namespace agent
