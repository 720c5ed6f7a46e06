// The fixture for tests of batch jobs. It uses the real management library.
#pragma once

#include <gmock/gmock.h>

#include <condition_variable>
#include <future>
#include <map>
#include <optional>

#include "RmAttributes.h"
#include "RmLibrary.h"
#include "boe.h"
#include "simulation/images/Images.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestFolder.h"

using namespace std::chrono_literals;

// The events of boe.h without "BOE_CB_":
//   - COPY: the job copies the firmware file to a host
//   - FWDL: the job writes the firmware to a port (firmware download)
//   - DPDL: the job sets the driver parameters of a port (driver parameter download)
inline const std::string COPY_START = "COPY_START", COPY_SUCCESS = "COPY_SUCCESS", COPY_FAILED = "COPY_FAILED";
inline const std::string FWDL_START = "FWDL_START", FWDL_SUCCESS = "FWDL_SUCCESS", FWDL_FAILED = "FWDL_FAILED",
                         FWDL_REBOOT_REQUIRED = "FWDL_REBOOT_REQUIRED", FWDL_DOWNLOAD_TWICE = "FWDL_DOWNLOAD_TWICE",
                         FWDL_RESET_PENDING = "FWDL_RESET_PENDING";
inline const std::string DPDL_START = "DPDL_START", DPDL_PARAM_FAILED = "DPDL_PARAM_FAILED",
                         DPDL_SUCCESS = "DPDL_SUCCESS", DPDL_FAILED = "DPDL_FAILED";

// Returns the name of the event without "BOE_CB_", or the number if the event is not in the table.
inline std::string formatReason(BOE_CALLBACK_REASON reason)
{
    static const std::map<BOE_CALLBACK_REASON, std::string> names = {
        {BOE_CB_JOB_DONE, "JOB_DONE"},
        {BOE_CB_PREEXEC_DONE, "PREEXEC_DONE"},
        {BOE_CB_FWDL_START, FWDL_START},
        {BOE_CB_FWDL_SUCCESS, FWDL_SUCCESS},
        {BOE_CB_FWDL_REBOOT_REQUIRED, FWDL_REBOOT_REQUIRED},
        {BOE_CB_FWDL_FAILED, FWDL_FAILED},
        {BOE_CB_FWDL_DOWNLOAD_TWICE, FWDL_DOWNLOAD_TWICE},
        {BOE_CB_FWDL_RESET_PENDING, FWDL_RESET_PENDING},
        {BOE_CB_COPY_START, COPY_START},
        {BOE_CB_COPY_SUCCESS, COPY_SUCCESS},
        {BOE_CB_COPY_FAILED, COPY_FAILED},
        {BOE_CB_DPDL_START, DPDL_START},
        {BOE_CB_DPDL_PARAM_FAILED, DPDL_PARAM_FAILED},
        {BOE_CB_DPDL_SUCCESS, DPDL_SUCCESS},
        {BOE_CB_DPDL_FAILED, DPDL_FAILED},
    };
    const auto found = names.find(reason);
    return found == names.end() ? std::to_string(reason) : found->second;
}

// Returns the name of the status code, or the number if the code has no name.
inline std::string formatStatus(RM_STATUS status)
{
#define STATUS_NAME(name, code, text) {name, #name},
    static const std::map<RM_STATUS, std::string> names = {RM_STATUS_TABLE(STATUS_NAME)};
#undef STATUS_NAME
    const auto found = names.find(status);
    return found == names.end() ? std::to_string(status) : found->second;
}

// Returns an event with this reason and status, as Batch::formatHostEvents() returns it.
inline std::string withStatus(const std::string& reason, RM_STATUS status)
{
    return reason + " with " + formatStatus(status);
}
// Matches an event with this reason and any status except RM_STATUS_OK.
inline auto withAnyFailure(const std::string& reason)
{
    return testing::StartsWith(reason + " with ");
}

// The event of a port whose adapter needs other firmware than the job has.
inline const std::string WRONG_FILE = withStatus(FWDL_FAILED, RM_STATUS_ERROR_INCOMP_IMAGE);

// Two ports of a remote host with the scenario storage_2.scn. The firmware of the tests fits REMOTE_PORT, but not
// OTHER_ADAPTER.
constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}},
                   OTHER_ADAPTER = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 4}};

constexpr HBA_NAME LOCAL_HOST = {};

// For BOE_PreExecuteBatchJob(): whether the call waits until the file has been copied to all remote hosts.
constexpr int WAIT = 1, NO_WAIT = 0;

// A batch job that records the events of its callback. The destructor closes the job.
class Batch {
public:
    struct Event {
        BOE_CALLBACK_REASON reason;
        std::string host;
        HBA_NAME port;
        int32_t status;
        std::string entry;
    };
    using Texts = std::vector<std::string>;

    Batch(BoeJobType type, const std::string& file) : m_type(type)
    {
        EXPECT_EQ(BOE_CreateBatchJob(type, file.c_str(), &id), BOE_RSLT_SUCCESS);
        setCallbackEnabled(true);
    }
    ~Batch()
    {
        continueDownloads();
        BOE_CloseBatchJob(id);
    }

    void setCallbackEnabled(bool isEnabled) { BOE_RegisterCallBack(id, isEnabled ? callback : nullptr, this); }
    // By default, driver parameters are set for all ports of the host, because drivers from version 8 on do not support
    // parameters of single ports.
    BOE_RESULT addPort(const std::string& host, HBA_NAME port, HBA_NAME hostAddress = {}, int32_t globalFlag = 1) const
    {
        BOE_BATCH_ARG argument{port, hostAddress, globalFlag};
        host.copy(argument.hostName, sizeof argument.hostName);
        return BOE_AddBatchArg(id, &argument);
    }

    // Removes the recorded events, executes the job, and waits for its end.
    void runToEnd()
    {
        {
            const std::lock_guard lock(m_lock);
            m_events.clear();
        }
        EXPECT_EQ(BOE_ExecuteBatchJob(id), BOE_RSLT_SUCCESS);
        EXPECT_TRUE(waitFor(BOE_CB_JOB_DONE));
    }
    // Waits until the callback has received this number of events with this reason. Returns false after a time limit.
    bool waitFor(BOE_CALLBACK_REASON reason, size_t count = 1)
    {
        std::unique_lock lock(m_lock);
        return m_change.wait_for(lock, 1000s, [&] { return countEvents(m_events, reason) >= count; });
    }

    std::vector<Event> events() const
    {
        const std::lock_guard lock(m_lock);
        return m_events;
    }
    size_t count(BOE_CALLBACK_REASON reason) const { return countEvents(events(), reason); }
    // Returns the events of a host as texts: the reason, and the status if it is not RM_STATUS_OK. An example is
    // "FWDL_FAILED with RM_STATUS_ERROR_CHECKSUM".
    Texts formatHostEvents(const std::string& host) const
    {
        Texts texts;
        for (const Event& event : events())
            if (event.host == host)
                texts.push_back(event.status ? withStatus(formatReason(event.reason), RM_STATUS(event.status))
                                             : formatReason(event.reason));
        return texts;
    }

    // Makes each download wait in its first callback (BOE_CB_FWDL_START) until continueDownloads() is called. So the
    // job keeps running for as long as the test needs.
    void holdDownloads()
    {
        m_release.emplace();
        afterRecorded = [mayContinue = m_release->get_future().share()](const Event& event) {
            if (event.reason == BOE_CB_FWDL_START)
                mayContinue.wait();
        };
    }
    void continueDownloads()
    {
        if (m_release)
            m_release->set_value();
        m_release.reset();
    }

    uint32_t id = 0;
    // A test can set these functions. The callback calls them before and after it records an event.
    std::function<void(const Event&)> beforeRecorded = [](const Event&) {}, afterRecorded = beforeRecorded;

private:
    static size_t countEvents(const std::vector<Event>& events, BOE_CALLBACK_REASON reason)
    {
        return size_t(std::ranges::count(events, reason, &Event::reason));
    }

    static void callback(uint32_t id, BOE_CALLBACK_REASON reason, BOE_CALLBACK_RECORD* record, void* self)
    {
        Batch& batch = *static_cast<Batch*>(self);
        EXPECT_EQ(id, batch.id);
        const bool concernsWholeJob = reason == BOE_CB_JOB_DONE || reason == BOE_CB_PREEXEC_DONE;
        EXPECT_EQ(record == nullptr, concernsWholeJob) << "only events of a host or a port must have a record";
        Event event{reason};
        if (record && batch.m_type == BOE_JOB_DRIVER_PARAMS) {
            const auto& entry = record->param.paramEntry;
            event = {reason, record->hostName, record->hbaAddress, record->param.status,
                     std::string(entry, strnlen(entry, sizeof entry))};
        } else if (record) {
            event = {reason, record->hostName, record->hbaAddress, record->status};
        }
        batch.beforeRecorded(event);
        {
            const std::lock_guard lock(batch.m_lock);
            batch.m_events.push_back(event);
            batch.m_change.notify_all();
        }
        batch.afterRecorded(event);
    }

    const BoeJobType m_type;
    std::optional<std::promise<void>> m_release;  // has a value while downloads are held
    mutable std::mutex m_lock;
    std::condition_variable m_change;
    std::vector<Event> m_events;
};

class BatchTest : public AdapterTest {
protected:
    BatchTest() { EXPECT_EQ(RM_InitLib(), RM_STATUS_OK); }
    ~BatchTest() override { RM_ExitLib(); }

    static std::string readFirmwareVersion(HBA_NAME host, HBA_NAME port)
    {
        uint32_t block[2048], size = sizeof block;
        uint16_t length = 0;
        EXPECT_EQ(RM_GetHBAAttributes(host, port, reinterpret_cast<RM_AttributeBlock*>(block), &size), RM_STATUS_OK);
        return static_cast<const char*>(RM_GetAttributeValue(block, FirmwareVersion, &length, nullptr));
    }
    // Writes a firmware file for adapters of the family DIREZOV_G5, and returns its path. The file has the same name in
    // each folder.
    static std::string writeFirmwareFile(const TestFolder& folder, const std::string& version, size_t size = 4096)
    {
        return folder.write("new.grp", sim::image::createSli4FirmwareImage(DIREZOV_G5, version, size));
    }
    std::string writeParameterFile(const std::vector<std::string>& entries) const
    {
        return folder.write("settings.dpv", sim::image::createDriverParameterFile(entries));
    }

    TestFolder folder;
};
