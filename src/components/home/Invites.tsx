import { useT } from '../../i18n/provider';
import type { TextKey } from '../../i18n/strings';
import { usePalette } from '../../theme/palette';
import { CardActions, CardButton, CardLine, HudCard, useAccentTone } from '../overlay/HudKit';

interface InviteProps {
  onStart(): void;
  onDismiss(): void;
}

export function TourInvite(props: InviteProps) {
  return <InviteCard title="tourInviteTitle" body="tourInviteBody" start="tourShowMe" {...props} />;
}

export function LessonsInvite({ afterTour = false, ...props }: InviteProps & { afterTour?: boolean }) {
  const title = afterTour ? 'lessonsInviteAfterTour' : 'lessonsInviteTitle';
  return <InviteCard title={title} body="lessonsInviteBody" start="lessonsInviteStart" {...props} />;
}

interface InviteCardProps extends InviteProps {
  title: TextKey;
  body: TextKey;
  start: TextKey;
}

function InviteCard({ title, body, start, onStart, onDismiss }: InviteCardProps) {
  const { t } = useT();
  const { text2 } = usePalette();
  return (
    <HudCard icon="menu_book" tone={useAccentTone()} title={t(title)} lines={<CardLine>{t(body)}</CardLine>}>
      <CardActions>
        <CardButton label={t('notNow')} color={text2} onPress={onDismiss} wide />
        <CardButton label={t(start)} onPress={onStart} wide primary />
      </CardActions>
    </HudCard>
  );
}
