# exports.sh LIBRARY LIST: fails if the library exports other functions than the list contains, and prints the
# difference.
nm --dynamic --defined-only --format=posix "$1" | sed 's/[ @].*//' | LC_ALL=C sort | diff "$2" -
