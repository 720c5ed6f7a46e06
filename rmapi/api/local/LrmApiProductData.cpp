// Functions that read the product data of local adapters.
#include "rmapi/attributes/PortProductData.h"

RM_STATUS LRM_GetVPD(HBA_NAME port, uint8_t* buffer, uint32_t* length)
{
    return CRM_GetVPD(port, buffer, length);
}

RM_STATUS LRM_GetVPDV2(HBA_NAME port, int32_t kind, uint8_t* buffer, uint32_t* length)
{
    return kind == VPD_KIND_FRU ? CRM_GetFRUVPD(port, buffer, length) : CRM_GetVPD(port, buffer, length);
}
