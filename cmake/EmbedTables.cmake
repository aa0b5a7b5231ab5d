# embed_tables(<target> <symbol> <program> [arguments])
#
# Lets a program write constant tables into a file, the last of its arguments, and makes this file
# part of the target. C++ declares the symbol as an extern "C" constant of the type that was
# written. It starts on a cache line.
function(embed_tables target symbol program)
  set(tables ${CMAKE_CURRENT_BINARY_DIR}/${symbol}.bin)
  set(source ${CMAKE_CURRENT_BINARY_DIR}/${symbol}.S)
  add_custom_command(OUTPUT ${tables}
    COMMAND ${program} ${ARGN} ${tables}
    DEPENDS ${program} ${ARGN}
    COMMENT "Writing ${symbol}")
  file(CONFIGURE OUTPUT ${source} @ONLY CONTENT [[
    .section .rodata
    .balign 64
    .global @symbol@
    .hidden @symbol@
    .type @symbol@, @object
@symbol@:
    .incbin "@tables@"
    .size @symbol@, . - @symbol@

    .section .note.GNU-stack, "", @progbits
]])
  set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS ${tables})
  target_sources(${target} PRIVATE ${source})
endfunction()
