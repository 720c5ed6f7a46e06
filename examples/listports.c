/* listports: prints the WWPN of each adapter port of this host. */
#include <stdio.h>
#include <stdlib.h>

#include "RmApi.h"

int main(void)
{
    const RM_STATUS status = RM_InitLib();
    if (status != RM_STATUS_OK)
        printf("RM_InitLib has returned %u (see RmStatus.h)\n", status);

    const HBA_NAME thisHost = {{0}};
    RM_NodeAddrList* list = malloc(sizeof *list + 1024 * sizeof(HBA_NAME));
    list->count = 1024; /* the capacity of the list; the call replaces it with the number of ports */
    if (RM_GetAllNodeAddr(thisHost, list) == RM_STATUS_OK)
        for (uint32_t i = 0; i < list->count; ++i)
            for (int byte = 0; byte < 8; ++byte)
                printf("%02x%c", list->ports[i].wwn[byte], byte < 7 ? ':' : '\n');

    free(list);
    RM_ExitLib();
}
