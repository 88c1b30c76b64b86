export const NAME = 'Vurov';
/** Stands under the name, in both languages. */
export const TAGLINE = 'Stay found';
