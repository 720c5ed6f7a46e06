// Persistent bindings of a port: they assign target numbers on the SCSI bus to remote ports. There are two lists. The
// driver library reads the bindings of the running driver and adds to them, the HBA API uses the stored ones. When the
// driver is loaded, it copies the stored bindings, and numbers its targets by them.
#pragma once

#include <span>

#include "simulation/adapters/Targets.h"

namespace sim {

inline constexpr size_t MAX_BINDINGS = 256;

enum class BindBy : uint32_t { Wwnn = 1, Wwpn = 2, FcId = 3, Other = 4 };

struct Binding {
    BindBy by;  // says which of the last three members identifies the remote port
    uint32_t scsiId;
    uint32_t fcId;
    uint8_t wwnn[8];
    uint8_t wwpn[8];
};

enum class BindResult {
    Done,
    MappedElsewhere,  // the remote port already has a different target number
    NumberTaken,      // another remote port already has this target number
    ListFull,
};

// A stored binding takes effect when the driver is loaded again. So the number of the binding can differ from the
// current number of the remote port.
enum class BindingSet { Running, Stored };

// Lock the port before you call these functions, and as long as you use the bindings.
std::span<const Binding> bindings(const Port& port, BindingSet from = BindingSet::Running);
BindResult addBinding(Port& port, const Binding& binding, BindingSet from = BindingSet::Running);
// These functions remove stored bindings. The bindings of the running driver cannot be removed.
bool removeBinding(Port& port, const Binding& binding);
void removeAllBindings(Port& port);

// Returns the binding of the running driver for this target, or null if there is none.
const Binding* findBinding(const Port& port, const Target& target);

}  // namespace sim
