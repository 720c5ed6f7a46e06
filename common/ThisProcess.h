// Detects whether an object was copied by fork(). A forked child has copies of all objects of its parent, but not the
// threads and locks that belong to them. So an object stores which process has created it:
//
//     const unsigned m_process = getForkDepth();
//     ...
//     if (m_process != getForkDepth())
//         return;
//
// The function is fast, because it does not call the system. It does not notice a child that was created without
// fork(), for example with vfork(). Code that may run in such a child, like a signal handler, must call getpid()
// instead.
#pragma once

// Returns the generation of this process: 1 in the first process, 2 in its forked child, 3 in a child of this child. An
// object stores this number when it is created. If the stored number is different from the current one, fork() has
// copied the object.
unsigned getForkDepth();
