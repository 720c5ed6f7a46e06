// wholeblock WWPN: reads the attribute block of a port with libdudivarid, and writes it to the standard output. The
// WWPN has 16 hexadecimal digits.
#include <cstdio>
#include <cstdlib>

#include "RmAttributes.h"
#include "RmLibrary.h"
#include "common/Bytes.h"

int main(int count, char** arguments)
{
    if (count != 2 || RM_InitLib() != RM_STATUS_OK)
        return 2;
    HBA_NAME port;
    storeBe<uint64_t>(port.wwn, strtoull(arguments[1], nullptr, 16));
    uint32_t block[1024] = {}, size = sizeof block;
    const RM_STATUS status = RM_GetHBAAttributes({}, port, reinterpret_cast<RM_AttributeBlock*>(block), &size);
    RM_ExitLib();
    return status != RM_STATUS_OK || fwrite(block, 1, size, stdout) != size;
}
