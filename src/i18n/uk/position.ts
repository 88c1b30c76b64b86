/*
 * Tells the driver in Ukrainian how far GPS can be trusted, where the shown position comes from,
 * and how to put the car on the map by hand. It is plain data without logic: a text is found by
 * its key, and words in braces stand for values to be filled in. The English texts are imported as
 * a type alone, so they serve the compile-time check and are not loaded at run time from here.
 * `ukrainianTexts` spreads this object into one flat set, so a key must not recur in another of
 * its modules.
 */
import type { positionEn } from '../en/position';
import type { Translation } from '../placeholders';

/**
 * Most states have two texts that must agree, a label in capitals and a sentence, as `untrusted`
 * and `sUntrusted`; `sUnsure` has no label and `adapterDisconnected` no sentence. {d} has no unit
 * beside it, so the value must bring its own. The age texts are worded to fit {age}: 5 in
 * `ageMinutes` gives "5 хв тому", which reads on in `manualChip`. In `ageHours`, {m} is what
 * remains after whole hours, so 65 minutes read "1 год 5 хв тому". The alerts describe what the
 * app does with GPS data, so they have to change along with that behaviour.
 */
export const positionUk = {
  // Status labels, in capitals
  gpsOk: 'GPS OK',
  untrusted: 'НЕНАДІЙНО',
  reacquiring: 'ВІДНОВЛЕННЯ',
  noFix: 'НЕМАЄ СИГНАЛУ',
  approxFix: 'ПРИБЛИЗНО',
  adapterDisconnected: 'НЕМАЄ АДАПТЕРА',

  // Status sentences and sources
  sOk: 'Позиція надійна',
  sUntrusted: 'Схоже на підміну GPS',
  sReacq: 'GPS повернувся',
  sNoFix: 'Немає сигналу GPS',
  sUnsure: 'Позиція неточна',
  sApprox: 'Приблизна позиція',
  srcGnss: 'GPS',
  srcDR: 'Датчики авто',
  srcPhone: 'Лише датчики телефона',
  srcVerify: 'Перевірка GPS',
  srcManual: 'Вказано на мапі',

  // Trust alerts, and where GPS claims the car is
  alertSpoof:
    'GPS перескочив туди, куди авто не могло доїхати. Застосунок відкидає ці дані й розраховує позицію за рухом авто.',
  alertNoFix: 'Супутників не видно. Застосунок розраховує позицію за рухом авто.',
  alertApprox:
    'Супутників немає, є лише позиція за Wi-Fi або мобільною мережею. Вона допоможе зорієнтуватися, але не годиться для навігації.',
  alertReacq: 'Супутники повернулися. Перш ніж знову їм довіряти, застосунок звіряє їх із рухом авто.',
  alertPhoneOnly: 'Без OBD-адаптера точність швидко падає.',
  ghostClaim: 'GPS показує вас за {d} на {dir}',
  showGhost: 'Показати, де ви за даними GPS',
  backToMe: 'Повернутися до моєї позиції',

  // Camera modes of the map
  follow: 'Стежити за авто',
  followHeading: 'За напрямком руху',
  free: 'Вільна мапа',
  tapToFollow: 'натисніть, щоб стежити за авто',

  // Is the car where the dot is
  poseQuestion: 'Авто там, де точка?',
  poseQuestionWhy:
    'Точка показує місце паркування. За даними Wi-Fi, авто за {d} звідси, але без GPS цей сигнал може бути неточним.',
  poseQuestionWhyGps:
    'Точка показує місце паркування, а за даними GPS авто за {d} звідси. Доки це не з’ясовано, маршрут не веде.',
  onTheWayTitle: 'Застосунок запустився вже в дорозі',
  onTheWayBody:
    'Система запустила застосунок, коли ви вже рушили, тому збережене місце паркування застаріло. Шукаємо авто за GPS. Якщо сигналу немає, зупиніться і вкажіть свою позицію на мапі.',
  poseYes: 'Так, тут',
  poseNo: 'Ні',

  // Placing the car by hand, and ages
  placeOffer: 'Вказати позицію на мапі',
  placeByAddress: 'Знайти себе за адресою',
  locateTitle: 'Де ви?',
  locateNote:
    'Введіть вулицю й номер будинку або назву населеного пункту. Потім рухайте мапу, щоб поставити позначку туди, де стоїть авто.',
  locateOnMap: 'Вибрати на мапі',
  placeMeHere: 'Я тут',
  placeTitle: 'Де авто?',
  placeHint: 'Рухайте мапу, доки позначка не стане на авто.',
  placeHere: 'Тут',
  placeHeadingTitle: 'Куди дивиться капот?',
  placeHeadingHint: 'Натисніть на мапі туди, куди дивиться капот.',
  placeHeadingConfirm: 'Стрілка показує туди, куди дивиться капот? Натисніть ще раз, щоб повернути її.',
  placeConfirm: 'Підтвердити',
  placeCancel: 'Скасувати',
  manualChip: 'Позицію вказано вручну · {age}',
  manualForget: 'Забути позицію, вказану на мапі',
  manualQuestion: 'Ви досі тут?',
  manualQuestionWhy: 'Ви вказали позицію на мапі {age}. Без GPS застосунок не знає, чи ви перемістилися.',
  manualYes: 'Так, досі тут',
  ageJustNow: 'щойно',
  ageMinutes: '{m} хв тому',
  ageHours: '{h} год {m} хв тому',
  sinceTrusted: 'Остання надійна позиція GPS — {age}',
  sinceTrustedBack: 'Остання надійна позиція GPS — {age}, за {d} звідси',
} as const satisfies Translation<typeof positionEn>;
