import { StyleSheet, TextInput } from 'react-native';
import type {
  CarHeadUnitProps,
  CarLabels,
  CarPlaceItem,
  CarRouteRecord,
} from '../platform/modules/carScreen';
import type { IconName } from '../platform/symbolIcon';
import { usePalette } from '../theme/palette';
import { T } from '../theme/text';
import { Font, Radius } from '../theme/tokens';
import { ListPanel, ListRow, TextSize, TOUCH } from './carParts';

interface ListProps {
  labels: CarLabels;
  act: CarHeadUnitProps['act'];
  /** Back to the map. */
  onDone(): void;
}

const PLACE_ICON: Record<CarPlaceItem['kind'], IconName> = {
  home: 'home',
  work: 'work',
  favorite: 'star',
  recent: 'history',
  result: 'place',
};

export function PlacesList({ places, labels, act, onDone }: ListProps & { places: CarPlaceItem[] }) {
  const isRecent = ({ kind }: CarPlaceItem) => kind === 'recent';
  const groups = [
    { title: labels.saved, items: places.filter(place => !isRecent(place)) },
    { title: labels.recent, items: places.filter(isRecent) },
  ];
  return (
    <ListPanel head={<Title text={labels.destinations} />} close={labels.close} onClose={onDone}>
      {places.length === 0 ? <Remark text={labels.noDestinations} /> : null}
      {groups.map(({ title, items }) =>
        items.length > 0 ? [<Remark key={title} text={title} />, placeRows(items, act, onDone)] : null,
      )}
    </ListPanel>
  );
}

export function SearchList({
  query,
  search,
  labels,
  act,
  onDone,
}: ListProps & Pick<CarHeadUnitProps['shown'], 'query' | 'search'>) {
  const { text, text2, surface } = usePalette();
  const { results = [] } = search ?? {};
  const field = (
    <TextInput
      key={query}
      autoFocus
      defaultValue={query}
      placeholder={labels.searchHint}
      placeholderTextColor={text2}
      aria-label={labels.searchHint}
      autoCorrect={false}
      onChangeText={typed => act({ action: 'search', text: typed })}
      style={[styles.field, { color: text, backgroundColor: surface }]}
    />
  );
  return (
    <ListPanel head={field} close={labels.close} onClose={onDone}>
      {search?.query.trim() && results.length === 0 ? <Remark text={labels.noResults} /> : null}
      {placeRows(results, act, onDone)}
    </ListPanel>
  );
}

export function RoutesList({ route, labels, act, onDone }: ListProps & { route: CarRouteRecord }) {
  return (
    <ListPanel head={<Title text={labels.routes} />} close={labels.close} onClose={onDone}>
      <ListRow icon="check" title={route.title || labels.thisRoute} detail={route.detail} onPress={onDone} />
      {route.alternatives.map(({ index, title, detail }) => (
        <ListRow
          key={index}
          icon="alt_route"
          title={title}
          detail={detail}
          onPress={() => {
            act({ action: 'choose-alternative', index });
            onDone();
          }}
        />
      ))}
    </ListPanel>
  );
}

function placeRows(places: CarPlaceItem[], act: ListProps['act'], onDone: () => void) {
  return places.map(({ id, kind, title, detail }) => (
    <ListRow
      key={`${kind} ${id}`}
      icon={PLACE_ICON[kind]}
      title={title}
      detail={detail}
      onPress={() => {
        act({ action: 'go', id });
        onDone();
      }}
    />
  ));
}

function Title({ text }: { text: string }) {
  return (
    <T w="semibold" size={TextSize.title} fit>
      {text}
    </T>
  );
}

function Remark({ text }: { text: string }) {
  const { text2 } = usePalette();
  return (
    <T size={TextSize.small} color={text2}>
      {text}
    </T>
  );
}

const styles = StyleSheet.create({
  field: {
    height: TOUCH,
    width: '100%',
    paddingHorizontal: 16,
    borderRadius: Radius.r,
    fontFamily: Font.regular,
    fontSize: TextSize.text,
  },
});
