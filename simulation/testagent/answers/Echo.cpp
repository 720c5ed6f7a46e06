#include "simulation/testagent/Handlers.h"

namespace agent {

// 0x1FF: the pattern, from byte 16, comes back with all bits inverted.
static void invert(const Request& request, Reply& reply)
{
    Bytes pattern = request.bytesFrom(16);
    for (uint8_t& byte : pattern)
        byte = uint8_t(~byte);
    reply.bytes(16, pattern.data(), pattern.size());
}
static const Handler echo(0x1FF, invert);

}  // namespace agent
