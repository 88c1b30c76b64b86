import { createContext, memo, type ReactNode, useContext, useMemo, useRef } from 'react';
import { useT } from '../../i18n/provider';
import type { Place } from '../../nav/search/place';
import type { IconName } from '../../platform/symbolIcon';
import { places as placesStore, usePlaces } from '../../providers/places';
import { useRouteSnapshot } from '../../providers/runtime';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import { ScreenSection } from '../../theme/section';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import { Flash } from '../hud/UndoStrip';
import { detourText } from '../places/placeTexts';
import { DETOURS_ASKED } from './detours';
import { RowContent, RowSign, rowStyle } from './RowContent';
import { SAVED_ICON } from './savedPlaces';
import type { PickMode } from './usePicking';
import { useWhereabouts, wayTo } from './whereabouts';

export interface PlaceEntry {
  place: Place;
  /** Stands in place of the place's own title. */
  title?: string;
  detail?: string | null;
  icon?: IconName;
}

export interface PlaceSectionProps {
  title?: string;
  entries: PlaceEntry[];
  mode: PickMode;
  /** Both handlers must stay the same, else every row is drawn again. */
  onPick(place: Place): void;
  /** The place whose row lights up once. */
  flashId?: string | null;
  onFlashed?(): void;
  /** Stands in place of the rows where there are none. */
  children?: ReactNode;
}

/** Places to choose from, each with what matters for the choice. */
export const PlaceSection = memo(function PlaceSection(props: PlaceSectionProps) {
  const { title, entries, mode, onPick, flashId, onFlashed, children } = props;
  const { t, language } = useT();
  const { position, origin } = useWhereabouts();
  const route = useRouteSnapshot();
  usePlaces();

  function wayOf(place: Place, i: number): string | null {
    const estimates = mode === 'adding' && i < DETOURS_ASKED ? route?.estimates : undefined;
    if (estimates) return detourText(estimates[place.id], t);
    return mode === 'locating' && !position ? null : wayTo(place, origin, language);
  }

  return (
    <ScreenSection title={title} plain={entries.length === 0}>
      {entries.map(({ place, icon, ...texts }, i) => {
        const { title = place.title, detail = place.detail } = texts;
        const saved = icon ? null : placesStore.savedAt(place);
        return (
          <PlaceRow
            // By their places in the list: other places take over the rows that are there, which costs the least.
            // biome-ignore lint/suspicious/noArrayIndexKey: a row keeps nothing of its place.
            key={i}
            place={place}
            title={title}
            detail={[detail, wayOf(place, i)].filter(Boolean).join(' · ')}
            icon={icon}
            savedIcon={saved ? SAVED_ICON[saved.kind] : undefined}
            isDestination={route?.destination.id === place.id}
            onPick={onPick}
            onFlashed={place.id === flashId ? onFlashed : undefined}
          />
        );
      })}
      {entries.length === 0 && children}
    </ScreenSection>
  );
});

interface PlaceRowProps extends Pick<PlaceSectionProps, 'onPick' | 'onFlashed'> {
  place: Place;
  title: string;
  detail: string;
  icon?: IconName;
  savedIcon?: IconName;
  isDestination: boolean;
}

/** Drawn again only when it reads differently: the distances of most places outlast a position. */
const PlaceRow = memo(function PlaceRow(row: PlaceRowProps) {
  const latest = useRef(row);
  latest.current = row;
  // The same for good: with another place in the row only its content is drawn again, which is the smaller part.
  const target = useMemo(() => {
    const press = () => latest.current.onPick(latest.current.place);
    return (
      <PressableFeedback look="row" role="button" onPress={press} style={rowStyle}>
        <PlaceRowContent />
      </PressableFeedback>
    );
  }, []);
  return <PlaceRowContext value={row}>{target}</PlaceRowContext>;
}, readsSame);

/** Each search makes its places anew. */
function readsSame({ place, ...texts }: PlaceRowProps, { place: otherPlace, ...others }: PlaceRowProps) {
  const names = Object.keys(texts) as (keyof typeof texts)[];
  return place.id === otherPlace.id && names.every(name => texts[name] === others[name]);
}

const PlaceRowContext = createContext<PlaceRowProps | null>(null);

function PlaceRowContent() {
  const { title, detail, icon, savedIcon, isDestination, onFlashed } = useContext(PlaceRowContext)!;
  const { text2, accent } = usePalette();
  return (
    <>
      {onFlashed && <Flash onDone={onFlashed} />}
      <RowContent
        lead={icon && <RowSign sign={icon} />}
        title={title}
        detail={detail}
        below={isDestination && <ActiveBadge />}
      >
        {savedIcon && <Icon name={savedIcon} size={18} color={accent} />}
        <Icon name="chevron_right" size={18} color={text2} />
      </RowContent>
    </>
  );
}

function ActiveBadge() {
  const { t } = useT();
  const { ok } = usePalette();
  return (
    <T w="semibold" size={12} color={ok.c} style={[badge, { backgroundColor: ok.a }]}>
      {t('activeRoute')}
    </T>
  );
}

const badge = {
  alignSelf: 'flex-start',
  marginTop: 4,
  paddingVertical: 3,
  paddingHorizontal: 8,
  borderRadius: Radius.pill,
} as const;
