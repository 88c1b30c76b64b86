import { useEffect, useRef } from 'react';
import { formatMb } from '../../i18n/measures';
import { useT, type Words } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import { type AlertButton, showAlert } from '../../platform/dialogs';
import { reports } from '../../platform/reports';
import { openLink, useScreens } from '../../platform/screens';
import { updates } from '../../platform/updates';
import { APP_STORE_URL } from '../../services/settings/buildSettings';
import { openAltStore } from '../../services/updates/appBuild';
import {
  downloadMapUpdate,
  getBuild,
  getSnoozed,
  skipMap,
  snooze,
  useUpdateCenter,
} from '../../services/updates/updateCenter';
import { nextPrompt, type PromptKind, type UpdateFound } from '../../services/updates/updateRules';

/** Offers what the update center has found, one alert at a time and each thing once, while the driver isn't busy. */
export function UpdatePrompts({ busy }: { busy: boolean }) {
  const { t, language } = useT();
  const { push } = useScreens();
  const { found } = useUpdateCenter();
  const shown = useRef(new Set<string>());
  // Not drawn: the next prompt waits for news, and doesn't follow on the heels of an answer.
  const isOpen = useRef(false);

  useEffect(() => {
    if (isOpen.current) return;
    const moment = { busy, now: Date.now(), snoozed: getSnoozed(), shown: shown.current };
    const next = nextPrompt(found, moment);
    if (!next) return;
    shown.current.add(next.key);
    const prompt = promptOf(next.kind, found, { t, language, openUpdates: () => push('/more/update') });
    if (!prompt) return;
    const later: AlertButton = {
      text: t('promptLater'),
      style: 'cancel',
      onPress: () => snooze(next.key),
    };
    const buttons = [...(prompt.refusal ? [prompt.refusal] : []), later, prompt.action];
    isOpen.current = true;
    showAlert(
      prompt.title,
      prompt.message,
      buttons.map(({ onPress, ...button }) => ({
        ...button,
        onPress() {
          isOpen.current = false;
          onPress?.();
        },
      })),
    );
  }, [found, busy, t, language, push]);
  return null;
}

interface Prompt {
  title: string;
  message: string;
  /** For good, where "later" isn't enough. */
  refusal?: AlertButton;
  action: AlertButton;
}

interface PromptContext extends Words {
  openUpdates(): void;
}

/** Null when what it would offer is gone. */
function promptOf(
  kind: PromptKind,
  { native, map }: UpdateFound,
  { t, language, openUpdates }: PromptContext,
): Prompt | null {
  switch (kind) {
    case 'native': {
      if (!native) return null;
      const { version = '', build, size, platform } = native;
      const isAndroid = platform === 'android';
      const install = () => {
        openUpdates();
        void getBuild({ install: true });
      };
      const openStore = async () => {
        if (!(await openAltStore())) openUpdates();
      };
      return {
        title: t('promptAppTitle'),
        message: fill(t(isAndroid ? 'promptAppBody' : 'promptAppBodyIos'), {
          version,
          build,
          size: formatMb(size),
        }),
        action: isAndroid
          ? { text: t('promptUpdate'), onPress: install }
          : { text: t('appUpdateOpenAltStore'), onPress: openStore },
      };
    }
    case 'js':
      return {
        title: t('promptJsTitle'),
        message: t('promptJsBody'),
        action: { text: t('promptRestart'), onPress: restart },
      };
    case 'store':
      return {
        title: t('promptAppStoreTitle'),
        message: t('promptAppStoreBody'),
        action: { text: t('appStoreOpen'), onPress: openAppStore },
      };
    case 'map': {
      if (!map) return null;
      const { region, release, name, osmDate, bytes } = map;
      return {
        title: fill(t('promptMapTitle'), { region: name[language] }),
        message: fill(t('promptMapBody'), { date: osmDate, size: formatMb(bytes) }),
        refusal: { text: t('promptSkip'), style: 'destructive', onPress: () => skipMap(release) },
        action: { text: t('promptDownload'), onPress: () => void downloadMapUpdate(region) },
      };
    }
  }
}

function restart(): void {
  updates.reload().catch(error => reports.exception(error, { tags: { feature: 'app-update' } }));
}

function openAppStore(): void {
  openLink(APP_STORE_URL ?? '').catch(error => console.warn('the app store did not open', error));
}
