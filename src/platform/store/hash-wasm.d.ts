/** The file for one hash; the package's main file brings the code of all. */
declare module 'hash-wasm/dist/md5.umd.min.js' {
  export { createMD5 } from 'hash-wasm';
}
