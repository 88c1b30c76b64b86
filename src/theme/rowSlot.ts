import { Children, createContext, isValidElement, type ReactElement, type ReactNode } from 'react';
import type { ViewStyle } from 'react-native';
import { Radius } from './tokens';

/** Where a row stands in its section, so that its pressed look can fill the section's width and corners. */
export interface RowSlot {
  first: boolean;
  last: boolean;
  /** The section's corner radius. */
  radius: number;
  /** The section's side padding. */
  padding: number;
}

/** Null outside a section. */
export const RowSlotContext = createContext<RowSlot | null>(null);

/** The rows of a section with their slots. What a condition left out, and stray text, is no row. */
export function sectionRows(
  children: ReactNode,
  section: Pick<RowSlot, 'radius' | 'padding'>,
): { row: ReactElement; slot: RowSlot }[] {
  const rows = Children.toArray(children).filter(isValidElement);
  return rows.map((row, i) => ({ row, slot: { first: i === 0, last: i === rows.length - 1, ...section } }));
}

const RADII = [
  'borderRadius',
  'borderTopLeftRadius',
  'borderTopRightRadius',
  'borderBottomLeftRadius',
  'borderBottomRightRadius',
] as const;

/** How far the pressed look of a row outside any section reaches past it. */
const FREE_ROW_REACH = 8;

/** The shape of a row's pressed look: the row's own when it has one, else that of its place in the section. */
export function rowOverlay(row: ViewStyle, slot: RowSlot | null): ViewStyle {
  const own = RADII.filter(radius => row[radius] !== undefined);
  if (own.length > 0 || row.backgroundColor !== undefined) {
    return { left: 0, right: 0, ...Object.fromEntries(own.map(radius => [radius, row[radius]])) };
  }
  if (!slot) return { left: -FREE_ROW_REACH, right: -FREE_ROW_REACH, borderRadius: Radius.r };
  const top = slot.first ? slot.radius : 0;
  const bottom = slot.last ? slot.radius : 0;
  return {
    left: -slot.padding,
    right: -slot.padding,
    borderTopLeftRadius: top,
    borderTopRightRadius: top,
    borderBottomLeftRadius: bottom,
    borderBottomRightRadius: bottom,
  };
}
