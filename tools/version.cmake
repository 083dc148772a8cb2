# cmake -DSOURCES=FOLDER -DHEADER=FILE -P version.cmake: which sources these are, as `kx version` tells it. The header is
# written only when that has changed, or each build would compile its user again.
file(STRINGS ${SOURCES}/tools/version.txt made LIMIT_COUNT 1)  # filled in where git packs the sources without itself
if(made MATCHES "Format")
  execute_process(COMMAND git -C ${SOURCES} log -1 "--format=%cs %h" OUTPUT_VARIABLE made ERROR_QUIET
    OUTPUT_STRIP_TRAILING_WHITESPACE)
endif()
if(NOT made)
  set(made "unknown sources")
endif()
file(CONFIGURE OUTPUT ${HEADER} CONTENT "#define KX_SOURCES \"${made}\"\n")
