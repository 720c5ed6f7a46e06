/* installation.sh compiles this program against the installed headers, to show that a C program can use them. */
#include <semaphore.h>
#include <stdio.h>
#include <stdlib.h>

#include "RmApi.h"
#include "hbadisc.h"

/* Ends the program with a message if a step has failed. */
static void require(int isDone, const char* step)
{
    if (isDone)
        return;
    fprintf(stderr, "%s failed\n", step);
    exit(1);
}

static void showFirstPort(void)
{
    /* The record selects the port with the index 0. `word2` must always be 1 (see RmAdapterInfo.h). */
    RM_LocalPort first = {.adapterIndex = 0, .word2 = 1};
    HBA_info_v2 info;
    require(RM_GetLocalHBAInfoV2(&first, &info) == RM_STATUS_OK, "finding the first port");

    const HBA_NAME thisHost = {{0}};
    static uint64_t block[1024];
    uint32_t size = sizeof block;
    require(RM_GetHBAAttributes(thisHost, info.wwpn, (RM_AttributeBlock*)block, &size) == RM_STATUS_OK,
            "reading the attributes of the port");
    uint16_t length;
    const char* model = RM_GetAttributeValue(block, Model, &length, NULL);
    require(model != NULL, "finding the model among the attributes");
    printf("%.*s", length, model);
}

/* The callback of discovery. Posts the semaphore at the end of the cycle that this program has started. */
static void reportCycleEnd(uint32_t reason, void* semaphore)
{
    if (reason & DISC_REASON_FORCED)
        sem_post(semaphore);
}

static void showPortCount(void)
{
    static sem_t cycleEnd;
    sem_init(&cycleEnd, 0, 0);
    require(HBADisc_Startup(0), "connecting to the discovery daemon");
    HBADisc_RegisterCallBack(reportCycleEnd, DISC_REASON_FORCED, &cycleEnd);
    HBADisc_StartDiscoveryCycle();
    sem_wait(&cycleEnd);
    int count = 0;
    hba_discovery_info port;
    for (int more = HBADisc_GetFirstHba(&port); more; more = HBADisc_GetNextHba(&port))
        ++count;
    printf(", %d ports\n", count);
    HBADisc_Terminate();
}

int main(void)
{
    require(RM_InitLib() == RM_STATUS_OK, "starting the library");
    showFirstPort();
    showPortCount();
    RM_ExitLib();
    return 0;
}
