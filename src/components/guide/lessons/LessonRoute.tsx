/*
 * Lets the user plan a route across a drawn town, from a pin held on the map or a place picked in
 * a search, and put the car somewhere else by hand. What is under way sits in one Plans object
 * that is replaced as a whole at each step, so a part that is not carried over disappears. A pin
 * leads either to a route or to placing; placing ends in confirm, which moves the car. The car and
 * the mute setting are kept apart from the plans and outlast both a stopped route and a change of
 * tab.
 */
import { type ReactNode, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useT } from '../../../i18n/provider';
import { Icon } from '../../../theme/icon';
import { usePalette } from '../../../theme/palette';
import { PressableFeedback } from '../../../theme/pressable';
import { ScreenNote } from '../../../theme/section';
import { T } from '../../../theme/text';
import { Radius } from '../../../theme/tokens';
import { whereIs } from '../../hud/PinCard';
import { PlacingCard } from '../../hud/PlacingCards';
import { RouteBanner } from '../../hud/RouteBanner';
import { Appear } from '../../overlay/Appear';
import { CardActions, CardButton, CardLine, HudCard, PillButton, useAccentTone } from '../../overlay/HudKit';
import { ExplainCard, LessonIntro, PulseRing } from '../kit/LessonKit';
import { LessonTabs } from '../kit/LessonTabs';
import type { Point } from '../map/drawing';
import { PinDot, PlacedArrow, Puck, RouteLine } from '../map/glyphs';
import { useScale } from '../map/LessonMap';
import { MapHint, overMap, PlacedChip } from '../map/MapTags';
import { headingTo, PressSurface } from '../map/PressSurface';
import { useNudgedHeading } from '../map/useNudgedHeading';
import {
  CAR,
  H,
  PLACES,
  plan,
  TOP,
  type TownPlace,
  type TownRoute,
  toCoordinate,
  W,
} from '../town/lessonTown';
import { TownMap } from '../town/TownMap';
import { useLessonVoice } from './useLessonVoice';

type RouteTab = 'hold' | 'search';

/** The car as the lesson begins; any other was placed by hand. */
const PARKED_CAR = { ...CAR, headingDeg: 0 };
const CAR_CIRCLE = 12;
/** Units; a tap so near the car says nothing about a direction. */
const DEAD_UNITS = 4;

/** What the driver is about. */
interface Plans {
  /** With a route, its destination. */
  pin?: Point;
  /**
   * Carried along when a route is planned, and dropped when the route is stopped.
   */
  picked?: TownPlace;
  route?: TownRoute;
  /** Where the car is being put. */
  placing?: Point & { headingDeg: number | null };
}

/** Two ways to a route, on the app's own planner and with its own voice. */
export function LessonRoute() {
  const { t } = useT();
  const [tab, setTab] = useState<RouteTab>('hold');
  // TownMap reports the scale and the press surfaces receive it, so it has to be kept here, above
  // both.
  const [scale, setScale] = useScale();
  // Has to start as the PARKED_CAR object itself and not a copy, since isPlaced compares by
  // identity.
  const [car, setCar] = useState(PARKED_CAR);
  // The setter does not merge: each call has to name what should remain. This is how starting to
  // place the car removes the pin and its card in the same step.
  const [{ pin, picked, route, placing }, setPlans] = useState<Plans>({});
  const [muted, setMuted] = useState(false);
  // A ref, because the count is not shown and should cause no render. It gives each plan a number
  // of its own, beginning with 1, even when the same destination is chosen twice.
  const planned = useRef(0);
  const voice = useLessonVoice();
  const carHeadingDeg = useNudgedHeading(car.headingDeg);
  // A route closes the search screen, and from then on both tabs show the map in the same way.
  const isSearching = tab === 'search' && !route;
  // Confirming stores a new object, so the car counts as placed even if it lands on its old spot.
  // Forgetting the placement puts the constant back.
  const isPlaced = car !== PARKED_CAR;
  // A pin in the lower half has its card at the top. The chip for a placed car is then left out.
  const hasCardOnTop = pin !== undefined && sideClearOf(pin) === 'top';

  // Shared by the pin's card and the search. The destination becomes the pin, so the map marks it
  // in both cases.
  const routeTo = (to: Point) => {
    planned.current++;
    const next = plan(car, to, car.headingDeg, planned.current);
    setPlans({ picked, pin: to, route: next });
    // Spoken only at the moment of planning. If the voice is muted then, turning it on later does
    // not read out this route.
    if (!muted) voice.say(next);
  };
  // Also runs on a change of tab, where the voice would otherwise go on about a route that is no
  // longer shown.
  const stop = () => {
    voice.hush();
    setPlans({});
  };
  const face = (to: Point) => {
    // A tap 3 across and 2 down is about 3.6 units away and is ignored; 3 and 3 make about 4.2 and
    // count. Exactly 4 is still ignored. The heading set before then stays as it was.
    if (!placing || Math.hypot(to.x - placing.x, to.y - placing.y) <= DEAD_UNITS) return;
    // Keeps the point and changes only the direction, so the user can tap again until the arrow is
    // right.
    setPlans({ placing: { ...placing, headingDeg: headingTo(placing, to) } });
  };
  const confirm = () => {
    // Without a direction the car stays where it was. The heading is written out once more because
    // the check narrows that property alone, while the spread object would still allow null.
    if (placing && placing.headingDeg !== null) setCar({ ...placing, headingDeg: placing.headingDeg });
    setPlans({});
  };

  // Later elements cover earlier ones: the line lies under the pin, and the pin under the car.
  // While the car is being placed its mark stands in for the puck, so the car is not shown twice.
  const marks = (
    <>
      {route?.path ? <RouteLine d={route.path} /> : null}
      {pin ? <PinDot {...pin} destination={route !== undefined} /> : null}
      {placing ? <PlacedMark {...placing} /> : <Puck {...car} r={CAR_CIRCLE} headingDeg={carHeadingDeg} />}
    </>
  );
  return (
    <>
      <LessonIntro>{t('routeIntro')}</LessonIntro>
      <LessonTabs<RouteTab>
        value={tab}
        onChange={next => {
          setTab(next);
          stop();
        }}
        options={[
          { value: 'hold', label: t('routeTabHold') },
          { value: 'search', label: t('routeTabSearch') },
        ]}
      />
      <TownMap marks={marks} onScale={setScale}>
        {placing ? <PressSurface label={t('placeHeadingHint')} scale={scale} onTap={face} /> : null}
        {isSearching || placing ? null : (
          <PressSurface
            label={t('routeHoldHint')}
            scale={scale}
            onHold={point => setPlans({ picked, pin: point })}
          />
        )}
        {isSearching || pin || placing ? null : (
          <>
            <PulseRing left={`${(100 * 280) / W}%`} top={`${(100 * (TOP + 150)) / H}%`} />
            <MapHint top={isPlaced ? 56 : 12}>{t('routeHoldHint')}</MapHint>
          </>
        )}
        {isPlaced && !isSearching && !route && !placing && !hasCardOnTop ? (
          <PlacedChip onForget={() => setCar(PARKED_CAR)} />
        ) : null}
        {pin && !route && !isSearching ? (
          <DroppedPinCard
            pin={pin}
            car={car}
            onClose={() => setPlans({})}
            onPlace={() => setPlans({ placing: { ...pin, headingDeg: null } })}
            onRoute={() => routeTo(pin)}
          />
        ) : null}
        {placing ? (
          <CardBeside point={placing}>
            <PlacingCard
              step="heading"
              hasHeading={placing.headingDeg !== null}
              onCancel={() => setPlans({})}
              onNext={confirm}
            />
          </CardBeside>
        ) : null}
        {route ? (
          <Appear from="top" style={overMap.top}>
            <RouteBanner
              route={route.snapshot}
              muted={muted}
              onStop={stop}
              onToggleVoice={() => {
                // Here muted is still the old value, so this runs when the sound is being turned
                // off and cuts off a sentence already begun.
                if (!muted) voice.hush();
                setMuted(!muted);
              }}
            />
          </Appear>
        ) : null}
        {isSearching ? (
          <SearchPicture
            car={car}
            picked={picked}
            onPick={place => setPlans({ picked: place })}
            onRoute={place => routeTo(place.at)}
          />
        ) : null}
      </TownMap>
      <ExplainCard
        rows={[
          { label: t('routeNoGpsLabel'), text: t('routeNoGps') },
          { label: t('routeWrongTurnLabel'), text: t('routeWrongTurn') },
        ]}
      />
    </>
  );
}

/**
 * Compares with null because a heading of 0 is a real direction; a test for truth would hide its
 * arrow.
 */
function PlacedMark({ x, y, headingDeg }: Point & { headingDeg: number | null }) {
  return (
    <>
      {headingDeg === null ? null : <PlacedArrow x={x} y={y} headingDeg={headingDeg} />}
      <PinDot x={x} y={y} halo={false} />
    </>
  );
}

/**
 * In the drawing y grows downwards, so a point in the lower half gets its card at the top. A point
 * exactly on the middle gets it at the bottom.
 */
const sideClearOf = ({ y }: Point) => (y > H / 2 ? 'top' : 'bottom');

/** Leaves the point that it is about in sight. */
function CardBeside({ point, children }: { point: Point; children: ReactNode }) {
  // Also serves as the key, so a point in the other half mounts a new card, which then comes in
  // from its own edge.
  const side = sideClearOf(point);
  return (
    <Appear key={side} from={side} style={overMap[side]}>
      {children}
    </Appear>
  );
}

/** How far it is from the car, and in which direction. */
function useWhereIs(car: Point): (point: Point) => string {
  // Reads the language once, as a hook must, and returns a plain function that may also be called
  // inside a condition, as SearchPicture does.
  const { language } = useT();
  // Both points are in drawing units and have to become coordinates first, since whereIs works on
  // those.
  return point => whereIs(toCoordinate(point), toCoordinate(car), language);
}

interface DroppedPinCardProps {
  pin: Point;
  car: Point;
  onClose(): void;
  /**
   * Placing starts at the pin with no heading; the direction comes from a later tap on the map.
   */
  onPlace(): void;
  onRoute(): void;
}

/**
 * Two hooks are called inside the markup. They must stay free of conditions there, so that their
 * order is the same at each render.
 */
function DroppedPinCard({ pin, car, onClose, onPlace, onRoute }: DroppedPinCardProps) {
  const { t } = useT();
  return (
    <CardBeside point={pin}>
      <HudCard
        icon="place"
        tone={useAccentTone()}
        title={t('droppedPin')}
        lines={<CardLine>{useWhereIs(car)(pin)}</CardLine>}
        onClose={onClose}
      >
        <CardActions gap={10}>
          <PillButton icon="location_on" label={t('placeMeHere')} onPress={onPlace} />
          <PillButton icon="alt_route" label={t('routeHere')} onPress={onRoute} primary />
        </CardActions>
      </HudCard>
    </CardBeside>
  );
}

interface SearchPictureProps {
  car: Point;
  picked?: TownPlace;
  /**
   * Only marks the place and opens its card; nothing is planned until onRoute. Picking the other
   * place replaces the first.
   */
  onPick(place: TownPlace): void;
  onRoute(place: TownPlace): void;
}

/** The search screen, with two places to pick and nothing to type. */
function SearchPicture({ car, picked, onPick, onRoute }: SearchPictureProps) {
  const { t } = useT();
  const { sheetBg, groupBg, text2, accentA, accent } = usePalette();
  // Measured from the car as it now stands, so after placing it by hand the card tells the
  // distance from the new spot.
  const distance = useWhereIs(car);
  return (
    <View style={[styles.search, { backgroundColor: sheetBg }]}>
      <View style={[styles.field, { backgroundColor: groupBg }]}>
        <Icon name="search" size={20} color={text2} />
        <T size={14} color={text2} fit>
          {t('searchPlaces')}
        </T>
      </View>
      <View>
        {PLACES.map(place => (
          <PressableFeedback
            key={place.name}
            role="button"
            onPress={() => onPick(place)}
            style={styles.place}
          >
            <View style={[styles.placeIcon, { backgroundColor: accentA }]}>
              <Icon name={place.icon} size={18} color={accent} />
            </View>
            <T w="medium">{t(place.name)}</T>
          </PressableFeedback>
        ))}
      </View>
      <ScreenNote>{t('routeSearchMore')}</ScreenNote>
      {picked ? (
        <Appear from="bottom" style={overMap.bottom}>
          <HudCard
            icon={picked.icon}
            tone={{ a: accentA, c: accent }}
            title={t(picked.name)}
            lines={<CardLine>{distance(picked.at)}</CardLine>}
          >
            <CardActions>
              <CardButton label={t('startGuidance')} onPress={() => onRoute(picked)} wide primary />
            </CardActions>
          </HudCard>
        </Appear>
      ) : null}
    </View>
  );
}

/**
 * The search covers the whole map with its own background, and its card is positioned within it.
 * The radius of 18 is half of 36, which makes the icon's backdrop a circle.
 */
const styles = StyleSheet.create({
  search: { ...StyleSheet.absoluteFill, gap: 12, padding: 14 },
  field: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 10,
    height: 48,
    paddingHorizontal: 14,
    borderRadius: Radius.pill,
  },
  place: { flexDirection: 'row', alignItems: 'center', gap: 12, minHeight: 56 },
  placeIcon: { width: 36, height: 36, borderRadius: 18, alignItems: 'center', justifyContent: 'center' },
});
