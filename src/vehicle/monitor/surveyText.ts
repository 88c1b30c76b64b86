import { hex } from '../hex';
import { type CanSurvey, perSecond } from './collector';

/** A survey for people: a summary line, then one line per id. */
export function formatSurvey(survey: CanSurvey): string[] {
  const { ids, frames, durationMs, chars, bufferFull, other, idDigits } = survey;
  let summary = `${ids.length} ids, ${frames} frames in ${(durationMs / 1000).toFixed(1)} s`;
  summary += ` (${perSecond(frames, durationMs).toFixed(0)}/s, ${perSecond(chars, durationMs).toFixed(0)} chars/s)`;
  if (bufferFull > 0) summary += `, BUFFER FULL ×${bufferFull}`;
  if (other > 0) summary += `, ${other} other lines`;
  return [
    summary,
    ...ids.map(({ id, hz, lengths, last }) => {
      const data = last.map(byte => hex(byte, 2)).join(' ');
      return `${hex(id, idDigits)} ${hz.toFixed(1).padStart(6)} Hz  ${lengths.join('/')} B  ${data}`;
    }),
  ];
}

/** CAN ids as somebody typed them, each once; null when the text is no such list. */
export function parseCanIds(text: string): number[] | null {
  const ids = new Set<number>();
  for (const piece of text.split(/[\s,;]+/)) {
    if (piece === '') continue;
    const digits = piece.replace(/^0x/i, '');
    if (!/^[0-9a-f]{1,8}$/i.test(digits)) return null;
    ids.add(Number.parseInt(digits, 16));
  }
  return ids.size > 0 ? [...ids] : null;
}
