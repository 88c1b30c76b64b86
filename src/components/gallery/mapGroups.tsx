/*
 * Shows two parts of the map screen in fixed states: the cards for placing the car by hand, and
 * the controls with the invites and the cards for a missing position. The states are given as
 * literal props, apart from the manual position, which comes from the dated samples. The callbacks
 * passed here are the empty handler, so a tap takes no card on to its next step.
 */
import { StyleSheet, View } from 'react-native';
import { LessonsInvite, TourInvite } from '../home/Invites';
import { BottomBar } from '../hud/BottomBar';
import { CameraButton } from '../hud/CameraButton';
import { NoFixCard, PermissionCard } from '../hud/MissingPosition';
import { ManualQuestionCard, PlacingCard, PoseQuestionCard } from '../hud/PlacingCards';
import { Group, type GroupProps, Item, nothing } from './GalleryKit';

export function Placing({ samples }: GroupProps) {
  // Shared by the three placing cards, which therefore differ only in step and hasHeading. The
  // manual sample has asking set to false, so the question card gets a copy with true; changing
  // the shared object instead would also alter the manual chips drawn from it in another group.
  const steps = { onCancel: nothing, onNext: nothing };
  return (
    <Group caption={['Putting the car on the map', 'Позиція авто на мапі']}>
      <Item caption={['placing: where', 'укажіть позицію']}>
        <PlacingCard step="position" hasHeading={false} {...steps} />
      </Item>
      <Item
        caption={['placing: which way, before and after the tap', 'укажіть напрямок: до й після натискання']}
      >
        <PlacingCard step="heading" hasHeading={false} {...steps} />
        <PlacingCard step="heading" hasHeading {...steps} />
      </Item>
      <Item caption={['is the car where the dot is?', 'авто там, де точка?']}>
        <PoseQuestionCard distanceM={420} onAnswer={nothing} />
      </Item>
      <Item caption={['still where you put it?', 'авто досі там, де ви вказали?']}>
        <ManualQuestionCard manual={{ ...samples.manual, asking: true }} onAnswer={nothing} />
      </Item>
    </Group>
  );
}

/** The lower half of the map screen, and what stands in its middle while there is no position. */
export function MapControls() {
  // Nothing here depends on the time, so the component takes no samples. The camera buttons have a
  // row of their own because the stage stacks its children in a column, React Native's default.
  return (
    <Group caption={['Map, bottom and centre', 'Мапа: нижня й центральна частини']}>
      <Item caption={['tour invite', 'запрошення до огляду']}>
        <TourInvite onStart={nothing} onDismiss={nothing} />
      </Item>
      <Item caption={['lessons invite', 'запрошення до уроків']}>
        <LessonsInvite onStart={nothing} onDismiss={nothing} />
      </Item>
      <Item caption={['camera button: follow, heading-up, free', 'режим мапи: за авто, за курсом, вільний']}>
        <View style={styles.buttons}>
          <CameraButton mode="follow" onPress={nothing} />
          <CameraButton mode="follow-heading" onPress={nothing} />
          <CameraButton mode="free" onPress={nothing} />
        </View>
      </Item>
      <Item caption={['bottom bar, parked / driving', 'нижня панель, стоянка / поїздка']}>
        <BottomBar recording={false} />
        <BottomBar recording />
      </Item>
      <Item
        caption={['location denied / no fix yet', 'немає доступу до геопозиції / позицію ще не визначено']}
      >
        <PermissionCard />
        <NoFixCard onPlace={nothing} />
      </Item>
    </Group>
  );
}

const styles = StyleSheet.create({
  buttons: { flexDirection: 'row', gap: 10 },
});
