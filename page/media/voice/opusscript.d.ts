declare module 'opusscript/build/opusscript_native_wasm.js' {
  const createLibrary: (given: { wasmBinary: ArrayBuffer }) => never;
  export default createLibrary;
}
