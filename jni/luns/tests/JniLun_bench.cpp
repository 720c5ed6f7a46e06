// Measures how long JniGetLunList takes to list 100 and 2000 LUNs, compared with the same calls of the management API
// and of Java.
//
//     simhost --scenario luns.scn -- jni_luns_bench
#include <benchmark/benchmark.h>
#include <jni.h>

#include "RmAttributes.h"
#include "RmLuns.h"
#include "RmParams.h"
#include "RmScsi.h"
#include "simulation/adapters/Targets.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Java.h"

using sim::FrontEnd;

namespace {

// A port whose driver does not support LUN masks, and a new target with `count` LUNs
struct BenchmarkTarget {
    explicit BenchmarkTarget(int64_t count)
        : target{{0x50, 0x2A, 0x5A, 0x5A, 1, 0, uint8_t(count >> 8), uint8_t(count)}}
    {
        [[maybe_unused]] static const sim::Java loaded =
            (FrontEnd::startVmWithoutJniChecks(), FrontEnd::callNative("JniLoadRmApi"));
        std::vector<sim::Lun> luns(count, {.blockSize = 512, .blocks = 1000});
        for (uint32_t number = 0; number < luns.size(); ++number)
            luns[number].number = number;
        sim::Target added{};
        memcpy(added.wwpn, target.wwn, sizeof added.wwpn);
        sim::addTarget(*sim::Store::get()->findPortByBoard(1), added, luns);
    }

    const HBA_NAME host = {}, port = sim::wwpnOf(*sim::Store::get()->findPortByBoard(1)), target;
};

void clearList(JNIEnv* env, const sim::Java& list)
{
    static const jmethodID method = env->GetMethodID(env->FindClass("java/util/ArrayList"), "clear", "()V");
    env->CallVoidMethod(list.object(), method);
}

// Calls the native as a Java program does. FrontEnd::callNative() uses reflection, and records each call into Java.
// This would take longer than the native needs to list a few LUNs.
void listLuns(benchmark::State& state)
{
    const BenchmarkTarget lunTarget(state.range());
    const sim::Java host = FrontEnd::createObject("Wwn", {lunTarget.host}),
                    port = FrontEnd::createObject("Wwn", {lunTarget.port}),
                    target = FrontEnd::createObject("Wwn", {lunTarget.target}),
                    list = FrontEnd::createObject("ArrayList");
    JNIEnv* env = FrontEnd::getJniEnvironment();
    const jclass bridge = env->FindClass("RmApiJni");
    const jobject instance = env->AllocObject(bridge);
    const jmethodID native = env->GetMethodID(bridge, "JniGetLunList", "(LWwn;LWwn;LWwn;Ljava/util/ArrayList;)I");
    for (auto _ : state) {
        clearList(env, list);
        if (env->CallIntMethod(instance, native, host.object(), port.object(), target.object(), list.object()))
            state.SkipWithError("the call failed");
    }
    state.counters["LUNs"] = list.size();
}
BENCHMARK(listLuns)->Arg(100)->Arg(2000);

// Makes the same calls to the management API as JniGetLunList, the native that listLuns() measures. The buffers have
// the same sizes.
void listLunsWithoutNative(benchmark::State& state)
{
    constexpr int LUNS_IN_FIRST_BUFFER = 256, INQUIRY_SIZE = 255;
    constexpr uint32_t ATTRIBUTE_BLOCK_SIZE = 4096, MAX_PARAMETERS = 256;
    constexpr uint64_t OAS_CAPACITY = 1024;
    const BenchmarkTarget lunTarget(state.range());
    const int reads = state.range() > LUNS_IN_FIRST_BUFFER ? 2 : 1;  // the native repeats a read that was incomplete
    std::vector<uint64_t> luns(1 + state.range());  // the list begins with a header, which is as long as a LUN
    std::vector<uint64_t> buffer(8192);             // large enough for each of the other results
    uint8_t sense[128];
    for (auto _ : state) {
        uint32_t size = ATTRIBUTE_BLOCK_SIZE, count = MAX_PARAMETERS, value = 0;
        for (int i = 0; i < reads; ++i)
            RM_ScsiReportLUNs(lunTarget.host, lunTarget.port, lunTarget.target, luns.data(), int32_t(luns.size() * 8),
                              sense, sizeof sense);
        RM_GetHBAAttributes(lunTarget.host, lunTarget.port, reinterpret_cast<RM_AttributeBlock*>(buffer.data()), &size);
        // The native also reports the priority of each LUN (OAS).
        if (RM_GetHBAFeature(lunTarget.host, lunTarget.port, FEATURE_OAS_SUPPORTED, &value) == RM_STATUS_OK &&
            value == 1) {
            RM_GetHBAFeature(lunTarget.host, lunTarget.port, FEATURE_QUORVAL_SUPPORTED, &value);
            buffer[0] = OAS_CAPACITY;  // the list begins with its capacity
            RM_GetOASLunList(lunTarget.host, lunTarget.port, lunTarget.port, lunTarget.target, OAS_CURRENT,
                             reinterpret_cast<RM_OAS_LUN_LIST*>(buffer.data()));
        }
        // The type of the driver and its parameters say which LUN is the highest that the native may list.
        RM_GetDriverType(lunTarget.host, lunTarget.port, &value);
        RM_GetDriverParams(lunTarget.host, lunTarget.port, reinterpret_cast<RM_DriverParam*>(buffer.data()), &count);
        for (const uint64_t lun : std::span(luns).subspan(1))
            if (RM_ScsiInquiry(lunTarget.host, lunTarget.port, lunTarget.target, lun, buffer.data(), INQUIRY_SIZE,
                               sense, sizeof sense))
                state.SkipWithError("the call failed");
    }
}
BENCHMARK(listLunsWithoutNative)->Arg(100)->Arg(2000);

// Makes the same calls to Java as JniGetLunList, the native that listLuns() measures: it reads three names, and then
// creates and fills an object for each LUN.
void fillJavaListWithoutNative(benchmark::State& state)
{
    constexpr jint LOCAL_REFERENCES = 8;
    constexpr jint NAMES = 3, NAME_SIZE = 8;  // the names of host, port and target have eight bytes each
    constexpr jbyte LUN[8] = {};              // any eight bytes
    const BenchmarkTarget lunTarget(state.range());
    const sim::Java name = FrontEnd::createObject("Wwn", {lunTarget.port}), list = FrontEnd::createObject("ArrayList");
    JNIEnv* env = FrontEnd::getJniEnvironment();
    for (auto _ : state) {
        clearList(env, list);
        env->PushLocalFrame(LOCAL_REFERENCES);
        const jmethodID getByte = env->GetMethodID(env->FindClass("Wwn"), "getWwnByte", "(I)B");
        for (jint i = 0; i < NAMES * NAME_SIZE; ++i)
            env->CallByteMethod(name.object(), getByte, i % NAME_SIZE);
        const jclass type = env->FindClass("LunInfo");
        const auto lookUp = [&](const char* method, const char* signature) {
            return env->GetMethodID(type, method, signature);
        };
        const jmethodID constructor = lookUp("<init>", "()V");
        const jmethodID setLun = lookUp("SetLunInfo", "([BI)V");
        const jmethodID setters[] = {lookUp("setLunType", "(I)V"), lookUp("setOasStatus", "(I)V"),
                                     lookUp("setFramePriority", "(B)V")};
        const jmethodID add = env->GetMethodID(env->FindClass("java/util/ArrayList"), "add", "(ILjava/lang/Object;)V");
        const jbyteArray bytes = env->NewByteArray(sizeof LUN);
        for (jint i = 0; i < state.range(); ++i) {
            const jobject info = env->NewObject(type, constructor);
            for (const jmethodID set : setters)
                env->CallVoidMethod(info, set, 0);
            env->SetByteArrayRegion(bytes, 0, sizeof LUN, LUN);
            env->CallVoidMethod(info, setLun, bytes, i);
            env->CallVoidMethod(list.object(), add, i, info);
            env->DeleteLocalRef(info);
        }
        env->PopLocalFrame(nullptr);
    }
}
BENCHMARK(fillJavaListWithoutNative)->Arg(100)->Arg(2000);

}  // namespace
