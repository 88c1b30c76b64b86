/*
 * Renders the children alone, without a wrapping view, style or animation.
 */
import type { ReactNode } from 'react';
import type { MovingViewProps } from './movingView';

export type { MovingViewProps };

export const MovingView = ({ children }: MovingViewProps): ReactNode => children;
