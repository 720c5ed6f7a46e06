// Fixture for tests that control batch jobs with the natives.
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
// A 16 Gbit/s port of the host in storage_2.scn
constexpr HBA_NAME REMOTE_PORT = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20, 0, 0}};

class BatchJobs : public LoadedJavaTest {
protected:
    static constexpr int BRIDGE_EXCEPTION = 1002;  // the result of a native method if Java throws an exception
    // The tested library handles SIGTERM: it finishes the current download, and then ends the process with this status.
    static constexpr int EXIT_STATUS_AFTER_SIGNAL = 0;

    // Creates the Java object of a port that the user has selected. For ports of this host, the tested library uses
    // BOE_LOCAL_HOST instead of `hostName`.
    static Java createSelectedPort(HBA_NAME name, HBA_NAME host = LOCAL_HOST, const char* hostName = "by its own name")
    {
        return createObject("Port")
            .set("selected", true)
            .set("portWWN", name)
            .set("proxyAddress", host)
            .set("hostName", hostName)
            .set("global", true);
    }
    // Creates the Java object that describes a job. `type` is a value of BoeJobType.
    static Java createBatch(int type, const std::string& file, const JavaList& ports)
    {
        return createObject("BatchInfo").set("batchOpType", type).set("fileName", file).set("hbaList", ports);
    }
    // Creates and starts the job that `batch` describes, and returns its number. A firmware job only copies its file
    // until JniBOEExecuteBatchJob is called.
    static Java startBatch(const Java& batch)
    {
        EXPECT_EQ(callNative("JniBOEInitializeBatchOperation", {batch}), BOE_RSLT_SUCCESS);
        return batch["jobID"];
    }

    // Waits for the next event of a job, and removes it from the queue. If no event arrives within seven minutes,
    // throws an exception.
    static Java waitForNextEvent(const Java& job)
    {
        for (int attempt = 0; attempt < 20'000 && callNative("JniAreBatchEventsAvailable", {job}) == 0; ++attempt)
            std::this_thread::sleep_for(20ms);
        const Java event = createObject("BatchEvent");
        if (callNative("JniGetNextBatchEvent", {job, event}) != 0)
            throw std::runtime_error("no event");
        EXPECT_EQ(event["jobID"], job);
        return event;
    }
    // Waits until the job reports `last`, and returns all earlier events like formatEvent(). The text of a failure also
    // contains the status and the parameter, such as "110 LocalHost 21 nodev-tmo=999".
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

    static std::string formatEvent(BOE_CALLBACK_REASON reason, const std::string& host)
    {
        return std::to_string(reason) + " " + host;
    }

    static std::string readFirmwareVersion(HBA_NAME host, HBA_NAME port)
    {
        uint32_t block[2048], size = sizeof block;
        uint16_t length = 0;
        EXPECT_EQ(RM_GetHBAAttributes(host, port, reinterpret_cast<RM_AttributeBlock*>(block), &size), RM_STATUS_OK);
        return static_cast<const char*>(RM_GetAttributeValue(block, FirmwareVersion, &length, nullptr));
    }
    std::string writeFirmwareFile() const
    {
        return folder.write("new.grp", sim::image::createSli4FirmwareImage(DIREZOV_G5, NEW_VERSION));
    }
    std::string writeParameterFile(const std::vector<std::string>& entries) const
    {
        return folder.write("settings.dpv", sim::image::createDriverParameterFile(entries));
    }

    TestFolder folder;
    const HBA_NAME localPort = wwpnOf(port(DIREZOV_G5));
};
