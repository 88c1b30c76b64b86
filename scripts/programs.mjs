import { accessSync, constants } from 'node:fs';
import { delimiter, join } from 'node:path';
import { Failure, run } from './steps.mjs';

const APT = '/usr/bin/apt-get';

/** The first of these programs that is on the path. */
export function findProgram(names) {
  const folders = (process.env.PATH ?? '').split(delimiter);
  return names.flatMap(name => folders.map(folder => join(folder, name))).find(isProgram) ?? null;
}

/** Finds a program, or installs Debian's package of it where this user may. */
export async function ensureProgram({ names, packageName, purpose, remedy }) {
  const found = findProgram(names);
  if (found) return found;
  if (process.getuid?.() !== 0 || !isProgram(APT))
    throw new Failure(`${purpose} needs ${packageName}, which is not there.`, remedy);
  await run('package lists', APT, ['update', '-q'], { remedy });
  await run(packageName, APT, ['install', '-qy', '--no-install-recommends', packageName], {
    remedy,
    env: { DEBIAN_FRONTEND: 'noninteractive' },
  });
  const installed = findProgram(names);
  if (!installed) throw new Failure(`${packageName} was installed but is not on the path.`, remedy);
  return installed;
}

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
