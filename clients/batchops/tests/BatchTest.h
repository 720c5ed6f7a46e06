// The fixture for tests of batch jobs. It uses the real management library.
#pragma once

#include <gmock/gmock.h>

#include <condition_variable>

#include "RmAttributes.h"
#include "RmLibrary.h"
#include "boe.h"
#include "simulation/images/Images.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/TestFolder.h"

using namespace std::chrono_literals;

// Results of a port or a host in the form of Batch::formatHostEvents().
inline const std::string COPY_START = std::to_string(BOE_CB_COPY_START),
                         COPY_SUCCESS = std::to_string(BOE_CB_COPY_SUCCESS),
                         COPY_FAILED = std::to_string(BOE_CB_COPY_FAILED),
                         FWDL_START = std::to_string(BOE_CB_FWDL_START),
                         FWDL_SUCCESS = std::to_string(BOE_CB_FWDL_SUCCESS),
                         FWDL_FAILED = std::to_string(BOE_CB_FWDL_FAILED),
                         DPDL_START = std::to_string(BOE_CB_DPDL_START),
                         DPDL_SUCCESS = std::to_string(BOE_CB_DPDL_SUCCESS),
                         DPDL_FAILED = std::to_string(BOE_CB_DPDL_FAILED);

// Appends a status to one of these texts.
inline std::string withStatus(const std::string& reason, RM_STATUS status)
{
    return reason + "=" + std::to_string(status);
}

// The result of a port whose adapter needs other firmware.
inline const std::string WRONG_FILE = withStatus(FWDL_FAILED, RM_STATUS_ERROR_INCOMP_IMAGE);

constexpr int WAIT = 1, NO_WAIT = 0;  // for BOE_PreExecuteBatchJob()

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
    ~Batch() { BOE_CloseBatchJob(id); }

    void setCallbackEnabled(bool isEnabled) { BOE_RegisterCallBack(id, isEnabled ? callback : nullptr, this); }
    // By default, sets globalFlag, because only drivers before version 8 support parameters of single ports.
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
    // Returns the events of a host as texts: the reason, and the status if it is not RM_STATUS_OK. For example, "102"
    // is BOE_CB_FWDL_START, and "105=194" is BOE_CB_FWDL_FAILED with status 194.
    Texts formatHostEvents(const std::string& host) const
    {
        Texts texts;
        for (const Event& event : events())
            if (event.host == host)
                texts.push_back(std::to_string(event.reason) +
                                (event.status ? "=" + std::to_string(event.status) : ""));
        return texts;
    }

    uint32_t id = 0;
    // The callback calls the first function before it records an event, and the second one afterwards.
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
        EXPECT_EQ(record == nullptr, reason <= BOE_CB_PREEXEC_DONE);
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
    std::string writeParameterFile(const std::vector<std::string>& entries) const
    {
        return folder.write("settings.dpv", sim::image::createDpvFile(entries));
    }

    TestFolder folder;
};
