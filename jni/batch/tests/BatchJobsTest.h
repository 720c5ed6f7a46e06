// The fixture of tests that drive batch jobs from Java.
#pragma once

#include <gmock/gmock.h>

#include <thread>

#include "RmAttributes.h"
#include "boe.h"
#include "simulation/images/Images.h"
#include "simulation/testing/JavaTest.h"
#include "simulation/testing/TestFolder.h"

using namespace std::chrono_literals;

constexpr char NEW_VERSION[] = "14.2.1.7";
constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};  // the 0xE200 of storage_2.scn

class BatchJobs : public LoadedJavaTest {
protected:
    static Java createSelectedPort(HBA_NAME name, HBA_NAME host = LOCAL_HOST, const char* hostName = "by its own name")
    {
        return createObject("Port")
            .set("selected", true)
            .set("portWWN", name)
            .set("proxyAddress", host)
            .set("hostName", hostName)
            .set("global", true);
    }
    static Java createBatch(int type, const std::string& file, const JavaList& ports)
    {
        return createObject("BatchInfo").set("batchOpType", type).set("fileName", file).set("hbaList", ports);
    }
    static Java startBatch(const Java& batch)
    {
        EXPECT_EQ(callNative("JniBOEInitializeBatchOperation", {batch}), 6000);
        return batch["jobID"];
    }

    static Java waitForNextEvent(const Java& job)
    {
        for (int look = 0; look < 20'000 && callNative("JniAreBatchEventsAvailable", {job}) == 0; ++look)
            std::this_thread::sleep_for(20ms);
        const Java event = createObject("BatchEvent");
        if (callNative("JniGetNextBatchEvent", {job, event}) != 0)
            throw std::runtime_error("no event");
        EXPECT_EQ(event["jobID"], job);
        return event;
    }
    // "110 LocalHost 21 nodev-tmo=999", up to the last one.
    static std::vector<std::string> collectEventsUntil(const Java& job, BOE_CALLBACK_REASON last)
    {
        std::vector<std::string> texts;
        for (Java event; (event = waitForNextEvent(job))["reason"] != last;) {
            std::string text = std::to_string(event["reason"].number()) + " " + event["hostName"].text();
            if (event["status"] != 0)
                text += " " + std::to_string(event["status"].number()) + " " + event["parameter"].text();
            texts.push_back(text);
        }
        return texts;
    }

    static std::string readFirmwareVersion(HBA_NAME host, HBA_NAME port)
    {
        uint32_t block[2048], size = sizeof block;
        uint16_t length = 0;
        EXPECT_EQ(RM_GetHBAAttributes(host, port, reinterpret_cast<RM_AttributeBlock*>(block), &size), 0u);
        return static_cast<const char*>(RM_GetAttributeValue(block, FirmwareVersion, &length, nullptr));
    }
    std::string writeFirmwareFile() const
    {
        return folder.write("new.grp", sim::image::createGrpImage(0xE200, NEW_VERSION));
    }
    std::string writeParameterFile(const std::vector<std::string>& entries) const
    {
        return folder.write("settings.dpv", sim::image::createDpvFile(entries));
    }

    TestFolder folder;
    const HBA_NAME localPort = wwpnOf(port(0xE200));
};
