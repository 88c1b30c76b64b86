import * as files from '../files';
import type { PreviousRun } from './sensorCaptureTypes';

/** What the page kept of itself for the next one: a killed page has no chance to tell. */
const uri = `${files.documentsUri}/last-run.json`;

export function readLastRun(): PreviousRun | null {
  try {
    return files.exists(uri) ? JSON.parse(files.readText(uri)) : null;
  } catch (error) {
    console.warn('last run not readable', error);
    return null;
  }
}

let isNoted = true;

export function writeLastRun(run: PreviousRun): void {
  try {
    files.writeText(uri, JSON.stringify(run));
    isNoted = true;
  } catch (error) {
    // The disk is full, or a newer page has the files. Told once, as this comes every few seconds.
    if (isNoted) console.warn('this run is not noted', error);
    isNoted = false;
  }
}
