/*
 * Runs literal adapter answers, with their line ends, NUL characters and prompt, through the reply
 * parsers and compares the whole result, so neither a transport nor a session is needed.
 */
import { expect, test } from 'vitest';
import { parseElmVersion, parseProtocolNumber, parseResponse, parseVoltage } from './replies';

// The second row's echo differs from the command in case and spaces, yet is dropped because both
// are compacted first. "BUS INIT: ...ERROR" counts as trouble because the progress pattern allows
// only "OK" after the dots.
test.each([
  // command, what the adapter sent, status, lines
  ['010D', '010D\r41 0D 32 \r\r>', 'ok', ['41 0D 32']],
  ['01 0d', '\x00010D\r\n41 0D 32\r\n\r\n>', 'ok', ['41 0D 32']],
  ['ATE0', 'OK\r\r>', 'ok', ['OK']],
  ['', '\r>', 'ok', []],
  ['0100', 'SEARCHING...\r41 00 BE 1F A8 13\r\r>', 'ok', ['41 00 BE 1F A8 13']],
  ['0100', 'BUS INIT: ...OK\r41 00 BE 1F A8 13\r\r>', 'ok', ['41 00 BE 1F A8 13']],
  ['0100', 'SEARCHING...\rUNABLE TO CONNECT\r\r>', 'unable-to-connect', ['UNABLE TO CONNECT']],
  ['0100', 'BUS INIT: ...ERROR\r\r>', 'bus-error', ['BUS INIT: ...ERROR']],
  ['010C', 'NO DATA\r\r>', 'no-data', ['NO DATA']],
  ['010C', 'NO DATA\r41 0C 0C 80\r\r>', 'ok', ['41 0C 0C 80']],
  ['010C', 'CAN ERROR\r\r>', 'bus-error', ['CAN ERROR']],
  ['010C', 'ERR94\r\r>', 'bus-error', ['ERR94']],
  ['010C', 'STOPPED\r\r>', 'stopped', ['STOPPED']],
  ['STM', 'BUFFER FULL\r\r>', 'buffer-full', ['BUFFER FULL']],
  ['010D1', '?\r\r>', 'unknown-command', ['?']],
])('%j answered %j is "%s"', (command, raw, status, lines) => {
  expect(parseResponse(command, raw)).toEqual({ status, lines });
});

test('reads version, voltage and protocol', () => {
  expect(parseElmVersion(['ATZ', 'ELM327 v1.4b'])).toBe('ELM327 v1.4b');
  expect(parseElmVersion(['elm 327 V 2.1'])).toBe('ELM327 v2.1');
  expect(parseElmVersion(['OBDLink MX+'])).toBeNull();
  expect(parseVoltage(['12.6V'])).toBe(12.6);
  expect(parseVoltage(['OK'])).toBeNull();
  // The "A" is stripped and the rest read as hex: "AC" gives 12, while "AD" lies past C and gives
  // null.
  const protocols = ['A6', '6', 'AC', 'A0', 'AD', ''].map(line => parseProtocolNumber([line]));
  expect(protocols).toEqual([6, 6, 12, 0, null, null]);
});
