import type { LinkSnapshot, LinkState } from '../../vehicle/link/linkSnapshot';
import type { SensorSnapshot } from '../../vehicle/sensors/service';

type Send = (name: string, value: number, attributes?: Record<string, string>) => void;

export interface MetricSink {
  count: Send;
  gauge: Send;
  distribution: Send;
}

export interface TelemetryDeps {
  sink: MetricSink;
  nowMs(): number;
  flushEveryMs?: number;
}

const CONNECTING: ReadonlySet<LinkState> = new Set(['connecting', 'probing', 'initializing', 'reconnecting']);
const CONNECTED: ReadonlySet<LinkState> = new Set(['polling', 'standby']);

/** Tells how well adapters connect and sensors deliver, in a few figures a minute. */
export class TelemetryReporter {
  private readonly flushEveryMs: number;
  private link: LinkState = 'idle';
  private connectingSinceMs: number | null = null;
  /** The sensors' figures and the link's go out at times of their own. */
  private flushedMs: number;
  private linkFlushedMs: number;
  private satelliteFixes = 0;
  private coarseFixes = 0;
  private batchMs: number | null = null;
  /** The longest silence of the motion sensors during a trip: the system had stopped the app. */
  private longestGapS = 0;

  constructor(private readonly deps: TelemetryDeps) {
    this.flushEveryMs = deps.flushEveryMs ?? 60_000;
    this.flushedMs = deps.nowMs();
    this.linkFlushedMs = this.flushedMs;
  }

  onLink(snapshot: LinkSnapshot): void {
    const { link, stats } = snapshot;
    const nowMs = this.deps.nowMs();
    if (link !== this.link) this.onLinkState(snapshot, nowMs);
    if (link !== 'polling' || !stats || nowMs - this.linkFlushedMs < this.flushEveryMs) return;
    this.linkFlushedMs = nowMs;
    const { gauge } = this.deps.sink;
    const attributes = attributesOf(snapshot);
    gauge('link.poll_rate_hz', stats.speedHz, attributes);
    gauge('link.latency_p50_ms', stats.latencyP50Ms, attributes);
    gauge('link.errors_last_minute', stats.errorsLastMinute, attributes);
  }

  onGnssFix(hasSpeed: boolean): void {
    if (hasSpeed) this.satelliteFixes++;
    else this.coarseFixes++;
  }

  onImuBatch(recording: boolean): void {
    const nowMs = this.deps.nowMs();
    if (recording && this.batchMs !== null) {
      this.longestGapS = Math.max(this.longestGapS, (nowMs - this.batchMs) / 1000);
    }
    this.batchMs = nowMs;
  }

  onSensors({ gnssRunning, gnssHz, imuRunning, imuHz }: SensorSnapshot, recording: boolean): void {
    const nowMs = this.deps.nowMs();
    if (nowMs - this.flushedMs < this.flushEveryMs) return;
    this.flushedMs = nowMs;
    const { gauge } = this.deps.sink;
    const fixes = this.satelliteFixes + this.coarseFixes;
    if (gnssRunning) gauge('gnss.fix_rate_hz', gnssHz);
    if (imuRunning) gauge('imu.rate_hz', imuHz);
    if (fixes > 0) gauge('gnss.satellite_share', this.satelliteFixes / fixes);
    if (recording && this.batchMs !== null) gauge('service.foreground_gap_s', this.longestGapS);
    this.satelliteFixes = 0;
    this.coarseFixes = 0;
    this.longestGapS = 0;
  }

  private onLinkState(snapshot: LinkSnapshot, nowMs: number): void {
    const { link, error } = snapshot;
    const before = this.link;
    this.link = link;
    const { count, distribution } = this.deps.sink;
    if (CONNECTING.has(link)) this.connectingSinceMs ??= nowMs;
    if (link === 'reconnecting' && CONNECTED.has(before)) count('link.lost', 1, attributesOf(snapshot));
    if (CONNECTING.has(link)) return;

    const sinceMs = this.connectingSinceMs;
    this.connectingSinceMs = null;
    if (sinceMs === null) return;
    if (CONNECTED.has(link)) distribution('link.connect_ms', nowMs - sinceMs, attributesOf(snapshot));
    if (link === 'error') {
      const reason = (error?.code === 'other' && error.nativeCode) || error?.code || 'unknown';
      count('link.connect_failed', 1, { ...attributesOf(snapshot), reason });
    }
  }
}

function attributesOf(snapshot: LinkSnapshot) {
  return {
    transport: snapshot.adapter?.transport ?? 'unknown',
    adapter_model: adapterModel(snapshot),
  };
}

/** The kind of adapter, for reports. */
export function adapterModel({ adapter }: LinkSnapshot): string {
  const name = adapter?.chip || adapter?.description || '';
  const plain = name.toLowerCase().replace(/[^a-z0-9.+ _-]/g, '');
  return plain.trim().slice(0, 40) || 'unknown';
}
