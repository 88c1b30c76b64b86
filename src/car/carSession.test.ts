import { describe, expect, it } from 'vitest';
import type { Place } from '../nav/search/place';
import type { CarRouteRecord } from '../platform/modules/carScreen';
import { valley } from '../services/routing/testing/valley';
import { CarRig, FakeCar } from './testing/carScreenRig';

const { at } = valley;

function place(id: string, title = id): Place {
  return { id, title, detail: null, ...at.Z };
}

async function connected(prepare: (rig: CarRig) => void = () => {}, phoneFree = false) {
  const rig = new CarRig(phoneFree);
  prepare(rig);
  let hasEnded = false;
  rig.begin().then(() => {
    hasEnded = true;
  });
  await rig.settle();
  return { rig, car: rig.car, hasEnded: () => hasEnded, route: () => rig.car.shown.Route as CarRouteRecord };
}

describe('a session on the car’s screen', () => {
  it('begins with all that the car needs, and ends with everything let go', async () => {
    const { rig, car, hasEnded } = await connected(({ places, car: { carNotes } }) => {
      places.save(place('home'), 'home');
      carNotes.push({ text: 'slow start', problem: false }, { text: 'no font', problem: true });
    });
    expect(car.newCalls()).toEqual([
      'listen onCarAction',
      'takeNotes',
      'setPlaces',
      'setVoiceMuted',
      'setSpeed',
      'setLabels',
      'setRoute',
      'setNotice',
      'takeRequest',
      'isTestDrive',
      'isConnected',
    ]);
    expect(car.shown).toMatchObject({ Route: null, Notice: null, Places: [{ id: 'home', kind: 'home' }] });
    expect(rig.reported).toEqual(['android auto: no font']);

    car.act('session-ended');
    car.act('session-ended');
    await rig.settle();
    rig.drive.routes.start(at.Z);
    rig.language.set('uk');
    rig.hasMap.set(false);
    rig.phoneInFront.emit();
    expect(hasEnded()).toBe(true);
    expect(car.newCalls()).toEqual([]);
    expect(rig.timers.size).toBe(0);
    expect(rig.told).toEqual([
      'car screen on',
      'connect',
      'voice claimed',
      'voice released',
      'test drive off',
      'speed released',
      'car screen off',
    ]);
    expect(rig.notes).toEqual([
      'android auto connected',
      'android auto: slow start',
      'android auto: no font',
      'android auto disconnected',
    ]);
  });

  it('mirrors a drive, and goes on in a new session in the middle of it', async () => {
    const { rig, car, route } = await connected();
    rig.drive.routes.start({ ...at.Z, name: 'Mill' });
    expect(route()).toMatchObject({ status: 'planning', destinationName: 'Mill', steps: [] });
    rig.drive.wait();
    const { lengthM } = rig.drive.snapshot!.plan!;
    expect(route()).toMatchObject({
      status: 'active',
      title: 'Північна',
      remainingM: expect.closeTo(lengthM, 0),
    });
    expect(route().alternatives).toEqual([
      { index: 0, title: 'Південна', detail: expect.stringMatching(/^Same time · /) },
    ]);

    car.act('choose-alternative', { index: 0 });
    expect(route()).toMatchObject({ title: 'Південна', alternatives: [{ title: 'Північна' }] });
    rig.drive.show(at.A);
    rig.drive.driveRoute({ isOver: () => rig.drive.snapshot!.guidance!.remainingM < 2000 });
    expect(rig.notes.filter(note => note.includes('routes by'))).toHaveLength(2);

    car.act('session-ended');
    rig.car = new FakeCar();
    rig.begin();
    expect(route()).toMatchObject({ status: 'active', destinationName: 'Mill' });
    rig.drive.driveRoute();
    expect(route()).toMatchObject({ status: 'arrived', message: "You've arrived", steps: [] });
    expect(rig.told).not.toContain('hushed');
    rig.car.act('end-route');
    expect(rig.car.shown.Route).toBeNull();
    expect(rig.told.filter(what => what === 'hushed')).toHaveLength(1);
  });

  it('tells of everything anew in another language, and of the speed only what has changed', async () => {
    const { rig, car } = await connected(({ held }) => held.set(at.Z));
    car.newCalls();
    rig.language.set('uk');
    expect(car.newCalls()).toEqual(['setLabels', 'setRoute', 'setNotice', 'setSpeed']);
    expect(car.shown).toMatchObject({ Labels: { search: 'Пошук' }, Speed: { unit: 'км/год' } });

    const camera = { id: 7, distanceM: 280, progress: 0.4, limitKph: 50, slowDown: true };
    rig.speed.set({ speed: { speedKph: 72, limitKph: 90, over: false }, camera });
    rig.speed.set({ speed: { speedKph: 72, limitKph: 90, over: false }, camera: { ...camera } });
    expect(car.newCalls()).toEqual(['setSpeed']);
    expect(car.shown.Speed).toMatchObject({
      speedKph: 72,
      limitKph: null,
      over: true,
      camera: { limitKph: 50 },
    });
  });

  it('shows a voice without volume as none, and mutes it from the car', async () => {
    const { rig, car } = await connected();
    car.act('toggle-voice');
    expect([rig.voice.get().muted, car.shown.VoiceMuted]).toEqual([true, true]);
    rig.voice.set({ muted: true, volume: 0 });
    expect(car.shown.VoiceMuted).toBeNull();
  });

  it('notes what the car refuses, and goes on', async () => {
    const { rig, car } = await connected(({ car: refusing }) => {
      refusing.failure = new Error('no surface');
    });
    expect(rig.notes.filter(note => note === 'android auto: no surface')).toHaveLength(6);
    car.failure = null;
    rig.drive.routes.start({ ...at.Z, name: 'Mill' });
    expect(car.shown.Route).toMatchObject({ destinationName: 'Mill' });
  });

  it('ends at once where the car has gone, and drops the answers that come later', async () => {
    const { rig, hasEnded } = await connected(({ car, hasMap }) => {
      Object.assign(car, { connected: false, request: { navigate: true, uri: 'geo:46.48,30.72' } });
      hasMap.set(false);
    });
    expect(hasEnded()).toBe(true);
    expect(rig.car.shown.Notice).toMatchObject({ kind: 'no-map' });
    expect(rig.car.shown.Search).toBeUndefined();
    expect(rig.timers.size).toBe(0);
    expect(rig.notes.at(-1)).toBe('android auto disconnected');
  });
});

describe('notices', () => {
  it('ask for the location until the phone allows it', async () => {
    const { rig, car } = await connected(refused => {
      refused.located = false;
    });
    expect(car.shown.Notice).toMatchObject({ kind: 'location', action: 'Allow access' });
    car.newCalls();
    await rig.tick();
    rig.located = new Error('busy');
    await rig.tick();
    expect(car.newCalls()).toEqual([]);
    rig.located = true;
    await rig.tick();
    expect(car.shown.Notice).toBeNull();
    expect(rig.timers.size).toBe(0);
    rig.phoneInFront.emit();
    await rig.settle();
    expect(rig.told.filter(what => what === 'location retried')).toHaveLength(1);
    expect(rig.notes.slice(1)).toEqual([
      'android auto: no location permission',
      'android auto: location permission unknown: busy',
      'android auto: location allowed',
    ]);
  });

  it('hold a destination without an adapter until the driver agrees', async () => {
    const { rig, car } = await connected(careful => {
      careful.withoutAdapter = true;
      careful.positionSet = false;
      careful.places.save(place('home', 'Home'), 'home');
    });
    car.act('go', { id: 'home' });
    expect(car.shown.Notice).toMatchObject({ text: 'Stop and set your position on the phone.' });
    rig.positionSet = true;
    await rig.tick();
    expect(car.shown.Notice).toMatchObject({ kind: 'held-route', text: 'Follow the route exactly.' });
    car.act('cancel-held');
    car.act('confirm-held');
    expect([car.shown.Notice, rig.drive.snapshot]).toEqual([null, null]);

    car.act('go', { id: 'home' });
    car.act('confirm-held');
    expect(rig.drive.snapshot!.destination).toMatchObject({ id: 'home', name: 'Home' });
    expect(rig.notes.slice(1)).toEqual([
      "android auto: destination picked on the car's screen, held: no adapter",
      "android auto: route without an adapter dropped on the car's screen",
      "android auto: destination picked on the car's screen, held: no adapter",
      "route without an adapter: the driver will follow it (car's screen)",
    ]);
  });
});

describe('places on the car’s screen', () => {
  it('are searched for and led to', async () => {
    const { rig, car } = await connected(({ found, places }) => {
      found.mill = [place('search:a1', 'Old mill'), place('home', 'Mill road')];
      places.save(place('home'), 'home');
    });
    car.act('search', { text: 'mill' });
    expect(car.shown.Search).toEqual({
      query: 'mill',
      results: [
        { id: 'search:a1', title: 'Old mill', detail: '1 km', kind: 'result' },
        { id: 'home', title: 'Mill road', detail: '1 km', kind: 'result' },
      ],
    });
    car.act('go', { id: 'nowhere' });
    car.act('go', { id: 'home' });
    car.act('go', { id: 'search:a1' });
    expect(rig.drive.snapshot!.destination.name).toBe('Old mill');
    expect(car.shown.Places).toMatchObject([{ kind: 'home' }, { id: 'search:a1', kind: 'recent' }]);
    expect(rig.notes.slice(1)).toEqual([
      "android auto: destination picked on the car's screen",
      "android auto: search result picked on the car's screen",
    ]);
    car.act('search', { text: '  ' });
    expect(car.shown.Search).toEqual({ query: '  ', results: [] });
  });

  const [house, other, street] = ['search:a1', 'search:a2', 'search:s3'].map(id => place(id));
  const whole = 'Cafe, Main St, 22';
  const address = `geo:0,0?q=${whole}`;
  const point = 'geo:46.48,30.72?q=46.48,30.72(Office)';
  it.each<[what: string, uri: string, found: Record<string, Place[]>, outcome: string]>([
    ['a named point', point, { '46.480000, 30.720000': [street] }, 'leads to Office'],
    ['an address known without its café', address, { 'Main St, 22': [house] }, 'leads to search:a1'],
    ['a house before other places', address, { [whole]: [house, street] }, 'leads to search:a1'],
    ['a house after other places', address, { [whole]: [street, house] }, `asks about ${whole}`],
    ['one of two houses', address, { [whole]: [house, other] }, `asks about ${whole}`],
    ['an unknown address', address, {}, `asks about ${whole}`],
    ['no place at all', 'https://example.org', {}, 'ignores it'],
  ])('are asked for by a link: %s', async (_, uri, found, outcome) => {
    const { rig, car } = await connected(asked => {
      asked.found = found;
    });
    const ask = async (navigate: boolean) => {
      car.request = { navigate, uri };
      car.newCalls();
      car.act('request');
      await rig.settle();
      const opened = car.newCalls().find(call => call.startsWith('openSearch '));
      if (opened) return opened.replace('openSearch', 'asks about');
      return rig.drive.snapshot ? `leads to ${rig.drive.snapshot.destination.name}` : 'ignores it';
    };
    const shown = await ask(false);
    expect(shown).toMatch(outcome === 'ignores it' ? /^ignores/ : /^asks/);
    expect(await ask(true)).toBe(outcome);
  });
});
