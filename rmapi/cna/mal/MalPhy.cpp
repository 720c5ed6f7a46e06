#include "rmapi/cna/mal/MalPhy.h"

#include "rmapi/cna/mal/MalNodes.h"

RM_STATUS MAL_10GBaseT_SetCableNVP(int32_t port, int nvp)
{
    return (MalNode(port) / "BaseT10G").set("NVPValue", std::to_string(nvp));
}
