import { useContext, useEffect, useRef, useState } from 'react';
import { View } from 'react-native';
import { Segmented, type SegmentedProps } from '../../../theme/buttons';
import { NextTabContext } from './lessonPage';

/** The tabs of a lesson. Its screen's main button leads through those that weren't seen. */
export function LessonTabs<Value extends string>({ value, options, onChange }: SegmentedProps<Value>) {
  const offerNext = useContext(NextTabContext);
  const [seen, setSeen] = useState<readonly Value[]>([value]);
  // The lessons lay their tabs straight into the page's column, so this is the place on the page.
  const [y, setY] = useState(0);
  const choose = (chosen: Value) => {
    setSeen([...seen, chosen]);
    onChange(chosen);
  };

  const next = options.find(option => !seen.includes(option.value));
  const showNext = useRef(() => {});
  showNext.current = () => next && choose(next.value);
  const label = next?.label;
  useEffect(() => {
    offerNext(label === undefined ? null : { label, y, show: () => showNext.current() });
  }, [offerNext, label, y]);
  useEffect(() => () => offerNext(null), [offerNext]);

  return (
    <View onLayout={({ nativeEvent }) => setY(nativeEvent.layout.y)}>
      <Segmented value={value} options={options} onChange={choose} />
    </View>
  );
}
