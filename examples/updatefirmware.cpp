// updatefirmware FILE [HOST...]: writes a firmware file to every adapter that it fits, on this host and on others on
// which the management agent runs.
//
// An example of batch jobs. The library copies the file and works on the hosts side by side; this program only chooses
// the adapters and prints what it hears.
#include <atomic>
#include <cstdio>
#include <semaphore>
#include <set>

#include "Ports.h"
#include "Texts.h"
#include "boe.h"

// ---- Choosing

// An adapter reads a file as one of its own generation, so one for another may seem damaged to it.
static bool isAboutTheFile(RM_STATUS verdict)
{
    return (verdict >= RM_STATUS_ERROR_INCOMP_IMAGE && verdict <= RM_STATUS_ERROR_READING_RESOURCE) ||
           verdict == RM_STATUS_ERROR_HW_FW_NOT_SUPPORTED;
}

static void showLine(const char* host, HBA_NAME port, const std::string& text)
{
    printf("  %-10s %-23s  %s\n", host, port == HBA_NAME{} ? "" : nameText(port).c_str(), text.c_str());
}

// The ports of an adapter share its firmware, so one of each is added; each port of an older one has its own. False
// when it is not known of every port whether the file fits it.
static bool addAdapters(uint32_t job, const char* file, HBA_NAME host, const char* hostName)
{
    std::vector<HBA_NAME> ports;
    if (const RM_STATUS failed = listPorts(host, ports)) {
        fprintf(stderr, "updatefirmware: %s: %s\n", hostName, textOf(failed).c_str());
        return false;
    }
    bool isComplete = true;
    std::set<std::string> added;  // serial numbers
    for (const HBA_NAME port : ports) {
        const Attributes adapter(RM_GetHBAAttributes, host, port);
        if (added.contains(adapter.text(SerialNumber)))
            continue;
        if (const RM_STATUS refused = adapter.status() ? adapter.status() : RM_VerifyFirmwareA(host, port, file)) {
            showLine(hostName, port, adapter.text(Model) + " is left out: " + textOf(refused));
            isComplete &= isAboutTheFile(refused);
            continue;
        }
        showLine(hostName, port, adapter.text(Model) + " with " + adapter.text(FirmwareVersion) + " takes the file");
        BOE_BATCH_ARG argument{.hbaAddress = port, .proxyAddress = host};
        snprintf(argument.hostName, sizeof argument.hostName, "%s", hostName);
        BOE_AddBatchArg(job, &argument);
        const bool isOlder = adapter.number<uint32_t>(FunctionType, FUNCTION_TYPE_FC) == FUNCTION_TYPE_FC;
        if (!isOlder && adapter.text(SerialNumber) != Attributes::MISSING)
            added.insert(adapter.text(SerialNumber));
    }
    return isComplete;
}

static bool addHosts(uint32_t job, const char* file, char** names)
{
    constexpr HBA_NAME THIS_HOST = {};
    bool isComplete = addAdapters(job, file, THIS_HOST, BOE_LOCAL_HOST);
    for (; *names; ++names) {
        HBA_NAME host;
        const bool isKnown = findHost(*names, host);
        if (!isKnown)
            fprintf(stderr, "updatefirmware: there is no host %s\n", *names);
        isComplete &= isKnown && addAdapters(job, file, host, *names);
    }
    return isComplete;
}

// ---- Following the job

struct Progress {
    std::atomic<bool> hasFailed = false;
    std::binary_semaphore done{0};
};

static const char* eventText(BOE_CALLBACK_REASON reason)
{
    static constexpr struct {
        BOE_CALLBACK_REASON reason;
        const char* text;
    } EVENTS[] = {
        {BOE_CB_COPY_START, "copying the file"},
        {BOE_CB_COPY_SUCCESS, "copied"},
        {BOE_CB_PREEXEC_DONE, "copying has ended"},
        {BOE_CB_FWDL_START, "writing"},
        {BOE_CB_FWDL_SUCCESS, "the new firmware runs"},
        {BOE_CB_FWDL_REBOOT_REQUIRED, "written; it runs after a reboot"},
        {BOE_CB_FWDL_DOWNLOAD_TWICE, "reboot, and write it once more"},
        {BOE_CB_FWDL_RESET_PENDING, "written; other changes wait for a reset"},
        {BOE_CB_JOB_DONE, "done"},
    };
    for (const auto& event : EVENTS)
        if (event.reason == reason)
            return event.text;
    return "failed";
}

// Several threads may be in here at once.
static void showEvent(uint32_t, BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD* record, void* userData)
{
    Progress& progress = *static_cast<Progress*>(userData);
    std::string text = eventText(reason);
    if (reason == BOE_CB_COPY_FAILED || reason == BOE_CB_FWDL_FAILED) {
        text += ": " + textOf(RM_STATUS(record->status));
        progress.hasFailed = true;
    }
    record ? showLine(record->hostName, record->hbaAddress, text) : showLine("", {}, text);
    if (reason == BOE_CB_JOB_DONE)
        progress.done.release();
}

static bool update(const char* file, char** hosts)
{
    uint32_t job;
    if (BOE_CreateBatchJob(BOE_JOB_FIRMWARE, file, &job) != BOE_RSLT_SUCCESS) {
        fprintf(stderr, "updatefirmware: no job can be created\n");
        return false;
    }
    Progress progress;
    BOE_RegisterCallBack(job, showEvent, &progress);
    const bool isComplete = addHosts(job, file, hosts);
    const bool isStarted = BOE_ExecuteBatchJob(job) == BOE_RSLT_SUCCESS;
    if (isStarted)
        progress.done.acquire();
    else
        fprintf(stderr, "updatefirmware: %s fits no adapter\n", file);
    BOE_CloseBatchJob(job);
    return isComplete && isStarted && !progress.hasFailed;
}

int main(int count, char** arguments)
{
    if (count < 2) {
        fprintf(stderr, "usage: updatefirmware FILE [HOST...]\n");
        return 2;
    }
    setvbuf(stdout, nullptr, _IOLBF, 0);  // events are to be seen at once, in a file or a pipe too
    const bool isDone = startLibrary("updatefirmware") && update(arguments[1], arguments + 2);
    RM_ExitLib();
    return isDone ? 0 : 1;
}
