import { hex } from '../../hex';
import { percent, type ReportAttributes, whole } from '../carReports';
import { type FoundSpeed, fieldKeys } from '../profiles/foundSpeed';
import type { WheelOrderVerdict } from '../wheelOrder/wheelOrderFinder';

/** What the search for a car's speed message came to. */
export interface DiscoveryReport {
  outcome: 'found' | 'none' | 'aborted' | 'wheels';
  make: string;
  candidates: number;
  tried: number;
  found: FoundSpeed | null;
  /** How long it listened or learned; 0 where neither led to the outcome. */
  durationS: number;
  latePolls: number;
  /** Present with the outcome "wheels". */
  wheels?: WheelOrderVerdict;
}

export function discoveryReportAttributes(
  report: DiscoveryReport,
  protocol: string,
  adapterModel: string,
): ReportAttributes {
  const { outcome, make, candidates, tried, found, durationS, latePolls, wheels } = report;
  const order = wheels?.order ?? null;
  const wheelNames = ['fl', 'fr', 'rl', 'rr'];
  return {
    feature: 'can-discovery',
    outcome,
    make,
    protocol,
    adapter_model: adapterModel,
    candidates,
    tried,
    id: found ? hex(found.id) : '',
    len: found?.len ?? -1,
    fields: found ? fieldKeys(found).join(' ') : '',
    r_min_pct: percent(found && Math.min(...found.fields.map(({ r }) => r))),
    pairs: found?.pairs ?? -1,
    range_kph: found ? whole(found.rangeKph) : -1,
    duration_s: durationS,
    late_polls: latePolls,
    wheels: order ? order.map((field, i) => `${wheelNames[i]}:${field}`).join(' ') : '',
    wheels_reason: wheels && !wheels.order ? wheels.reason : '',
    track_cm: wheels?.order ? Math.round(wheels.trackM * 100) : -1,
    wheelbase_cm: wheels?.order ? Math.round(wheels.wheelbaseM * 100) : -1,
  };
}

/** Tells the news of one report from another's. */
export function newsOf({ outcome, make, found, wheels }: DiscoveryReport): string[] {
  let text = found ? `${found.id}:${fieldKeys(found).join('+')}` : '';
  if (wheels) text += `/${wheels.order ? wheels.order.join('') : wheels.reason}`;
  return [make, outcome, text];
}
