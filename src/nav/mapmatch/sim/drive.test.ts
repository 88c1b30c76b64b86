import { describe, expect, it } from 'vitest';
import { drawnGraph } from '../../../../maps/graph/drawn';
import { wrap } from '../../geo/angle';
import { LocalFrame } from '../../geo/frame';
import { haversineM } from '../../geo/geodesy';
import { memorySource } from '../graph/byteSource';
import { TiledRoadGraph } from '../graph/roadGraph';
import { ImuProcessor } from '../imu';
import { Rng } from '../particles/rng';
import { type Drive, type DriveOptions, routeThrough, simulateDrive, truePoseAt, wander } from './drive';

const drawn = drawnGraph(
  `
  A--------------B--------C
  |              |        |
  |              |        |
  |              |        |
  |              |        |
  D--------------E--------F
  `,
  { metres: 25 },
);
const graph = new TiledRoadGraph(memorySource(drawn.bytes), new LocalFrame(drawn.at.A));

function drive(options: DriveOptions = {}, junctions = 'DABEFC'): Drive {
  return simulateDrive(graph, routeThrough(graph, [...junctions].map(drawn.node)), options);
}

function fixesOf({ inputs }: Drive) {
  return inputs.flatMap(input => ('fix' in input ? [input.fix] : []));
}

describe('a simulated drive', () => {
  it('turns and moves as its sensors say, but for their errors', () => {
    const { inputs, truth } = drive({ seed: 3, car: { scaleSigma: 0 } });
    const imu = new ImuProcessor();
    const last = truth.e.length - 1;
    let [heading, drivenM, speed, handled] = [truth.headingRad[0], 0, 0, 0];
    for (const input of inputs) {
      if ('obd' in input) speed = input.obd.speedMps;
      if (!('imu' in input)) continue;
      const { yawRate, valid } = imu.process(input.imu, speed);
      if (!valid) handled++;
      heading -= yawRate / 100;
      drivenM += speed / 100;
    }
    expect(handled).toBe(0);
    expect(Math.abs(heading - truth.headingRad[last])).toBeLessThan(0.15);
    expect(drivenM / truth.alongM[last]).toBeCloseTo(1, 1);
    // Two turns to the right and two to the left.
    expect(truth.headingRad[last] - truth.headingRad[0]).toBeCloseTo(0, 1);
  });

  it('is handled by the phone, and by nothing else, as a hand would', () => {
    const { inputs, truth } = drive({ phone: { pickedUpS: [30] } });
    const imu = new ImuProcessor();
    const handled = inputs.filter(input => 'imu' in input && !imu.process(input.imu).valid);
    const [first, end] = [handled[0], handled[handled.length - 1]].map(
      ({ tUs }) => (tUs - truth.startUs) / 1e6,
    );
    expect(first).toBeGreaterThan(29.9);
    expect(first).toBeLessThan(31);
    expect(end).toBeLessThan(45);
  });

  it('keeps its truth whatever goes wrong with the sensors', () => {
    const interference = [{ kind: 'jammed' as const, fromS: 10, toS: 20 }];
    const disturbed = drive({ satellites: { interference }, phone: { pickedUpS: [5] } });
    expect(disturbed.truth).toEqual(drive().truth);
    expect(drive({ seed: 2 }).inputs).not.toEqual(drive().inputs);
  });

  it('has fixes that are late, missing, far away or dragged off', () => {
    const interference = [
      { kind: 'jammed' as const, fromS: 10, toS: 20 },
      { kind: 'spoofed' as const, fromS: 20, toS: 30, to: { lat: 55.97, lon: 37.41 } },
      { kind: 'dragged' as const, fromS: 30, toS: 60, headingRad: 0, speedMps: 2 },
    ];
    const exact = { slowSigmaM: 0, fastSigmaM: 0, speedSigmaMps: 0.01, lagS: 0.8 };
    const { inputs, truth } = drive({ satellites: { ...exact, interference } });
    const offAt = (second: number) => {
      const fix = fixesOf({ inputs, truth }).find(({ tUs }) => tUs === truth.startUs + second * 1e6);
      return fix && haversineM(fix, truePoseAt(truth, fix.tUs - 0.8e6));
    };
    expect([9, 15, 45].map(offAt)).toEqual([expect.closeTo(0, 1), undefined, expect.closeTo(30, 0)]);
    expect(offAt(25)).toBeGreaterThan(700_000);
  });

  it('creeps through a queue, and some receivers hold it still there', () => {
    const legs = [
      { toM: 60, thenStandS: 10 },
      { toM: 100, thenStandS: 0, creepMps: 1 },
    ];
    const { inputs, truth } = drive({ legs, satellites: { everyS: 2, smoothS: 1, holdsBelowMps: 1.4 } });
    const lastS = truth.e.length / 100;
    const fixes = fixesOf({ inputs, truth }).filter(({ tUs }) => tUs > truth.startUs + (lastS - 40) * 1e6);
    expect(fixes).toHaveLength(20);
    expect(new Set(fixes.map(({ lat, lon, speedMps }) => `${lat} ${lon} ${speedMps}`)).size).toBe(1);
    expect(fixes[0].speedMps).toBe(0);
  });

  it('backs out when told to, and the wheels say so', () => {
    const legs = [
      { toM: 60, thenStandS: 2 },
      { toM: 30, thenStandS: 2 },
      { toM: 200, thenStandS: 0 },
    ];
    const { inputs, truth } = drive({ legs, car: { speed: 'wheels' } });
    const reversing = inputs.flatMap(input => ('wheels' in input && input.wheels.reverse ? [input.tUs] : []));
    const [from, to] = [reversing[0], reversing[reversing.length - 1]].map(tUs => truePoseAt(truth, tUs));
    expect(haversineM(from, to)).toBeGreaterThan(25);
    expect(wrap(from.headingRad - to.headingRad)).toBeCloseTo(0, 1);
  });
});

describe('a wandering driver', () => {
  it('keeps to the law and never turns back', () => {
    const random = new Rng(11);
    const route = wander(graph, { lengthM: 5000, random, e: 200, n: -50 });
    for (let i = 1; i < route.length; i++) {
      const exit = graph
        .exits(route[i - 1].edge, route[i - 1].dir)
        .find(({ edge }) => edge === route[i].edge);
      expect(exit).toMatchObject({
        dir: route[i].dir,
        againstOneway: false,
        restricted: false,
        uTurn: false,
      });
    }
  });
});
