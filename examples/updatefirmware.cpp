// updatefirmware FILE [HOST...]: writes a firmware file to all adapters that it fits, on this host and on remote hosts,
// which must run the management agent.
//
// This example uses a batch job (boe.h), which updates many adapters at the same time. The job can be closed after the
// callback has received BOE_CB_JOB_DONE.
#include <algorithm>
#include <atomic>
#include <cstdio>
#include <semaphore>

#include "Ports.h"
#include "Texts.h"
#include "boe.h"

// ---- Choosing the adapters

// Returns true if the status can mean that the file is for other adapters. Some of these codes can also mean a damaged
// file. The program still reports a failure then, because this file fits no adapter.
static bool canFileBeForOtherAdapters(RM_STATUS status)
{
    return (status >= RM_STATUS_ERROR_INCOMP_IMAGE && status <= RM_STATUS_ERROR_READING_RESOURCE) ||
           status == RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
}

static void printLineForPort(const char* host, HBA_NAME port, const std::string& text)
{
    printf("  %-10s %-23s  %s\n", host, port == HBA_NAME{} ? "" : formatWwn(port).c_str(), text.c_str());
}

// The attributes that show whether two ports of a host belong to the same adapter. RmAttributes.h describes the rule.
struct PortLocation {
    static constexpr uint32_t MISSING = 0xFFFFFFFF;

    explicit PortLocation(const Attributes& port)
        : serialNumber(port.text(SerialNumber)),
          pciBus(port.number(PciBusNumber, MISSING)),
          pciFunction(port.number(PciFunctionNumber, MISSING))
    {
    }

    // Returns false if an attribute is missing. The program then updates the same adapter several times, which is
    // better than not at all.
    bool isOnSameAdapterAs(const PortLocation& other) const
    {
        if (serialNumber == Attributes::MISSING || pciBus == MISSING || pciFunction == MISSING)
            return false;
        constexpr uint32_t BITS_0_TO_2 = 0x7;
        const uint32_t differentBits = pciFunction ^ other.pciFunction;
        return serialNumber == other.serialNumber && pciBus == other.pciBus && differentBits != 0 &&
               differentBits <= BITS_0_TO_2;
    }

    std::string serialNumber;
    uint32_t pciBus, pciFunction;
};

// Adds each adapter of a host to the job if the firmware file fits this adapter. Returns false if an adapter could not
// be checked.
//
// Older adapters have a separate firmware for each port, so the job needs all their ports.
static bool addAdaptersOfHostToJob(uint32_t job, const char* file, HBA_NAME host, const char* hostName)
{
    std::vector<HBA_NAME> ports;
    if (const RM_STATUS failed = listPorts(host, ports)) {
        fprintf(stderr, "updatefirmware: cannot list the ports of %s: %s\n", hostName, statusText(failed).c_str());
        return false;
    }
    bool isComplete = true;
    // One port of each newer adapter in the job. These adapters need no further port, because their ports share one
    // firmware.
    std::vector<PortLocation> portsOfNewerAdapters;
    for (const HBA_NAME port : ports) {
        const Attributes adapter(RM_GetHBAAttributes, host, port);
        const PortLocation location(adapter);
        const auto isOnSameAdapter = [&](const PortLocation& other) { return location.isOnSameAdapterAs(other); };
        if (std::ranges::any_of(portsOfNewerAdapters, isOnSameAdapter))
            continue;
        if (const RM_STATUS failed = adapter.status() ? adapter.status() : RM_VerifyFirmwareA(host, port, file)) {
            printLineForPort(hostName, port, adapter.text(Model) + " is not updated: " + statusText(failed));
            isComplete &= canFileBeForOtherAdapters(failed);
            continue;
        }
        printLineForPort(hostName, port,
                         adapter.text(Model) + " will be updated from version " + adapter.text(FirmwareVersion));
        BOE_BATCH_ARG argument{.hbaAddress = port, .proxyAddress = host};
        snprintf(argument.hostName, sizeof argument.hostName, "%s", hostName);
        BOE_AddBatchArg(job, &argument);
        // Only ports of older adapters have the type FUNCTION_TYPE_FC. Newer adapters report another type, even for
        // Fibre Channel (see RM_FunctionTypeValue).
        const bool isOlder = adapter.number<uint32_t>(FunctionType, FUNCTION_TYPE_FC) == FUNCTION_TYPE_FC;
        if (!isOlder)
            portsOfNewerAdapters.push_back(location);
    }
    return isComplete;
}

// Adds the adapters of this host and of the named hosts.
static bool addAdaptersOfAllHostsToJob(uint32_t job, const char* file, char** names)
{
    constexpr HBA_NAME THIS_HOST = {};
    bool isComplete = addAdaptersOfHostToJob(job, file, THIS_HOST, BOE_LOCAL_HOST);
    for (; *names; ++names) {
        HBA_NAME host;
        const bool isKnown = findHost(*names, host);
        if (!isKnown)
            fprintf(stderr, "updatefirmware: unknown host %s\n", *names);
        isComplete &= isKnown && addAdaptersOfHostToJob(job, file, host, *names);
    }
    return isComplete;
}

// ---- Following the job

// The callback stores the progress of the job in this record, and the main thread reads it.
struct Progress {
    std::atomic<bool> hasFailed = false;
    std::binary_semaphore done{0};  // released at the end of the job
};

static const char* eventText(BOE_CALLBACK_REASON reason)
{
    static constexpr struct {
        BOE_CALLBACK_REASON reason;
        const char* text;
    } EVENTS[] = {
        {BOE_CB_COPY_START, "copying the file"},
        {BOE_CB_COPY_SUCCESS, "file copied"},
        {BOE_CB_PREEXEC_DONE, "all copies have ended"},
        {BOE_CB_FWDL_START, "writing the firmware"},
        {BOE_CB_FWDL_SUCCESS, "updated, the new firmware is running"},
        {BOE_CB_FWDL_REBOOT_REQUIRED, "updated, restart the host to run the new firmware"},
        {BOE_CB_FWDL_DOWNLOAD_TWICE, "restart the host, then update again"},
        {BOE_CB_FWDL_RESET_PENDING, "updated, other settings take effect after a reset"},
        {BOE_CB_JOB_DONE, "the job has ended"},
    };
    for (const auto& event : EVENTS)
        if (event.reason == reason)
            return event.text;
    return "failed";
}

// The callback. The library may call it on several threads at the same time. `record` is null for the events
// BOE_CB_PREEXEC_DONE and BOE_CB_JOB_DONE, which concern the whole job.
static void printEvent(uint32_t, BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD* record, void* userData)
{
    Progress& progress = *static_cast<Progress*>(userData);
    std::string text = eventText(reason);
    if (reason == BOE_CB_COPY_FAILED || reason == BOE_CB_FWDL_FAILED) {
        text += ": " + statusText(RM_STATUS(record->status));
        progress.hasFailed = true;
    }
    if (record)
        printLineForPort(record->hostName, record->hbaAddress, text);
    else
        printLineForPort("", {}, text);
    if (reason == BOE_CB_JOB_DONE)
        progress.done.release();
}

// Updates the firmware of the adapters of all hosts, in one job. Returns false if an adapter could not be checked or
// updated, or if the file fits none of the adapters.
static bool update(const char* file, char** hosts)
{
    uint32_t job;
    if (BOE_CreateBatchJob(BOE_JOB_FIRMWARE, file, &job) != BOE_RSLT_SUCCESS) {
        fprintf(stderr, "updatefirmware: cannot create the job\n");
        return false;
    }
    Progress progress;
    BOE_RegisterCallBack(job, printEvent, &progress);
    const bool isComplete = addAdaptersOfAllHostsToJob(job, file, hosts);
    const bool isStarted = BOE_ExecuteBatchJob(job) == BOE_RSLT_SUCCESS;
    if (isStarted)
        progress.done.acquire();
    else
        fprintf(stderr, "updatefirmware: %s fits none of the adapters\n", file);
    BOE_CloseBatchJob(job);
    return isComplete && isStarted && !progress.hasFailed;
}

int main(int count, char** arguments)
{
    if (count < 2) {
        fprintf(stderr, "usage: updatefirmware FILE [HOST...]\n");
        return 2;
    }
    setvbuf(stdout, nullptr, _IOLBF, 0);  // prints each line at once, also into a file or a pipe
    const bool isDone = startManagementLibrary("updatefirmware") && update(arguments[1], arguments + 2);
    RM_ExitLib();
    return isDone ? 0 : 1;
}
