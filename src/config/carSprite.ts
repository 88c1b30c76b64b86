import { useSyncExternalStore } from 'react';
import carSheet from '../../assets/map/car-sheet.png';
import { Emitter, type Unsubscribe } from '../platform/emitter';
import type { Uri } from '../platform/files';
import * as files from '../platform/files';
import { CAR_SHEET_IMAGES, CAR_SHEET_VERSION } from './carSheet';
import { MAP_CAR } from './mapGlyphs';
import type { MapStyle } from './mapStyle';

// The map reads images from files only, so the packaged sheet is laid out as such, once for each version of it.
const FOLDER: Uri = `${files.documentsUri}/map-car`;
const SHEET: Uri = `${FOLDER}/${CAR_SHEET_VERSION}`;
/** Dense screens ask for the second; the one sheet has pixels enough for both. */
const NAMES = ['car', 'car@2x'];

const installed = new Emitter();
let isInstalled = false;
let isInstalling = false;

/** The address of the app's own map images, null until they are in place. */
export function useCarSprite(): Uri | null {
  return useSyncExternalStore(subscribe, carSprite);
}

function carSprite(): Uri | null {
  isInstalled ||= NAMES.every(name =>
    ['json', 'png'].every(ending => files.exists(`${SHEET}/${name}.${ending}`)),
  );
  return isInstalled ? `${SHEET}/car` : null;
}

function subscribe(listener: () => void): Unsubscribe {
  const unsubscribe = installed.on(listener);
  if (!isInstalling && carSprite() === null) void install();
  return unsubscribe;
}

async function install(): Promise<void> {
  isInstalling = true;
  try {
    const sheet = await files.assetFile(carSheet);
    if (!sheet) throw new Error('the car sprite has no local file');
    if (files.exists(FOLDER)) {
      for (const { name, uri } of files.list(FOLDER)) if (name !== CAR_SHEET_VERSION) files.remove(uri);
    }
    files.makeFolder(SHEET);
    for (const name of NAMES) {
      files.copy(sheet, `${SHEET}/${name}.png`);
      files.writeText(`${SHEET}/${name}.json`, JSON.stringify(CAR_SHEET_IMAGES));
    }
    installed.emit();
  } catch (error) {
    // The map goes on without the car; the next one that shows it tries again.
    console.warn('Car sprite not installed', error);
  } finally {
    isInstalling = false;
  }
}

/** Adds the app's own images to those of the style. */
export function withCarSprite(style: MapStyle, url: Uri | null): MapStyle {
  if (url === null) return style;
  const { sprite = [] } = style;
  const own = typeof sprite === 'string' ? [{ id: 'default', url: sprite }] : sprite;
  return { ...style, sprite: [...own, { id: MAP_CAR.sprite, url }] };
}
