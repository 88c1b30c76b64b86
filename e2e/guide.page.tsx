// The guide with the app's services. A plain text stands for the map below it.
import { type ComponentType, useEffect, useState } from 'react';
import { Text } from 'react-native';
import { GuideScreen } from '../src/components/guide/GuideScreen';
import { LessonScreen } from '../src/components/guide/LessonScreen';
import { onTourRequest, takeTourRequest } from '../src/components/guide/lessonProgress';
import { PositionProvider } from '../src/providers/position';
import '../src/services/runtime/launch';
import { setVoiceNote } from '../src/services/voice/voice';
import { showScreens } from './show';

function MapPicture() {
  const [shown, setShown] = useState('Map');
  useEffect(() => onTourRequest(() => setShown(takeTourRequest() ? 'Tour' : 'Map')), []);
  return <Text>{shown}</Text>;
}

const positioned = (Screen: ComponentType) => () => (
  <PositionProvider>
    <Screen />
  </PositionProvider>
);

const players: HTMLAudioElement[] = [];
const PlainAudio = Audio;
globalThis.Audio = class extends PlainAudio {
  constructor() {
    super();
    players.push(this);
  }
};

const said: string[] = [];
setVoiceNote(text => said.push(text));
const guidePage = { said, isSpeaking: () => players.some(player => !player.paused) };

declare global {
  var voiceHeard: typeof guidePage;
}

globalThis.voiceHeard = guidePage;
showScreens({
  index: MapPicture,
  'guide/index': GuideScreen,
  'guide/lesson': positioned(LessonScreen),
});
