import { type ColorScheme, useColorScheme } from '../platform/display';

/** A status colour: `c` itself, `a` a translucent wash of it, `fg` for what is drawn on a `c` surface. */
export interface Tone {
  c: string;
  a: string;
  fg: string;
}

export type ToneName = 'ok' | 'warn' | 'bad' | 'idle';

export type Scheme = ColorScheme;

export interface Palette extends Record<ToneName, Tone> {
  /** Full screens: splash, onboarding, map. */
  bg: string;
  /** Pages and sheets. */
  sheetBg: string;
  /** Grouped sections and cards. */
  groupBg: string;
  /** Raised controls: header buttons, tracks, badges. */
  surface: string;
  /** Glass over a live blur. */
  panel: string;
  /** Glass where no blur is drawn. */
  panelSolid: string;
  line: string;
  text: string;
  text2: string;
  accent: string;
  accentA: string;
  onAccent: string;
  /** Secondary buttons. */
  secBg: string;
  /** Floating panels and toolbars, as a box shadow. */
  shadow: string;
  /** Cards over the map, as a box shadow. */
  cardShadow: string;
  route: string;
  routeAlt: string;
  routeAltCasing: string;
  routeCasing: string;
  /** The dot on the route where the next maneuver is. */
  maneuver: string;
  maneuverEdge: string;
  /** The position dot while its position is trusted. */
  puck: string;
  /** The position dot, ring included, while its position is not trusted. */
  puckDoubt: string;
  puckRing: string;
  puckEdge: string;
  mapPin: string;
  signFill: string;
  signRing: string;
  signText: string;
  /** Same as `groupBg`. */
  backgroundElement: string;
  /** Same as `text2`. */
  textSecondary: string;
}

const light: Palette = {
  bg: '#F5F4F1',
  sheetBg: '#F5F4F1',
  groupBg: '#FFFFFF',
  surface: '#E2DFD8',
  panel: 'rgba(255,255,255,0.35)',
  panelSolid: 'rgba(255,255,255,0.86)',
  line: 'rgba(0,0,0,0.07)',
  text: '#1D1C1A',
  text2: '#6B675F',
  accent: '#4371B7',
  accentA: '#4371B729',
  onAccent: '#FFFFFF',
  ok: { c: '#3D865A', a: '#3D865A2E', fg: '#FFFFFF' },
  warn: { c: '#BD853F', a: '#BD853F2E', fg: '#0B0D0E' },
  bad: { c: '#BC4A3F', a: '#BC4A3F2E', fg: '#FFFFFF' },
  idle: { c: '#77736D', a: 'rgba(119,115,109,0.18)', fg: '#FFFFFF' },
  secBg: '#E8E6E0',
  shadow: '0 10px 30px rgba(40,30,10,0.14)',
  cardShadow: '0 12px 40px rgba(0,0,0,0.25)',
  route: '#3D5CBC',
  routeAlt: '#B8C7EE',
  routeAltCasing: '#53618A',
  routeCasing: '#F5F4F1',
  maneuver: '#F5F4F1',
  maneuverEdge: '#3D5CBC',
  puck: '#0A84FF',
  puckDoubt: '#B47D38',
  puckRing: '#FFFFFF',
  puckEdge: 'rgba(0,0,0,0.9)',
  mapPin: '#4371B7',
  signFill: '#FFFFFF',
  signRing: '#D52B1E',
  signText: '#1D1C1A',
  backgroundElement: '#FFFFFF',
  textSecondary: '#6B675F',
};

const dark: Palette = {
  bg: '#121211',
  sheetBg: '#171615',
  groupBg: '#232220',
  surface: '#2C2B29',
  panel: 'rgba(30,29,28,0.35)',
  panelSolid: 'rgba(30,29,28,0.86)',
  line: 'rgba(255,255,255,0.08)',
  text: '#F2F0EC',
  text2: '#A6A29B',
  accent: '#90BAF1',
  accentA: '#90BAF133',
  onAccent: '#0E1220',
  ok: { c: '#82CB9B', a: '#82CB9B2E', fg: '#0B0D0E' },
  warn: { c: '#E4B572', a: '#E4B5722E', fg: '#0B0D0E' },
  bad: { c: '#ED8C80', a: '#ED8C802E', fg: '#0B0D0E' },
  idle: { c: '#9C9893', a: 'rgba(156,152,147,0.2)', fg: '#0B0D0E' },
  secBg: '#2C2B29',
  shadow: '0 10px 30px rgba(0,0,0,0.4)',
  cardShadow: '0 12px 40px rgba(0,0,0,0.25)',
  route: '#00D4FF',
  routeAlt: '#93ABC4',
  // Black, as round the streets, would hide it among them.
  routeAltCasing: '#007C96',
  routeCasing: '#000000',
  maneuver: '#FFFFFF',
  maneuverEdge: '#000000',
  puck: '#3D6BFF',
  puckDoubt: '#E4B572',
  puckRing: '#FFFFFF',
  puckEdge: '#000000',
  mapPin: '#3D6BFF',
  signFill: '#F2F0EC',
  signRing: '#D52B1E',
  signText: '#1D1C1A',
  backgroundElement: '#232220',
  textSecondary: '#A6A29B',
};

/** For what is drawn in a given scheme, such as the car's; everything else calls `usePalette`. */
export const Colors: Record<Scheme, Palette> = { light, dark };

/** The palette of the scheme in force: light, unless the scheme is dark. */
export function usePalette(): Palette {
  return Colors[useColorScheme() === 'dark' ? 'dark' : 'light'];
}
