import type { ComponentType } from 'react';
import { useT } from '../../i18n/provider';
import { sameBy, useNews, useRuntime } from '../../providers/runtime';
import { useHeldRoute, useRouteActions } from '../../providers/useRoute';
import { addStopWithUndo, offerRouteUndo } from '../../services/navigation/tripUndo';
import type { ShownPosition } from '../../services/position/shownPosition';
import type { RouteSnapshot } from '../../services/routing/routeSnapshot';
import { HeldRouteCard } from '../hud/HeldRouteCard';
import { PinCard, whereIs } from '../hud/PinCard';
import { AtStopCard, PassedStopCard, wayToNextTarget } from '../hud/StopCards';
import { Appear } from '../overlay/Appear';
import type { BottomCard, HomeCards } from './homeCards';
import { LessonsInvite, TourInvite } from './Invites';
import type { HomeControls } from './useHome';
import { useShownRoute } from './useShownRoute';

interface CardProps {
  home: HomeControls;
}

/** Like the top cards, each reads its own values. */
export function BottomCards({ cards, home }: { cards: HomeCards; home: HomeControls }) {
  return cards.bottom.map(name => {
    const Card = CARDS[name];
    return (
      <Appear key={name} from="bottom">
        <Card home={home} />
      </Appear>
    );
  });
}

const CARDS: Record<BottomCard, ComponentType<CardProps>> = {
  heldRoute: HeldRoute,
  atStop: AtStop,
  passedStop: PassedStop,
  pin: Pin,
  tourInvite: InviteToTour,
  lessonsInvite: InviteToLessons,
};

function HeldRoute({ home: { placing } }: CardProps) {
  const { cancel, confirm } = useHeldRoute();
  const position = useNews(useRuntime().position, isSameFirstStep);
  return (
    <HeldRouteCard
      manual={position?.manual}
      trusted={position?.trust === 'TRUSTED'}
      mayPlace
      onPlace={() => placing.start()}
      onCancel={cancel}
      onConfirm={confirm}
    />
  );
}

const isSameFirstStep = sameBy((position: ShownPosition | null) => [
  position?.trust,
  position?.manual?.confirmedAt,
]);

function AtStop() {
  const words = useT();
  const route = useShownRoute((route, nowMs) => [
    route.stops,
    route.destination,
    wayToNextTarget(route, nowMs, words),
  ]);
  const { stopRoute } = useRouteActions();
  return route && <AtStopCard route={route} onEnd={stopRoute} />;
}

function PassedStop() {
  const route = useNews(useRuntime().routes, isSamePassed);
  return route && <PassedStopCard route={route} />;
}

const isSamePassed = sameBy((route: RouteSnapshot | null) => [
  route?.passedStop,
  route?.stops,
  route?.destination,
]);

function Pin({ home: { pin, setPin, placing } }: CardProps) {
  const { routes, position: dot } = useRuntime();
  const { language } = useT();
  const { startRoute } = useRouteActions();
  const route = useNews(routes, isSameRoom);
  const isSamePlace = sameBy((car: ShownPosition | null) => [pin && whereIs(pin, car, language)]);
  const position = useNews(dot, isSamePlace);
  if (!pin) return null;
  const { lat, lon } = pin;
  const hasRoom = route?.status === 'active' && route.stops.length < routes.maxStops;
  return (
    <PinCard
      pin={pin}
      position={position}
      onClose={() => setPin(null)}
      onPlace={() => placing.start(pin)}
      onRoute={name => {
        offerRouteUndo(routes, routes.getSnapshot(), name ?? null);
        startRoute({ lat, lon, name });
        setPin(null);
      }}
      onStop={
        hasRoom
          ? name => {
              if (addStopWithUndo(routes, { lat, lon, name })) setPin(null);
            }
          : undefined
      }
    />
  );
}

const isSameRoom = sameBy((route: RouteSnapshot | null) => [route?.status, route?.stops.length]);

function InviteToTour({ home: { tour } }: CardProps) {
  return <TourInvite onStart={() => tour.answerInvite(true)} onDismiss={() => tour.answerInvite(false)} />;
}

function InviteToLessons({ home: { tour } }: CardProps) {
  return (
    <LessonsInvite
      afterTour={tour.isFinished}
      onStart={() => tour.answerLessonsInvite(true)}
      onDismiss={() => tour.answerLessonsInvite(false)}
    />
  );
}
