import { ELM_STATUS_CODES, type ExchangeRecord } from '../vehicle/elm/exchange';
import type { LinkEvent } from '../vehicle/link/linkSnapshot';
import type { VehicleLinkCore } from '../vehicle/link/vehicleLinkCore';
import type { Write } from './preroll';
import { LOG_TAGS, type LogTag, TRIP_EVENTS } from './ulog/codes';
import type { LogLevel } from './ulog/container';
import { CAN_WINDOW, OBD_PID, type ObdPollRow } from './ulog/ulogRecords';

/** What was said on the link, as a line of the log. */
export interface LinkLine {
  tUs: number;
  level: LogLevel;
  tag: LogTag;
  text: string;
}

const KEPT_LINES = 200;
const KEPT_US = 600_000_000;

export type LinkStreams = Pick<VehicleLinkCore, 'onExchange' | 'onLinkEvent' | 'onCanFrames' | 'onCanWindow'>;

export interface LinkLog {
  record(tUs: number, write: Write): void;
  /** A line that tells how the link came up or went down. */
  keep(line: LinkLine): void;
}

/** Logs all that is said on the link, until the returned functions are called. */
export function recordLink(link: LinkStreams, { record, keep }: LinkLog): (() => void)[] {
  const log = ({ tUs, level, tag, text }: LinkLine) =>
    record(tUs, writer => writer.log(level, tag, tUs, text));
  return [
    link.onExchange(exchange => {
      const { pollPid, status, rxUs } = exchange;
      const line = exchangeLine(exchange);
      // PID 0 asks what the car can tell: that too is how the link came up.
      if (!pollPid || status !== 'ok') keep(line);
      if (pollPid !== undefined) {
        const row = pollRow(exchange, pollPid);
        record(rxUs, writer => writer.write(OBD_PID, row));
      }
      if (pollPid === undefined || status !== 'ok') log(line);
    }),
    link.onLinkEvent(event => {
      const line = eventLine(event);
      keep(line);
      log(line);
      const { type, tUs } = event;
      if (type === 'link-lost') record(tUs, writer => writer.tripEvent(tUs, TRIP_EVENTS.linkLost));
      if (type === 'link-restored') record(tUs, writer => writer.tripEvent(tUs, TRIP_EVENTS.linkRestored));
    }),
    link.onCanFrames(frames =>
      record(frames[0].rxUs, writer => {
        for (const { rxUs, id, data } of frames) writer.canFrame({ timestampUs: Math.round(rxUs), id, data });
      }),
    ),
    link.onCanWindow(window => record(window.startUs, writer => writer.write(CAN_WINDOW, window))),
  ];
}

/** How the link came up, kept for the next trip file: when a car gives no speed, the reason lies here. */
export class LinkHistory {
  private lines: LinkLine[] = [];

  add(line: LinkLine): void {
    this.lines.push(line);
    const oldestUs = line.tUs - KEPT_US;
    while (this.lines.length > KEPT_LINES || this.lines[0].tUs < oldestUs) this.lines.shift();
  }

  /** The lines from before that time, each with its age, stamped with it; all others are forgotten. */
  take(startUs: number): LinkLine[] {
    return this.lines
      .splice(0)
      .filter(({ tUs }) => tUs < startUs)
      .map(line => ({
        ...line,
        tUs: startUs,
        text: `${((startUs - line.tUs) / 1e6).toFixed(1)} s before the log: ${line.text}`,
      }));
  }
}

/** Command and answer as they went over the air, on one line. */
function exchangeLine(exchange: ExchangeRecord): LinkLine {
  const { command, raw, status, txUs, rxUs } = exchange;
  const answer = raw.replaceAll('\r', '\\r').replaceAll('\n', '\\n').replaceAll('\0', '');
  return {
    tUs: rxUs,
    level: status === 'ok' ? 'info' : 'warning',
    tag: LOG_TAGS.elm,
    text: `tx=${Math.round(txUs)} ${command} | ${answer}`,
  };
}

function eventLine({ type, tUs, detail, fullDetail = detail }: LinkEvent): LinkLine {
  return {
    tUs,
    level: type === 'error' || type === 'probe-failed' ? 'error' : 'info',
    tag: LOG_TAGS.link,
    text: fullDetail ? `${type}: ${fullDetail}` : type,
  };
}

function pollRow(exchange: ExchangeRecord, pid: number): ObdPollRow {
  const { txUs, rxUs, status, pollBytes = [], pollEcu = 0, pollValue = Number.NaN } = exchange;
  return {
    timestampUs: Math.round(rxUs),
    latencyUs: Math.max(0, Math.round(rxUs - txUs)),
    mode: 1,
    pid,
    status: Math.max(0, ELM_STATUS_CODES.indexOf(status)),
    data: pollBytes,
    ecu: pollEcu,
    value: pollValue,
  };
}
