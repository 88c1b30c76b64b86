import { expect, test } from 'vitest';
import { SimulatedTime } from '../../vehicle/virtualClock';
import { Elm327Emulator } from './adapter';
import {
  CLONE_PROFILE,
  type EmulatorProfile,
  KLINE_PROFILE,
  STN_PROFILE,
  VLINKER_PROFILE,
} from './emulatorProfiles';

async function plugIn(profile: Partial<EmulatorProfile> = {}) {
  const time = new SimulatedTime();
  const adapter = new Elm327Emulator(time, profile);
  void adapter.connect();
  await time.run(50);
  /** The answer's lines joined by "/", and how long it took; "timeout" without one. */
  const ask = async (command: string, timeoutMs = 5000) => {
    let answer = '';
    void adapter.exchange(command, timeoutMs).then(({ raw, status, txUs, rxUs }) => {
      const text = raw.replace(/[\r\n]+>$/, '').replace(/[\r\n]+/g, '/');
      answer = `${status === 'ok' ? text : 'timeout'} ${(rxUs - txUs) / 1000}`;
    });
    await time.until(() => answer !== '', timeoutMs + 1);
    return answer;
  };
  /** The answers to commands given one after another. */
  const talk = async (commands: string, timeoutMs?: number) => {
    const answers: string[] = [];
    for (const command of commands.split(' ')) answers.push(await ask(command, timeoutMs));
    return answers;
  };
  const heard: string[] = [];
  adapter.onUnsolicited(text => heard.push(...text.split('\r').filter(line => line)));
  return { time, adapter, ask, talk, heard };
}

const FRAMES = [
  { id: 0x215, periodMs: 20, data: [1, 2] },
  { id: 0x202, periodMs: 40, data: [3] },
];
const STN_ON_CAN = { ...STN_PROFILE, broadcast: FRAMES };

test('answers like a genuine adapter, echo, headers, search and delays included', async () => {
  const { talk, ask, adapter } = await plugIn();
  expect(await talk('ATZ ATE0 0100 010D ATH1 010D 010D1 010C ATS0 010D1 ATDPN ATRV')).toEqual([
    'ATZ/ELM327 v1.5 5',
    'ATE0/OK 5',
    'SEARCHING.../41 00 98 1A 80 11/41 00 98 1A 80 11 1600',
    '41 0D 00/41 0D 00 100',
    'OK 5',
    '7E8 03 41 0D 00/7E9 03 41 0D 00 100',
    '7E8 03 41 0D 00 40',
    '7E8 04 41 0C 0C 7F 100',
    'OK 5',
    '7E803410D00 40',
    'A6 5',
    '14.2V 5',
  ]);
  // A bare line end repeats the last command.
  expect(await ask('')).toBe('14.2V 5');
  adapter.setVehicle({ speedKph: 300 });
  expect(await talk('ATH0 010D1 0902')).toEqual([
    'OK 5',
    '410D2C 40',
    '014/0:4902014A4D33/1:54455354434152/2:30303030303031 100',
  ]);
});

test('addresses, filters and protocols reach whom they should', async () => {
  const { talk, ask, adapter } = await plugIn();
  const answers = await talk(
    'ATE0 ATS0 ATSP6 ATSH7E1 0100 0902 ATSH7DF ATCRA7E9 010C 010D ATAR ATSP7 0100 ATSP8 0100 ATSP3 0100',
  );
  expect(answers.slice(4, 6)).toEqual(['4100981A8011 100', '7F0912 40']);
  expect(answers.slice(8, 10)).toEqual(['NO DATA 200', '410D00 100']);
  expect([answers[12], answers[14], answers[16]]).toEqual([
    'NO DATA 200',
    'CAN ERROR 200',
    'BUS INIT: ...ERROR 200',
  ]);
  adapter.setVehicle({ ignition: false });
  expect(await talk('ATSP6 0100 ATSP0 0100 0105')).toEqual([
    'OK 5',
    'NO DATA 200',
    'OK 5',
    'SEARCHING.../UNABLE TO CONNECT 1500',
    'SEARCHING.../UNABLE TO CONNECT 1500',
  ]);
  adapter.setVehicle({ ignition: true });
  // Whoever is too impatient for a search ends it with the next character.
  expect(await talk('0100 010D', 1000)).toEqual(['timeout 1000', 'STOPPED 5']);
  expect(await ask('0100')).toBe('SEARCHING.../4100981A8011/4100981A8011 1600');
});

test('a clone drops the first command, ends lines its own way and refuses what it does not know', async () => {
  const { talk, adapter } = await plugIn(CLONE_PROFILE);
  expect(await talk('ATI ATE0 01001 0100 ATCRA7E8 ATAT2 AT@1 STI')).toEqual([
    'timeout 5000',
    '\0ATE0/OK 5',
    '\0? 5',
    '\x0041 00 98 1A 80 11/41 00 98 1A 80 11 180',
    ...new Array(4).fill('\0? 5'),
  ]);
  await adapter.writeRaw('STM\r');
  expect((await talk('ATI'))[0]).toBe('\0ELM327 v2.1 5');
});

test('the ECU of a K-line car is held by its last session', async () => {
  const { talk, time } = await plugIn(KLINE_PROFILE);
  expect((await talk('ATE0 0100 ATH1 010D ATZ 0100')).slice(3)).toEqual([
    '83 F1 7A 41 0D 00 3C 120',
    '/ELM327 v1.4b 5',
    '0100/SEARCHING.../UNABLE TO CONNECT 1500',
  ]);
  await time.run(5000);
  expect((await talk('ATE0 010D ATSP0 010D')).slice(1)).toEqual([
    'SEARCHING.../41 0D 00 1620',
    'OK 5',
    'SEARCHING.../UNABLE TO CONNECT 1500',
  ]);
});

test('the monitor streams the bus until any command stops it', async () => {
  const { talk, time, adapter, heard } = await plugIn(STN_ON_CAN);
  await talk('ATE0 ATH1 ATS0');
  await adapter.writeRaw('STM\r');
  await time.run(100);
  expect(heard.splice(0)).toEqual(['2150102', '2150102', '20203', '2150102', '2150102', '20203', '2150102']);
  await time.run(15);
  expect(await talk('010D ATCRA7E8')).toEqual(['2150102/20203/STOPPED 5', 'OK 5']);
  await adapter.writeRaw('STM\r');
  await time.run(100);
  expect(heard).toEqual([]);
  expect(await talk('X ATAR STM20 STFPA215,7FF STFPA202,7FF STM3')).toEqual([
    'STOPPED 5',
    'OK 5',
    'timeout 5000',
    'OK 5',
    'OK 5',
    '2150102/20203/2150102 30',
  ]);
});

test('a bare ATCRA of the vLinker goes back to the ECUs', async () => {
  const { talk, time, adapter, heard } = await plugIn({ ...VLINKER_PROFILE, broadcast: FRAMES });
  await talk('ATE0 ATCRA STM20');
  await adapter.writeRaw('STM');
  await time.run(100);
  expect(heard).toEqual([]);
});

test('every fault does what it says, and ends', async () => {
  const { talk, ask, time, adapter, heard } = await plugIn(STN_ON_CAN);
  await talk('ATE0 ATSP6');
  adapter.desyncOnce();
  expect(await talk('ATI 010D1 010D1')).toEqual(['STOPPED 5', 'ELM327 v1.4b 5', '41 0D 00 25']);

  adapter.ignoreNextStop();
  await adapter.writeRaw('STM');
  expect(await ask('010D1', 100)).toBe('timeout 100');
  heard.length = 0;
  await time.run(100);
  expect(heard).toEqual([]);
  expect((await ask('010D1')).split('/')).toHaveLength(10 + 5 + 1);

  const reconnect = async () => {
    await adapter.disconnect();
    const outcome = adapter.connect().then(
      () => 'connected',
      error => error.message,
    );
    await time.run(50);
    return outcome;
  };
  adapter.freeze();
  expect(await ask('ATI', 1000)).toBe('timeout 1000');
  expect([await reconnect(), await ask('ATI')]).toEqual(['connected', 'ELM327 v1.4b 5']);
  adapter.powerOffInMonitor();
  await adapter.writeRaw('STM');
  expect([await ask('ATI', 100), await reconnect()]).toEqual(['timeout 100', 'adapter not reachable']);
  adapter.powerOn();
  expect([await reconnect(), await ask('ATI')]).toEqual(['connected', 'ELM327 v1.4b 5']);

  const reasons: string[] = [];
  adapter.onLinkLost(reason => reasons.push(reason));
  adapter.dropLink();
  expect(reasons).toEqual(['emulated link loss']);
  await expect(adapter.exchange('ATI', 100)).rejects.toThrow('not connected');
});
