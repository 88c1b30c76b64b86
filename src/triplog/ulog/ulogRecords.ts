/*
 * Describes the records of a trip log, each as a list of declared fields with a function that
 * takes the field's value from a row. `record` parses the declarations into a `Format` that
 * `ULogEncoder` can declare. The helpers at the end turn words into places in their lists and hold
 * numbers to the range of a field, since the encoder would wrap them. The order of fields fixes
 * the byte layout and `ALL_FORMATS` the record numbers; `readRecords` derives both from here, so a
 * change to either misreads files written before it.
 */
import type { CanWindow } from '../../vehicle/monitor/frames';
import type { GnssRecord, MotionRow, RawRow } from '../../vehicle/sensors/sensorRecords';
import type {
  AppStatsRow,
  MapMatchRow,
  NavEstimateRow,
  RouteManeuverRow,
  RoutePointRow,
  RouteProgressRow,
  RouteRow,
  RouteStopRow,
} from '../rows';
import {
  APP_STATE_CODES,
  APP_STATS_FLAGS,
  CAN_REOPEN_CODES,
  CAN_STOP_NONE,
  CAN_WINDOW_FLAGS,
  NAV_MAPMATCH_STATE_CODES,
  NAV_MODE_CODES,
  NAV_POSE_CODES,
  NAV_SOURCE_CODES,
  NAV_TRUST_CODES,
  ROUTE_MANEUVER_CODES,
  ROUTE_REASON_CODES,
  ROUTE_SIDE_CODES,
  ROUTE_STATE_CODES,
  ROUTE_STATUS_CODES,
  ROUTE_STOP_CATEGORY_CODES,
  THERMAL_CODES,
} from './codes';
import type { Field, FieldType, FieldValue, Format } from './container';

/** Version of the records below: of their fields and of their order. */
export const ZEL_LOG_VERSION = 1;

/** So many of the map matcher's clusters fit into a record. */
export const MAPMATCH_TOP = 3;

/** The answer to a poll of one of the car's values. */
export interface ObdPollRow {
  timestampUs: number;
  latencyUs: number;
  /** The OBD service. */
  mode: number;
  pid: number;
  /** Place in `ELM_STATUS_CODES`. */
  status: number;
  /**
   * May be longer than the four bytes a record keeps.
   */
  data: readonly number[];
  /** The id of the ECU that answered; 0: not told. */
  ecu: number;
  /** m/s for speed, rpm for engine speed. */
  value: number;
}

/** How well the link polls, once a second. */
export interface LinkStatsRow {
  timestampUs: number;
  speedHz: number;
  latencyP50Ms: number;
  latencyP95Ms: number;
  errors: number;
  /** Place in `LINK_STATE_CODES`. */
  linkState: number;
  batteryV: number;
}

export interface CanFrameRow {
  timestampUs: number;
  id: number;
  /**
   * A record keeps up to eight bytes.
   */
  data: readonly number[];
}

/** A format whose every field knows where in a row its value comes from. */
export interface RecordFormat<Row> extends Format {
  /**
   * `of` rides along on each field; calling them in order gives the list that `ULogEncoder.data`
   * expects, one value for each field.
   */
  fields: readonly (Field & { of(row: Row): FieldValue })[];
}

/**
 * The greatest values of the unsigned fields, used as ceilings by `atMost` and `within`.
 */
const U8 = 0xff;
const U16 = 0xffff;
const U32 = 0xffffffff;

/**
 * An answer of 6 bytes is stored as `n_bytes` 6 with its first four; one of 2 bytes as `n_bytes` 2
 * with two zeros behind. So `n_bytes` tells padding from data and shows where bytes were cut.
 */
export const OBD_PID = record<ObdPollRow>('obd_pid', {
  'uint64_t timestamp': row => row.timestampUs,
  'uint32_t latency_us': row => row.latencyUs,
  'uint8_t mode': row => row.mode,
  'uint8_t pid': row => row.pid,
  'uint8_t status': row => row.status,
  // All of them, also those that `data` has no room for.
  'uint8_t n_bytes': row => row.data.length,
  'uint8_t[4] data': row => row.data,
  'uint16_t ecu': row => row.ecu,
  'float value': row => row.value,
});

/**
 * Positions need doubles: near 180 degrees a 32-bit float moves in steps of about 1.5e-5 degrees,
 * well over a metre on the ground.
 */
export const GNSS = record<GnssRecord>('gnss', {
  'uint64_t timestamp': row => row.timestampUs,
  'int64_t utc_us': row => row.utcUs,
  'double lat_deg': row => row.latDeg,
  'double lon_deg': row => row.lonDeg,
  'float alt_msl_m': row => row.altMslM,
  'float alt_ellipsoid_m': row => row.altEllipsoidM,
  'float h_acc_m': row => row.hAccM,
  'float v_acc_m': row => row.vAccM,
  'float speed_mps': row => row.speedMps,
  'float speed_acc_mps': row => row.speedAccMps,
  'float course_rad': row => row.courseRad,
  'float course_acc_rad': row => row.courseAccRad,
  'uint32_t delivery_delay_us': row => row.deliveryDelayUs,
  'uint8_t flags': row => row.flags,
});

/**
 * Holds 13 floats behind the timestamp, 60 bytes in all. The encoder fills lists shorter than
 * declared with zeros and cuts longer ones.
 */
export const IMU_MOTION = record<MotionRow>('imu_motion', {
  'uint64_t timestamp': row => row.timestampUs,
  'float[3] gyro_rad_s': row => row.gyro,
  'float[3] user_accel_m_s2': row => row.userAccel,
  'float[3] gravity_m_s2': row => row.gravity,
  'float[4] attitude_q': row => row.attitude,
});

export const GYRO_RAW = record<RawRow>('gyro_raw', {
  'uint64_t timestamp': row => row.timestampUs,
  'float[3] gyro_rad_s': row => row.v,
});

export const ACCEL_RAW = record<RawRow>('accel_raw', {
  'uint64_t timestamp': row => row.timestampUs,
  'float[3] accel_m_s2': row => row.v,
});

/**
 * The row brings the state as a number already, so the caller must do the coding; the navigation
 * records below take words and code them here.
 */
export const ENGINE_STATE = record<{ timestampUs: number; state: number }>('engine_state', {
  'uint64_t timestamp': row => row.timestampUs,
  'uint8_t state': row => row.state,
});

/**
 * Both numbers come ready from the row, and `reason` is written for every event, whatever its
 * kind.
 */
export const TRIP_EVENT = record<{ timestampUs: number; event: number; reason: number }>('trip_event', {
  'uint64_t timestamp': row => row.timestampUs,
  'uint8_t event': row => row.event,
  'uint8_t reason': row => row.reason,
});

/**
 * `errors` stops at 65,535; unclamped, 65,536 would wrap to 0 and look like a faultless link.
 */
export const LINK_STATS = record<LinkStatsRow>('link_stats', {
  'uint64_t timestamp': row => row.timestampUs,
  'float speed_hz': row => row.speedHz,
  'float latency_p50_ms': row => row.latencyP50Ms,
  'float latency_p95_ms': row => row.latencyP95Ms,
  'uint16_t errors': row => atMost(U16, row.errors),
  'uint8_t link_state': row => row.linkState,
  'float battery_v': row => row.batteryV,
});

/** Pairs the clock of all time stamps with UTC. */
export const TIME_SYNC = record<{ timestampUs: number; utcUs: number }>('time_sync', {
  'uint64_t timestamp': row => row.timestampUs,
  'int64_t utc_us': row => row.utcUs,
});

/**
 * The four words at the end go through `code`, so a word missing from its list is stored as 255
 * and stays distinct from the first word, which is 0. `behind_us` is rounded and never negative.
 */
export const NAV_ESTIMATE = record<NavEstimateRow>('nav_estimate', {
  'uint64_t timestamp': row => row.timestampUs,
  'double lat_deg': row => row.latDeg,
  'double lon_deg': row => row.lonDeg,
  'float accuracy_m': row => row.accuracyM,
  'float heading_rad': row => row.headingRad,
  'float heading_sigma_rad': row => row.headingSigmaRad,
  'float speed_mps': row => row.speedMps,
  'float speed_scale': row => row.speedScale,
  'float gnss_lag_s': row => row.gnssLagS,
  'uint32_t behind_us': row => within(U32, row.behindUs),
  'uint8_t mode': row => code(NAV_MODE_CODES, row.mode),
  'uint8_t source': row => code(NAV_SOURCE_CODES, row.source),
  'uint8_t trust': row => code(NAV_TRUST_CODES, row.trust),
  'uint8_t parked_pose': row => code(NAV_POSE_CODES, row.parkedPose),
});

/** Never written: it keeps the numbers of the records behind it. */
export const MAG_RAW = record<RawRow>('mag_raw', {
  'uint64_t timestamp': row => row.timestampUs,
  'float[3] mag_ut': row => row.v,
});

/**
 * The arrays run in parallel: place i of each belongs to the cluster `row.top[i]`. With two
 * clusters the third place is NaN in all five. The [3] in the declarations must agree with
 * `MAPMATCH_TOP`, because the encoder cuts or zero-fills by the declared count. `clusters` is
 * stored on its own and does not depend on how many were listed.
 */
export const NAV_MAPMATCH = record<MapMatchRow>('nav_mapmatch', {
  'uint64_t timestamp': row => row.timestampUs,
  'uint8_t state': row => code(NAV_MAPMATCH_STATE_CODES, row.state),
  'uint8_t clusters': row => atMost(U8, row.clusters),
  'uint16_t particles': row => atMost(U16, row.particles),
  'uint32_t update_us': row => within(U32, row.updateUs),
  'uint16_t update_count': row => atMost(U16, row.updates.count),
  'uint32_t update_total_us': row => within(U32, row.updates.totalUs),
  'uint32_t update_max_us': row => within(U32, row.updates.maxUs),
  'uint32_t graph_built': row => row.graphBuilt,
  'float[3] weight': row => ofTop(row, 'weight'),
  'double[3] lat_deg': row => ofTop(row, 'latDeg'),
  'double[3] lon_deg': row => ofTop(row, 'lonDeg'),
  'float[3] heading_rad': row => ofTop(row, 'headingRad'),
  'float[3] spread_m': row => ofTop(row, 'spreadM'),
});

/**
 * Holds one plan as a whole; its points, maneuvers and stops have records of their own with the
 * same `plan_id`. Counts are held to their field, so 70,000 points are told as 65,535.
 */
export const NAV_ROUTE = record<RouteRow>('nav_route', {
  'uint64_t timestamp': row => row.timestampUs,
  'uint16_t plan_id': row => within(U16, row.planId),
  'uint8_t reason': row => code(ROUTE_REASON_CODES, row.reason),
  'uint8_t status': row => code(ROUTE_STATUS_CODES, row.status),
  'double from_lat_deg': row => row.fromLatDeg,
  'double from_lon_deg': row => row.fromLonDeg,
  'float from_heading_rad': row => row.fromHeadingRad,
  'double to_lat_deg': row => row.toLatDeg,
  'double to_lon_deg': row => row.toLonDeg,
  'float length_m': row => row.lengthM,
  'float duration_s': row => row.durationS,
  'float off_start_m': row => row.offStartM,
  'float off_end_m': row => row.offEndM,
  'uint32_t states': row => within(U32, row.states),
  'uint32_t tiles': row => within(U32, row.tiles),
  'float plan_ms': row => row.planMs,
  'float wall_ms': row => row.wallMs,
  'uint16_t slices': row => within(U16, row.slices),
  'uint16_t points': row => within(U16, row.points),
  'uint16_t maneuvers': row => within(U16, row.maneuvers),
  'uint32_t graph_built': row => within(U32, row.graphBuilt),
});

/**
 * `plan_id` has the same ceiling here as in `nav_route`: an id of 70,000 becomes 65,535 in both
 * and they still match, though greater ids can no longer be told apart.
 */
export const NAV_ROUTE_POINT = record<RoutePointRow>('nav_route_point', {
  'uint64_t timestamp': row => row.timestampUs,
  'uint16_t plan_id': row => atMost(U16, row.planId),
  'uint16_t index': row => atMost(U16, row.index),
  'double lat_deg': row => row.latDeg,
  'double lon_deg': row => row.lonDeg,
});

/**
 * `exit` stops at 255, and a kind missing from the list is stored as 255 too.
 */
export const NAV_ROUTE_MANEUVER = record<RouteManeuverRow>('nav_route_maneuver', {
  'uint64_t timestamp': row => row.timestampUs,
  'uint16_t plan_id': row => atMost(U16, row.planId),
  'uint16_t index': row => atMost(U16, row.index),
  'uint8_t kind': row => code(ROUTE_MANEUVER_CODES, row.kind),
  'uint8_t exit': row => atMost(U8, row.exit),
  'double lat_deg': row => row.latDeg,
  'double lon_deg': row => row.lonDeg,
  'float at_m': row => row.atM,
  'float turn_rad': row => row.turnRad,
});

/**
 * An infinite `off_m` is stored as NaN, so a reader has a single mark for "no distance" to test
 * for. The other floats go in as they are.
 */
export const NAV_ROUTE_PROGRESS = record<RouteProgressRow>('nav_route_progress', {
  'uint64_t timestamp': row => row.timestampUs,
  'uint16_t plan_id': row => atMost(U16, row.planId),
  'uint8_t state': row => code(ROUTE_STATE_CODES, row.state),
  'uint16_t next_index': row => atMost(U16, row.nextIndex),
  'float along_m': row => row.alongM,
  'float off_m': row => (Number.isFinite(row.offM) ? row.offM : Number.NaN),
  'float remaining_m': row => row.remainingM,
  'float remaining_s': row => row.remainingS,
  'float to_next_m': row => row.toNextM,
});

/**
 * `len` tells real bytes from padding: a frame of 3 bytes has `len` 3 and five zeros behind its
 * data. Bytes past the eighth are dropped, and `len` is then 8.
 */
export const CAN_FRAME = record<CanFrameRow>('can_frame', {
  'uint64_t timestamp': row => row.timestampUs,
  'uint32_t id': row => row.id,
  'uint8_t len': row => atMost(8, row.data.length),
  'uint8_t[8] data': row => row.data,
});

/**
 * The timestamp is the start of the window, and the duration stops at the 32-bit maximum, about 71
 * minutes. Flags are separate bits: a window that ended itself after a retried stop has 1 | 4 = 5.
 * A measured `stop_ms` stops at 65,534, one below `CAN_STOP_NONE`, so a very long stop is never
 * mistaken for none.
 */
export const CAN_WINDOW = record<CanWindow>('can_window', {
  'uint64_t timestamp': window => Math.round(window.startUs),
  'uint32_t duration_us': window => within(U32, window.endUs - window.startUs),
  'uint16_t frames': window => atMost(U16, window.frames),
  'uint8_t flags': window =>
    (window.endedItself ? CAN_WINDOW_FLAGS.endedItself : 0) |
    (window.bufferFull > 0 ? CAN_WINDOW_FLAGS.bufferFull : 0) |
    (window.stopRetried ? CAN_WINDOW_FLAGS.stopRetried : 0),
  'uint32_t bytes': window => within(U32, window.bytes),
  'uint16_t other': window => within(U16, window.other),
  'uint16_t stop_ms': window =>
    window.stopMs === null ? CAN_STOP_NONE : within(CAN_STOP_NONE - 1, window.stopMs),
  'uint8_t reopen': window => codeOr0(CAN_REOPEN_CODES, window.reopen),
});

/**
 * `flags` is a set of bits with one in use so far, 1 for low power. Unknown words for `thermal`
 * and `app_state` are stored as 255.
 */
export const APP_STATS = record<AppStatsRow>('app_stats', {
  'uint64_t timestamp': row => row.timestampUs,
  'float footprint_mb': row => row.footprintMb,
  'float headroom_mb': row => row.headroomMb,
  'float cpu_pct': row => row.cpuPct,
  'uint8_t thermal': row => code(THERMAL_CODES, row.thermal),
  'uint8_t app_state': row => code(APP_STATE_CODES, row.appState),
  'uint8_t flags': row => (row.lowPower ? APP_STATS_FLAGS.lowPower : 0),
});

/**
 * `side` and `category` fall back to 0, which is 'none' in both lists, where `code` would store
 * 255.
 */
export const NAV_ROUTE_STOP = record<RouteStopRow>('nav_route_stop', {
  'uint64_t timestamp': row => row.timestampUs,
  'uint16_t plan_id': row => atMost(U16, row.planId),
  'uint16_t index': row => atMost(U16, row.index),
  'double lat_deg': row => row.latDeg,
  'double lon_deg': row => row.lonDeg,
  'float at_m': row => row.atM,
  'float at_s': row => row.atS,
  'uint8_t side': row => codeOr0(ROUTE_SIDE_CODES, row.side),
  'uint8_t category': row => codeOr0(ROUTE_STOP_CATEGORY_CODES, row.category),
});

/** Every file declares all of them in this order, so a record has the same number everywhere. */
export const ALL_FORMATS: readonly Format[] = [
  OBD_PID,
  GNSS,
  IMU_MOTION,
  GYRO_RAW,
  ACCEL_RAW,
  ENGINE_STATE,
  TRIP_EVENT,
  LINK_STATS,
  TIME_SYNC,
  NAV_ESTIMATE,
  MAG_RAW,
  NAV_MAPMATCH,
  NAV_ROUTE,
  NAV_ROUTE_POINT,
  NAV_ROUTE_MANEUVER,
  NAV_ROUTE_PROGRESS,
  CAN_FRAME,
  CAN_WINDOW,
  APP_STATS,
  NAV_ROUTE_STOP,
];

/** Fields as ULog writes them, each with its source. */
type Columns<Row> = {
  /**
   * The key is the declaration itself, so a misspelt type fails to compile. The keys are optional
   * because no format has them all.
   */
  [declaration in `${FieldType}${'' | `[${number}]`} ${string}`]?: (row: Row) => FieldValue;
};

/**
 * Relies on objects keeping string keys in the order they were written: that order becomes the
 * order of the fields in the file. `timestamp` must therefore stand first, or the encoder refuses
 * the format.
 */
function record<Row>(name: string, columns: Columns<Row>): RecordFormat<Row> {
  const fields = Object.entries(columns).map(([declaration, of]) => {
    // 'uint8_t[4] data' gives 'uint8_t', '4' and 'data'; without brackets the count is undefined.
    // A declaration that does not match throws as soon as the module loads.
    const [, type, count, name] = /^(\w+)(?:\[(\d+)\])? (\w+)$/.exec(declaration)!;
    const field = { type: type as FieldType, name, of: of as (row: Row) => FieldValue };
    // The count is left out for single values, because the encoder treats any count, even 1, as an
    // array.
    return count === undefined ? field : { ...field, count: Number(count) };
  });
  return { name, fields };
}

/** An unknown word becomes -1, which a byte holds as 255. */
function code<Codes extends readonly string[]>(codes: Codes, word: Codes[number]): number {
  return codes.indexOf(word);
}

/** For fields whose first word means "nothing special". */
function codeOr0<Codes extends readonly string[]>(codes: Codes, word: Codes[number]): number {
  // 'left' in `ROUTE_SIDE_CODES` gives 1; a word not in the list gives -1 and is raised to 0.
  return Math.max(0, codes.indexOf(word));
}

/**
 * For numbers that are not expected below zero: `atMost(U8, 300)` gives 255, where the byte alone
 * would keep 44. A negative value passes through and wraps in the encoder.
 */
function atMost(max: number, value: number): number {
  return Math.min(max, value);
}

/**
 * Rounds and holds both ends: with U16, 12.6 becomes 13, -3 becomes 0 and 70,000 becomes 65,535.
 * NaN passes through, and the encoder writes it as 0 in an integer field.
 */
function within(max: number, value: number): number {
  return Math.min(max, Math.max(0, Math.round(value)));
}

/**
 * Takes one property of the first clusters as a list of fixed length. Absent clusters give NaN,
 * since the encoder's own padding with 0 would read as a real weight or position.
 */
function ofTop(row: MapMatchRow, key: keyof MapMatchRow['top'][number]): number[] {
  return Array.from({ length: MAPMATCH_TOP }, (_, i) => row.top[i]?.[key] ?? Number.NaN);
}
