/** Enough for a long search, and little enough that a long drive does not fill the memory. */
const MAX_REMEMBERED = 20_000;

/** Keeps the answers by number. When there are too many it forgets them all: the next ones are soon made again. */
export function remember<Answer>(make: (key: number) => Answer): (key: number) => Answer {
  const answers = new Map<number, Answer>();
  return key => {
    const known = answers.get(key);
    if (known !== undefined) return known;
    const answer = make(key);
    if (answers.size >= MAX_REMEMBERED) answers.clear();
    answers.set(key, answer);
    return answer;
  };
}

/** Makes something at its first use and keeps it. */
export function once<Thing extends object>(make: () => Thing): () => Thing {
  let made: Thing | null = null;
  return () => {
    made ??= make();
    return made;
  };
}
