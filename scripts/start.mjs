// "npm start": everything from a fresh clone to the app in the browser. With --dev it reloads as you edit.
import { ensurePackages } from './packages.mjs';
import { command, Failure } from './steps.mjs';

const dev = process.argv.includes('--dev');
// An address of its own for development: the installed app at the usual one answers with its last build.
const PORT = Number(process.env.PORT ?? (dev ? 8090 : 8080));

await command(async () => {
  await ensurePackages();
  const { APP_FOLDER, MAPS_FOLDER, buildApp, buildDemoRegion } = await import('./build.mjs');
  const { serve } = await import('./serve.mjs');
  await buildDemoRegion();
  if (dev) {
    const { serveSources } = await import('./develop.mjs');
    await listen(() => serveSources({ port: PORT, maps: MAPS_FOLDER }));
  } else {
    await buildApp();
    await listen(() => serve({ '/': APP_FOLDER, '/maps/': MAPS_FOLDER }, { port: PORT }));
  }
});

async function listen(start) {
  try {
    const { url } = await start();
    console.log(`\nVurov is at ${url}  (Ctrl+C ends it)`);
    console.log(`Without a car, a drive begins at ${url}/vehicle?emulators=1  (README.md says how)`);
  } catch (error) {
    if (error.code !== 'EADDRINUSE') throw error;
    throw new Failure(
      `Port ${PORT} is taken by another program.`,
      `End that program, or name another port in the setting PORT, such as ${PORT + 10}.`,
    );
  }
}
