/*
 * Shows places of one category along the active route, to be picked as stops. The category lives
 * in the screen's parameters: a chip changes the parameter, and an effect then asks `routes` to
 * search. The results come back through the route snapshot, not as a return value. On their way to
 * the rows, places without a name get one from their address, and parking is grouped by what it
 * serves.
 */
import { useEffect, useMemo, useRef } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { formatDistance } from '../../i18n/measures';
import { useT } from '../../i18n/provider';
import { fill } from '../../i18n/strings';
import type { PlaceCategory } from '../../nav/search/searchFormat';
import { useClosed, useParams, useScreens } from '../../platform/screens';
import { usePosition } from '../../providers/position';
import { useRouteSnapshot, useRuntime } from '../../providers/runtime';
import type { AlongItem, AlongList, RouteSnapshot } from '../../services/routing/routeSnapshot';
import { detourMinutes } from '../../services/routing/search/detourSearch';
import { ScreenLink } from '../../theme/buttons';
import { Icon } from '../../theme/icon';
import { ScreenContent } from '../../theme/page';
import { usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import { ScreenNote, ScreenSection } from '../../theme/section';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import {
  CATEGORY_COLOR,
  CATEGORY_ICON,
  CATEGORY_LABEL,
  detourText,
  placeDetail,
  placeName,
  STOP_CATEGORIES,
} from '../places/placeTexts';
import { addressNames, parkingGroups, servedName } from './alongPlaces';
import { CategorySign, RowContent, rowStyle } from './RowContent';
import { useSearchIndex } from './regionInUse';
import { usePickAlong } from './usePickAlong';

/** Places of one kind on the way, to be taken as stops. */
export function AlongScreen() {
  const { t } = useT();
  const { routes } = useRuntime();
  const params = useParams();
  // The parameter may be missing or unknown, and then fuel is shown.
  const category = STOP_CATEGORIES.find(known => known === params.category) ?? 'fuel';
  const route = useRouteSnapshot();
  const isActive = route?.status === 'active';
  const { setParams } = useScreens();

  // Searches again when the category changes or the route becomes active. It depends on the
  // boolean and not on the snapshot, because the results arrive in new snapshots and would start
  // the search over.
  useEffect(() => {
    if (isActive) routes.findAlong(category);
  }, [routes, category, isActive]);
  // Kept apart from the effect above, so a change of category starts the next search without
  // closing the list first.
  useClosed(() => routes.closeAlong());

  // Right after a chip is pressed the snapshot may still hold the list of the previous category.
  // It counts as no list, or the old places would stand under the new chip.
  const list = route?.along?.category === category ? route.along : null;
  return (
    <ScreenContent title={t('alongTitle')}>
      <CategoryChips chosen={category} onChoose={next => setParams({ category: next })} />
      {isActive ? (
        <Places route={route} category={category} list={list} />
      ) : (
        <ScreenNote>{t('alongNoRoute')}</ScreenNote>
      )}
      {list?.more && list.status === 'done' && (
        <ScreenLink label={t('alongMore')} onPress={() => routes.findAlong(category, true)} />
      )}
    </ScreenContent>
  );
}

/** The page's side padding, which the strip of chips scrolls across. */
const SIDE = 16;

interface CategoryChipsProps {
  chosen: PlaceCategory;
  onChoose(category: PlaceCategory): void;
}

function CategoryChips({ chosen, onChoose }: CategoryChipsProps) {
  const { t } = useT();
  const { groupBg, text } = usePalette();
  // The offset of a chip includes the padding of the row, so `reveal` takes `SIDE` off again: the
  // first chip, at 16, scrolls to 0, and any other stops at the page's margin instead of the
  // screen's edge.
  const strip = useRef<ScrollView>(null);
  // The screen may open with a chip that lies beyond its edge. Later ones are in sight: they were pressed.
  const reveal = (x: number) => strip.current?.scrollTo({ x: x - SIDE, animated: false });
  return (
    <ScrollView ref={strip} horizontal showsHorizontalScrollIndicator={false} style={styles.strip}>
      <View style={styles.chips}>
        {STOP_CATEGORIES.map(category => {
          const isChosen = category === chosen;
          const color = CATEGORY_COLOR[category];
          const state = { 'aria-selected': isChosen, 'aria-pressed': isChosen };
          return (
            <PressableFeedback
              key={category}
              role="button"
              {...state}
              onPress={() => onChoose(category)}
              onLayout={isChosen ? ({ nativeEvent }) => reveal(nativeEvent.layout.x) : undefined}
              style={[styles.chip, { backgroundColor: isChosen ? color : groupBg }]}
            >
              <Icon name={CATEGORY_ICON[category]} size={18} color={isChosen ? '#FFFFFF' : color} />
              <T w="semibold" size={14} color={isChosen ? '#FFFFFF' : text}>
                {t(CATEGORY_LABEL[category])}
              </T>
            </PressableFeedback>
          );
        })}
      </View>
    </ScrollView>
  );
}

interface PlacesProps {
  route: RouteSnapshot;
  category: PlaceCategory;
  /** Null until the search has begun. */
  list: AlongList | null;
}

function Places({ route, category, list }: PlacesProps) {
  const { t } = useT();
  // Called before the early returns below, since hooks must run in the same order on each render.
  const items = useNamedItems(list?.items);
  const isParking = category === 'parking';
  if (list?.status === 'no-route') return <ScreenNote>{t('alongNoRoute')}</ScreenNote>;
  if (list?.status === 'no-places') return <ScreenNote>{t('alongNoPlaces')}</ScreenNote>;
  // Only a finished search may say that nothing was found. Until then an empty list draws an empty
  // section.
  if (list?.status === 'done' && items.length === 0)
    return <ScreenNote>{t(isParking ? 'parkingNone' : 'alongNone')}</ScreenNote>;
  // Other categories form one flat list, in the order in which the items came.
  if (!isParking) {
    return (
      <ScreenSection>
        {items.map(item => (
          <AlongRow key={item.place.key} item={item} route={route} />
        ))}
      </ScreenSection>
    );
  }
  // Parking is listed under the point that it serves, and a point without a name is titled as a
  // dropped pin. Row keys need to be unique only within their section.
  return (
    <>
      <ScreenNote>{t('parkingNote')}</ScreenNote>
      {parkingGroups(items, route).map(({ parkFor, near }) => (
        <ScreenSection
          key={parkFor}
          title={fill(t('parkingFor'), { name: servedName(route, parkFor) ?? t('droppedPin') })}
        >
          {near.map(item => (
            <AlongRow key={item.place.key} item={item} route={route} />
          ))}
        </ScreenSection>
      ))}
    </>
  );
}

/** A place without a name is called after its address. */
function useNamedItems(items: AlongItem[] = NO_ITEMS): AlongItem[] {
  const { language, t } = useT();
  const index = useSearchIndex();
  const nameless = items.filter(({ place }) => !place.name).map(({ place }) => place.key);
  // The keys joined into one string compare by value. The list is a new array whenever a detour is
  // added, yet the string stays the same, so addresses are looked up again only when the nameless
  // places, the index or the language change.
  const which = nameless.join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: a list comes anew with each of its detours.
  const names = useMemo(() => addressNames(items, index, { language, t }), [which, index, language, t]);
  // Named items are copies, because the originals belong to the route snapshot. Items that already
  // had a name, or for which none was found, pass through as they are.
  return items.map(item => {
    const name = names.get(item.place.key);
    return name ? { ...item, place: { ...item.place, name } } : item;
  });
}

/**
 * One shared list for the time before the search has begun. It may stand below its use, since a
 * default value is read only when the function is called.
 */
const NO_ITEMS: AlongItem[] = [];

function AlongRow({ item, route }: { item: AlongItem; route: RouteSnapshot }) {
  const { t, language } = useT();
  const { ok, text2 } = usePalette();
  // The time of the position serves as the clock for opening hours. Without a position it is 0,
  // and `placeDetail` then leaves out hours that depend on the time.
  const position = usePosition();
  const pick = usePickAlong(route);
  const { place, side, alongM, detourS, walkM } = item;
  // What is left of the way to the place: at 5200 m along the route, with 4000 m driven, it is
  // 1200 m. Before there is guidance nothing counts as driven, and a place already passed shows 0
  // instead of a negative distance.
  const aheadM = Math.max(0, alongM - (route.guidance?.alongM ?? 0));
  // A detour still being worked out is not yet on the way, so its text keeps the plain colour.
  const isOnTheWay = detourS !== undefined && detourMinutes(detourS) === 0;
  // An item with a walking distance shows that distance and the word for walking. The others show
  // the distance ahead and the cost of the detour, coloured when it rounds to zero minutes.
  return (
    <PressableFeedback look="row" role="button" onPress={() => pick(item)} style={rowStyle}>
      <RowContent
        lead={<CategorySign category={place.category} />}
        title={placeName(place, t)}
        detail={placeDetail(place, side, t, position?.timestamp ?? 0)}
      >
        <View style={styles.way}>
          <T w="semibold" size={14}>
            {formatDistance(walkM ?? aheadM, language)}
          </T>
          <T size={12} color={walkM === undefined && isOnTheWay ? ok.c : text2}>
            {walkM === undefined ? detourText(detourS, t) : t('parkingWalk')}
          </T>
        </View>
      </RowContent>
    </PressableFeedback>
  );
}

/**
 * The strip's negative margin cancels the padding of the page and the row of chips adds it back,
 * so the chips line up with the content at rest but scroll out to the screen's edges.
 */
const styles = StyleSheet.create({
  strip: { marginHorizontal: -SIDE, flexGrow: 0 },
  chips: { flexDirection: 'row', gap: 8, paddingHorizontal: SIDE },
  chip: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 8,
    height: 40,
    paddingHorizontal: 14,
    borderRadius: Radius.pill,
  },
  way: { alignItems: 'flex-end', gap: 2 },
});
