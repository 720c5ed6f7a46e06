// The program setparameter sets a driver parameter of the first port of a remote host, and prints its current value:
//
//     setparameter HOST NAME [VALUE]
//
// Without VALUE, the program only prints the current value.
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "RmApi.h"

// If `value` is null, the function only prints the parameter.
static RM_STATUS setAndPrintParameter(const char* hostName, const char* name, const char* value)
{
    HBA_NAME host;
    if (const RM_STATUS failed = RM_RemoteOOBHostAddr(hostName, 0, &host))
        return failed;
    constexpr uint32_t MAX_ENTRIES = 160;
    std::vector<uint8_t> bytes(sizeof(RM_NodeAddrList) + MAX_ENTRIES * sizeof(HBA_NAME));
    auto* list = reinterpret_cast<RM_NodeAddrList*>(bytes.data());
    list->count = MAX_ENTRIES;
    if (const RM_STATUS failed = RM_GetAllNodeAddr(host, list))
        return failed;
    const HBA_NAME port = list->ports[0];  // the first port is sufficient for the tests

    constexpr int TEMPORARY_FOR_ONE_PORT = 0;  // no flags: neither SET_PARAM_PERMANENT nor SET_PARAM_GLOBAL
    if (value)
        if (const RM_STATUS failed =
                RM_SetDriverParam(host, port, (std::string(name) + '=' + value).c_str(), TEMPORARY_FOR_ONE_PORT))
            return failed;
    std::vector<RM_DriverParam> params(MAX_ENTRIES);
    uint32_t count = MAX_ENTRIES;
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
    const char* const value = arguments[3];  // null if the program was started without VALUE
    const RM_STATUS status = setAndPrintParameter(arguments[1], arguments[2], value);
    if (status != RM_STATUS_OK)
        fprintf(stderr, "setparameter: a request has failed with the status %u\n", status);
    RM_ExitLib();
    return status != RM_STATUS_OK;
}
