// Detects whether an object was copied by fork(). The threads that belong to the object exist only in the parent. So
// the object stores which process has created it:
//
//     const unsigned m_process = getForkDepth();
//     ...
//     if (m_process != getForkDepth())
//         return;
//
// This does not detect a child of vfork(). Code that may run in such a child, like a signal handler, must call getpid()
// instead.
#pragma once

// Returns the generation of this process: 1 in the first process, 2 in its forked child, 3 in a child of this child.
unsigned getForkDepth();
