/** How far over the limit the driver may choose to be warned, in km/h. */
export const SPEED_MARGINS_KPH = [10, 15, 20] as const;
export type SpeedMarginKph = (typeof SPEED_MARGINS_KPH)[number];
export const DEFAULT_SPEED_MARGIN_KPH: SpeedMarginKph = 15;

export interface SpeedPreferences {
  /** The warning over the limit sounds; it is shown either way. */
  limitChime: boolean;
  /** Speed cameras are shown and spoken. */
  cameras: boolean;
  marginKph: SpeedMarginKph;
}
