#include "platform/adapters/Control.h"

#include <vector>

namespace sim {
namespace {

// Made at first use: listeners register themselves while libraries load.
std::vector<ChangeListener>& listeners()
{
    static std::vector<ChangeListener> all;
    return all;
}

}  // namespace

OnChange::OnChange(ChangeListener listener)
{
    listeners().push_back(listener);
}

void announce(Port& port, Change change)
{
    for (ChangeListener listener : listeners())
        listener(port, change);
}

}  // namespace sim
