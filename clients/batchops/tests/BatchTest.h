// The fixture of tests of batch jobs, with the real management library.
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

// A job, and what its callback has heard.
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

    void setCallbackEnabled(bool on) { BOE_RegisterCallBack(id, on ? callback : nullptr, this); }
    // Only drivers up to version 7 keep parameters for single ports.
    BOE_RESULT add(const std::string& host, HBA_NAME port, HBA_NAME address = {}, int32_t global = 1) const
    {
        BOE_BATCH_ARG argument{port, address, global};
        host.copy(argument.hostName, sizeof argument.hostName);
        return BOE_AddBatchArg(id, &argument);
    }

    // Executes it, to its end.
    void runToEnd()
    {
        {
            const std::lock_guard lock(m_lock);
            m_events.clear();
        }
        EXPECT_EQ(BOE_ExecuteBatchJob(id), BOE_RSLT_SUCCESS);
        EXPECT_TRUE(waitFor(BOE_CB_JOB_DONE));
    }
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
    // "102", "105=194": the reasons of a host, with the statuses that are not 0.
    Texts formatHostReasons(const std::string& host) const
    {
        Texts texts;
        for (const Event& event : events())
            if (event.host == host)
                texts.push_back(std::to_string(event.reason) +
                                (event.status ? "=" + std::to_string(event.status) : ""));
        return texts;
    }

    uint32_t id = 0;
    // Both run in the callback: before the event can be seen here, and after.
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
    BatchTest() { EXPECT_EQ(RM_InitLib(), 0u); }
    ~BatchTest() override { RM_ExitLib(); }

    static std::string readFirmwareVersion(HBA_NAME host, HBA_NAME port)
    {
        uint32_t block[2048], size = sizeof block;
        uint16_t length = 0;
        EXPECT_EQ(RM_GetHBAAttributes(host, port, reinterpret_cast<RM_AttributeBlock*>(block), &size), 0u);
        return static_cast<const char*>(RM_GetAttributeValue(block, FirmwareVersion, &length, nullptr));
    }
    std::string writeParameterFile(const std::vector<std::string>& entries) const
    {
        return folder.write("settings.dpv", sim::image::createDpvFile(entries));
    }

    TestFolder folder;
};
