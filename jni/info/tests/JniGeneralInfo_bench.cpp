// Measures how much time the natives for attributes and statistics add to the calls of the management API.
//
//     simhost -- jni_info_bench
//
// A native should take at most twice as long as the same calls of the management API and of Java.
#include <benchmark/benchmark.h>
#include <jni.h>

#include "RmAttributes.h"
#include "simulation/adapters/Store.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/Java.h"

namespace {

using sim::FrontEnd;

struct AttributeNative {
    const char *native, *type;
    RM_STATUS (*read)(HBA_NAME, HBA_NAME, RM_AttributeBlock*, uint32_t*);
};
constexpr AttributeNative ADAPTER = {"JniGetAdapterAttributes", "HbaAttributes", RM_GetHBAAttributes};
constexpr AttributeNative STATISTICS = {"JniGetPortStatistics", "HbaPortStatistics", RM_GetPortStatistics};

struct Call {
    explicit Call(const AttributeNative& tested) : holder(FrontEnd::createObject(tested.type)) {}

    static JNIEnv* getEnvironment()
    {
        static const bool isLoaded = (FrontEnd::startVmWithoutJniChecks(), FrontEnd::callNative("JniLoadRmApi") == 0);
        return isLoaded ? FrontEnd::getJniEnvironment() : nullptr;
    }

    const HBA_NAME name = sim::wwpnOf(sim::Store::get()->port(4));
    const sim::Java host = FrontEnd::createObject("Wwn", {HBA_NAME{}}), port = FrontEnd::createObject("Wwn", {name}),
                    holder;
};

// Calls the native as Java does.
void callNativeMethod(benchmark::State& state, const AttributeNative& tested)
{
    JNIEnv* env = Call::getEnvironment();
    const Call call(tested);
    const jclass bridge = env->FindClass("RmApiJni");
    const jobject instance = env->AllocObject(bridge);
    const jmethodID native =
        env->GetMethodID(bridge, tested.native, ("(LWwn;LWwn;L" + std::string(tested.type) + ";Z)I").c_str());
    constexpr bool IS_NEW_THREAD = false;
    for (auto _ : state)
        if (env->CallIntMethod(instance, native, call.host.object(), call.port.object(), call.holder.object(),
                               IS_NEW_THREAD))
            return state.SkipWithError("the native failed");
}
BENCHMARK_CAPTURE(callNativeMethod, adapter, ADAPTER)->UseRealTime();
BENCHMARK_CAPTURE(callNativeMethod, statistics, STATISTICS)->UseRealTime();

// Makes the same calls as the native method, but does not pass the attributes to Java.
void callManagementApi(benchmark::State& state, const AttributeNative& tested)
{
    JNIEnv* env = Call::getEnvironment();
    const Call call(tested);
    for (auto _ : state) {
        env->PushLocalFrame(4);
        // The native looks up this getter and this constructor, too.
        const jmethodID getByte = env->GetMethodID(env->FindClass("Wwn"), "getWwnByte", "(I)B");
        env->GetMethodID(env->FindClass(tested.type), "<init>", "()V");
        // The native reads the names of the host and of the port, byte by byte. Reading one name twice takes as long.
        constexpr int NAMES = 2, NAME_SIZE = 8;
        for (int i = 0; i < NAMES * NAME_SIZE; ++i)
            env->CallByteMethod(call.port.object(), getByte, i % NAME_SIZE);
        uint32_t block[1024], size = sizeof block, driver;
        tested.read({}, call.name, reinterpret_cast<RM_AttributeBlock*>(block), &size);
        if (&tested == &STATISTICS)
            RM_GetDriverType({}, call.name, &driver);  // JniGetPortStatistics() also makes this call
        env->PopLocalFrame(nullptr);
    }
}
BENCHMARK_CAPTURE(callManagementApi, adapter, ADAPTER)->UseRealTime();
BENCHMARK_CAPTURE(callManagementApi, statistics, STATISTICS)->UseRealTime();

}  // namespace
