// run: simhost --scenario storage_and_trunks.scn --net pointers=10.98.0.1 --speed 20
//
// Whatever function of the public headers gets a null pointer, it answers. The build makes the table of functions.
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

struct Values {
    HBA_NAME first, second;
    uint32_t room;  // of buffers, where the function asks for it
};

constexpr size_t BUFFER = 1 << 20, MOST_POINTERS = 12;

void* newMemory(size_t size, int flags)
{
    return mmap(nullptr, size, PROT_READ | PROT_WRITE, flags | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
}

// One pointer is null, the others point to zeros or to the room.
class Arguments {
public:
    Arguments(const Values& values, int nullPointer) : m_values(values), m_nullPointer(nullPointer)
    {
        madvise(buffers(), BUFFER * MOST_POINTERS, MADV_DONTNEED);
    }

    template <typename Type>
    Type next()
    {
        if constexpr (std::is_same_v<Type, HBA_NAME>)
            return std::exchange(m_values.first, m_values.second);
        else if constexpr (std::is_pointer_v<Type>)
            return m_pointers++ == m_nullPointer ? nullptr : pointer(Type());
        else if constexpr (std::is_arithmetic_v<Type>)
            return Type(m_values.room);
        else
            return {};
    }

private:
    static char* buffers()
    {
        static void* const memory = newMemory(BUFFER * MOST_POINTERS, MAP_PRIVATE);
        return static_cast<char*>(memory);
    }

    template <typename... Told>
    static auto pointer(void (*)(Told...))
    {
        return +[](Told...) {};
    }
    template <typename Type>
    Type* pointer(Type*) const
    {
        char* buffer = buffers() + (m_pointers - 1) * BUFFER;
        if constexpr (std::is_same_v<Type, uint32_t>)
            memcpy(buffer, &m_values.room, sizeof m_values.room);
        return reinterpret_cast<Type*>(buffer);
    }

    Values m_values;
    const int m_nullPointer;
    int m_pointers = 0;
};

// ---- Functions

template <typename>
struct Signature;
template <typename Result, typename... Types>
struct Signature<Result(Types...)> {
    static constexpr int POINTERS = (0 + ... + std::is_pointer_v<Types>);

    static void call(void* function, [[maybe_unused]] Arguments arguments)
    {
        const std::tuple<Types...> values{arguments.next<Types>()...};
        std::apply(reinterpret_cast<Result (*)(Types...)>(function), values);
    }
};

struct Function {
    const char* name;
    int pointers;
    void (*call)(void* function, Arguments arguments);
};
#define DECLARED(name) {#name, Signature<decltype(name)>::POINTERS, Signature<decltype(name)>::call},
#define ENCRYPTION_CALL(name, ...) DECLARED(RM_##name) DECLARED(LRM_##name)
constexpr Function FUNCTIONS[] = {
#include "declared.inc"
    RM_ENCRYPTION_CALLS(ENCRYPTION_CALL)};

// ---- Libraries

class Library {
public:
    explicit Library(const std::string& name) : m_file("lib" + name + ".so")
    {
        const auto folder = std::filesystem::read_symlink("/proc/1/exe").parent_path().parent_path() / "lib";
        m_library = dlopen((folder / m_file).c_str(), RTLD_NOW);
        if (!m_library)
            throw std::runtime_error(dlerror());
    }

    // Null for what it does not export itself.
    void* find(const char* name) const
    {
        void* function = dlsym(m_library, name);
        Dl_info found;
        return function && dladdr(function, &found) && strstr(found.dli_fname, m_file.c_str()) ? function : nullptr;
    }

    // As far as its functions look at what they are given.
    void start() const
    {
        auto* const start = needed<decltype(RM_InitLib)>("RM_InitLib");
        (start ? start : needed<decltype(LRM_InitLib)>("LRM_InitLib"))();
        needed<decltype(RM_LoadRizSecLibrary)>("RM_LoadRizSecLibrary")();
        auto* const startDiscovery = needed<decltype(HBADisc_Startup)>("HBADisc_Startup");
        if (!startDiscovery)
            return;
        hba_discovery_info port;
        while (needed<decltype(HBADisc_GetFirstHba)>("HBADisc_GetFirstHba")(&port) == 0) {
            startDiscovery(0);  // a client of the daemon gets the list that is there
            needed<decltype(HBADisc_StartDiscoveryCycle)>("HBADisc_StartDiscoveryCycle")();
            std::this_thread::sleep_for(std::chrono::seconds(1));
        }
    }

private:
    // Its own or that of a library that it needs.
    template <typename Type>
    Type* needed(const char* name) const
    {
        return reinterpret_cast<Type*>(dlsym(m_library, name));
    }

    const std::string m_file;
    void* m_library;
};

// ---- The test

// Where a process is. When it has ended there, another goes on with the next pointer.
struct Place {
    size_t function;
    int pointer;
    int calls;
};

class NullPointers : public AdapterTest {
protected:
    void walk(const char* name) const
    {
        const Library library(name);
        library.start();
        for (; place.function < std::size(FUNCTIONS); ++place.function, place.pointer = 0) {
            const Function& function = FUNCTIONS[place.function];
            void* const exported = library.find(function.name);
            for (; exported && place.pointer < function.pointers; ++place.pointer)
                for (const Values& each : values) {
                    if (each.second == trunk && !strstr(function.name, "Trunk"))
                        continue;  // to the others it is a port like any
                    ++place.calls;
                    function.call(exported, {each, place.pointer});
                }
        }
    }

    const sim::TestAgent agent{"pointers=10.98.0.2", "", "storage_2.scn"};
    const HBA_NAME here = wwpnOf(port(0xE200)), trunk = wwpnOf(port(0xF400)),
                   there = {{0x10, 0, 0x02, 0xD0, 0xF0, 0x20}};
    // Functions take a host and a port, or ports alone.
    const Values values[10] = {
        {{}, here, 0},     {here, here, 0},     {agent.host(), there, 0},     {there, there, 0},
        {{}, here, 60000}, {here, here, 60000}, {agent.host(), there, 60000}, {there, there, 60000},
        {{}, trunk, 0},    {trunk, trunk, 0}};
    Place& place = *new (newMemory(sizeof(Place), MAP_SHARED)) Place();
};

TEST_F(NullPointers, EndNoProcess)
{
    for (const char* library : {"dudivarid", "admlocal", "portscan", "daruzirurazed", "ruruvoriva", "zedozidizor"}) {
        place = {};
        for (int calls = -1; place.function < std::size(FUNCTIONS) && place.calls > calls;) {
            calls = place.calls;
            if (!ChildProcess([&] { walk(library); }).waitForSuccess())
                ADD_FAILURE() << library << ": " << FUNCTIONS[place.function].name << ", pointer " << place.pointer++;
        }
        EXPECT_EQ(place.function, std::size(FUNCTIONS)) << library;
        EXPECT_GT(place.calls, 0) << library;
    }
}

}  // namespace
