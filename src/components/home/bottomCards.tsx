import type { ComponentType } from 'react';
import { usePosition } from '../../providers/position';
import { useHeldRoute, useRoute } from '../../providers/route';
import { useNews, useRuntime } from '../../providers/runtime';
import { addStopWithUndo, offerRouteUndo } from '../../services/navigation/tripUndo';
import type { ShownPosition } from '../../services/position/shownPosition';
import { Appear } from '../guide/Appear';
import { HeldRouteCard } from '../hud/HeldRouteCard';
import { PinCard } from '../hud/PinCard';
import { AtStopCard, PassedStopCard } from '../hud/StopCards';
import type { BottomCard, HomeCards } from './homeCards';
import { LessonsInvite, TourInvite } from './Invites';
import type { HomeControls } from './useHome';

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

const isSameFirstStep = (a: ShownPosition | null, b: ShownPosition | null) =>
  a?.trust === b?.trust && a?.manual?.confirmedAt === b?.manual?.confirmedAt;

function AtStop() {
  const { position } = useRuntime();
  const { route, stopRoute } = useRoute();
  return (
    route && <AtStopCard route={route} nowMs={position.getSnapshot()?.timestamp ?? 0} onEnd={stopRoute} />
  );
}

function PassedStop() {
  const { route } = useRoute();
  return route && <PassedStopCard route={route} />;
}

function Pin({ home: { pin, setPin, placing } }: CardProps) {
  const { routes } = useRuntime();
  const { route, startRoute } = useRoute();
  const position = usePosition();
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
        offerRouteUndo(routes, route, name ?? null);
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
