/*
 * Feeds the scrubbers texts, records and a whole event that carry positions and VINs, and checks
 * both that these vanish and that harmless figures stay readable.
 */
import { expect, test } from 'vitest';
import { scrubEvent, scrubLog, scrubText, scrubValue } from './scrub';

/**
 * Seventeen characters without I, O or Q, as the pattern demands.
 */
const VIN = 'WVWZZZ1KZ6W000001';

// The pairs mark the limits of the patterns: a VIN counts only in capitals, a coordinate needs one
// to three digits before the point and at least three after it, and a question mark starts a query
// only if "=" or "%" follows before a blank. In the percent-encoded row the values directly follow
// an escape such as %22, where there is no word boundary.
test.each([
  [`car ${VIN} answered`, 'car [vin] answered'],
  [`car ${VIN.toLowerCase()} answered`, `car ${VIN.toLowerCase()} answered`],
  ['from 50.45012 to -30.523', 'from [num] to [num]'],
  ['12.34 km in 0.5 h at 1234.5678', '12.34 km in 0.5 h at 1234.5678'],
  ['opened /place?place=%7B%22lat%22%3A50.45%7D at once', 'opened /place at once'],
  ['geo:50.45012,30.52341?q=50.4,30.5(Home)&z=3', 'geo:[num],[num]'],
  [`%7B%22vin%22%3A%22${VIN}%22%2C%22lat%22%3A50.45012`, '%7B%22vin%22%3A%22[vin]%22%2C%22lat%22%3A[num]'],
  ['ready? yes', 'ready? yes'],
  ['connect: spp:AA:BB:CC:0d:ee:ff at 10:20:30', 'connect: spp:[address] at 10:20:30'],
  ['road graph, tile 412: edge 7 names 9 of 3', 'road graph, tile [num]: edge [num] names 9 of 3'],
])('%s', (text, scrubbed) => {
  expect(scrubText(text)).toBe(scrubbed);
});

test('figures, keys and depth of a record', () => {
  // Wraps a text in that many arrays, so the text itself lies at depth `levels`.
  const nested = (levels: number): unknown => (levels === 0 ? 'deep' : [nested(levels - 1)]);
  const record = {
    share: 0.12,
    exact: 0.125,
    whole: -7,
    unknown: Number.NaN,
    off: null,
    Position: [1, 2],
    positions: 2,
    note: 'at 50.4501',
    cars: { [VIN]: 1 },
  };
  // 0.125 has a third decimal and NaN fails the comparison, so both become [num]. Keys are matched
  // whole and in any case: "Position" is redacted, "positions" is not.
  expect(scrubValue(record)).toEqual({
    share: 0.12,
    exact: '[num]',
    whole: -7,
    unknown: '[num]',
    off: null,
    Position: '[redacted]',
    positions: 2,
    note: 'at [num]',
    cars: { '[vin]': 1 },
  });
  // Depth 6 is still let through; at 7 the text is replaced.
  expect(scrubValue(nested(6))).toEqual(nested(6));
  expect(JSON.stringify(scrubValue(nested(7)))).toContain('[depth]');
});

test('an event with a hundred breadcrumbs holds no position and no VIN', () => {
  // The added 1e-5 gives each value more than two decimals. For all hundred crumbs the values
  // still begin with 50.4 and 30.5, which the check below searches for.
  const at = (i: number) => ({ lat: 50.45 + i / 1e4 + 1e-5, lon: 30.52 + i / 1e4 + 1e-5 });
  const page = (i: number) => `https://app.test/place?place=${encodeURIComponent(JSON.stringify(at(i)))}`;
  const kinds = [
    (i: number) => ({ category: 'console', message: `moved to ${JSON.stringify(at(i))}` }),
    (i: number) => ({ category: 'navigation', data: { from: page(i), to: '/', lat: at(i).lat } }),
    (i: number) => ({ category: 'fetch', data: { url: page(i), 'http.query': page(i).split('?')[1] } }),
    (i: number) => ({ category: 'console', data: { arguments: [[at(i).lon, at(i).lat], { car: VIN }] } }),
  ];
  const event = {
    user: { ip_address: '1.2.3.4' },
    tags: { feature: 'map' },
    message: `lost ${VIN}`,
    transaction: page(1),
    request: { url: page(2), query_string: page(2).split('?')[1], headers: { Referer: page(2) } },
    exception: {
      values: [
        {
          type: 'Error',
          value: `no road at ${at(3).lat}`,
          stacktrace: { frames: [{ filename: page(3), lineno: 7 }] },
        },
      ],
    },
    extra: { rawGnss: at(4), route: [at(5)] },
    contexts: { trace: { data: { 'url.full': page(6) } } },
    breadcrumbs: Array.from({ length: 100 }, (_, i) => kinds[i % kinds.length](i)),
    spans: [{ description: `GET ${page(7)}`, start_timestamp: 1710401700.1234, data: { vin: VIN } }],
  };
  const scrubbed = scrubEvent(event);
  // Searching the serialized event also finds leaks in keys and nested fields.
  expect(JSON.stringify(scrubbed)).not.toMatch(/50\.4|30\.5|WVWZZZ|ip_address/);
  // The span's start time has four decimals and must survive, because only a span's description
  // and data are scrubbed.
  expect(scrubbed).toMatchObject({
    tags: event.tags,
    exception: { values: [{ type: 'Error', stacktrace: { frames: [{ lineno: 7 }] } }] },
    spans: [{ start_timestamp: 1710401700.1234 }],
  });
  expect(scrubLog({ message: `at ${at(1).lat}`, attributes: at(2) })).toEqual({
    message: 'at [num]',
    attributes: { lat: '[redacted]', lon: '[redacted]' },
  });
});
