// The fixture of tests that drive batch jobs from Java.
#pragma once

#include <gmock/gmock.h>

#include <thread>

#include "RmAttributes.h"
#include "boe.h"
#include "platform/images/Images.h"
#include "platform/testing/JavaTest.h"
#include "platform/testing/TestFolder.h"

using namespace std::chrono_literals;

constexpr char NEW[] = "14.2.1.7";
constexpr HBA_NAME FAR = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};  // the 0xE200 of storage_2.scn

class BatchJobs : public LoadedJavaTest {
protected:
    static Java selected(HBA_NAME name, HBA_NAME host = HERE, const char* hostName = "by its own name")
    {
        return make("Port")
            .set("selected", true)
            .set("portWWN", name)
            .set("proxyAddress", host)
            .set("hostName", hostName)
            .set("global", true);
    }
    static Java batchOf(int type, const std::string& file, const JavaList& ports)
    {
        return make("BatchInfo").set("batchOpType", type).set("fileName", file).set("hbaList", ports);
    }
    static Java start(const Java& batch)
    {
        EXPECT_EQ(native("JniBOEInitializeBatchOperation", {batch}), 6000);
        return batch["jobID"];
    }

    static Java nextEvent(const Java& job)
    {
        for (int look = 0; look < 20'000 && native("JniAreBatchEventsAvailable", {job}) == 0; ++look)
            std::this_thread::sleep_for(20ms);
        const Java event = make("BatchEvent");
        if (native("JniGetNextBatchEvent", {job, event}) != 0)
            throw std::runtime_error("no event");
        EXPECT_EQ(event["jobID"], job);
        return event;
    }
    // "110 LocalHost 21 nodev-tmo=999", up to the last one.
    static std::vector<std::string> eventsUntil(const Java& job, BOE_CALLBACK_REASON last)
    {
        std::vector<std::string> texts;
        for (Java event; (event = nextEvent(job))["reason"] != last;) {
            std::string text = std::to_string(event["reason"].number()) + " " + event["hostName"].text();
            if (event["status"] != 0)
                text += " " + std::to_string(event["status"].number()) + " " + event["parameter"].text();
            texts.push_back(text);
        }
        return texts;
    }

    static std::string versionOf(HBA_NAME host, HBA_NAME port)
    {
        uint32_t block[2048], size = sizeof block;
        uint16_t length = 0;
        EXPECT_EQ(RM_GetHBAAttributes(host, port, reinterpret_cast<RM_AttributeBlock*>(block), &size), 0u);
        return static_cast<const char*>(RM_GetAttributeValue(block, FirmwareVersion, &length, nullptr));
    }
    std::string firmware() const { return folder.write("new.grp", sim::image::grp(0xE200, NEW)); }
    std::string parameters(const std::vector<std::string>& entries) const
    {
        return folder.write("settings.dpv", sim::image::dpv(entries));
    }

    TestFolder folder;
    const HBA_NAME here = nameOf(port(0xE200));
};
