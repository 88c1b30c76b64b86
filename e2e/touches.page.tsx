// Buttons that stand, come and scroll.
import { useState } from 'react';
import { Pressable, ScrollView, Text } from 'react-native';
import { show } from './show';

const ROWS = Array.from({ length: 60 }, (_, row) => `Row ${row}`);

const told: string[] = [];

function Button({ name, onPress }: { name: string; onPress?(): void }) {
  const press = () => {
    told.push(name);
    onPress?.();
  };
  return (
    <Pressable role="button" onPress={press} style={{ height: 48 }}>
      <Text>{name}</Text>
    </Pressable>
  );
}

function Page() {
  const [isShown, setShown] = useState(false);
  return (
    <>
      <Button name="One" />
      <Button name="Two" />
      <Button name="Show" onPress={() => setShown(true)} />
      {isShown ? <Button name="New" /> : null}
      <ScrollView testID="list" style={{ maxHeight: 500 }}>
        {ROWS.map(name => (
          <Button key={name} name={name} />
        ))}
      </ScrollView>
    </>
  );
}

declare global {
  var pressed: string[];
}

globalThis.pressed = told;
show(<Page />);
