import { type GestureResponderHandlers, StyleSheet } from 'react-native';
import { useT } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { ActionView, type NamedAction } from '../../platform/controls';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';

export interface DragHandleProps {
  handlers: GestureResponderHandlers;
  /** The row's name. */
  name: string;
  earlier: boolean;
  later: boolean;
  onMove(steps: 1 | -1): void;
}

/** Moves a row: by the finger, by the arrow keys, or by a screen reader's actions. */
export function DragHandle({ handlers, name, earlier, later, onMove }: DragHandleProps) {
  const { t } = useT();
  const { text2 } = usePalette();
  const actions: NamedAction[] = [];
  if (earlier) actions.push({ name: 'earlier', label: fill(t('moveStopUp'), { name }), arrow: 'ArrowUp' });
  if (later) actions.push({ name: 'later', label: fill(t('moveStopDown'), { name }), arrow: 'ArrowDown' });
  return (
    <ActionView
      {...handlers}
      tabIndex={0}
      role="group"
      aria-label={fill(t('reorderStop'), { name })}
      actions={actions}
      onAction={action => onMove(action === 'earlier' ? -1 : 1)}
      style={styles.handle}
    >
      <Icon name="drag_handle" size={22} color={text2} />
    </ActionView>
  );
}

const styles = StyleSheet.create({
  handle: {
    width: 40,
    height: 44,
    alignItems: 'center',
    justifyContent: 'center',
    userSelect: 'none',
    // In a browser the page would scroll under the finger.
    touchAction: 'none',
  },
});
