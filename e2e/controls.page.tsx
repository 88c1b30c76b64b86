// The platform layer's own controls and dialogs.
import { Pressable, Text, View } from 'react-native';
import { type CarWindow, openCarWindow } from '../src/platform/carWindow';
import { ActionView, FitGroup, FitText, LevelInput, pressPoint } from '../src/platform/controls';
import { showAlert } from '../src/platform/dialogs';
import { useInsets, useWindow } from '../src/platform/display';
import { hasVoice, speak } from '../src/platform/sound';
import { registerComponent, type ShownComponent, showComponent } from '../src/platform/tasks';
import { show } from './show';

const TURN = 'Поворот';
const STREET = 'Академіка Глушка проспект';

/** Text that is a fraction of a point too wide is cut as well. */
const WIDTHS = Array.from({ length: 20 }, (_, step) => 250 + step * 2.55);

const told: unknown[] = [];
const tell = (name: string) => (detail?: unknown) => {
  told.push(detail === undefined ? name : [name, detail]);
};

function Page() {
  return (
    <View style={{ width: 300, gap: 20 }}>
      {WIDTHS.map(width => (
        <View key={width} style={{ width }}>
          <FitText style={{ fontSize: 30 }}>{STREET}</FitText>
        </View>
      ))}
      <View style={{ width: 60 }}>
        <FitText lines={2} style={{ fontSize: 20 }}>
          {TURN}
        </FitText>
      </View>
      <Pressable
        role="button"
        aria-label="Place"
        style={{ width: 100, height: 60, transform: [{ scale: 0.5 }] }}
        onPress={event => tell('point')(pressPoint(event))}
        onLongPress={event => tell('long')(pressPoint(event))}
      >
        <Text style={{ margin: 20 }}>Inside</Text>
      </Pressable>
      <View style={{ flexDirection: 'row' }}>
        <FitGroup>
          {['Світла', 'Темна', 'Як у системі телефона'].map(label => (
            <View key={label} style={{ width: 100 }}>
              <FitText>{label}</FitText>
            </View>
          ))}
        </FitGroup>
      </View>
      <LevelInput
        value={5}
        min={0}
        max={10}
        stops={9}
        onChange={tell('change')}
        onRelease={tell('release')}
      />
      <ActionView
        tabIndex={0}
        aria-label="Stop"
        actions={[
          { name: 'up', label: 'Move up' },
          { name: 'down', label: 'Move down' },
        ]}
        onAction={tell('action')}
      />
    </View>
  );
}

function CarStreet({ width }: { width: number }) {
  const size = useWindow();
  const { bottom } = useInsets();
  return (
    <View style={{ width }}>
      <View style={{ flexDirection: 'row' }}>
        <FitText style={{ fontSize: 30 }}>{STREET}</FitText>
      </View>
      <Text>{`${size.width} × ${size.height}, ${bottom}`}</Text>
    </View>
  );
}
registerComponent('Street', CarStreet);

/** Draws the street in a window as for the car's screen. */
function openCar(width: number): ShownComponent & { car: CarWindow } {
  const car = openCarWindow!({ title: 'Car', width: 600, height: 400 });
  const shown = showComponent('Street', car.host, { width });
  car.onClosed(() => {
    tell('closed')();
    shown.remove();
  });
  return { ...shown, car };
}

function say(text: string, language: 'uk-UA' | 'en-US') {
  const [onDone, onStopped, onError] = ['done', 'stopped', 'error'].map(tell);
  speak(text, { language, volume: 1, onDone: () => onDone(), onStopped: () => onStopped(), onError });
}

const page = { told, tell, showAlert, openCar, say, hasVoice };

declare global {
  var parts: typeof page;
}

globalThis.parts = page;
show(<Page />);
