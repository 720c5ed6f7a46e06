// The 10GBASE-T interface of a port.
#include <string>

#include "rmapi/cna/mal/Mal.h"
#include "rmapi/cna/mal/MalNic.h"

RM_STATUS MAL_10GBaseT_SetCableNVP(int32_t port, int nvp)
{
    int32_t phy = 0, property = 0;
    if (const RM_STATUS failed = MAL_get_node_tag(port, "BaseT10G", &phy, MAL_CHILD))
        return failed;
    if (const RM_STATUS failed = MAL_get_node_tag(phy, "NVPValue", &property, MAL_PROPERTY))
        return failed;
    const std::string value = std::to_string(nvp);
    return MAL_set_property_val(phy, property, value.c_str(), uint32_t(value.size()));
}
