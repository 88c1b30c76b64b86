// The map's projection: how the world lies on the screen.

export const EQUATOR_M = 40_075_016.686;
/** Points that the world is wide and high at zoom 0. */
export const WORLD_PT = 512;

/** How far north a latitude lies; the whole world is 2π high. */
export const mercatorY = (lat: number) => Math.log(Math.tan(Math.PI / 4 + (lat * Math.PI) / 360));

export const latitudeAt = (y: number) => (360 / Math.PI) * Math.atan(Math.exp(y)) - 90;
