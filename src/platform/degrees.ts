// The device's side of `nav/geo/angle`, which nothing here may import.

export const radians = (degrees: number) => (degrees * Math.PI) / 180;

export const degrees = (radians: number) => (radians * 180) / Math.PI;
