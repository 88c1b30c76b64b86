// A thread does not inherit the loader that lets its parent run TypeScript.
import { tsImport } from 'tsx/esm/api';

await tsImport('./nodeRemote.ts', import.meta.url);
