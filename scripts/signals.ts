/**
 * Makes the CAN signal database from the DBC files of opendbc: of each file that the makes table names, the messages
 * and signals that it names. Run it after a change of that table.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { MAKES } from '../src/vehicle/can/profiles/makes';
import { type Field, type Mapping, WHEELS } from '../src/vehicle/can/profiles/mapping';
import type { DbcEntry, DbcMessage, SignalDatabase } from '../src/vehicle/can/profiles/signalDatabase';
import { readDbc } from './dbcFile';

const OPENDBC_COMMIT = '229dc7062d8986b4f954c7c97875b4ffd0044d12';
const OUTPUT = join(import.meta.dirname, '../src/vehicle/can/profiles/opendbc/signals.json');

const USAGE = `usage: npm run signals -- FOLDER

FOLDER holds the DBC files of opendbc at commit ${OPENDBC_COMMIT},
those named *_generated being made by opendbc's own generator.`;

function main([folder]: string[]): void {
  if (!folder) throw new Error(USAGE);
  const database: SignalDatabase = { opendbc: OPENDBC_COMMIT, dbcs: {} };
  for (const mapping of MAKES.flatMap(({ mappings }) => mappings)) {
    for (const name of mapping.dbcs) {
      database.dbcs[name] = entryOf(mapping, readFileSync(join(folder, `${name}.dbc`), 'utf8'));
    }
  }
  writeFileSync(OUTPUT, format(database));
  console.log(summary(database));
}

/** What the mapping names in one DBC file; a file may lack some of it. */
function entryOf(mapping: Mapping, text: string): DbcEntry {
  const dbc = readDbc(text);
  const msgs: Record<string, DbcMessage> = {};
  const values: NonNullable<DbcEntry['values']> = {};
  for (const { msg, sig, plus, signSig } of fieldsOf(mapping)) {
    const source = dbc.messages.get(msg);
    for (const name of [sig, plus, signSig]) {
      if (!source || !name || !source.sigs[name]) continue;
      msgs[msg] ??= { id: source.id, size: source.size, sigs: {} };
      msgs[msg].sigs[name] = source.sigs[name];
    }
  }
  for (const { msg, sig, kind, values: own } of mapping.gear ?? []) {
    const labels = msgs[msg]?.sigs[sig] && dbc.labels(msgs[msg].id, sig);
    if (kind === 'selector' && !own && labels) values[`${msg}.${sig}`] = labels;
  }
  return Object.keys(values).length > 0 ? { msgs, values } : { msgs };
}

function fieldsOf({ wheels, speed = [], gear = [], steer = [], brake = [], yaw = [] }: Mapping): Field[] {
  const wheelFields = wheels ? WHEELS.map(wheel => wheels[wheel]) : [];
  return [
    ...wheelFields.flatMap(field => (field.dir ? [field, field.dir] : [field])),
    ...speed,
    ...gear,
    ...steer,
    ...brake,
    ...yaw,
  ];
}

/** One line for each message, so that a change can be read in a diff. */
function format({ opendbc, dbcs }: SignalDatabase): string {
  const lines = (entries: [string, unknown][], indent: string) =>
    entries.map(([key, value]) => `${indent}${JSON.stringify(key)}: ${JSON.stringify(value)}`).join(',\n');
  const entry = ([name, { msgs, values }]: [string, DbcEntry]) => {
    const parts = [`      "msgs": {\n${lines(Object.entries(msgs), '        ')}\n      }`];
    if (values) parts.push(`      "values": {\n${lines(Object.entries(values), '        ')}\n      }`);
    return `    ${JSON.stringify(name)}: {\n${parts.join(',\n')}\n    }`;
  };
  const body = Object.entries(dbcs).map(entry).join(',\n');
  return `{\n  "opendbc": ${JSON.stringify(opendbc)},\n  "dbcs": {\n${body}\n  }\n}\n`;
}

function summary({ dbcs }: SignalDatabase): string {
  const entries = Object.values(dbcs);
  const messages = entries.flatMap(({ msgs }) => Object.values(msgs));
  const signals = messages.flatMap(({ sigs }) => Object.values(sigs));
  const tables = entries.flatMap(({ values = {} }) => Object.keys(values));
  return (
    `${entries.length} DBC files: ${messages.length} messages, ${signals.length} signals, ` +
    `${tables.length} value tables → ${OUTPUT}`
  );
}

try {
  main(process.argv.slice(2));
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exitCode = 1;
}
