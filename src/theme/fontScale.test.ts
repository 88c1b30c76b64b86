import { expect, test } from 'vitest';
import { scaledText } from './fontScale';

test.each([
  { size: 15, scale: 1.5, drawn: 22.5, why: 'small text grows in full' },
  { size: 18, scale: 1.5, drawn: 27, why: 'so does the largest small text' },
  { size: 30, scale: 1.5, drawn: 39, why: 'a title grows by the points of 18-point text' },
  { size: 24, scale: 1.3, drawn: 29.4, why: 'over the map too' },
  { size: 30, scale: 0.85, drawn: 25.5, why: 'every text shrinks in full' },
])('$why: $size points at $scale', ({ size, scale, drawn }) => {
  expect(scaledText({ fontSize: size }, scale).fontSize).toBeCloseTo(drawn, 9);
});

test('the line height keeps its ratio to the size, and is not made up', () => {
  const { fontSize, lineHeight } = scaledText({ fontSize: 30, lineHeight: 36 }, 1.5);
  expect((lineHeight ?? 0) / fontSize).toBeCloseTo(1.2, 9);
  expect(scaledText({ fontSize: 30 }, 1.5)).not.toHaveProperty('lineHeight');
});
