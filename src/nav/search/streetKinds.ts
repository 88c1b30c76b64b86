import { STOPWORDS } from './fold';

/** What people write for a kind of street: cut short, as in "на вулиці Садовій", in Russian and in English. */
const STREET_KINDS = [
  'vulytsia vulytsi vulytsiu vulytseiu vul ulytsa ulytse ulytsu ulytsy ul street st str',
  'provulok provulku provulka prov pereulok pereulke pereulka per lane ln',
  'prospekt prospekti prospektu prospekte prosp pr avenue ave',
  'ploshcha ploshchi ploshchu pl ploshchad ploshchady square sq',
  'bulvar bulvari bulvaru bulvare bulv bul boulevard blvd',
  'shose shosse road rd',
  'uzviz uzvozi uzvozu spusk spuske spusku',
  'proizd proizdi proizdu proezd proezde',
  'aleia alei aleiu alleia allee',
  'tupyk tupyku',
].map(words => words.split(' '));

/** Further words that tell nothing but where: settlements of a kind, and what stands before a place in a sentence. */
const IN_SENTENCES = [
  'misti mista seli sela selyshchi mikroraioni kvartali horod horode',
  'na po do vo bilia kolo vid iz za pid cherez vozle okolo ot',
];

const KIND_OF = new Map(STREET_KINDS.flatMap(words => words.map(word => [word, words[0]])));

/** Kinds that are whole names as well: every other village has a Набережна, and some are called Майдан or Селище. */
const KINDS_AND_NAMES = new Set(['naberezhna', 'maidan', 'selyshche']);
/** Words that only tell the kind of a street or settlement. */
export const KINDS: readonly string[] = [...STOPWORDS].filter(word => !KINDS_AND_NAMES.has(word));

const NEEDLESS = new Set([...KINDS, ...KIND_OF.keys(), ...IN_SENTENCES.flatMap(words => words.split(' '))]);

/** Whether a whole word says nothing that a name must have. */
export function isNeedless(word: string): boolean {
  return NEEDLESS.has(word);
}

/** The kind of street that a folded word tells, by its first name above. */
export function streetKind(word: string): string | undefined {
  return KIND_OF.get(word);
}
