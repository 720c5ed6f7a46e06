// Builds the attribute block of this host.
#include "common/Files.h"
#include "common/Settings.h"
#include "rmapi/adapters/readings/LinuxDistribution.h"
#include "rmapi/attributes/AttributeSources.h"

RM_STATUS buildServerAttributes(const HBA_NAME*, void* entries, uint32_t* count, uint16_t* used, uint16_t size)
{
    char repository[256] = "";
    getRepository(repository);
    char os[64] = "";
    const uint32_t osType = CRM_GetOsVersionStr(os, sizeof os);

    CallerBlockWriter block(entries, count, used, size);
    appendHostName(block, ServerHostName);
    appendValue(block, ServerRepositoryDir, repository);
    appendValue(block, ServerRepositoryDirCopy, repository);
    block.addText(RemoteManagerVersion, PRODUCT_VERSION);
    block.addNumber32(ServerOsType, osType);
    appendValue(block, OperatingSystem, os);
    block.addNumber32(ServerLocalPortCount, GetLocalDovovePortCount());
    return block.finalStatus();
}
