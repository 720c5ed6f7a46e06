// fetchdump HOST NAME: copies a dump file from a remote host. HOST is the name of the host (HBA_NAME) in hexadecimal.
// The exit status is the status of RM_GetDumpFile().
#include <endian.h>

#include <bit>
#include <cstdlib>

#include "RmDiag.h"
#include "RmLibrary.h"

int main(int, char** arguments)
{
    constexpr HBA_NAME ANY_PORT = {{0x10, 0x00, 0x02, 0xD0, 0xF0, 0x01, 0x02, 0x03}};
    if (RM_InitLib() != RM_STATUS_OK)
        abort();
    // The first two digits are the first byte of the name, so the number must be big-endian.
    const auto host = std::bit_cast<HBA_NAME>(htobe64(strtoull(arguments[1], nullptr, 16)));
    const RM_STATUS status = RM_GetDumpFile(host, ANY_PORT, arguments[2]);
    RM_ExitLib();
    return int(status);
}
