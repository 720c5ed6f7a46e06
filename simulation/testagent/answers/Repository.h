// The files that other hosts have sent to this one.
#pragma once

#include <string>

namespace agent {

// Empty for a name that leads elsewhere.
std::string repositoryPath(const std::string& name);

}  // namespace agent
