// The persistent bindings of a port. There are two lists:
//
// - The list of the running driver. The driver library reads this list, and can add bindings to it.
// - The stored list. The HBA API reads and changes this list. The driver copies it when it is loaded.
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

// Selects one of the two lists. A stored binding takes effect when the driver is loaded again.
enum class BindingSet { Running, Stored };

// Lock the port before you call these functions, and keep it locked while you use the returned bindings.
std::span<const Binding> bindings(const Port& port, BindingSet list = BindingSet::Running);
BindResult addBinding(Port& port, const Binding& binding, BindingSet list = BindingSet::Running);
// These functions change only the stored list. The driver keeps its running bindings until it is loaded again.
bool removeStoredBinding(Port& port, const Binding& binding);  // returns false if there is no such binding
void removeAllStoredBindings(Port& port);

// Returns the binding of the running driver for this target, or null if there is none.
const Binding* findBinding(const Port& port, const Target& target);

}  // namespace sim
