/* localports: prints the adapter ports of this host, with their models and firmware versions.
 *
 * This example is written in C, and uses libadmlocal. This library manages only the ports of this host, and only
 * root may use it. */
#include <stdio.h>
#include <stdlib.h>

#include "LrmApi.h"

/* Prints an attribute that is a text, or "-" if it is missing. */
static void printTextAttribute(const void* block, uint32_t tag)
{
    uint16_t length;
    const char* text = RM_GetAttributeValue(block, tag, &length, NULL);
    printf("  %.*s", text ? length : 1, text ? text : "-");
}

static RM_STATUS printPort(HBA_NAME port)
{
    uint64_t block[1024] = {0}; /* zeros mean that there are no attributes */
    uint32_t size = sizeof block;
    const RM_STATUS status = LRM_GetHBAAttributes(port, (RM_AttributeBlock*)block, &size);
    for (size_t i = 0; i < sizeof port.wwn; ++i)
        printf(i ? ":%02x" : "%02x", port.wwn[i]);
    printTextAttribute(block, Model);
    printTextAttribute(block, FirmwareVersion);
    printf("\n");
    return status;
}

/* Prints all ports. Returns the status of the last call that has failed, or RM_STATUS_OK. */
static RM_STATUS printLocalPorts(void)
{
    enum { CAPACITY = 1024 };
    const HBA_NAME thisHost = {{0}};
    RM_NodeAddrList* list = malloc(sizeof *list + CAPACITY * sizeof(HBA_NAME));
    if (!list)
        return RM_STATUS_ERROR_BUFFER_ALLOC;
    list->count = CAPACITY; /* LRM_GetAllNodeAddr() replaces the capacity by the number of ports */
    RM_STATUS status = LRM_GetAllNodeAddr(thisHost, list);
    const uint32_t count = status == RM_STATUS_OK ? list->count : 0;
    for (uint32_t i = 0; i < count; ++i) {
        const RM_STATUS failed = printPort(list->ports[i]);
        if (failed)
            status = failed;
    }
    free(list);
    return status;
}

int main(void)
{
    RM_STATUS status = LRM_InitLib();
    /* RM_STATUS_ERROR can mean that the library is running, but cannot use all adapters. In this case, a second call of
     * LRM_InitLib() succeeds. This call needs its own LRM_ExitLib(). */
    if (status == RM_STATUS_ERROR && LRM_InitLib() == RM_STATUS_OK) {
        fprintf(stderr, "localports: warning: some adapters cannot be used\n");
        LRM_ExitLib();
        status = RM_STATUS_OK;
    }
    if (status == RM_STATUS_OK)
        status = printLocalPorts();
    if (status == RM_STATUS_ERROR_NOT_PRIVILEGED) {
        fprintf(stderr, "localports: only root may use this library\n");
    } else if (status != RM_STATUS_OK) {
        char text[256];
        RM_StatusString(status, text, sizeof text);
        fprintf(stderr, "localports: failed with status %d %s\n", (int)status, text); /* some codes have no text */
    }
    LRM_ExitLib();
    return status == RM_STATUS_OK ? 0 : 1;
}
