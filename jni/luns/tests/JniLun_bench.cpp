// Lists of 100 and of 2000 LUNs, beside their management calls and their calls into Java made bare. Run on a simulated
// host:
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

// A port without masks, and a target of its own for each length.
struct Site {
    explicit Site(int64_t count) : target{{0x50, 0x2A, 0x5A, 0x5A, 1, 0, uint8_t(count >> 8), uint8_t(count)}}
    {
        [[maybe_unused]] static const sim::Java loaded =
            (FrontEnd::startUncheckedVm(), FrontEnd::callNative("JniLoadRmApi"));
        std::vector<sim::Lun> luns(count, {.blockSize = 512, .blocks = 1000});
        for (uint32_t number = 0; sim::Lun & lun : luns)
            lun.number = number++;
        sim::Target added{};
        memcpy(added.wwpn, target.wwn, sizeof added.wwpn);
        sim::addTarget(*sim::Store::get()->findPortByBoard(1), added, luns);
    }

    const HBA_NAME host = {}, port = sim::wwpnOf(*sim::Store::get()->findPortByBoard(1)), target;
};

void clear(JNIEnv* env, const sim::Java& list)
{
    static const jmethodID method = env->GetMethodID(env->FindClass("java/util/ArrayList"), "clear", "()V");
    env->CallVoidMethod(list.object(), method);
}

// As a Java program calls it. FrontEnd::native() finds it by reflection and keeps a note of each call into Java, which
// costs more than a short list does.
void lunList(benchmark::State& state)
{
    const Site at(state.range());
    const sim::Java host = FrontEnd::createObject("Wwn", {at.host}), port = FrontEnd::createObject("Wwn", {at.port}),
                    target = FrontEnd::createObject("Wwn", {at.target}), list = FrontEnd::createObject("ArrayList");
    JNIEnv* env = FrontEnd::environment();
    const jclass bridge = env->FindClass("RmApiJni");
    const jobject instance = env->AllocObject(bridge);
    const jmethodID native = env->GetMethodID(bridge, "JniGetLunList", "(LWwn;LWwn;LWwn;Ljava/util/ArrayList;)I");
    for (auto _ : state) {
        clear(env, list);
        if (env->CallIntMethod(instance, native, host.object(), port.object(), target.object(), list.object()))
            state.SkipWithError("the call failed");
    }
    state.counters["LUNs"] = list.size();
}
BENCHMARK(lunList)->Arg(100)->Arg(2000);

void bareManagementCalls(benchmark::State& state)
{
    const Site at(state.range());
    std::vector<uint64_t> luns(1 + state.range()), room(8192);
    uint8_t sense[128];
    for (auto _ : state) {
        uint32_t size = 4096, count = 256, value = 0;
        for (int i = 0; i < (state.range() > 256 ? 2 : 1); ++i)
            RM_ScsiReportLUNs(at.host, at.port, at.target, luns.data(), int32_t(luns.size() * 8), sense, sizeof sense);
        RM_GetHBAAttributes(at.host, at.port, reinterpret_cast<RM_AttributeBlock*>(room.data()), &size);
        if (RM_GetHBAFeature(at.host, at.port, FEATURE_OAS_SUPPORTED, &value) == RM_STATUS_OK && value == 1) {
            RM_GetHBAFeature(at.host, at.port, FEATURE_QUORVAL_SUPPORTED, &value);
            room[0] = 1024;
            RM_GetOASLunList(at.host, at.port, at.port, at.target, 0, reinterpret_cast<RM_OAS_LUN_LIST*>(room.data()));
        }
        RM_GetDriverType(at.host, at.port, &value);
        RM_GetDriverParams(at.host, at.port, reinterpret_cast<RM_DriverParam*>(room.data()), &count);
        for (const uint64_t lun : std::span(luns).subspan(1))
            if (RM_ScsiInquiry(at.host, at.port, at.target, lun, room.data(), 255, sense, sizeof sense))
                state.SkipWithError("the call failed");
    }
}
BENCHMARK(bareManagementCalls)->Arg(100)->Arg(2000);

void bareJavaCalls(benchmark::State& state)
{
    const Site at(state.range());
    const sim::Java name = FrontEnd::createObject("Wwn", {at.port}), list = FrontEnd::createObject("ArrayList");
    JNIEnv* env = FrontEnd::environment();
    for (auto _ : state) {
        clear(env, list);
        env->PushLocalFrame(8);
        const jmethodID getByte = env->GetMethodID(env->FindClass("Wwn"), "getWwnByte", "(I)B");
        for (jint i = 0; i < 3 * 8; ++i)  // host, port and target
            env->CallByteMethod(name.object(), getByte, i % 8);
        const jclass type = env->FindClass("LunInfo");
        const auto member = [&](const char* name, const char* code) { return env->GetMethodID(type, name, code); };
        const jmethodID make = member("<init>", "()V"), setLun = member("SetLunInfo", "([BI)V"),
                        setters[] = {member("setLunType", "(I)V"), member("setOasStatus", "(I)V"),
                                     member("setFramePriority", "(B)V")},
                        add = env->GetMethodID(env->FindClass("java/util/ArrayList"), "add", "(ILjava/lang/Object;)V");
        const jbyteArray bytes = env->NewByteArray(8);
        for (jint i = 0; i < state.range(); ++i) {
            const jobject info = env->NewObject(type, make);
            for (const jmethodID set : setters)
                env->CallVoidMethod(info, set, 0);
            env->SetByteArrayRegion(bytes, 0, 8, reinterpret_cast<const jbyte*>(at.target.wwn));
            env->CallVoidMethod(info, setLun, bytes, i);
            env->CallVoidMethod(list.object(), add, i, info);
            env->DeleteLocalRef(info);
        }
        env->PopLocalFrame(nullptr);
    }
}
BENCHMARK(bareJavaCalls)->Arg(100)->Arg(2000);

}  // namespace
