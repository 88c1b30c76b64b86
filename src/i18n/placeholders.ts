/** The words that stand in braces in a text: 'n' and 'total' for "{n} of {total}". */
export type PlaceholderIn<Text extends string> = Text extends `${string}{${infer Word}}${infer Rest}`
  ? Word | PlaceholderIn<Rest>
  : never;

type Holding<Word extends string> = [Word] extends [never]
  ? string
  : (Word extends string ? (text: `${string}{${Word}}${string}`) => void : never) extends (
        text: infer All,
      ) => void
    ? All
    : never;

/** What a translation of these texts must be: a text for every key, with all placeholders of the original. */
export type Translation<Texts extends Record<string, string>> = {
  [Key in keyof Texts]: Holding<PlaceholderIn<Texts[Key]>>;
};

/** The keys whose translation holds a placeholder that the original lacks. */
export type StrayPlaceholders<
  Texts extends Record<string, string>,
  Other extends Record<keyof Texts, string>,
> = {
  [Key in keyof Texts]: [PlaceholderIn<Other[Key]>] extends [PlaceholderIn<Texts[Key]>] ? never : Key;
}[keyof Texts];
