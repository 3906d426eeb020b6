# Writes version.cpp, if it is another one now: cmake -D VERSION=... -D SOURCES=... -D FILE=... -P version.cmake
set(commit unknown)
execute_process(
  COMMAND git --no-optional-locks --git-dir=${SOURCES}/.git --work-tree=${SOURCES}
          status --porcelain=v2 --branch --untracked-files=no
  OUTPUT_VARIABLE status ERROR_QUIET)
if(status MATCHES "# branch.oid ([0-9a-f]+)")
  string(SUBSTRING ${CMAKE_MATCH_1} 0 12 commit)
  if(status MATCHES "\n[^#]")
    string(APPEND commit -dirty)
  endif()
endif()
configure_file(${CMAKE_CURRENT_LIST_DIR}/version.cpp.in ${FILE} @ONLY)
