// CTest runs this file on a simulated host: --scenario storage_and_trunks.scn --net pointers=10.98.0.1 --clock-speed 20
//
// No function of the public headers may crash if one of its pointers is null. This test calls each function several
// times, and each time a different pointer is null.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <sys/mman.h>

#include <thread>

#include "LrmApi.h"
#include "RmApi.h"
#include "boe.h"
#include "hbadisc.h"
#include "hbalist.h"
#include "simulation/testing/AdapterTest.h"
#include "simulation/testing/ChildProcess.h"
#include "simulation/testing/TestAgent.h"

namespace {

// ---- Arguments

struct NonPointerValues {
    HBA_NAME firstName;  // the first name in a call, which most functions use as the name of the host
    HBA_NAME otherNames;
    uint32_t number;  // the value of all parameters that are numbers, for example buffer sizes
};

constexpr size_t BUFFER_SIZE = 1 << 20;
constexpr size_t MAX_POINTERS = 12;

void* mapMemory(size_t size, int flags)
{
    return mmap(nullptr, size, PROT_READ | PROT_WRITE, flags | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
}

// Creates the arguments for one call of a function. One of the pointers is null. The others point to buffers that
// contain zeros, or NonPointerValues::number if the parameter is a uint32_t*.
class Arguments {
public:
    Arguments(const NonPointerValues& values, int nullPointer) : m_values(values), m_nullPointer(nullPointer)
    {
        madvise(buffers(), BUFFER_SIZE * MAX_POINTERS, MADV_DONTNEED);  // fills the buffers with zeros
    }

    // Returns the argument for the next parameter, which has this type.
    template <typename Type>
    Type next()
    {
        if constexpr (std::is_same_v<Type, HBA_NAME>)
            // The first name is usually that of the host, and the others are those of ports.
            return std::exchange(m_values.firstName, m_values.otherNames);
        else if constexpr (std::is_pointer_v<Type>)
            return m_pointerCount++ == m_nullPointer ? nullptr : createPointer(Type());
        else if constexpr (std::is_arithmetic_v<Type>)
            return Type(m_values.number);
        else
            return {};
    }

private:
    static char* buffers()
    {
        static void* const memory = mapMemory(BUFFER_SIZE * MAX_POINTERS, MAP_PRIVATE);
        return static_cast<char*>(memory);
    }

    // Returns a callback that does nothing.
    template <typename... Parameters>
    static auto createPointer(void (*)(Parameters...))
    {
        return +[](Parameters...) {};
    }
    // Returns the buffer of the parameter for which next() is creating the argument.
    template <typename Type>
    Type* createPointer(Type*) const
    {
        char* buffer = buffers() + (m_pointerCount - 1) * BUFFER_SIZE;
        if constexpr (std::is_same_v<Type, uint32_t>)
            memcpy(buffer, &m_values.number, sizeof m_values.number);
        return reinterpret_cast<Type*>(buffer);
    }

    NonPointerValues m_values;
    const int m_nullPointer;  // which pointer is null: 0 for the first pointer among the parameters
    int m_pointerCount = 0;
};

// ---- Functions

template <typename>
struct Signature;
template <typename Result, typename... Types>
struct Signature<Result(Types...)> {
    static constexpr int POINTER_COUNT = (0 + ... + std::is_pointer_v<Types>);

    static void call(void* function, [[maybe_unused]] Arguments arguments)
    {
        // next() must create the arguments from left to right. Only a list in braces guarantees this order.
        const std::tuple<Types...> values{arguments.next<Types>()...};
        std::apply(reinterpret_cast<Result (*)(Types...)>(function), values);
    }
};

struct Function {
    const char* name;
    int pointerCount;
    void (*call)(void* function, Arguments arguments);
};
// CMake writes the file declared.inc: a line DECLARED(name) for each function that the public headers declare with
// RM_API. A macro declares the functions in RM_ENCRYPTION_CALLS.
#define DECLARED(name) {#name, Signature<decltype(name)>::POINTER_COUNT, Signature<decltype(name)>::call},
#define ENCRYPTION_CALL(name, ...) DECLARED(RM_##name) DECLARED(LRM_##name)
constexpr Function FUNCTIONS[] = {
#include "declared.inc"
    RM_ENCRYPTION_CALLS(ENCRYPTION_CALL)};

// ---- Libraries

class Library {
public:
    explicit Library(const std::string& name) : m_file("lib" + name + ".so")
    {
        // Process 1 of a simulated host is simhost. This program is in the folder "bin" of the build.
        const auto build = std::filesystem::read_symlink("/proc/1/exe").parent_path().parent_path();
        m_library = dlopen((build / "lib" / m_file).c_str(), RTLD_NOW);
        if (!m_library)
            throw std::runtime_error(dlerror());
    }

    // Returns the function with this name, or null if the library does not contain the function. Ignores functions of
    // the other libraries that this library is linked to.
    void* findOwnFunction(const char* name) const
    {
        void* function = dlsym(m_library, name);
        Dl_info found;
        return function && dladdr(function, &found) && strstr(found.dli_fname, m_file.c_str()) ? function : nullptr;
    }

    // Starts everything that the functions of this library need. If the library is not running, many functions return
    // before they use their pointer arguments, and the test would not find their faults.
    void start() const
    {
        auto* const startAllHosts = find<decltype(RM_InitLib)>("RM_InitLib");
        auto* const startThisHost = find<decltype(LRM_InitLib)>("LRM_InitLib");
        (startAllHosts ? startAllHosts : startThisHost)();
        find<decltype(RM_LoadRizSecLibrary)>("RM_LoadRizSecLibrary")();

        auto* const startDiscovery = find<decltype(HBADisc_Startup)>("HBADisc_Startup");
        if (!startDiscovery)
            return;
        hba_discovery_info port;
        while (find<decltype(HBADisc_GetFirstHba)>("HBADisc_GetFirstHba")(&port) == 0) {
            // If the library is a client of the discovery daemon, this call reads the daemon's list of ports again. The
            // list is empty until the first discovery cycle has found the ports.
            startDiscovery(0);
            find<decltype(HBADisc_StartDiscoveryCycle)>("HBADisc_StartDiscoveryCycle")();
            std::this_thread::sleep_for(std::chrono::seconds(1));
        }
    }

private:
    // Finds a function of this library, or of the libraries that it is linked to.
    template <typename Type>
    Type* find(const char* name) const
    {
        return reinterpret_cast<Type*>(dlsym(m_library, name));
    }

    const std::string m_file;
    void* m_library;
};

// ---- The test

// The position that the test has reached. The object is in shared memory: if a call ends its process, the next process
// continues at this position.
struct Progress {
    size_t function;  // index in FUNCTIONS
    int nullPointer;  // index of the pointer that is null, among the pointers of this function
    int callCount;
};

class NullPointers : public AdapterTest {
protected:
    // Calls all functions of a library. For each pointer parameter, there is one call for each row of allValues: the
    // pointer is null, and the row contains the other arguments.
    //
    // After a crash, a new process continues at the position in `progress`.
    void callFunctions(const char* libraryName) const
    {
        const Library library(libraryName);
        library.start();
        while (progress.function < std::size(FUNCTIONS)) {
            const Function& function = FUNCTIONS[progress.function];
            if (void* const exported = library.findOwnFunction(function.name)) {
                for (; progress.nullPointer < function.pointerCount; ++progress.nullPointer)
                    callWithAllValues(function, exported);
            }
            ++progress.function;
            progress.nullPointer = 0;
        }
    }
    void callWithAllValues(const Function& function, void* exported) const
    {
        const bool isForTrunks = strstr(function.name, "Trunk");
        for (const NonPointerValues& values : allValues) {
            if (values.otherNames == trunkPort && !isForTrunks)
                continue;  // functions that do not concern trunks treat this port like localPort
            ++progress.callCount;
            function.call(exported, {values, progress.nullPointer});
        }
    }

    const sim::TestAgent agent{"pointers=10.98.0.2", "", "storage_2.scn"};
    const HBA_NAME localPort = wwpnOf(port(DIREZOV_G5)), trunkPort = wwpnOf(port(ZEVUDE)),
                   remotePort = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20}};
    static constexpr HBA_NAME LOCAL_HOST = {};
    static constexpr uint32_t ZERO = 0, LARGE_NUMBER = 60000;
    // Each function is called with the values of each row. Some functions have no host as a parameter, so some rows
    // begin with a port.
    const NonPointerValues allValues[10] = {
        {LOCAL_HOST, localPort, ZERO},
        {localPort, localPort, ZERO},
        {agent.host(), remotePort, ZERO},
        {remotePort, remotePort, ZERO},
        {LOCAL_HOST, localPort, LARGE_NUMBER},
        {localPort, localPort, LARGE_NUMBER},
        {agent.host(), remotePort, LARGE_NUMBER},
        {remotePort, remotePort, LARGE_NUMBER},
        {LOCAL_HOST, trunkPort, ZERO},
        {trunkPort, trunkPort, ZERO},
    };
    // This object is in shared memory. So the test sees how far its child processes have come.
    Progress& progress = *new (mapMemory(sizeof(Progress), MAP_SHARED)) Progress();
};

TEST_F(NullPointers, CrashNoFunction)
{
    for (const char* library : {"dudivarid", "admlocal", "portscan", "daruzirurazed", "ruruvoriva", "zedozidizor"}) {
        SCOPED_TRACE(library);
        progress = {};

        // A child process calls all functions. If a call crashes this process, another child process continues with the
        // next pointer. Both find the position in `progress`, which is in shared memory. A process that makes no call
        // ends the loop.
        int callsBefore = -1;
        while (progress.function < std::size(FUNCTIONS) && progress.callCount > callsBefore) {
            callsBefore = progress.callCount;
            if (!ChildProcess([&] { callFunctions(library); }).waitForSuccess()) {
                ADD_FAILURE() << "the process ended in " << FUNCTIONS[progress.function].name << ", where pointer "
                              << progress.nullPointer << " was null";
                ++progress.nullPointer;
            }
        }
        EXPECT_EQ(progress.function, std::size(FUNCTIONS)) << "all functions must be called";
        EXPECT_GT(progress.callCount, 0) << "the library must export some of the functions";
    }
}

}  // namespace
