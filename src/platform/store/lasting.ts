/** Chromium decides by itself, by how much the app is used; other browsers ask the driver. Only it tells its brand. */
const DECIDES_ALONE = 'userAgentData' in navigator;

/** Asks the browser never to clear maps, trips and places to make room. */
export async function keepForGood(): Promise<void> {
  try {
    if (!(await navigator.storage.persisted())) await navigator.storage.persist();
  } catch (error) {
    console.warn('the browser may clear maps and trips', error);
  }
}

/** The same at every start, since a browser that refused once may grant it later. */
export async function keepForGoodUnseen(): Promise<void> {
  if (DECIDES_ALONE) await keepForGood();
}
