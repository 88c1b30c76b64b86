import { expect, it } from 'vitest';
import { addressQueries, geoSearchText, parseGeoUri, redirectSystemPath } from './geoUri';

const POINT = '50.450100, 30.523400';

it.each([
  ['geo:50.4501,30.5234', POINT, null],
  ['geo:50.4501,30.5234,120;u=35', POINT, null],
  ['geo:0,0?q=Khreshchatyk+22,+Kyiv', 'Khreshchatyk 22, Kyiv', 'Khreshchatyk 22, Kyiv'],
  ['geo:0,0?q=50.4501,30.5234(Office)', POINT, 'Office'],
  ['GEO:50.4501,30.5234?q=Shop', POINT, 'Shop'],
  ['geo:0,0?ll=50.4501,30.5234', POINT, null],
  [
    'geo:0,0?q=%D0%9E%D0%B4%D0%B5%D1%81%D0%B0%2',
    '%D0%9E%D0%B4%D0%B5%D1%81%D0%B0%2',
    '%D0%9E%D0%B4%D0%B5%D1%81%D0%B0%2',
  ],
  ['google.navigation:q=Khreshchatyk+22+Kyiv&mode=d', 'Khreshchatyk 22 Kyiv', 'Khreshchatyk 22 Kyiv'],
  ['google.navigation:ll=50.4501,30.5234', POINT, null],
  ['maps:?q=Kyiv', 'Kyiv', 'Kyiv'],
  ['maps://?daddr=50.4501,30.5234', POINT, null],
  [
    'https://maps.apple.com/place?address=Khreshchatyk%2022,%20Kyiv&ll=50.4501,30.5234#x',
    POINT,
    'Khreshchatyk 22, Kyiv',
  ],
  ['maps:?daddr=Kyiv&name=Dad', 'Kyiv', 'Kyiv'],
  ['maps:?q=50.4501,30.5234&query=Bar', POINT, 'Bar'],
])('%s leads to %s', (link, text, query) => {
  expect(geoSearchText(link)).toBe(text);
  expect(parseGeoUri(link)!.query).toBe(query);
});

it.each([
  'geo:0,0',
  'geo:50.45, 30.52',
  'geo:91,30',
  'geo:0,0?q=,',
  'https://maps.apple.com/a/b?q=x',
  'https://maps.apple.com.example/?q=x',
  'Khreshchatyk 22',
])('%s leads nowhere', text => {
  expect(geoSearchText(text)).toBeNull();
});

it.each([
  ['Khreshchatyk, 22, Kyiv, Kyiv Oblast, 01001, Ukraine', ['Khreshchatyk, 22, Kyiv', 'Khreshchatyk, Kyiv']],
  [
    'Cafe Lviv, Khreshchatyk, 22, Kyiv',
    ['Cafe Lviv, Khreshchatyk, 22, Kyiv', 'Khreshchatyk, 22, Kyiv', 'Cafe Lviv'],
  ],
  ['Хрещатик, 22А, Київ, Шевченківський район', ['Хрещатик, 22А, Київ', 'Хрещатик, Київ']],
  ['Main st, 22/1, UA 01001', ['Main st, 22/1', 'Main st']],
  ['Ukraine', ['Ukraine']],
  [' , Kyiv,, ', ['Kyiv']],
])('the address "%s" is searched as %j', (address, queries) => {
  expect(addressQueries(address)).toEqual(queries);
});

it('opens links of other apps in the search and leaves the app its own paths', () => {
  const open = (path: string) => redirectSystemPath({ path });
  expect(open('geo:50.4501,30.5234')).toBe('/route?q=50.450100%2C%2030.523400');
  expect(open('geo:0,0')).toBe('/route');
  expect(open('geo:0,0?q=\ud83d')).toBe('geo:0,0?q=\ud83d');
  expect(open('/place?place=geo:1,1')).toBe('/place?place=geo:1,1');
});
