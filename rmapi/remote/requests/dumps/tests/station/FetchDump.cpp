// fetchdump HOST FILE: a program for tests in which two hosts copy dump files at the same time. HOST is an HBA_NAME.
// The exit status is the status of RM_GetDumpFile().
#include <endian.h>

#include <bit>
#include <cstdlib>

#include "RmDiag.h"
#include "RmLibrary.h"

// Copies a dump file from a remote host. The first argument is the name of the host in hexadecimal, and the second one
// the name of the file.
int main(int, char** arguments)
{
    const char *const hostDigits = arguments[1], *const fileName = arguments[2];
    constexpr HBA_NAME ANY_PORT = {{0x10, 0x00, 0x02, 0xD0, 0xF0, 0x01, 0x02, 0x03}};
    if (RM_InitLib() != RM_STATUS_OK)
        abort();
    // The first two digits are the first byte of the name, so the number must be big-endian.
    const auto host = std::bit_cast<HBA_NAME>(htobe64(strtoull(hostDigits, nullptr, 16)));
    const RM_STATUS status = RM_GetDumpFile(host, ANY_PORT, fileName);
    RM_ExitLib();
    return int(status);
}
