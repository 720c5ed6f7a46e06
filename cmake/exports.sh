# exports.sh LIBRARY LIST: shows by which names the library's exports differ from the list, and fails if there are any.
nm --dynamic --defined-only --format=posix "$1" | sed 's/[ @].*//' | LC_ALL=C sort | diff "$2" -
