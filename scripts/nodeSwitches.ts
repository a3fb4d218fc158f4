/**
 * Node reads answers from servers with a small WebAssembly program. Optimising all of that at the first
 * request takes a tenth of a second, which is more than most tests need.
 */
export const PLAIN_WASM = '--liftoff-only';
