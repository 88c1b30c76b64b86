/*
 * Shows one place with its distance, its doors and the actions for a trip, for placing and for
 * saving. The card's own state is the chosen entrance, from which a target is derived: the
 * heading, the way, the trip buttons and placing use the target, while the doors and saving use
 * the place itself. The current route decides which trip buttons appear. An action that leads away
 * first does its work and then reports through onExit how the card was left; where that leads is
 * up to the caller.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import type { Language } from '../../i18n/languages';
import { cardinal, formatDistance, formatDurationS, formatEta, toDegrees } from '../../i18n/measures';
import { type Translate, useT } from '../../i18n/provider';
import { fill, type TextKey } from '../../i18n/strings';
import type { LatLon } from '../../nav/geo/frame';
import { bearingRad, haversineM } from '../../nav/geo/geodesy';
import type { Place } from '../../nav/search/place';
import { places, type SavedKind } from '../../providers/places';
import { useRuntime } from '../../providers/runtime';
import { useRoute } from '../../providers/useRoute';
import { heldRoute } from '../../services/navigation/routeWithoutAdapter';
import { offerRouteUndo } from '../../services/navigation/tripUndo';
import type { RouteSnapshot } from '../../services/routing/routeSnapshot';
import { ActionRow, ScreenAction, ScreenLink } from '../../theme/buttons';
import { Icon } from '../../theme/icon';
import { usePalette } from '../../theme/palette';
import { PressableFeedback } from '../../theme/pressable';
import { ScreenNote, SectionLabel } from '../../theme/section';
import { T } from '../../theme/text';
import { Radius } from '../../theme/tokens';
import { requestPlacing } from '../home/placingRequest';
import { failureLine } from '../hud/bannerContent';
import { SaveConfirmation } from '../hud/UndoStrip';
import { MetricCard } from './Metric';
import { SAVED_ICON, useSaving } from './savedPlaces';
import { destinationAt, useAddStop } from './useAddStop';
import { useWhereabouts } from './whereabouts';

/**
 * How the driver left the card: for the map, to pick the first stop of the new trip, with this place as a stop, or
 * for another place.
 */
export type PlaceExit = 'map' | 'adding' | 'trip' | 'list';

/**
 * A caller that puts another place in the same spot has to give the card a new key, as the chosen
 * entrance is state and would otherwise carry over to a place that may not have it.
 */
export interface PlaceCardProps {
  place: Place;
  onExit(how: PlaceExit): void;
}

/** One place, and all that a driver can do with it. */
export function PlaceCard({ place, onExit }: PlaceCardProps) {
  const { t } = useT();
  const { text2 } = usePalette();
  const { position, origin } = useWhereabouts();
  const { route } = useRoute();
  // Null stands for the building as a whole.
  const [entrance, setEntrance] = useState<string | null>(null);
  // The way leads to the chosen door; what is saved is the building.
  const target = entrance === null ? place : entranceOf(place, entrance, t);
  // Ids are compared with the door included: with entrance 2 of 'house' chosen, the target is
  // 'house:e2', and a route to 'house' is not the one shown. A failed route still counts here, so
  // that its reason can be read, whereas TripActions treats it as no trip.
  const isDestination = route?.destination.id === target.id;
  return (
    <View style={styles.card}>
      <View style={styles.names}>
        <T w="semibold" size={22} role="heading">
          {target.title}
        </T>
        {place.detail ? <T color={text2}>{place.detail}</T> : null}
      </View>
      {place.entrances ? <Entrances place={place} chosen={entrance} onChoose={setEntrance} /> : null}
      {position ? null : <ScreenNote>{t('currentPositionUnknown')}</ScreenNote>}
      <Way target={target} origin={origin} route={isDestination ? route : null} />
      <TripActions target={target} onExit={onExit} />
      <ScreenAction
        labelKey="placeMeHere"
        icon="location_on"
        secondary
        onPress={() => {
          // The request is made before the exit, so it is already there when the map comes up.
          requestPlacing(target);
          onExit('map');
        }}
      />
      <Saving place={place} />
      <ScreenLink label={t('chooseAnotherCity')} onPress={() => onExit('list')} />
    </View>
  );
}

/**
 * Makes a place of its own out of a door: entrance 2 of 'house' gets the id 'house:e2', the title
 * with the entrance added and the door's coordinates. A ref that the place doesn't have falls back
 * to the building's coordinates.
 */
function entranceOf(place: Place, ref: string, t: Translate): Place {
  const { id, title, detail } = place;
  const { lat, lon } = place.entrances?.find(entrance => entrance.ref === ref) ?? place;
  return {
    id: `${id}:e${ref}`,
    title: `${title}, ${fill(t('searchEntrance'), { n: ref })}`,
    detail,
    lat,
    lon,
  };
}

interface EntrancesProps {
  place: Place;
  chosen: string | null;
  onChoose(ref: string | null): void;
}

function Entrances({ place, chosen, onChoose }: EntrancesProps) {
  const { t } = useT();
  const { accent, onAccent, secBg, text } = usePalette();
  // The building comes first, as null: a single entrance '2' gives [null, '2'], so a choice of
  // door can be taken back.
  const refs = [null, ...(place.entrances ?? []).map(({ ref }) => ref)];
  return (
    <View style={styles.group}>
      <SectionLabel>{t('entrances')}</SectionLabel>
      <View style={styles.entrances}>
        {refs.map(ref => {
          const isChosen = ref === chosen;
          // React Native knows aria-selected, while a browser reads a button's state from
          // aria-pressed, so both carry the same flag.
          const state = { 'aria-selected': isChosen, 'aria-pressed': isChosen };
          // A bare '2' would say little when read aloud, so a door gets a spoken label; the
          // building's text speaks for itself.
          return (
            <PressableFeedback
              key={ref ?? ''}
              role="button"
              aria-label={ref === null ? undefined : fill(t('searchEntrance'), { n: ref })}
              {...state}
              onPress={() => onChoose(ref)}
              style={[styles.entrance, { backgroundColor: isChosen ? accent : secBg }]}
            >
              <T w="semibold" size={14} color={isChosen ? onAccent : text}>
                {ref ?? t('entranceBuilding')}
              </T>
            </PressableFeedback>
          );
        })}
      </View>
    </View>
  );
}

/**
 * The origin is a point even while the position is unknown; the distance then counts from there,
 * and the card's note says that the position is missing.
 */
interface WayProps {
  target: Place;
  origin: LatLon;
  /** The route that leads there. */
  route: RouteSnapshot | null;
}

/** How far it is: along the planned route, else as the crow flies. */
function Way({ target, origin, route }: WayProps) {
  // The plan decides, not the status: a route without one shows the straight figures, together
  // with the note that it is being planned or why it failed.
  const { t, language } = useT();
  return (
    <>
      <MetricCard
        metrics={
          route?.plan
            ? [
                ['distance', formatDistance(route.plan.lengthM, language)],
                ['eta', formatDurationS(route.plan.durationS, t)],
              ]
            : straightWay(origin, target, language)
        }
      />
      {route?.status === 'planning' && <ScreenNote>{t('planningRoute')}</ScreenNote>}
      {route?.status === 'failed' && <ScreenNote>{failureLine(route, t)}</ScreenNote>}
    </>
  );
}

/**
 * Needs no route, only the two points; the time is estimated from the straight distance alone.
 */
function straightWay(from: LatLon, to: LatLon, language: Language): [TextKey, string][] {
  const distanceM = haversineM(from, to);
  const degrees = toDegrees(bearingRad(from, to));
  // Rounding can reach a full circle: 359.7 becomes 360, which the remainder turns into 0°. The
  // compass point is taken from the unrounded angle.
  return [
    ['distance', formatDistance(distanceM, language)],
    ['bearing', `${Math.round(degrees) % 360}° ${cardinal(degrees, language)}`],
    ['etaStraight', formatEta(distanceM, language)],
  ];
}

/** Begins or ends the trip there, or makes the place a stop of the one there is. */
function TripActions({ target, onExit }: { target: Place; onExit: PlaceCardProps['onExit'] }) {
  const { routes } = useRuntime();
  const { route, startRoute, stopRoute } = useRoute();
  const addStop = useAddStop();
  // A failed route counts as no trip, so the place can be started again; one still being planned
  // counts as a trip and can be stopped.
  const trip = route && route.status !== 'failed' ? route : null;
  const isDestination = trip?.destination.id === target.id;
  // With a maxStops of 5, a trip of four stops takes one more and a trip of five doesn't. Only ids
  // are compared here, so the same spot under another id passes and is left to addStop.
  const canBeStop =
    trip &&
    !isDestination &&
    trip.stops.length < routes.maxStops &&
    trip.stops.every(({ id }) => id !== target.id);

  // The undo is offered before the new route starts and gets the trip as this render saw it, which
  // is the one about to be replaced. A failed route is passed as null.
  function start() {
    places.addRecent(target);
    offerRouteUndo(routes, trip, target.title);
    startRoute(destinationAt(target));
  }

  // With another outcome, such as a refusal for want of room, the card stays open.
  function addAsStop() {
    const outcome = addStop(destinationAt(target));
    if (outcome === 'added') onExit('trip');
    else if (outcome === 'held') onExit('map');
  }

  // Adding as a stop needs a trip and adding a first stop needs none, so the two never show
  // together. Stopping doesn't leave the card, which then offers a start again.
  return (
    <View style={styles.group}>
      {isDestination ? (
        <ScreenAction labelKey="stopGuidance" icon="close" secondary onPress={stopRoute} />
      ) : (
        <ScreenAction
          labelKey="startGuidance"
          icon="navigation"
          onPress={() => {
            start();
            onExit('map');
          }}
        />
      )}
      {canBeStop && <ScreenAction labelKey="addAsStop" icon="add" secondary onPress={addAsStop} />}
      {!trip && (
        <ScreenAction
          labelKey="addStop"
          icon="add"
          secondary
          onPress={() => {
            // This has to run before heldRoute is asked, because starting is what may leave a
            // route held.
            start();
            // A destination that waits for the driver's word takes no stops; its card is on the map.
            onExit(heldRoute() ? 'map' : 'adding');
          }}
        />
      )}
    </View>
  );
}

/**
 * The Record type makes the compiler demand a text for each new kind.
 */
const SAVED_AS: Record<SavedKind, TextKey> = {
  home: 'savedAsHome',
  work: 'savedAsWork',
  favorite: 'savedPlace',
};

/**
 * Shows either how the place is saved, with a way to remove it, or a button for each kind.
 */
function Saving({ place }: { place: Place }) {
  const { t } = useT();
  const { accent } = usePalette();
  const { entry, change, save, remove, undo } = useSaving(place);
  // The confirmation's key is built from the kind and the number of places before the change, so a
  // change that differs in either mounts a fresh confirmation.
  return (
    <View style={styles.group}>
      {change && (
        <SaveConfirmation
          key={`${change.kind} ${change.before.length}`}
          kind={change.kind}
          replaced={change.replaced}
          onUndo={undo}
        />
      )}
      {entry ? (
        <View style={styles.saved}>
          <Icon name={SAVED_ICON[entry.kind]} size={18} color={accent} />
          <T w="medium" size={14} style={styles.share}>
            {t(SAVED_AS[entry.kind])}
          </T>
          <ScreenLink label={t('removeSaved')} onPress={remove} />
        </View>
      ) : (
        <ActionRow>
          {SAVE_AS.map(({ kind, label, icon }) => (
            <ScreenAction
              key={kind}
              labelKey={label}
              icon={icon}
              secondary
              compact
              onPress={() => save(kind)}
            />
          ))}
        </ActionRow>
      )}
    </View>
  );
}

/**
 * The order here is that of the buttons. The literal types let each kind go to save and each label
 * serve as a text key without a cast.
 */
const SAVE_AS = [
  { kind: 'home', label: 'placeHome', icon: 'home' },
  { kind: 'work', label: 'placeWork', icon: 'work' },
  { kind: 'favorite', label: 'savePlace', icon: 'star_border' },
] as const;

const styles = StyleSheet.create({
  card: { gap: 14 },
  names: { gap: 4, paddingHorizontal: 4 },
  group: { gap: 8 },
  entrances: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  entrance: {
    minWidth: 44,
    minHeight: 40,
    paddingHorizontal: 14,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: Radius.pill,
  },
  saved: { flexDirection: 'row', alignItems: 'center', gap: 8, minHeight: 40, paddingHorizontal: 4 },
  share: { flex: 1 },
});
