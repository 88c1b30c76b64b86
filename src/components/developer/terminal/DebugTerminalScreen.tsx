/*
 * Shows a terminal whose state lives outside React, in an object made once for the screen. The
 * controls start commands and surveys on it; the object keeps the log and the busy flag, and the
 * screen redraws as these change. Whether the buttons work depends on that flag and on the session
 * of the link. Leaving the screen closes the terminal, which gives the adapter back to the link.
 */
import { memo, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useT } from '../../../i18n/provider';
import { useClosed } from '../../../platform/screens';
import { useRuntime, useVehicleLinkValue } from '../../../providers/runtime';
import { ScreenAction } from '../../../theme/buttons';
import { ScreenContent } from '../../../theme/page';
import { usePalette } from '../../../theme/palette';
import { ScreenCard, ScreenNote, ScreenSection } from '../../../theme/section';
import { T } from '../../../theme/text';
import { TextField } from '../../../theme/textField';
import { MONOSPACE } from '../../../theme/tokens';
import type { LinkSnapshot } from '../../../vehicle/link/linkSnapshot';
import { ElmTerminal, QUICK_COMMANDS, type TerminalEntry } from './elmTerminal';

/** Commands to the connected adapter, and its answers as they came. */
export function DebugTerminalScreen() {
  const { t } = useT();
  const { link } = useRuntime();
  // The initialiser runs once. A terminal made on each render would lose its log and its knowledge
  // of typed settings.
  const [terminal] = useState(() => new ElmTerminal(link));
  // Closing sets the adapter up again after a typed setting; without it the car's speed would stay
  // away after the screen is gone.
  useClosed(() => void terminal.close());
  const isUsable = useVehicleLinkValue(hasSession);
  return (
    <ScreenContent
      rows={{
        items: terminal.log.useValue(),
        keyOf: ({ id }) => String(id),
        draw: entry => <Answer entry={entry} />,
      }}
    >
      <Controls terminal={terminal} isUsable={isUsable} />
      {!isUsable && <ScreenNote>{t('adapterDisconnected')}</ScreenNote>}
    </ScreenContent>
  );
}

/**
 * A chosen adapter alone is not enough: while the link is still connecting, commands have no
 * session to go through.
 */
const hasSession = ({ activeDeviceId, link }: LinkSnapshot) =>
  activeDeviceId !== null && (link === 'polling' || link === 'standby');

/**
 * The typed text is kept here and not in the screen, so a keystroke does not redraw the answers.
 */
function Controls({ terminal, isUsable }: { terminal: ElmTerminal; isUsable: boolean }) {
  const { t } = useT();
  const [input, setInput] = useState('');
  // The hook must stand first: after the || it would be skipped whenever the other side is true,
  // and React needs the same hooks on each render.
  const disabled = terminal.busy.useValue() || !isUsable;
  return (
    <ScreenSection title={t('elmTerminal')} plain>
      <TextField
        placeholder={t('commandPlaceholder')}
        value={input}
        onChangeText={setInput}
        // Also without a session: the link says what is wrong.
        onSubmitEditing={() => terminal.run(input)}
        returnKeyType="send"
        autoCapitalize="characters"
        autoCorrect={false}
        autoComplete="off"
        style={styles.typed}
      />
      <View style={styles.chips}>
        {QUICK_COMMANDS.map(command => (
          <ScreenAction
            key={command}
            label={command}
            onPress={() => terminal.run(command)}
            disabled={disabled}
            secondary
            compact
          />
        ))}
      </View>
      <ScreenAction labelKey="send" onPress={() => terminal.run(input)} disabled={disabled} />
      <ScreenAction
        labelKey="canMonitorAll"
        onPress={() => terminal.surveyAll()}
        disabled={disabled}
        secondary
      />
      <ScreenAction
        labelKey="canMonitorIds"
        onPress={() => terminal.surveyIds(input, t('canIdsHint'))}
        disabled={disabled}
        secondary
      />
      <ScreenAction labelKey="clear" onPress={() => terminal.clear()} secondary />
    </ScreenSection>
  );
}

/**
 * An entry keeps its identity in the log, so with memo a new answer draws its own card and leaves
 * the earlier ones alone.
 */
const Answer = memo(function Answer({ entry }: { entry: TerminalEntry }) {
  const { text2 } = usePalette();
  const { command, status, latencyMs, lines } = entry;
  const sent = `> ${command}`;
  // Whole milliseconds are shown: 41.6 becomes 42 ms.
  const outcome = `   ${status} · ${latencyMs.toFixed(0)} ms`;
  return (
    <ScreenCard>
      <T size={13} style={styles.line}>
        {sent}
        <T size={13} color={text2} style={styles.line}>
          {outcome}
        </T>
      </T>
      {lines.map((line, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the lines of an answer never change, and may repeat
        <T key={i} size={12} selectable style={styles.line}>
          {line}
        </T>
      ))}
    </ScreenCard>
  );
});

const styles = StyleSheet.create({
  typed: { fontFamily: MONOSPACE },
  chips: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  line: { fontFamily: MONOSPACE },
});
