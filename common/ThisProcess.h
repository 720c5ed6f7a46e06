// Detects whether an object was copied by fork(). A forked child has copies of all objects of its parent, but not the
// threads and locks that belong to them. So an object stores which process has created it:
//
//     const unsigned m_process = getForkGeneration();
//     ...
//     if (m_process != getForkGeneration())
//         return;
//
// The function is fast, because it does not call the system. It does not notice a child that was created without
// fork(), for example with vfork(). Code that may run in such a child, like a signal handler, must call getpid()
// instead.
#pragma once

// Returns the number that an object stores to detect later whether it was copied by fork(). The number is above 0. It
// differs from the numbers of the parent process and of all earlier parents, because only their objects can have been
// copied to this process. Other processes can have the same number.
unsigned getForkGeneration();
