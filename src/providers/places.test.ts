import { expect, it, vi } from 'vitest';
import type { Place } from '../nav/search/place';
import { PlatformError } from '../platform/errors';
import { memoryStore } from '../platform/kvStore';
import { inBounds, PlacesStore } from './places';

function place(title: string, northM = 0, id = title): Place {
  return { id, title, detail: null, lat: 46.48 + northM / 111_195, lon: 30.72 };
}

function openStore(stored = new Map<string, string>()) {
  let now = 0;
  const places = new PlacesStore(memoryStore(stored), () => ++now);
  const titles = () => places.getSnapshot().saved.map(({ kind, title }) => `${kind} ${title}`);
  const recent = () => places.getSnapshot().recent.map(({ title }) => title);
  return { stored, places, titles, recent };
}

it('keeps one home and one work, and each place once', () => {
  const { places, titles } = openStore();
  places.save(place('Бар', 500), 'favorite');
  places.save(place('Апарт 2', 1000), 'favorite');
  places.save(place('Апарт', 1500), 'favorite');
  places.save(place('Старий дім', 2000), 'home');
  places.save(place('Дім'), 'home');
  expect(titles()).toEqual(['home Дім', 'favorite Апарт', 'favorite Апарт 2', 'favorite Бар']);

  const before = places.getSnapshot().saved;
  places.save(place('Офіс', 29), 'work');
  expect(titles()[0]).toBe('work Офіс');
  expect(titles()).toHaveLength(4);
  expect(places.savedAt(place('Будь-що', 58))).toMatchObject({ title: 'Офіс' });
  expect(places.savedAt(place('Будь-що', 60))).toBeNull();
  places.unsave(place('Офіс', 9000));
  expect(titles()).toHaveLength(3);
  places.restoreSaved(before.toReversed());
  expect(titles()[0]).toBe('home Дім');
});

it('lists the last ten places used, the newest first', () => {
  const { places, recent } = openStore();
  for (let i = 0; i < 11; i++) places.addRecent(place(`${i}`, i * 100));
  places.addRecent(place('біля 5', 520));
  expect(recent()).toEqual(['біля 5', '10', '9', '8', '7', '6', '4', '3', '2', '1']);
  places.removeRecent('9');
  expect(recent()).not.toContain('9');
  places.clearRecent();
  expect(recent()).toEqual([]);
});

it('is there again after a restart, without the entrances', () => {
  const { places, stored } = openStore();
  const changed = vi.fn();
  const stop = places.subscribe(changed);
  const home = { ...place('Дім'), entrances: [{ ref: '1', lat: 46, lon: 30 }] };
  places.save(home, 'home');
  stop();
  places.addRecent(home);
  expect(changed).toHaveBeenCalledTimes(1);
  const { entrances: _, ...kept } = home;
  expect(openStore(stored).places.getSnapshot()).toEqual({
    saved: [{ ...kept, kind: 'home', savedAt: 1 }],
    recent: [{ ...kept, usedAt: 2 }],
  });
});

it('changes nothing that a full disk cannot keep, but remembers where the driver went', () => {
  const stored = new Map<string, string>();
  const { places, titles, recent } = openStore(stored);
  places.save(place('Дім'), 'home');
  stored.set = () => {
    throw new PlatformError('space', 'full');
  };
  expect(() => places.save(place('Офіс', 500), 'work')).toThrow('full');
  expect(titles()).toEqual(['home Дім']);
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  places.addRecent(place('Офіс', 500));
  expect(recent()).toEqual(['Офіс']);
  expect(warn).toHaveBeenCalledOnce();
});

it.each<[stored: unknown, titles: string[]]>([
  [{ a: 1 }, []],
  [['Дім', null, { id: 'x', title: 'Ніде', lat: '46', lon: 30 }], []],
  [[{ id: 'x', lat: 46.5, lon: 30.75, kind: 'boat' }], ['favorite 46.500000, 30.750000']],
  [[{ ...place('Дім'), kind: 'home', savedAt: 1, colour: 'red' }, 5], ['home Дім']],
])('makes the best of the stored list %j', (list, expected) => {
  const stored = new Map(['places.saved', 'places.recent'].map(key => [key, JSON.stringify(list)]));
  const { places, titles, recent } = openStore(stored);
  expect(titles()).toEqual(expected);
  expect(recent()).toHaveLength(expected.length);
  places.save(place('Бар', 500), 'work');
  const colours = (text?: string) => text?.match(/colour/g)?.length;
  expect(colours(stored.get('places.saved'))).toBe(colours(JSON.stringify(list)));
});

it('never takes a place of one map for that of another map under the same key', () => {
  const { places } = openStore();
  places.save(place('ОККО', 0, 'place:p5'), 'favorite');
  expect(places.savedAt(place('ОККО', 0, 'place:p5'))).not.toBeNull();
  expect(places.savedAt(place('Аптека в іншому місті', 90_000, 'place:p5'))).toBeNull();
});

it('knows what lies in a region, edges included', () => {
  const bounds = [30, 46, 31, 47] as const;
  expect(inBounds(bounds, { lat: 47, lon: 30 })).toBe(true);
  expect(inBounds(bounds, { lat: 47.001, lon: 30 })).toBe(false);
  expect(inBounds(null, { lat: 47, lon: 30 })).toBe(false);
});
