/** Names of seas and oceans. Those that are `near` only show when the map is zoomed in on them. */
export const SEAS: { name: string; name_uk: string; near: 0 | 1; at: [lon: number, lat: number] }[] = [
  { name: 'Black Sea', name_uk: 'Чорне море', near: 0, at: [33.5, 43.3] },
  { name: 'Mediterranean Sea', name_uk: 'Середземне море', near: 0, at: [18.5, 34.8] },
  { name: 'Caspian Sea', name_uk: 'Каспійське море', near: 0, at: [50.6, 42.2] },
  { name: 'North Sea', name_uk: 'Північне море', near: 0, at: [3.2, 56.2] },
  { name: 'Atlantic Ocean', name_uk: 'Атлантичний океан', near: 0, at: [-38, 28] },
  { name: 'Pacific Ocean', name_uk: 'Тихий океан', near: 0, at: [-150, 10] },
  { name: 'Indian Ocean', name_uk: 'Індійський океан', near: 0, at: [78, -22] },
  { name: 'Arctic Ocean', name_uk: 'Північний Льодовитий океан', near: 0, at: [0, 82] },
  { name: 'Sea of Azov', name_uk: 'Азовське море', near: 1, at: [36.7, 46.1] },
  { name: 'Sea of Marmara', name_uk: 'Мармурове море', near: 1, at: [28.2, 40.7] },
  { name: 'Aegean Sea', name_uk: 'Егейське море', near: 1, at: [25.1, 38.6] },
  { name: 'Adriatic Sea', name_uk: 'Адріатичне море', near: 1, at: [15.6, 43] },
  { name: 'Baltic Sea', name_uk: 'Балтійське море', near: 1, at: [19.2, 56.6] },
];
