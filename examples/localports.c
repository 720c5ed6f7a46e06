/* localports: prints the adapter ports of this host.
 *
 * An example of the library that manages only its own host, in C. Only root may use it. */
#include <stdio.h>
#include <stdlib.h>

#include "LrmApi.h"

static void showText(const void* block, uint32_t tag)
{
    uint16_t length;
    const char* text = RM_GetAttributeValue(block, tag, &length, NULL);
    printf("  %.*s", text ? length : 1, text ? text : "-");
}

static RM_STATUS showPort(HBA_NAME port)
{
    uint64_t block[1024] = {0}; /* without an attribute until the call succeeds */
    uint32_t size = sizeof block;
    const RM_STATUS status = LRM_GetHBAAttributes(port, (RM_AttributeBlock*)block, &size);
    for (size_t i = 0; i < sizeof port.wwn; ++i)
        printf(i ? ":%02x" : "%02x", port.wwn[i]);
    showText(block, Model);
    showText(block, FirmwareVersion);
    printf("\n");
    return status;
}

/* The last failure, if any. */
static RM_STATUS showPorts(void)
{
    enum { ROOM = 1024 };
    const HBA_NAME thisHost = {{0}};
    RM_NodeAddrList* list = malloc(sizeof *list + ROOM * sizeof(HBA_NAME));
    if (!list)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    list->count = ROOM;
    RM_STATUS status = LRM_GetAllNodeAddr(thisHost, list);
    const uint32_t count = status == RM_STATUS_OK ? list->count : 0;
    for (uint32_t i = 0; i < count; ++i) {
        const RM_STATUS failed = showPort(list->ports[i]);
        if (failed)
            status = failed;
    }
    free(list);
    return status;
}

int main(void)
{
    RM_STATUS status = LRM_InitLib();
    if (status == RM_STATUS_ERROR && LRM_InitLib() == RM_STATUS_OK) { /* a further start only tells that it is up */
        fprintf(stderr, "localports: not every adapter can be used\n");
        LRM_ExitLib();
        status = RM_STATUS_OK;
    }
    if (status == RM_STATUS_OK)
        status = showPorts();
    if (status == RM_STATUS_ERROR_NOT_PRIVILEGED) {
        fprintf(stderr, "localports: only root may use the adapters\n");
    } else if (status != RM_STATUS_OK) {
        char text[256];
        RM_StatusString(status, text, sizeof text);
        fprintf(stderr, "localports: status %d %s\n", (int)status, text); /* some codes have no text */
    }
    LRM_ExitLib();
    return status == RM_STATUS_OK ? 0 : 1;
}
