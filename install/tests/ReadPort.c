/* Prints the model of this host's first port, and how many ports the discovery daemon knows. installation.sh compiles
 * it with every public header. */
#include <semaphore.h>
#include <stdio.h>
#include <stdlib.h>

#include "RmApi.h"
#include "hbadisc.h"

static void require(int holds, const char* step)
{
    if (holds)
        return;
    fprintf(stderr, "%s failed\n", step);
    exit(1);
}

static void showFirstPort(void)
{
    RM_LocalPort first = {.adapterIndex = 0, .word2 = 1};
    HBA_info_v2 info;
    require(RM_GetLocalHBAInfoV2(&first, &info) == RM_STATUS_OK, "finding the port");

    const HBA_NAME thisHost = {{0}};
    static uint64_t block[1024];
    uint32_t size = sizeof block;
    require(RM_GetHBAAttributes(thisHost, info.wwpn, (RM_AttributeBlock*)block, &size) == RM_STATUS_OK, "reading it");
    uint16_t length;
    const char* model = RM_GetAttributeValue(block, Model, &length, NULL);
    require(model != NULL, "reading its model");
    printf("%.*s", length, model);
}

static void post(uint32_t reason, void* semaphore)
{
    if (reason & DISC_REASON_FORCED)
        sem_post(semaphore);
}

static void showDiscovered(void)
{
    static sem_t cycleDone;
    sem_init(&cycleDone, 0, 0);
    require(HBADisc_Startup(0), "reaching the daemon");
    HBADisc_RegisterCallBack(post, DISC_REASON_FORCED, &cycleDone);
    HBADisc_StartDiscoveryCycle();
    sem_wait(&cycleDone);
    int count = 0;
    hba_discovery_info port;
    for (int more = HBADisc_GetFirstHba(&port); more; more = HBADisc_GetNextHba(&port))
        ++count;
    printf(", %d ports\n", count);
    HBADisc_Terminate();
}

int main(void)
{
    require(RM_InitLib() == RM_STATUS_OK, "the library's start");
    showFirstPort();
    showDiscovered();
    RM_ExitLib();
    return 0;
}
