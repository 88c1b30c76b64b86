// For continuous integration: elsewhere "npm test" leaves Firefox out where it is missing.
import { ensureProgram } from './programs.mjs';
import { command } from './steps.mjs';

await command(() =>
  ensureProgram({
    names: ['firefox-esr'],
    packageName: 'firefox-esr',
    purpose: 'Testing in Firefox',
    remedy: 'Install Firefox ESR, or run "npm test", which does without.',
  }),
);
