/** Hue in degrees; saturation, lightness and alpha from 0 to 1. */
export interface Hsla {
  h: number;
  s: number;
  l: number;
  a: number;
}

/** Reads hex, rgb() and hsl() colours; anything else (names, operators, property names) is null. */
export function parseColor(text: string): Hsla | null {
  const trimmed = text.trim();
  const hex = /^#([0-9a-f]{3,8})$/i.exec(trimmed)?.[1];
  if (hex) {
    const digits = hex.length <= 4 ? hex.replace(/./g, '$&$&') : hex;
    const [red, green, blue, alpha] = [0, 2, 4, 6].map(at => Number.parseInt(digits.slice(at, at + 2), 16));
    return { ...rgbToHsl(red, green, blue), a: digits.length === 8 ? alpha / 255 : 1 };
  }
  const [, model, list] = /^(rgb|hsl)a?\((.*)\)$/i.exec(trimmed) ?? [];
  if (!model) return null;
  const [x, y, z, a = 1] = list.split(',').map(Number.parseFloat);
  if (![x, y, z, a].every(Number.isFinite)) return null;
  return model.toLowerCase() === 'rgb' ? { ...rgbToHsl(x, y, z), a } : { h: x, s: y / 100, l: z / 100, a };
}

export function colorText({ h, s, l, a }: Hsla): string {
  const lightness = Math.min(1, Math.max(0, l));
  return `hsla(${Math.round(h)}, ${Math.round(s * 100)}%, ${Math.round(lightness * 100)}%, ${a})`;
}

/** A colour of the app's own, which has to be readable. */
export function paletteColor(text: string): Hsla {
  const color = parseColor(text);
  if (!color) throw new Error(`Bad palette color: ${text}`);
  return color;
}

/** Red, green and blue from 0 to 255, unrounded. */
export function hexRgb(text: string): number[] {
  const { h, s, l } = paletteColor(text);
  const a = s * Math.min(l, 1 - l);
  // Red, green and blue lie a third of the colour circle apart.
  return [0, 8, 4].map(n => {
    const k = (((n + h / 30) % 12) + 12) % 12;
    return (l - a * Math.max(-1, Math.min(k - 3, 9 - k, 1))) * 255;
  });
}

/** A colour of the style as "#" and six digits, without its alpha. */
export function cssToHex(text: string): string | null {
  return parseColor(text) && hexText(hexRgb(text));
}

/** The colour t of the way from one six-digit colour to another. */
export function blend(from: string, to: string, t: number): string {
  const channels = [1, 3, 5].map(at => {
    const a = Number.parseInt(from.slice(at, at + 2), 16);
    const b = Number.parseInt(to.slice(at, at + 2), 16);
    return a + (b - a) * t;
  });
  return hexText(channels);
}

function hexText(channels: number[]): string {
  const digits = channels.map(channel =>
    Math.round(Math.min(255, Math.max(0, channel)))
      .toString(16)
      .padStart(2, '0'),
  );
  return `#${digits.join('').toUpperCase()}`;
}

function rgbToHsl(red: number, green: number, blue: number): { h: number; s: number; l: number } {
  const [r, g, b] = [red / 255, green / 255, blue / 255];
  const max = Math.max(r, g, b);
  const min = Math.min(r, g, b);
  const l = (max + min) / 2;
  if (max === min) return { h: 0, s: 0, l };
  const d = max - min;
  const s = l > 0.5 ? d / (2 - max - min) : d / (max + min);
  const sixth = max === r ? (g - b) / d + (g < b ? 6 : 0) : max === g ? (b - r) / d + 2 : (r - g) / d + 4;
  return { h: sixth * 60, s, l };
}
