import { createContext, useContext } from 'react';

/** A tab that the driver hasn't seen yet, for the screen's main button. */
export interface NextTabOffer {
  label: string;
  /** Where the row of tabs is on the page, in points. */
  y: number;
  show(): void;
}

/** Tells the lesson's screen which tab comes next. */
export const NextTabContext = createContext<(offer: NextTabOffer | null) => void>(() => {});

/** Holds the lesson's page still while a finger moves a map on it. */
export const ScrollLockContext = createContext<(isLocked: boolean) => void>(() => {});

export const useScrollLock = () => useContext(ScrollLockContext);
