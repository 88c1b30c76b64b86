import { basename } from 'node:path';
import { expect, it } from 'vitest';
import { cityRoads, openRoads } from '../../../bench/cityRoads';
import { en, type TextKey } from '../../i18n/strings';
import { EdgeFlag, RoadClass } from '../../nav/mapmatch/graph/graphFormat';
import { Rng } from '../../nav/mapmatch/particles/rng';
import { fake } from '../../platform/sound.memory';
import type { Maneuver } from '../routing/maneuver';
import { RouteRig } from '../routing/testing/routeRig';
import { clipSeconds } from './testing/clipFiles';
import { ListeningDriver } from './testing/listeningDriver';
import { hushVoice, setVoiceNote } from './voice';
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
  fake.reset();
  hushVoice();
  const guide = new VoiceGuide(
    () => {},
    () => rig.nowMs,
  );
  const release = guide.claim();
  /** What was said and is still to sound, each with what it is about. */
  const words: { id: string; about: Maneuver | undefined }[] = [];
  const toldNow: Maneuver[] = [];
  setVoiceNote(note => {
    const [, ids = ''] = /^voice say ([^,(]*)/.exec(note) ?? [];
    const { maneuvers, guidance } = rig.snapshot!;
    for (const id of ids.trim().split(' + ')) {
      const about = id.startsWith('then') ? guidance!.thenIndex! : guidance!.nextIndex;
      words.push({ id, about: id === 'stop-reached' ? undefined : maneuvers![about] });
      if (id.startsWith('now')) toldNow.push(maneuvers![about]);
    }
  });
  const changesAtS = Math.round(15 + 60 * random.uniform());
  let hearing: { about: Maneuver | undefined; untilS: number } | null = null;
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
    if (hearing && s >= hearing.untilS) {
      if (hearing.about) driver.hear(hearing.about);
      hearing = null;
      fake.finishClips();
    }
    // The queue goes on in steps of its own.
    await new Promise(setImmediate);
    const [clip] = fake.sounding();
    if (!clip || hearing) continue;
    const place = words.findIndex(({ id }) => id === basename(String(clip), '.mp3'));
    const [word] = place < 0 ? [] : words.splice(0, place + 1).slice(-1);
    // The words go on for longer than it takes to know that there is one.
    if (word?.about?.kind === 'roundabout') driver.hear(word.about);
    if (word?.id === 'stop-reached') driver.hearOfStop();
    hearing = { about: word?.about, untilS: s + clipSeconds(clip) };
  }
  release();
  const named = ({ kind, atM }: Maneuver) => `${kind} at ${Math.round(atM)} m`;
  const twice = toldNow.filter((turn, i) => toldNow.indexOf(turn) < i);
  const faults = [...driver.untold.map(named), ...twice.map(turn => `${named(turn)} twice`)];
  return rig.snapshot?.guidance?.state === 'arrived' ? faults : [...faults, 'never arrived'];
}
