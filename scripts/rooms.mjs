// The street of rooms under src/ leads one way: fails for each import against it. Types count too, tests don't.
import { filesIn, importsOf } from './imports.mjs';

const GROUND = ['platform', 'nav', 'i18n', 'vehicle', 'triplog'];
const PARTS = ['config', 'providers', 'components'];
const HOUSE = [...GROUND, 'services', 'devtools', 'services/runtime', 'theme', ...PARTS];

/** What each room may import besides itself. */
const ROOMS = {
  platform: [],
  nav: [],
  i18n: ['platform'],
  vehicle: ['nav', 'platform'],
  triplog: ['vehicle', 'nav', 'platform'],
  services: GROUND,
  devtools: [...GROUND, 'services'],
  // Builds the services and wires them, the emulated ones too.
  'services/runtime': [...GROUND, 'services', 'devtools'],
  theme: ['i18n', 'platform'],
  config: HOUSE,
  providers: HOUSE,
  components: HOUSE,
  car: HOUSE,
  routes: HOUSE,
  entry: [...HOUSE, 'car', 'routes'],
};

const OUTSIDE = /^(maps|bench|e2e|scripts)\/|\/testing\//;
const TEST = /\.test\.tsx?$|\/testing\//;

/** The last that fits: a room within another stands below it in the table. */
function roomOf(path) {
  return Object.keys(ROOMS).findLast(room => new RegExp(`^src/${room}(/|\\.|$)`).test(path));
}

function complaint(file, imported) {
  if (OUTSIDE.test(imported)) return 'the app does without what builds, measures and tests it';
  const room = roomOf(file);
  if (!room) return 'this file is in no room: give its folder a line in scripts/rooms.mjs';
  const other = roomOf(imported);
  if (!other || other === room || ROOMS[room].includes(other)) return null;
  return `${room} may import ${ROOMS[room].join(', ') || 'nothing outside itself'}`;
}

for (const file of filesIn('src').filter(name => /\.tsx?$/.test(name) && !TEST.test(name))) {
  for (const imported of importsOf(file)) {
    const reason = complaint(file, imported);
    if (!reason) continue;
    console.error(`${file} imports ${imported}: ${reason}.`);
    process.exitCode = 1;
  }
}
