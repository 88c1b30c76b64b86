/*
 * Checks how lesson progress, the invitation, and the tour request behave, with a fresh copy of
 * the modules for each start. A test fills the store, loads the module and then works with its
 * exports, as the app does after a launch.
 */
import { beforeEach, expect, it, vi } from 'vitest';

/** The app as it starts with these texts in its store. */
async function start(stored: Record<string, string> = {}) {
  // The finished lessons are read while the module loads. So the old copies are dropped first, and
  // the texts are stored before the import.
  vi.resetModules();
  const store = (await import(
    '../../platform/keyValue'
  )) as unknown as typeof import('../../platform/keyValue.memory');
  for (const [key, text] of Object.entries(stored)) store.setText(key, text);
  return { store, ...(await import('./lessonProgress')) };
}

beforeEach(() => vi.restoreAllMocks());

// A number, a null and a repeated id drop out of a list; valid JSON that is no list, and broken
// JSON, both count as nothing finished.
it.each([
  ['["dot", 3, null, "dot", "car"]', ['dot', 'car']],
  ['{"dot": true}', []],
  ['["dot"', []],
])('reads the finished lessons from %s', async (text, ids) => {
  expect([...(await start({ 'guide.done': text })).lessonsDone()]).toEqual(ids);
});

it('keeps a finished lesson, and goes on with the first that is left', async () => {
  const app = await start({ 'guide.done': '["dot"]' });
  expect(app.nextLesson().id).toBe('before');
  app.markLessonDone('before');
  const finished = app.lessonsDone();
  app.markLessonDone('dot');
  // The very same set, not just an equal one: marking a finished lesson again changes nothing.
  expect(app.lessonsDone()).toBe(finished);
  expect(app.store.getText('guide.done')).toBe('["dot","before"]');

  const push = vi.fn();
  app.openLessons({ push });
  // With the first two lessons finished, the third one opens, on top of the guide.
  expect(push.mock.calls).toEqual([['/guide'], ['/guide/lesson', { id: 'place' }]]);
});

it('counts a lesson as finished although the store is full', async () => {
  const { store, markLessonDone, lessonsDone } = await start();
  vi.spyOn(console, 'warn').mockReturnValue();
  store.fake.failWrites(new Error('full'));
  markLessonDone('before');
  expect([...lessonsDone()]).toEqual(['before']);
});

it('invites to the lessons until the driver has said no three times or finished one', async () => {
  const app = await start();
  // Declined counts of 0, 1 and 2 still allow an invitation; 3 ends them.
  for (let invites = 0; invites < 3; invites++) {
    expect(app.isLessonsInviteDue()).toBe(true);
    app.dismissLessonsInvite();
  }
  expect(app.isLessonsInviteDue()).toBe(false);
  expect((await start({ 'guide.done': '["dot"]' })).isLessonsInviteDue()).toBe(false);
});

it('offers neither tour nor lessons while the store can’t be read', async () => {
  const app = await start();
  // Reads fail only after the module has loaded, so this covers the later reads.
  app.store.fake.failReads(new Error('closed'));
  expect([app.isTourOffered(), app.isLessonsInviteDue()]).toEqual([true, false]);
});

it('keeps the request for a tour until the map takes it', async () => {
  const { requestTour, takeTourRequest, onTourRequest } = await start();
  requestTour();
  expect([takeTourRequest(), takeTourRequest()]).toEqual([true, false]);
  const taken: boolean[] = [];
  // The listener takes the second request; the third comes after it has left and isn't recorded.
  const leave = onTourRequest(() => taken.push(takeTourRequest()));
  requestTour();
  leave();
  requestTour();
  expect(taken).toEqual([true]);
});
