import { ensurePackages } from './packages.mjs';
import { ensureProgram } from './programs.mjs';
import { command, tool } from './steps.mjs';

await command(async () => {
  await ensurePackages();
  for (const name of ['espeak-ng', 'lame']) {
    await ensureProgram({
      names: [name],
      packageName: name,
      purpose: 'Making voices',
      remedy: `Install ${name}.`,
    });
  }
  await tool('voices', 'tsx', ['scripts/makeVoiceClips.ts'], { show: true });
});
