import { View } from 'react-native';
import { SymbolIcon } from '../platform/icon';

/** Material Symbols names. */
export type IconName = (typeof ICON_NAMES)[number];

export const ICON_NAMES = [
  'satellite_alt',
  'gpp_maybe',
  'sync',
  'gps_off',
  'directions_car',
  'alt_route',
  'more_horiz',
  'my_location',
  'navigation',
  'location_searching',
  'search',
  'chevron_right',
  'bluetooth',
  'download',
  'map',
  'tune',
  'monitoring',
  'settings',
  'lock',
  'check_circle',
  'radio_button_checked',
  'radio_button_unchecked',
  'close',
  'delete',
  'arrow_back',
  'location_off',
  'location_on',
  'straight',
  'turn_right',
  'turn_left',
  'turn_slight_right',
  'turn_slight_left',
  'turn_sharp_right',
  'turn_sharp_left',
  'fork_right',
  'fork_left',
  'u_turn_left',
  'roundabout_left',
  'flag',
  'place',
  'home',
  'work',
  'star',
  'star_border',
  'history',
  'volume_up',
  'volume_off',
  'airplay',
  'menu_book',
  'phone_iphone',
  'play_arrow',
  'pause',
  'check',
  'system_update',
  'install_mobile',
  'refresh',
  'open_in_new',
  'ios_share',
  'speed_camera',
  'local_gas_station',
  'ev_station',
  'local_cafe',
  'restaurant',
  'local_pharmacy',
  'local_parking',
  'add',
  'drag_handle',
  'undo',
] as const;

export function Icon({ name, size = 24, color }: { name: IconName; size?: number; color: string }) {
  // The view keeps its size in a tight row, where a bare drawing would shrink.
  return (
    <View style={{ width: size, height: size }}>
      <SymbolIcon name={name} size={size} color={color} />
    </View>
  );
}
