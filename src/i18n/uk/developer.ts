/*
 * Holds the Ukrainian words for the developer tools: the terminal, the settings, the car window
 * and the simulated GPS outage. The English area is imported only as a type, so it sets the keys
 * and placeholders required here without being loaded at run time. A key added to the English
 * texts therefore stops this table from compiling until it is translated.
 */
import type { developerEn } from '../en/developer';
import type { Translation } from '../placeholders';

/**
 * `satisfies` demands a text for each English key with the English placeholders in it, in whatever
 * order the sentence needs: where the English has {e} and {m}, both must appear here. `as const`
 * keeps the literal texts, without which the opposite check in strings.ts, for placeholders that
 * English lacks, would have nothing to read. Placeholder names stay in Latin letters, since `fill`
 * matches only a to z.
 */
export const developerUk = {
  // Terminal and gallery
  elmTerminal: 'Термінал ELM',
  uiGallery: 'Галерея інтерфейсу',
  send: 'Надіслати',
  commandPlaceholder: 'AT-команда або запит OBD',
  clear: 'Очистити',
  canMonitorAll: 'Прослухати всі CAN ID протягом 3 с',
  canMonitorIds: 'Прослухати вказані CAN ID протягом 10 с',
  canIdsHint: 'Введіть у поле CAN ID (hex), наприклад 215 228',

  // Settings
  developerSettings: 'Налаштування розробника',
  showEmulators: 'Показувати емульовані адаптери',
  showParticles: 'Зіставлення з мапою (частинки)',
  outageButton: 'Кнопка вимкнення GPS на мапі',
  phoneOnlySetting: 'Навігація без адаптера (експериментально)',
  rpmPeriod: 'Період опитування обертів (двигун працює)',
  fwResetAsked: 'Скинути нагадування про прошивку адаптерів',
  fwResetAskedDone:
    'Нагадування про прошивку скинуто. Ви побачите їх, коли адаптери підключаться наступного разу.',
  simulateKill: 'Імітувати закриття застосунку системою',
  simulateKillBody:
    'Застосунок закриється так, ніби система зупинила його, щоб звільнити пам’ять. Це не те саме, що змахнути його зі списку відкритих. Під час поїздки він має невдовзі запуститися знову. Журнал поїздки покаже, що його запустило.',
  simulateKillGo: 'Закрити зараз',
  openCarScreen: 'Екран авто: {car}',
  carScreenBlocked: 'Браузер не відкрив вікно',
  carScreenBlockedBody: 'Дозвольте у браузері спливні вікна для цієї сторінки та спробуйте ще раз.',

  // The car's window
  carTestDrive: 'Тестова поїздка',
  carPlaceLink: 'Посилання на місце',
  carAskForPlace: 'Запитати',

  // Simulated outage and emulated drive
  cutGps: 'Вимкнути GPS',
  restoreGps: 'Повернути GPS',
  simOutage: 'Імітація втрати GPS',
  simOutageStats: '{t} · проїхано {d}',
  simOutageError: 'Відстань від точки до GPS: {e} (максимум {m})',
  simOutageNoGps: 'Немає надійної позиції GPS для порівняння',
  emulatedDriveOutage: 'Імітація поїздки: GPS не використовується',
  emulatedDriveError: 'Точка на мапі за {e} від віртуального авто (максимум {m})',
} as const satisfies Translation<typeof developerEn>;
