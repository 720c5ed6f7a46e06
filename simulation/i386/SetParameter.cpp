// setparameter HOST NAME [VALUE]: sets a driver parameter of the host's first port, and prints its present value.
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "RmApi.h"

static RM_STATUS run(const char* hostName, const char* name, const char* value)
{
    HBA_NAME host;
    if (const RM_STATUS failed = RM_RemoteOOBHostAddr(hostName, 0, &host))
        return failed;
    constexpr uint32_t ROOM = 160;
    std::vector<uint8_t> bytes(sizeof(RM_NodeAddrList) + ROOM * sizeof(HBA_NAME));
    auto* list = reinterpret_cast<RM_NodeAddrList*>(bytes.data());
    list->count = ROOM;
    if (const RM_STATUS failed = RM_GetAllNodeAddr(host, list))
        return failed;
    const HBA_NAME port = list->ports[0];

    if (value)
        if (const RM_STATUS failed = RM_SetDriverParam(host, port, (std::string(name) + '=' + value).c_str(), 0))
            return failed;
    std::vector<RM_DriverParam> params(ROOM);
    uint32_t count = ROOM;
    if (const RM_STATUS failed = RM_GetDriverParams(host, port, params.data(), &count))
        return failed;
    for (uint32_t i = 0; i < count; ++i)
        if (strcmp(params[i].name, name) == 0)
            printf("%u\n", params[i].current);
    return RM_STATUS_OK;
}

int main(int count, char** arguments)
{
    if (count < 3 || RM_InitLib() != RM_STATUS_OK)
        return 2;
    const RM_STATUS status = run(arguments[1], arguments[2], arguments[3]);
    if (status != RM_STATUS_OK)
        fprintf(stderr, "setparameter: status %u\n", status);
    RM_ExitLib();
    return status != RM_STATUS_OK;
}
