import type { ReactNode } from 'react';
import type { GestureResponderEvent, TextProps, View, ViewProps } from 'react-native';
import type { LevelInputProps, NamedAction } from './controls';

export type { LevelInputProps, NamedAction };

export const FitGroup = ({ children }: { children: ReactNode }) => <>{children}</>;

export const FitText = ({ children }: TextProps & { lines?: number }) => <>{children}</>;

export function LevelInput(props: LevelInputProps) {
  fake.slider = props;
  return <input type="range" aria-label={props.label} aria-valuetext={props.valueText} />;
}

export const ActionView = ({
  children,
}: ViewProps & { actions: NamedAction[]; onAction(name: string): void }) => <>{children}</>;

export function closeKeyboard(): void {
  fake.calls.push(['closeKeyboard']);
}

export const pressPoint = (_event: GestureResponderEvent) => fake.pressPoint;

export const drawnAt = (_view: View) => ({ top: 0, height: 0 });

export const fake = {
  calls: [] as unknown[][],
  /** The one that was drawn last. */
  slider: null as LevelInputProps | null,
  pressPoint: { x: 0, y: 0 },
  reset(): void {
    fake.calls = [];
    fake.slider = null;
    fake.pressPoint = { x: 0, y: 0 };
  },
};
