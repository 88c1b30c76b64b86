import { fold } from './fold';

/**
 * What drivers call places of a kind, by OpenStreetMap key and value, whatever the single ones are called. The first
 * name, in Ukrainian, and the second, in English, are also the titles of places without a name.
 */
const KIND_NAMES: Record<string, string> = {
  'amenity=fuel': 'АЗС, Fuel, заправка, автозаправка, бензин, gas station, petrol station, petrol',
  'amenity=charging_station': 'Зарядна станція, Charging, зарядка, електрозарядка, charging station, charger',
  'amenity=parking': 'Стоянка, Parking, автостоянка, парковка, паркінг, car park',
  'amenity=car_wash': 'Автомийка, Car wash, мийка, автомойка, мойка',
  'shop=car_repair': 'Автосервіс, Car service, СТО, автомайстерня, автомастерская, car repair',
  'shop=tyres': 'Шиномонтаж, Tyres, шини, шины, tires',
  'amenity=pharmacy': 'Аптека, Pharmacy, drugstore',
  'amenity=hospital': 'Лікарня, Hospital, больница',
  'amenity=clinic': 'Поліклініка, Clinic, поликлиника, лікарня, больница, hospital',
  'amenity=cafe': "Кафе, Café, кава, кав'ярня, кофе, кофейня, coffee",
  'amenity=restaurant': 'Ресторан, Restaurant',
  'amenity=fast_food': 'Фастфуд, Fast food',
  'shop=supermarket': 'Супермаркет, Supermarket, магазин, продукти, продукты, shop',
  'shop=convenience': 'Магазин, Shop, продукти, продукты',
  'shop=mall': 'Торговий центр, Mall, ТЦ, ТРЦ, торговый центр, shopping centre',
  'amenity=bank': 'Банк, Bank',
  'amenity=atm': 'Банкомат, ATM',
  'tourism=hotel': 'Готель, Hotel, гостиница, отель',
  'tourism=motel': 'Мотель, Motel, готель, гостиница, hotel',
  'amenity=police': 'Поліція, Police, полиция',
  'amenity=post_office': 'Пошта, Post office, почта',
  'railway=station':
    'Вокзал, Railway station, залізничний вокзал, ЖД вокзал, железнодорожный вокзал, train station',
  'station=subway': 'Метро, Subway station, станція метро, станция метро',
  'amenity=bus_station': 'Автовокзал, Bus station, автостанція, автостанция',
  'aeroway=aerodrome': 'Аеропорт, Airport, аэропорт',
  'amenity=toilets': 'Туалет, Toilets, WC',
  'bunker_type=bomb_shelter': 'Укриття, Bomb shelter, бомбосховище, укрытие, бомбоубежище, shelter',
};

const FOLDED = new Map(
  Object.entries(KIND_NAMES).map(([tag, names]) => [tag, new Set(names.split(', ').map(folded))]),
);

/** The names of a kind, the Ukrainian and the English title first; none of a kind that nobody looks for as such. */
export function kindNames(tag: string): string[] {
  return KIND_NAMES[tag]?.split(', ') ?? [];
}

/** Whether folded words ask for just any place of a kind. */
export function asksForKind(tag: string, words: string[]): boolean {
  return FOLDED.get(tag)?.has(words.join(' ')) ?? false;
}

function folded(name: string): string {
  return fold(name).join(' ');
}
