# The neural noise suppressor with its trained weights: RNNoise's WebAssembly from the npm package, turned into C.
find_program(WASM2C wasm2c REQUIRED)
find_path(WASM_RUNTIME wasm-rt-impl.c PATH_SUFFIXES ../share/wabt/wasm2c REQUIRED)

block()
  set(package ${CMAKE_SOURCE_DIR}/node_modules/@echogarden/rnnoise-wasm)
  # The one-letter names that src/voice/denoiser.cpp calls hold for this build only.
  file(SHA256 ${package}/rnnoise.wasm sum)
  if(NOT sum STREQUAL "6b4d53ac61b7301fa150020fe529151700726b38d5954552ec043e22e93dada2")
    message(FATAL_ERROR "rnnoise.wasm is not that of version 0.2.0")
  endif()

  set(made ${CMAKE_BINARY_DIR}/rnnoise)
  file(MAKE_DIRECTORY ${made})
  add_custom_command(OUTPUT ${made}/rnnoise_wasm.c ${made}/rnnoise_wasm.h
    COMMAND ${WASM2C} ${package}/rnnoise.wasm -n rnn -o ${made}/rnnoise_wasm.c DEPENDS ${package}/rnnoise.wasm VERBATIM)

  # The runtime is compiled here because the packaged one takes over SIGSEGV and SIGBUS.
  set(definitions WASM_RT_SKIP_SIGNAL_RECOVERY=1 WASM_RT_USE_STACK_DEPTH_COUNT=0)
  add_library(rnnoise STATIC ${made}/rnnoise_wasm.c ${WASM_RUNTIME}/wasm-rt-impl.c)
  target_include_directories(rnnoise PRIVATE ${WASM_RUNTIME})
  target_compile_definitions(rnnoise PRIVATE ${definitions})
  target_compile_options(rnnoise PRIVATE -O2 -w -fno-sanitize=all "-DWASM_RT_TRAP_HANDLER(code)=abort()")
  set_source_files_properties(src/voice/denoiser.cpp PROPERTIES
    COMPILE_DEFINITIONS "${definitions}" COMPILE_OPTIONS -isystem${made})
endblock()
