// Runs the steps of a command one after the other, each with a line of its own.
// Node's own modules only: this works before the first install.
import { spawn } from 'node:child_process';
import { dirname } from 'node:path';
import { fileURLToPath } from 'node:url';

/** A step that went wrong, with what the reader can do about it. */
export class Failure extends Error {
  constructor(reason, remedy) {
    super(reason);
    this.remedy = remedy;
  }
}

/** Runs a command's steps from the project's folder; a failure ends it with the reason and the remedy last. */
export async function command(body) {
  process.chdir(dirname(dirname(fileURLToPath(import.meta.url))));
  try {
    await body();
  } catch (error) {
    if (!(error instanceof Failure)) console.error(error);
    console.error(`\n✗ ${error.message}\n  ${error.remedy ?? 'The lines above say where.'}`);
    process.exit(1);
  }
}

/**
 * Runs a program. Its output is shown when it fails, or as it comes with `show`.
 * Answers with what it printed.
 */
export async function run(name, program, args, { remedy, show = false, env = {} } = {}) {
  const started = Date.now();
  process.stdout.write(`· ${name}${show ? '\n' : ' … '}`);
  const child = spawn(program, args, {
    stdio: ['ignore', show ? 'inherit' : 'pipe', show ? 'inherit' : 'pipe'],
    env: { ...process.env, ...env },
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr])
    stream?.on('data', bytes => {
      output += bytes;
    });
  const code = await new Promise(resolve => {
    child.on('error', error => {
      output += error.message;
      resolve(-1);
    });
    child.on('close', resolve);
  });
  const seconds = ((Date.now() - started) / 1000).toFixed(1);
  if (code === 0) {
    console.log(show ? `  ${name}: ${seconds} s` : `${seconds} s`);
    return output;
  }
  if (!show) console.log(`failed\n\n${output.trimEnd()}`);
  throw new Failure(`${name}: ${program} ended with code ${code}.`, remedy);
}

/** Runs a tool from the project's packages. */
export function tool(name, program, args, options) {
  return run(name, `node_modules/.bin/${program}`, args, options);
}
