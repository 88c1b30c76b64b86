// biome-ignore-all format: written by scripts/drawCar.ts
/** Another one for every other sheet, so that installed apps take the new one. */
export const CAR_SHEET_VERSION = '5cc1c5bf';

/** Where each image lies in the sheet, as the map reads it. */
export const CAR_SHEET_IMAGES = {
  "map-car-light-x12": {
    "x": 0,
    "y": 0,
    "width": 480,
    "height": 816,
    "pixelRatio": 1
  },
  "map-car-dark-x12": {
    "x": 480,
    "y": 0,
    "width": 480,
    "height": 816,
    "pixelRatio": 1
  },
  "map-car-light-x6": {
    "x": 0,
    "y": 816,
    "width": 240,
    "height": 408,
    "pixelRatio": 1
  },
  "map-car-dark-x6": {
    "x": 240,
    "y": 816,
    "width": 240,
    "height": 408,
    "pixelRatio": 1
  },
  "map-car-light": {
    "x": 480,
    "y": 816,
    "width": 120,
    "height": 204,
    "pixelRatio": 3
  },
  "map-car-dark": {
    "x": 600,
    "y": 816,
    "width": 120,
    "height": 204,
    "pixelRatio": 3
  },
  "map-camera": {
    "x": 720,
    "y": 816,
    "width": 114,
    "height": 114,
    "pixelRatio": 3
  }
};
