import { useT } from '../../i18n/provider';

/** Only developers read the gallery's own words, so they don't stand among the app's texts. */
export type Bilingual = readonly [english: string, ukrainian: string];

export function useBilingual(): (words: Bilingual) => string {
  const { language } = useT();
  return ([english, ukrainian]) => (language === 'uk' ? ukrainian : english);
}
