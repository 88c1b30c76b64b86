import { expect, it } from 'vitest';
import { cityRoads, openRoads } from '../../../bench/cityRoads';
import { en, type TextKey } from '../../i18n/strings';
import { EdgeFlag, RoadClass } from '../../nav/mapmatch/graph/graphFormat';
import { Rng } from '../../nav/mapmatch/particles/rng';
import type { Maneuver } from '../routing/maneuver';
import { RouteRig } from '../routing/testing/routeRig';
import { Ear } from './testing/ear';
import { ListeningDriver } from './testing/listeningDriver';
import { VoiceGuide } from './voiceGuide';

/** `DRIVES=500` takes minutes, and lists what went wrong on more of them. */
const DRIVES = Number(process.env.DRIVES ?? 50);
const TICK_S = 0.25;
const LONGEST_S = 1200;
const WAIT_S = 12;

const roads = cityRoads('Chisinau');
const t = (key: TextKey) => en[key];

const ERRANDS = ['as told', 'past a turn', 'to one more stop', 'by a stop', 'past a cancelled stop'] as const;
type Errand = (typeof ERRANDS)[number];

it('leads drivers who know only what they hear, past a missed turn and by changing stops', async () => {
  const lost: string[] = [];
  for (let seed = 0; seed < DRIVES; seed++) {
    const errand = ERRANDS[seed % ERRANDS.length];
    const faults = await driveByEar(errand, seed);
    if (faults.length > 0) lost.push(`drive ${seed}, ${errand}: ${faults.join(', ')}`);
  }
  expect(lost).toEqual([]);
}, 300_000);

it.each([
  ['roll through it', 0],
  ['halt for a moment', 3],
  ['wait there', WAIT_S],
])(
  'leads on from a stop drivers who %s',
  async (_, haltS) => {
    const lost: string[] = [];
    for (let seed = 0; seed < DRIVES / 2; seed++) {
      const faults = await driveByEar('by a stop', seed, haltS);
      if (faults.length > 0) lost.push(`drive ${seed}: ${faults.join(', ')}`);
    }
    expect(lost).toEqual([]);
  },
  300_000,
);

/** What went wrong: turns that were told too late, not at all, or twice. */
async function driveByEar(errand: Errand, seed: number, haltS = WAIT_S): Promise<string[]> {
  const graph = openRoads(roads);
  const random = new Rng(seed);
  const near = (e: number, n: number, withinM: number) => {
    for (;;) {
      const offset = () => withinM * (random.uniform() - 0.5);
      const [road] = graph.edgesNear(e + offset(), n + offset(), 200);
      const isDoor = road && road.edge.flags & (EdgeFlag.private | EdgeFlag.minorService);
      if (road && !isDoor && road.edge.cls <= RoadClass.residential) return road;
    }
  };
  const home = near(0, 0, 6000);
  const [from, shop, to] = [home, near(home.e, home.n, 1500), near(home.e, home.n, 2500)].map(({ e, n }) =>
    graph.frame.toCoordinate(e, n),
  );
  const rig = new RouteRig(roads);
  rig.show(from, { speedMps: 0 });
  const stop = { ...shop, key: 'shop' };
  rig.routes.start(to, { stops: errand === 'by a stop' || errand === 'past a cancelled stop' ? [stop] : [] });
  rig.wait(1);
  if (rig.snapshot?.status !== 'active') return [];

  const turns = rig.snapshot.maneuvers!.filter(({ kind, atM }) => /left|right/.test(kind) && atM > 0);
  const overlooked =
    errand === 'past a turn' ? turns[Math.floor(random.uniform() * turns.length)] : undefined;
  const driver = new ListeningDriver(graph, rig.snapshot, { overlooked, haltS });
  const ear = new Ear(rig);
  const guide = new VoiceGuide(
    () => {},
    () => rig.nowMs,
  );
  const release = guide.claim();
  const changesAtS = Math.round(15 + 60 * random.uniform());
  for (let s = 0; s < LONGEST_S && rig.snapshot?.guidance?.state !== 'arrived'; s += TICK_S) {
    if (s === changesAtS) {
      if (errand === 'to one more stop') rig.routes.addStop(stop);
      if (errand === 'past a cancelled stop') rig.routes.removeStop(stop.key);
    }
    driver.advance(TICK_S);
    rig.wait(TICK_S);
    rig.show(driver.place, { speedMps: driver.speedMps, headingRad: driver.place.headingRad });
    driver.follow(rig.snapshot!);
    guide.update(rig.snapshot, driver.speedMps, false, t, 'en');
    const { ended, begun } = await ear.listen(s);
    if (ended?.about) driver.hear(ended.about);
    // The words go on for longer than it takes to know that there is one.
    if (begun?.about?.kind === 'roundabout') driver.hear(begun.about);
    if (begun?.id === 'stop-reached') driver.hearOfStop();
  }
  release();
  const named = ({ kind, atM }: Maneuver) => `${kind} at ${Math.round(atM)} m`;
  const toldNow = ear.said.flatMap(({ id, about }) => (id.startsWith('now') ? [about!] : []));
  const twice = toldNow.filter((turn, i) => toldNow.indexOf(turn) < i);
  const faults = [...driver.untold.map(named), ...twice.map(turn => `${named(turn)} twice`)];
  return rig.snapshot?.guidance?.state === 'arrived' ? faults : [...faults, 'never arrived'];
}
