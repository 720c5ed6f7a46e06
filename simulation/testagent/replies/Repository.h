// The repository: the folder in which this host stores firmware files and other files that it receives from other
// hosts.
#pragma once

#include <string>

namespace agent {

// Returns the path of a file in the repository, or an empty string if the name is empty or leads to another folder.
std::string getPathInRepository(const std::string& name);

}  // namespace agent
