/** Font families by weight. Each weight is a face of its own, so styles set no `fontWeight`. */
export const Font = {
  light: 'Onest_300Light',
  regular: 'Onest_400Regular',
  medium: 'Onest_500Medium',
  semibold: 'Onest_600SemiBold',
  bold: 'Onest_700Bold',
} as const;

/** The device's own font whose letters are all as wide, for text in columns. */
export const MONOSPACE = 'monospace';

/** Corner radii in points. */
export const Radius = { r: 12, rL: 24, pill: 999 } as const;

/** Widest content column of a page, in points. */
export const PageMaxWidth = 640;

/** Widest stack of panels over the map, in points. */
export const PanelMaxWidth = 520;
